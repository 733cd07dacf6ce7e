// The one record that tells the user about an update.
import type { UpdatePhase, UpdateUiState } from '../../bridge/channels/updates.ts'
import { APP_VERSION } from '../../foundation/base/app-version.ts'

type PhaseBoundFields = Pick<
  UpdateUiState,
  'version' | 'percent' | 'transferred' | 'total' | 'manualCommand' | 'installerPath'
>

export type UpdateStates = ReturnType<typeof createUpdateStates>

export function createUpdateStates(push: (state: UpdateUiState) => void) {
  let last: UpdateUiState | null = null

  /** A new check shows nothing of the one before; every other phase keeps the fields that it does not replace. */
  function sendUpdateUiState(phase: UpdatePhase, message: string, fields: PhaseBoundFields = {}) {
    const kept = phase === 'checking' || phase === 'idle' ? null : last
    last = { currentVersion: APP_VERSION, ...kept, phase, message, ...fields, at: Date.now() }
    push(last)
  }

  return { sendUpdateUiState, getLastAppUpdateState: () => last }
}
