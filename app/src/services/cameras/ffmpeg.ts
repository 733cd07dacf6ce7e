// Finds ffmpeg, and runs it or a program of its family for a limited time.
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { isFile } from '../../foundation/base/is-file.ts'
import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { getStopOfCall } from '../../foundation/core-client/run-cancel.ts'
import { startChild } from '../commands/child-process.ts'

const DEFAULT_TIMEOUT_MS = 15_000
const SHORTEST_TIMEOUT_MS = 1000
const SUFFIXES = process.platform === 'win32' ? ['.exe', '.cmd', ''] : ['']

export interface FfmpegRunOptions {
  timeoutMs?: number
}

export interface FfmpegRunResult {
  /** -1: it did not start, or was ended. */
  code: number
  stdout: Buffer
  stderr: string
  timedOut: boolean
}

/** Empty when there is none. */
export function resolveFfmpegPath(env: NodeJS.ProcessEnv = process.env): string {
  const named = trimmed(env['ZOLVAR_FFMPEG'])
  if (named && existsSync(named)) return named
  const dirs = (env['PATH'] ?? '').split(delimiter).filter(Boolean)
  return dirs.flatMap((dir) => SUFFIXES.map((suffix) => join(dir, `ffmpeg${suffix}`))).find(isFile) ?? ''
}

/** Never fails. A stop ends it too: no camera or microphone stays on for a run that was stopped. */
export async function runFfmpeg(
  program: string,
  args: readonly string[],
  { timeoutMs = 0 }: FfmpegRunOptions = {},
): Promise<FfmpegRunResult> {
  const output: Buffer[] = []
  const errors: Buffer[] = []
  const stop = getStopOfCall()
  const ended = new AbortController()
  let timedOut = false
  let timer: NodeJS.Timeout | undefined
  try {
    stop?.throwIfAborted()
    const child = startChild(program, args)
    const kill = () => void child.kill('SIGKILL') // one that waits for a device heeds no gentler signal
    stop?.addEventListener('abort', kill, { signal: ended.signal })
    const closed = new Promise<number | null>((resolve, reject) => child.once('close', resolve).once('error', reject))
    child.stdin.end()
    child.stdout.on('data', (bytes: Buffer) => output.push(bytes))
    child.stderr.on('data', (bytes: Buffer) => errors.push(bytes))
    const end = () => {
      timedOut = true
      kill()
    }
    timer = setTimeout(end, Math.max(SHORTEST_TIMEOUT_MS, Math.floor(timeoutMs) || DEFAULT_TIMEOUT_MS))
    const code = (await closed) ?? -1
    return { code, stdout: Buffer.concat(output), stderr: Buffer.concat(errors).toString(), timedOut }
  } catch (error) {
    return { code: -1, stdout: Buffer.alloc(0), stderr: messageOf(error), timedOut }
  } finally {
    clearTimeout(timer)
    ended.abort()
  }
}
