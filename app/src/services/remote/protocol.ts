// The wire between the desktop and the agent daemon of an SSH host: one JSON object in each message of a WebSocket, which
// runs over an SSH channel to the daemon's Unix socket. A connection declares its workspace root once, then sends calls
// without waiting; each is answered once, in the order in which they finish. The daemon never speaks first.

import type { Failure } from '../../foundation/base/coded-error.ts'
import { parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'

export type ClientFrame =
  { type: 'hello'; workspace: string } | { type: 'call'; id: string; method: string; params: object }

/** `id` is whatever the client's frame carried, or null. */
export type DaemonFrame =
  | { type: 'hello_ok'; id: unknown; workspace: string }
  | { type: 'result'; id: unknown; ok: true; data: unknown }
  | { type: 'result'; id: unknown; ok: false; error: Failure }
  | { type: 'error'; id: unknown; error: Failure }

/** The daemon ends with this code when another one serves its socket. */
export const AGENT_ALREADY_RUNNING_EXIT = 42
export const HELLO_TIMEOUT_MS = 15_000
/** A whole file travels in one message, as Base64. */
export const MAX_FRAME_BYTES = 500 * 1024 * 1024

export const encodeFrame = (frame: ClientFrame | DaemonFrame) => JSON.stringify({ v: 1, ...frame })

/** Undefined for a message that is no JSON. */
export const decodeFrame = (message: { toString(): string }) => parseJsonOrUndefined(message.toString())
