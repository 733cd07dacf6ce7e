// Runs one shell command on this machine, and owns two rules that hold for commands on SSH hosts as well: how long a
// command may run and how much of its output is kept, and when a command counts as finished.

import type { EventEmitter } from 'node:events'
import type { Readable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import { codedError } from '../../foundation/base/coded-error.ts'
import { createOutputStreamDecoder } from './console-decoding.ts'
import { createOutputFile } from './output-file.ts'
import { posixShellCommand } from './posix-shell.ts'
import {
  activeShellChildren,
  hasChildEnded,
  OUTPUT_TAIL_DEFAULT,
  registerProcessHandle,
  resolveSpawnCwd,
  type ShellChild,
  type ShellOutputBuffer,
  tailOf,
  terminateTree,
  trimOutput,
} from './process-handles.ts'
import { type PipedProcess, startOnPipes } from './real-pipes.ts'
import { cmdArguments, commandInterpreter } from './windows-command.ts'

const EXEC_TIMEOUT_DEFAULT_MS = 90_000
const EXEC_TIMEOUT_MAX_MS = 600_000
const EXEC_TIMEOUT_MIN_MS = 1000
/** Characters kept of each stream; the oldest go first. */
export const EXEC_OUTPUT_MAX_CHARS = 512 * 1024
/** How long a command that has exited must stay silent before it counts as finished. */
const EXIT_QUIET_MS = 400

export function clampExecTimeoutMs(raw: unknown): number {
  return Math.min(EXEC_TIMEOUT_MAX_MS, Math.max(EXEC_TIMEOUT_MIN_MS, Number(raw) || EXEC_TIMEOUT_DEFAULT_MS))
}

// ---- Settlement -------------------------------------------------------------------------------------------------

export interface ExecSources {
  out?: EventEmitter | null
  err?: EventEmitter | null
  /** Where the exit, close and error events come from. */
  life: EventEmitter
}

export interface ExecSettlementOptions {
  /** Collects the output as UTF-8 text. */
  accumulate?: boolean
  maxChars?: number
}

export interface ExecSettlement {
  /** Null when none was reported. */
  code: number | null
  settledBy: 'close' | 'exit'
}
export interface ExecSettlementWithOutput extends ExecSettlement {
  stdout: string
  stderr: string
  truncated: boolean
  droppedChars?: number
}

/**
 * A command has ended when its pipes close, or when it has exited and then stays silent for a moment: what it left in
 * the background may hold the pipes for ever.
 */
export function attachExecSettlement(
  sources: ExecSources,
  options: ExecSettlementOptions & { accumulate: true },
): Promise<ExecSettlementWithOutput>
export function attachExecSettlement(sources: ExecSources, options?: ExecSettlementOptions): Promise<ExecSettlement>
export async function attachExecSettlement(
  { out, err, life }: ExecSources,
  { accumulate, maxChars }: ExecSettlementOptions = {},
): Promise<ExecSettlement> {
  if (!life) throw new Error('attachExecSettlement 缺少 life 源')
  const cap = Math.max(1024, Number(maxChars) || EXEC_OUTPUT_MAX_CHARS)
  const streams = [out, err].map((source) => {
    const text = createTailText(cap)
    const decoder = new StringDecoder('utf8')
    return { source, text, decoder }
  })
  return new Promise((resolve, reject) => {
    let exitCode: number | null = null
    let exited = false
    let settled = false
    let timer: NodeJS.Timeout | undefined

    const listeners = streams.map(({ source, text, decoder }) => {
      const onData = (chunk: Buffer | string) => {
        if (accumulate === true) text.append(typeof chunk === 'string' ? chunk : decoder.write(chunk))
        if (exited) armQuietTimer()
      }
      source?.on('data', onData)
      return () => source?.removeListener('data', onData)
    })

    function armQuietTimer() {
      clearTimeout(timer)
      const armed = setTimeout(() => {
        // After a busy moment of this process, output may still wait to be read: one look at the pipes comes first.
        setImmediate(() => {
          if (timer === armed) settle('exit')
        })
      }, EXIT_QUIET_MS)
      timer = armed
    }

    function stopListening() {
      settled = true
      clearTimeout(timer)
      for (const remove of listeners) remove()
    }

    function settle(settledBy: 'close' | 'exit') {
      if (settled) return
      stopListening()
      for (const { text, decoder } of streams) text.append(decoder.end())
      const settlement = { code: exitCode, settledBy }
      if (accumulate !== true) return resolve(settlement)
      const [stdout, stderr] = streams.map(({ text }) => text)
      const droppedChars = stdout!.dropped + stderr!.dropped
      resolve({
        ...settlement,
        stdout: stdout!.text,
        stderr: stderr!.text,
        truncated: droppedChars > 0,
        ...(droppedChars > 0 && { droppedChars }),
      } as ExecSettlementWithOutput)
    }

    life.on('exit', (code: unknown) => {
      exitCode = typeof code === 'number' ? code : null
      exited = true
      if (!settled) armQuietTimer()
    })
    life.on('close', (code: unknown) => {
      if (typeof code === 'number') exitCode = code
      settle('close')
    })
    life.on('error', (error: Error) => {
      if (settled || exited) return // it no longer changes how the command ended
      stopListening()
      reject(error)
    })
  })
}

/** The newest `max` characters of a stream. Old text is cut away now and then, not at every chunk. */
function createTailText(max: number) {
  let kept = ''
  let total = 0
  return {
    append(text: string) {
      total += text.length
      kept += text
      if (kept.length > 2 * max) kept = kept.slice(-max)
    },
    get text() {
      return kept.length > max ? kept.slice(-max) : kept
    },
    /** Everything, until some time after it has become more than `max`. */
    get uncut() {
      return kept
    },
    get total() {
      return total
    },
    get dropped() {
      return Math.max(0, total - max)
    },
  }
}

// ---- Commands ---------------------------------------------------------------------------------------------------

export interface RunShellOptions {
  /** Else the home directory. */
  cwd?: string | null
  timeoutMs?: unknown
  signal?: AbortSignal | null
  sessionId?: string | null
  /** Gives the command a handle. */
  trackProcess?: boolean
  /** A tracked command goes on in the background when its time is over. */
  keepOnTimeout?: boolean
  /** Output that is longer than what is returned goes into a file as well. */
  keepWholeOutput?: boolean
}

export interface FinishedCommand {
  /** -1 when the process ended without one. */
  code: number
  stdout: string
  stderr: string
  cwd: string
  truncated: boolean
  droppedChars?: number
  /** Has the whole output, when that was asked for and is more than is returned. The caller removes it. */
  outputPath?: string
  /** The command has exited; something that it started still holds its output. */
  behindStillHoldingStdio?: true
}
export interface MovedCommand {
  code: null
  stdout: string
  stderr: string
  cwd: string
  timedOut: true
  stillRunning: true
  pid: number
  handle: string
  waitedMs: number
  hint: string
}

/** What the model reads when the user has stopped a command. */
export function shellStopFailure(): Error {
  return codedError('SHELL_ABORTED', '已停止', {
    name: 'AbortError',
    retryable: false,
    suggestedFix: '这是用户主动停止，不是命令本身失败；不要原样重跑，先确认是否还需要执行。',
  })
}

export const movedToBackgroundHint = (windowMs: number, handle: string) =>
  `命令超过 ${windowMs}ms 仍未结束，已转入后台继续运行（未终止）。` +
  `用 host_proc action=output id=${handle} 读后续输出，action=kill id=${handle} 结束。`

/** Listens for as long as the child writes: the handle of the command shows this output too, and keeps nothing else of it. */
function collectOutput({ out, err }: PipedProcess, keepWhole: boolean) {
  const [stdout, stderr] = [createTailText(EXEC_OUTPUT_MAX_CHARS), createTailText(EXEC_OUTPUT_MAX_CHARS)]
  const file = createOutputFile(() => stdout.uncut + stderr.uncut)
  const collect = (stream: Readable, text: typeof stdout) => {
    const decode = createOutputStreamDecoder()
    stream.on('data', (chunk: Buffer) => {
      const part = decode(chunk)
      text.append(part)
      if (keepWhole && stdout.dropped + stderr.dropped > 0) file.append(part)
    })
  }
  collect(out, stdout)
  collect(err, stderr)
  const output: ShellOutputBuffer = {
    get stdout() {
      return stdout.text
    },
    get stderr() {
      return stderr.text
    },
    get total() {
      return stdout.total + stderr.total
    },
    get dropped() {
      return stdout.dropped + stderr.dropped
    },
  }
  return { output, file }
}

/** A non-zero exit code is a result. */
export async function runShell(
  command: string,
  options: RunShellOptions = {},
): Promise<FinishedCommand | MovedCommand> {
  const { signal, keepOnTimeout, trackProcess } = options
  const timeoutMs = clampExecTimeoutMs(options.timeoutMs)
  if (signal?.aborted) throw Object.assign(new Error('已停止'), { name: 'AbortError' })
  const cwd = resolveSpawnCwd(options.cwd)

  const started = startShell(command, cwd)
  const child: ShellChild = started.child
  const sessionId = options.sessionId?.trim()
  if (sessionId) child.__zolvarSessionId = sessionId
  activeShellChildren.add(child)

  const { output, file } = collectOutput(started, options.keepWholeOutput === true)
  const entry = trackProcess === true ? registerProcessHandle({ command, cwd, sessionId, child, output }) : null

  return new Promise((resolve, reject) => {
    let settled = false
    let stopRequested = false

    /** True for the first event that decides. */
    function settle(): boolean {
      if (settled) return false
      settled = true
      file.drop()
      clearTimeout(timer)
      signal?.removeEventListener('abort', onAbort)
      activeShellChildren.delete(child)
      return true
    }

    function fail(error: unknown) {
      if (settle()) reject(error)
    }

    function finish(code: number | null, settledBy: 'close' | 'exit') {
      if (stopRequested || child.__zolvarStopKill) return fail(shellStopFailure())
      const outputPath = file.take()
      if (!settle()) return
      const { dropped } = output
      resolve({
        code: code ?? -1,
        stdout: trimOutput(output.stdout),
        stderr: trimOutput(output.stderr),
        cwd,
        truncated: dropped > 0,
        ...(dropped > 0 && { droppedChars: dropped }),
        ...(outputPath && { outputPath }),
        ...(settledBy === 'exit' && { behindStillHoldingStdio: true }),
      })
    }

    /** The answer doesn't wait for pipes that something outside the tree may hold. */
    function onAbort() {
      stopRequested = true
      void terminateTree(child.pid, { child }).then(() => fail(shellStopFailure()))
    }

    function onTimeout() {
      // It ended in time, and only what it left in the background goes on writing.
      if (hasChildEnded(child)) return finish(child.exitCode, 'exit')
      if (stopRequested) return fail(shellStopFailure())
      if (keepOnTimeout === true && entry) {
        settle()
        entry.awaitReport = true
        resolve({
          code: null,
          stdout: trimOutput(tailOf(output.stdout, OUTPUT_TAIL_DEFAULT)),
          stderr: trimOutput(tailOf(output.stderr, 8000)),
          cwd,
          timedOut: true,
          stillRunning: true,
          pid: child.pid!,
          handle: entry.id,
          waitedMs: timeoutMs,
          hint: movedToBackgroundHint(timeoutMs, entry.id),
        })
        // A stop of the agent still reaches it.
        activeShellChildren.add(child)
        started.life.once('close', () => activeShellChildren.delete(child))
        return
      }
      void terminateTree(child.pid, { child })
      fail(shellTimeoutFailure(output, timeoutMs))
    }

    const timer = setTimeout(onTimeout, timeoutMs)
    signal?.addEventListener('abort', onAbort, { once: true })
    child.on('error', (error) => {
      if (!child.pid) fail(stopRequested ? shellStopFailure() : error)
    })
    attachExecSettlement(started).then(
      ({ code, settledBy }) => finish(code, settledBy),
      () => {}, // the error event has already failed the command
    )
  })
}

/**
 * On POSIX systems the shell leads a process group, so that a stop reaches all that the command has started. Nobody will
 * ever type anything: programs that read their input, as `rg` does wherever it is no terminal, find it at its end.
 */
function startShell(command: string, cwd: string): PipedProcess {
  if (process.platform !== 'win32') return startOnPipes(...posixShellCommand(command), { cwd, detached: true })
  return startOnPipes(commandInterpreter(), cmdArguments(command), {
    cwd,
    windowsHide: true,
    windowsVerbatimArguments: true,
  })
}

/** A second run would most likely take as long, so the advice is to wait differently. */
function shellTimeoutFailure(output: ShellOutputBuffer, timeoutMs: number): Error {
  const stdoutTail = trimOutput(tailOf(output.stdout, 8000))
  const stderrTail = trimOutput(tailOf(output.stderr, 4000))
  const tails = [stdoutTail, stderrTail].filter(Boolean)
  const shown = tails.length ? ['', '--- 终止前输出（尾部）---', ...tails].join('\n') : ''
  return codedError('SHELL_TIMEOUT', `命令超时（${timeoutMs}ms，进程已终止）${shown}`, {
    retryable: false,
    suggestedFix:
      '命令超过等待窗口已被终止。长任务请给 waitMs（到点转后台不杀进程）或 detached=true，再用 host_proc action=output 续读；也可缩小命令范围（加 head -n / 限制 -m 条数）。',
    timedOut: true,
    stdoutTail,
    stderrTail,
    timeoutMs,
  })
}
