// Commands and interactive shells on the host of an SSH session.

import { EventEmitter } from 'node:events'
import type { Readable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ClientChannel } from 'ssh2'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { inFolder } from '../../foundation/workspace/remote-path.ts'
import { normalizeRemotePath } from '../../foundation/workspace/target.ts'
import {
  attachExecSettlement,
  clampExecTimeoutMs,
  EXEC_OUTPUT_MAX_CHARS,
  shellStopFailure,
} from '../commands/shell-runner.ts'
import type { SshConnection } from './ssh-session-manager.ts'

/** A non-zero exit status is a result. */
export interface SshExecResult {
  code: number
  /** "exit": something that the command left behind still holds its output. */
  settledBy: 'close' | 'exit'
  /** The newest characters. */
  stdout: string
  stderr: string
  truncated: boolean
  /** Of both streams. */
  droppedChars?: number
}

export interface SshExecOptions {
  /** False: without the environment that the account's login files set up. */
  loginFiles?: boolean
  /** Ends the command on the host. */
  signal?: AbortSignal | null
  /** False: fails with SSH_HOST_FULL where the host takes no more beside the commands that run. */
  waitsForRoom?: boolean
}

export interface SshShellOptions {
  cwd?: string | null
  onData?: (text: string) => void
  /** Null when no exit status was reported. */
  onExit?: (code: number | null) => void
  cols?: number
  rows?: number
  term?: string
}

export interface SshShellHandle {
  write(data: string | null | undefined): undefined
  kill(): void
  shell: string
  cwd: string
  remote: true
}

export interface SshCommandsDeps {
  /** Throws SSH_NOT_CONNECTED. */
  requireConnection: () => SshConnection
  /** Completes at once unless the connection has just been lost. */
  whenBack: () => Promise<void>
  log: (line: string) => void
}

const MAX_TRIES = 4
const RETRY_STEP_MS = 250
const RETRY_MAX_MS = 2000
/** What the library says when it got no channel, from the host or because the line was cut. */
const NOT_SENT = /channel open failure|no response from server/i
export const HOST_FULL = 'SSH_HOST_FULL'
const STOP_WAIT_MS = 5000
const GREETING_MAX_CHARS = 2000

// ---- What the host is sent ---------------------------------------------------------------------------------------

/** For `printf`. Of the characters that some shell reads in its own way between single quotes, none is left. */
const encode = (text: string) =>
  text.replaceAll('%', '%%').replace(/[\0-\x1f\x7f\\'!]/g, (character) => {
    return `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`
  })

/** One command line that every login shell passes on unchanged, whatever its rules are. */
const shellLine = (program: string, command = '') =>
  `exec /bin/sh -c 'eval "$(printf "$1")"' sh '${encode(program)}' '${encode(command)}'`

/** Printed before the command on both streams: what the start-up files say comes before it. */
const BEGIN = '\x02zolvar\x02'
// Written differently, so that a shell that shows what it runs doesn't print it.
const SAY_BEGIN = `printf '\\002zolvar\\002'`

/**
 * The command reads nothing. The channel's input is for us: a line on it ends the command's process group, which needs
 * neither another channel nor a server that passes signals on. The end of the connection ends nothing.
 */
const END_GROUP = 'read -r line && { kill -TERM -$0 || kill -TERM $0; sleep 1; kill -KILL -$0; }'
const LISTEN = `exec 3<&0 </dev/null
(trap '' TERM; exec /bin/sh -c '${END_GROUP}' $$ <&3 >/dev/null 2>&1) &
exec 3<&-`

/**
 * The text is on no command line, or a command that ends processes by their names would begin with itself. A bash that
 * takes itself for the first shell of a connection reads `.bashrc`, also one that the command starts. The parentheses
 * keep an `exit` from running the account's logout file, which may print too.
 */
function commandLine(command: string, loginFiles: boolean): string {
  const script = `${SAY_BEGIN}; ${SAY_BEGIN} >&2\n(\n${command}\n)`
  const program = `${LISTEN}
ZOLVAR_COMMAND=$(printf "$2") SHLVL=2
export ZOLVAR_COMMAND SHLVL
exec bash ${loginFiles ? '-lc' : '-c'} 'eval "unset ZOLVAR_COMMAND; $ZOLVAR_COMMAND"'`
  return shellLine(program, script)
}

/** What a stream brings after the beginning of the command. */
function afterBegin(stream: Readable) {
  const output = new EventEmitter()
  let greeting = ''
  let hasBegun = false
  stream.on('data', (chunk: Buffer) => {
    if (hasBegun) return output.emit('data', chunk)
    greeting += chunk.toString('latin1')
    const [before = '', ...after] = greeting.split(BEGIN)
    hasBegun = after.length > 0
    greeting = before.slice(-GREETING_MAX_CHARS)
    if (after.length) output.emit('data', Buffer.from(after.join(BEGIN), 'latin1'))
  })
  return { output, hasBegun: () => hasBegun, greeting: () => Buffer.from(greeting, 'latin1').toString().trim() }
}

interface RunningCommand {
  /** Fails when it is not known how the command ended. */
  ended: Promise<SshExecResult>
  /** True once the host has reported its end. */
  end(): Promise<boolean>
  leave(): void
}

export function createSshCommands({ requireConnection, whenBack, log }: SshCommandsDeps) {
  // Several servers refuse channels that are opened at the same moment.
  let opening: Promise<unknown> = Promise.resolve()
  const running = new Set<Promise<unknown>>()
  const shells = new Set<ClientChannel>()
  /** The account's login files end the shell or replace it, so no command gets past them. */
  let loginFilesDivert = false

  /** What runs in a shell ends with the connection. */
  const isInUse = () => running.size + shells.size > 0

  async function exec(command: string, cwd?: string | null, timeoutMs?: number, options: SshExecOptions = {}) {
    const limitMs = clampExecTimeoutMs(timeoutMs)
    const runWith = (loginFiles: boolean) => run(commandLine(inFolder(command, cwd), loginFiles), limitMs, options)
    if (options.loginFiles === false || loginFilesDivert) return runWith(false)
    try {
      return await runWith(true)
    } catch (error) {
      if (codeOf(error) !== NOT_BEGUN) throw error
      const result = await runWith(false)
      loginFilesDivert = true
      return result
    }
  }

  async function run(line: string, timeoutMs: number, { signal, waitsForRoom }: SshExecOptions) {
    const command = await (waitsForRoom === false ? openAtOnce(line, timeoutMs) : openInTurn(line, timeoutMs, signal))
    const givenUp = Promise.withResolvers<never>()
    const timer = setTimeout(() => {
      void command.end()
      givenUp.reject(timeoutFailure(timeoutMs))
    }, timeoutMs)
    const stop = async () => givenUp.reject(hostStopFailure(await command.end()))
    signal?.addEventListener('abort', stop)
    if (signal?.aborted) void stop()
    // However a command ends that is being stopped, it was stopped.
    const ended = command.ended.finally(() => signal?.aborted && givenUp.promise)
    try {
      return await Promise.race([ended, givenUp.promise])
    } finally {
      clearTimeout(timer)
      signal?.removeEventListener('abort', stop)
      command.leave()
    }
  }

  function openInTurn(line: string, timeoutMs: number, signal?: AbortSignal | null): Promise<RunningCommand> {
    const opened = opening.then(() => openWithRetries(line, timeoutMs, signal))
    opening = opened.catch(() => {}) // the next one is opened all the same
    return opened
  }

  /**
   * A host without room has some again when one of our commands has ended. A connection that is lost refuses in the same
   * way: nothing has been sent by then.
   */
  async function openWithRetries(line: string, timeoutMs: number, signal?: AbortSignal | null) {
    for (let tries = 1; ; tries++) {
      await whenBack()
      if (signal?.aborted) throw shellStopFailure()
      try {
        return await open(line, timeoutMs)
      } catch (error) {
        if (!NOT_SENT.test(messageOf(error)) || (tries >= MAX_TRIES && !running.size)) throw error
        await Promise.race([sleep(Math.min(tries * RETRY_STEP_MS, RETRY_MAX_MS)), ...running])
      }
    }
  }

  async function openAtOnce(line: string, timeoutMs: number) {
    try {
      return await open(line, timeoutMs)
    } catch (error) {
      throw isInUse() && NOT_SENT.test(messageOf(error)) ? codedError(HOST_FULL, '主机没有空闲的通道') : error
    }
  }

  function open(line: string, timeoutMs: number): Promise<RunningCommand> {
    const { client } = requireConnection()
    return new Promise((resolve, reject) => {
      let isLate = false
      const timer = setTimeout(() => {
        isLate = true
        reject(timeoutFailure(timeoutMs))
      }, timeoutMs)
      client.exec(line, (error, channel) => {
        clearTimeout(timer)
        if (error) return reject(NOT_SENT.test(error.message) ? error : unknownStatusFailure(NO_OUTPUT, error))
        // The events of a short command may follow at once, so nothing is awaited before this.
        const command = follow(channel)
        if (isLate) void command.end().then(command.leave)
        resolve(command)
      })
    })
  }

  function follow(channel: ClientChannel): RunningCommand {
    const exited = new Promise<boolean>((resolve) => channel.once('exit', () => resolve(true)))
    const ended = settle(channel)
    const over = ended.catch(() => {}).finally(() => running.delete(over))
    running.add(over)
    return {
      ended,
      async end() {
        if (channel.writable) channel.write('end\n')
        return (
          (await withTimeout(Promise.race([exited, over.then(() => false)]), STOP_WAIT_MS, { mode: 'null' })) === true
        )
      },
      leave: () => closeQuietly(channel),
    }
  }

  async function settle(channel: ClientChannel): Promise<SshExecResult> {
    const [out, err] = [afterBegin(channel), afterBegin(channel.stderr)]
    const { code, ...end } = await attachExecSettlement(
      { out: out.output, err: err.output, life: channel },
      { accumulate: true, maxChars: EXEC_OUTPUT_MAX_CHARS },
    )
    if (end.settledBy === 'exit') log('ssh exec: 已按 exit-status 收尾（后台进程仍持有输出管道，未等 channel close）')
    if (code !== null && out.hasBegun()) return { code, ...end }
    if (code !== null) throw notBegunFailure(err.greeting() || out.greeting())
    throw unknownStatusFailure(end)
  }

  return {
    isInUse,

    /** The time-out starts when the command's channel is opened. */
    exec,

    execScript: (script: string, timeoutMs?: number) => exec(script, null, timeoutMs, { loginFiles: false }),

    async openShell(options: SshShellOptions = {}): Promise<SshShellHandle> {
      const { client } = requireConnection()
      const { onData, onExit } = options
      const cwd = options.cwd ? normalizeRemotePath(options.cwd) : ''
      const line = shellLine(inFolder('exec bash -l', cwd))
      const pty = { rows: options.rows || 30, cols: options.cols || 120, term: options.term || 'xterm-color' }
      const channel = await new Promise<ClientChannel>((resolve, reject) => {
        client.exec(line, { pty }, (error, opened) => {
          if (error) return reject(error)
          for (const stream of [opened, opened.stderr]) {
            const decoder = new StringDecoder('utf8')
            stream.on('data', (chunk: Buffer | string) => {
              const text = typeof chunk === 'string' ? chunk : decoder.write(chunk)
              if (text) onData?.(text)
            })
          }
          opened.on('error', () => {}) // its close follows
          shells.add(opened)
          opened.once('close', (code: unknown) => {
            shells.delete(opened)
            onExit?.(typeof code === 'number' ? code : null)
          })
          resolve(opened)
        })
      })
      return {
        write(data) {
          if (channel.writable) channel.write(String(data ?? ''))
        },
        kill: () => closeQuietly(channel),
        shell: 'bash -l',
        cwd: cwd || '/',
        remote: true,
      }
    },
  }
}

/** Processes on the host that have no terminal go on. */
function closeQuietly(channel: ClientChannel) {
  try {
    channel.close()
  } catch {
    // The connection has gone, and the channel with it.
  }
}

export const STOP_UNCONFIRMED = 'SSH_STOP_UNCONFIRMED'

export function hostStopFailure(hasEnded: boolean): Error {
  if (hasEnded) return shellStopFailure()
  return Object.assign(shellStopFailure(), {
    code: STOP_UNCONFIRMED,
    message: '已停止等待，但主机没有确认命令已结束：它可能仍在运行',
  })
}

const NO_OUTPUT = { settledBy: 'close', stdout: '', stderr: '', truncated: false } as const

/** A cut connection or a signal: half the output must not pass for a success. */
function unknownStatusFailure(end: Omit<SshExecResult, 'code'>, cause?: Error): Error {
  return codedError('SSH_EXEC_UNKNOWN_STATUS', '远程命令通道已关闭，但没有收到 exit-status（无法判断是否执行成功）', {
    ...end,
    ...(cause && { cause }),
    retryable: false,
    suggestedFix:
      '结果未知，不代表没执行：先去远端确认实际状态（文件在不在 / 进程跑没跑 / 输出有没有副作用），再决定是否需要重跑。',
  })
}

function timeoutFailure(timeoutMs: number): Error {
  return codedError('SSH_EXEC_TIMEOUT', `远程命令超时（${timeoutMs}ms）`, {
    retryable: false,
    suggestedFix:
      `远程命令超过 ${timeoutMs}ms 仍未结束，已通知主机终止它（不是「没启动」：常见于命令自己没退出、或父进程在等子进程）。` +
      '长任务请给 waitMs（到点转后台不杀进程）或 detached=true；要长输出请缩小范围（head -n / tail -n / -m 条数）。不要在同一条命令上重复重试。',
  })
}

const NOT_BEGUN = 'SSH_EXEC_NOT_BEGUN'

function notBegunFailure(said: string): Error {
  const message = `主机没有执行命令：登录 shell 提前结束了${said && `（${said.slice(-300)}）`}`
  return codedError(NOT_BEGUN, message, { retryable: false })
}
