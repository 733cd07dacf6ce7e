// Commands and interactive shells on the host of an SSH session.

import { StringDecoder } from 'node:string_decoder'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ClientChannel } from 'ssh2'
import { codedError } from '../../foundation/base/coded-error.ts'
import { inFolder, shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import { normalizeRemotePath } from '../../foundation/workspace/target.ts'
import { attachExecSettlement, clampExecTimeoutMs, EXEC_OUTPUT_MAX_CHARS } from '../commands/shell-runner.ts'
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
  /** False: the account's own shell runs the command as it is. */
  loginShell?: boolean
  /** For scripts of several lines: their text passes through no further quoting. */
  bashScript?: boolean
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
  write(data: string | null | undefined): void
  kill(): void
  shell: string
  cwd: string
  remote: true
}

export interface SshCommandsDeps {
  /** Throws SSH_NOT_CONNECTED. */
  requireConnection: () => SshConnection
  log: (line: string) => void
}

const MAX_TRIES = 4
const RETRY_STEP_MS = 250
const CHANNEL_REFUSED = /channel open failure/i

function commandLine(command: string, { loginShell, bashScript }: SshExecOptions): string {
  if (bashScript) return `bash -c 'echo ${Buffer.from(command).toString('base64')} | base64 -d | bash'`
  return loginShell === false ? command : `bash -lc ${shellQuoteSingle(command)}`
}

export function createSshCommands({ requireConnection, log }: SshCommandsDeps) {
  // Several servers refuse channels that are opened at the same moment, so commands run one after another.
  let queue: Promise<unknown> = Promise.resolve()

  function exec(command: string, cwd?: string | null, timeoutMs?: number, options: SshExecOptions = {}) {
    const line = commandLine(inFolder(command, cwd), options)
    const result = queue.then(() => runWithRetries(line, clampExecTimeoutMs(timeoutMs)))
    queue = result.catch(() => {}) // the next one runs all the same
    return result
  }

  async function runWithRetries(line: string, timeoutMs: number): Promise<SshExecResult> {
    for (let tries = 1; ; tries++) {
      try {
        return await run(line, timeoutMs)
      } catch (error) {
        if (tries === MAX_TRIES || !CHANNEL_REFUSED.test((error as Error).message)) throw error
        await sleep(tries * RETRY_STEP_MS)
      }
    }
  }

  async function run(line: string, timeoutMs: number): Promise<SshExecResult> {
    const { client } = requireConnection()
    let timer: NodeJS.Timeout | undefined
    let channel: ClientChannel | undefined
    let timedOut = false
    try {
      return await new Promise<SshExecResult>((resolve, reject) => {
        timer = setTimeout(() => {
          timedOut = true
          reject(timeoutFailure(timeoutMs))
        }, timeoutMs)
        client.exec(line, (error, opened) => {
          if (error) return reject(error)
          channel = opened
          if (timedOut) return closeQuietly(opened) // its output would pile up unread
          // The events of a short command may follow at once, so nothing is awaited before this.
          settle(opened).then(resolve, reject)
        })
      })
    } finally {
      clearTimeout(timer)
      if (channel) closeQuietly(channel)
    }
  }

  async function settle(channel: ClientChannel): Promise<SshExecResult> {
    const { code, ...end } = await attachExecSettlement(
      { out: channel, err: channel.stderr, life: channel },
      { accumulate: true, maxChars: EXEC_OUTPUT_MAX_CHARS },
    )
    if (end.settledBy === 'exit') log('ssh exec: 已按 exit-status 收尾（后台进程仍持有输出管道，未等 channel close）')
    if (code !== null) return { code, ...end }
    // A cut connection or a signal: half the output must not pass for a success.
    throw codedError('SSH_EXEC_UNKNOWN_STATUS', '远程命令通道已关闭，但没有收到 exit-status（无法判断是否执行成功）', {
      ...end,
      retryable: false,
      suggestedFix:
        '结果未知，不代表没执行：先去远端确认实际状态（文件在不在 / 进程跑没跑 / 输出有没有副作用），再决定是否需要重跑。',
    })
  }

  return {
    /** Queued behind the commands called before; the time-out starts when its turn comes. */
    exec,

    execScript: (script: string, timeoutMs?: number) => exec(script, null, timeoutMs, { bashScript: true }),

    async openShell(options: SshShellOptions = {}): Promise<SshShellHandle> {
      const { client } = requireConnection()
      const { onData, onExit } = options
      const cwd = options.cwd ? normalizeRemotePath(options.cwd) : ''
      const line = cwd ? `bash -lc ${shellQuoteSingle(inFolder('exec bash -l', cwd))}` : 'bash -l'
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
          opened.once('close', (code: unknown) => onExit?.(typeof code === 'number' ? code : null))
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

function timeoutFailure(timeoutMs: number): Error {
  return codedError('SSH_EXEC_TIMEOUT', `远程命令超时（${timeoutMs}ms）`, {
    retryable: false,
    suggestedFix:
      `远程命令超过 ${timeoutMs}ms 仍未结束（不是「没启动」：整条命令链还在前台跑，常见于命令自己没退出、或父进程在等子进程）。` +
      '要后台常驻请用 detached=true；要长输出请缩小范围（head -n / tail -n / -m 条数）。不要在同一条命令上重复重试。',
  })
}
