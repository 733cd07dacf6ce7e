// Each session's terminal as the page knows it: its screen, its shell's state, and the traffic with the main process.
import type { TerminalStartReply } from '../../../bridge/channels/terminal.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { $, setLineText } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { followTerminalOutput, paintTerminalOutput } from './terminal-output.ts'
import { createTerminalScreen, type TerminalScreen } from './terminal-screen.ts'

interface Terminal {
  sessionId: string
  screen: TerminalScreen
  state: 'idle' | 'starting' | 'connected' | 'disconnected' | 'failed'
  shell: TerminalStartReply | null
  /** Output that came during a start: its answer tells whether the screen is cleared first. */
  early: string[] | null
  /** Counts the shells that it has had. */
  shellNumber: number
  /** The screen holds the last words of a shell that nobody has asked to end. They stay above those of the next one. */
  hasLastWords: boolean
  /** Its shell number is 0 when it reached none. */
  lastInput: { at: number; endsLine: boolean; shellNumber: number } | null
}

const STATE_LABELS = {
  idle: 'terminal_idle',
  starting: 'terminal_starting',
  connected: 'terminal_connected',
  disconnected: 'terminal_disconnected',
  failed: 'terminal_failed',
} as const

/** Who has not typed for so long begins anew. */
const TYPING_PAUSE_MS = 2000

const terminals = new Map<string, Terminal>()
/** Starts, inputs and detachments reach the main process in the order in which they were asked for. */
let lastStep: Promise<unknown> = Promise.resolve()
let boundSessionId: string | null = null
let paintQueued = false

function inOrder(step: () => Promise<unknown> | undefined) {
  lastStep = lastStep.then(step).catch((error) => console.warn('[terminal]', error))
  return lastStep
}

function terminalOf(sessionId: string): Terminal {
  const known = terminals.get(sessionId)
  if (known) return known
  terminals.set(sessionId, {
    sessionId,
    screen: createTerminalScreen(),
    state: 'idle',
    shell: null,
    early: null,
    shellNumber: 0,
    hasLastWords: false,
    lastInput: null,
  })
  return terminalOf(sessionId)
}

export const viewedTerminal = () => terminalOf(currentSessionId)

// ---- Showing -----------------------------------------------------------------------------------------------------

function metaOf({ state, shell }: Terminal) {
  if (state === 'connected' && shell?.remote) return `SSH · ${shell.username ?? ''}@${shell.host ?? ''}`
  return t(STATE_LABELS[state])
}

function paint() {
  paintQueued = false
  if (!isPaneVisible('terminal')) return
  setLineText($('terminal-meta'), metaOf(viewedTerminal()))
  paintTerminalOutput(viewedTerminal().screen)
}

function scheduleTerminalPaint() {
  if (paintQueued || !isPaneVisible('terminal')) return
  paintQueued = true
  requestAnimationFrame(paint)
}

function show({ screen, early }: Terminal, text: string) {
  if (early) early.push(text)
  else screen.write(text)
  scheduleTerminalPaint()
}

function markTerminalDisconnected(terminal: Terminal, reason: string) {
  if (terminal.state === 'connected' || terminal.state === 'starting') show(terminal, `\r\n[${reason}]\r\n`)
  terminal.state = 'disconnected'
  terminal.hasLastWords = true
}

// ---- Starting and leaving ----------------------------------------------------------------------------------------

function beginScreen({ screen, hasLastWords }: Terminal, firstLines: string) {
  if (!hasLastWords) screen.clear()
  screen.write(firstLines)
  followTerminalOutput(screen)
}

const headingOf = ({ remote, cwd }: TerminalStartReply) =>
  `# ${remote ? t('terminal_remote_folder', cwd ?? '') : cwd}\r\n\r\n`

async function start(terminal: Terminal, force: boolean) {
  const { sessionId } = terminal
  if (!bridge.terminalStart) return
  if (force || terminal.state !== 'connected') terminal.state = 'starting'
  const early: string[] = []
  terminal.early = early
  boundSessionId = sessionId
  scheduleTerminalPaint()
  try {
    if (force) await bridge.terminalStop?.({ sessionId })
    if (force) early.length = 0 // the last words of the old shell
    if (force) terminal.lastInput = null
    if (force) terminal.hasLastWords = false
    terminal.shell = await bridge.terminalStart({ sessionId, force })
    terminal.state = 'connected'
    if (!terminal.shell.reattached) {
      terminal.shellNumber++
      beginScreen(terminal, headingOf(terminal.shell))
    }
    terminal.hasLastWords = false
  } catch (error) {
    terminal.state = 'failed'
    terminal.shell = null
    const failure = t('terminal_start_failed', messageOf(error))
    const isTold = terminal.hasLastWords && terminal.screen.text().endsWith(`${failure}\n`)
    if (!isTold) beginScreen(terminal, `${failure}\r\n`)
  }
  terminal.early = null
  const ended = terminal.shell?.ended
  show(terminal, early.join('') + (ended?.output ?? ''))
  if (terminal.shell?.outlivesMove) show(terminal, `\r\n[${t('terminal_outlives_move', terminal.shell.cwd ?? '')}]\r\n`)
  if (ended) markTerminalDisconnected(terminal, t('terminal_exited', ended.code ?? '?'))
}

/** Reattaches the session's shell, or starts one where there is none for its present workspace. Never fails. */
function ensureTerminalSession(force = false) {
  const terminal = viewedTerminal()
  paint()
  return inOrder(() => start(terminal, force))
}

export const restartTerminalSession = () => ensureTerminalSession(true)

export function onTerminalPaneShown() {
  if (isPaneVisible('terminal')) void ensureTerminalSession()
}

/** When the view leaves a session. Its shell runs on, and the main process keeps what it prints. */
export function leaveTerminal() {
  void inOrder(() => {
    const sessionId = boundSessionId
    boundSessionId = null
    return sessionId ? bridge.terminalDetach?.({ sessionId }) : undefined
  })
}

/** For a session that is deleted. */
export async function stopTerminalSession(sessionId: string) {
  await inOrder(() => bridge.terminalStop?.({ sessionId }))
  terminals.delete(sessionId)
}

// ---- Input -------------------------------------------------------------------------------------------------------

/** The rest of a line that began in a shell which has gone: run by the next one, it would be another command. */
function isTorn({ lastInput, shellNumber }: Terminal, typedAt: number) {
  if (!lastInput || lastInput.endsLine || typedAt - lastInput.at > TYPING_PAUSE_MS) return false
  return lastInput.shellNumber !== shellNumber
}

const endsLine = (data: string) => /[\r\n]$/.test(data) || data === '\x03' || data === '\x04'

/** `dataFor` is asked once the shell is there, since the two kinds take different things. */
export function writeTerminalInput(dataFor: (remote: boolean) => string | null) {
  const terminal = viewedTerminal()
  const at = Date.now()
  followTerminalOutput(terminal.screen)
  void inOrder(async () => {
    if (terminal.state !== 'connected') await start(terminal, false)
    const typed = dataFor(Boolean(terminal.shell?.remote))
    if (!typed) return
    const torn = isTorn(terminal, at)
    if (torn && terminal.state === 'connected' && endsLine(typed))
      show(terminal, `\r\n[${t('terminal_torn_line')}]\r\n`)
    const data = torn ? (/[\r\n]*$/.exec(typed)?.[0] ?? '') : typed
    const isLost = torn || terminal.state !== 'connected'
    terminal.lastInput = { at, endsLine: endsLine(typed), shellNumber: isLost ? 0 : terminal.shellNumber }
    if (!data || terminal.state !== 'connected') return
    await send(terminal, data)
  })
}

async function send(terminal: Terminal, data: string) {
  try {
    const reply = await bridge.terminalWrite?.({ sessionId: terminal.sessionId, data })
    if (reply?.ok === false) markTerminalDisconnected(terminal, t('terminal_write_refused', reply.reason))
  } catch (error) {
    markTerminalDisconnected(terminal, t('terminal_write_failed', messageOf(error)))
  }
}

/** What was still on its way when the view left a session belongs to that session's screen. */
export function initTerminalSessions() {
  bridge.onTerminalData?.(({ sessionId, data }) => {
    const terminal = terminals.get(sessionId)
    if (terminal) show(terminal, data)
  })
  bridge.onTerminalExit?.(({ sessionId, code }) => {
    const terminal = terminals.get(sessionId)
    if (terminal) markTerminalDisconnected(terminal, t('terminal_exited', code ?? '?'))
  })
  onPageEvent('zolvar:language-change', scheduleTerminalPaint)
  onPageEvent('zolvar:workspace-change', onTerminalPaneShown)
}
