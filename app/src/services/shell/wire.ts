// What travels between the main process and a page.
// The page calls the binding with "<number> <channel> <JSON>": 0 asks for no answer, and a missing payload has no JSON.
// The host calls the page's function with the JSON text of a delivery.

/** No server has it: the host answers every request itself. */
export const ORIGIN = 'https://app.zolvar.invalid'

export const CALL_BINDING = 'hostCall'
export const DELIVER_FUNCTION = 'hostDeliver'
export const PATHS_EVENT = 'host-file-paths'

export interface WireError {
  name: string
  message: string
  code?: unknown
}

export type Delivery = { id: number; value?: unknown; error?: WireError } | { channel: string; payload?: unknown }
