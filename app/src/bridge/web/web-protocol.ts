// What a page in a browser and its server agree on, beside the calls that the table of channels names.
import type { HostPermissions } from '../../gateway/sandbox/host-permissions.ts'

export const GATEWAY_SOCKET_PATH = '/gateway'
export const LLM_PATH = '/llm'
export const UPSTREAM_HEADER = 'x-zolvar-upstream'
export const LIST_DIRS_CALL = 'desktop.list_dirs'
export const CHECK_UPDATE_CALL = 'desktop.check_update'

/** As things stood when the page was loaded. */
export interface ShimInputs {
  token: string
  /** Empty for none. */
  workspacePath: string
  permissions: HostPermissions
}
