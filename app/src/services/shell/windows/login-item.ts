// Start at login: a value of the user's Run key.
import { programLine } from '../../commands/windows-command.ts'
import type { LoginItem } from '../shell.ts'
import { APP_USER_MODEL_ID } from './app-id.ts'
import { deleteUserValue, hasUserValue, setUserValue } from './registry.ts'

const RUN = 'Software\\Microsoft\\Windows\\CurrentVersion\\Run'
/** The switch of the system's own settings. It stands until the user switches the item off here. */
const APPROVALS = 'Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\StartupApproved\\Run'

export const RUN_KEY_ITEM: LoginItem = {
  isSet: () => hasUserValue(RUN, APP_USER_MODEL_ID),
  set(command) {
    if (command) return setUserValue(RUN, APP_USER_MODEL_ID, programLine(command))
    for (const key of [RUN, APPROVALS]) deleteUserValue(key, APP_USER_MODEL_ID)
  },
}
