// The dialogs in which the user chooses a folder, a private key or several files.
import type { Handlers } from '../../bridge/channel.ts'
import type { DIALOG_CHANNELS } from '../../bridge/channels/dialog.ts'
import type { PickOptions } from '../../services/shell/shell.ts'
import type { MainServices } from '../main-services.ts'

export function createDialogHandlers({ getMainWindow }: MainServices) {
  const pick = async (options: PickOptions) => (await getMainWindow()?.pick(options)) ?? []

  return {
    'dialog:pick-folder': async () => (await pick({ folder: true }))[0] ?? null,
    'dialog:pick-private-key': async () => (await pick({ extensions: ['pem', 'key', 'ppk'] }))[0] ?? null,
    'dialog:pick-files': () => pick({ many: true }),
  } satisfies Handlers<typeof DIALOG_CHANNELS>
}
