// Updates of the program. A browser can only ask whether its server's package has one.
import { DESKTOP_ONLY, push, request } from '../channel.ts'

export type UpdatePhase = 'idle' | 'checking' | 'downloading' | 'ready' | 'installing' | 'error'

export interface UpdateUiState {
  currentVersion?: string
  /** Absent before the first check, which does not mean that the program is up to date. */
  phase?: UpdatePhase
  message?: string
  /** Of the update. */
  version?: string | null
  percent?: number | null
  transferred?: number
  total?: number
  /** After a failed install. */
  manualCommand?: string | null
  installerPath?: string | null
  at?: number
}

export const UPDATE_CHANNELS = {
  /** Only begins the check: its phases are pushed. */
  checkForUpdates: request<void, { ok: true; pending: boolean; version?: string }>()('app:check-updates', {
    web: 'page',
  }),
  getUpdateState: request<void, UpdateUiState & { pending?: boolean }>()('app:get-update-state', { web: 'page' }),
  /** True once it is under way. */
  installUpdate: request<void, boolean>()('app:install-update', DESKTOP_ONLY),
  onAppUpdateState: push<UpdateUiState>()('app:update-state', { web: 'page' }),
}
