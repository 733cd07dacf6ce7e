// The shell of each session, for the terminal pane.
import type { TerminalMeta } from '../../services/terminal/terminal-pool.ts'
import { push, request, shaped } from '../channel.ts'

export interface TerminalAddress {
  sessionId?: string
}

export interface TerminalInput extends TerminalAddress {
  data?: string
}

export interface TerminalStartReply extends TerminalMeta {
  ok: true
  sessionId: string
  reattached?: true
  /** It stays in the folder that its session has left, because a program runs in it. */
  outlivesMove?: true
  /** There is no shell: it ended while the pane showed another session, and this is what that pane has missed. */
  ended?: { output: string; code: number | null }
}

type TerminalWriteReply =
  { ok: true; sessionId: string; attached: true } | { ok: false; sessionId: string; reason: 'no-session' }

export const TERMINAL_CHANNELS = {
  terminalStart: request<(TerminalAddress & { force?: boolean }) | undefined, TerminalStartReply>()('terminal:start'),
  terminalWrite: shaped(
    request<TerminalInput, TerminalWriteReply>()('terminal:write'),
    (input: TerminalInput | string) => (typeof input === 'string' ? { data: input } : input),
  ),
  terminalDetach: request<TerminalAddress | undefined, { ok: true; sessionId: string }>()('terminal:detach'),
  /** Without a session, the shell that is attached. */
  terminalStop: request<TerminalAddress | undefined, { ok: true }>()('terminal:stop'),
  onTerminalData: push<{ sessionId: string; data: string }>()('terminal:data'),
  /** Not for a shell that the page has stopped or replaced itself. */
  onTerminalExit: push<{ sessionId: string; code: number | null }>()('terminal:exit'),
}
