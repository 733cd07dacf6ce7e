// Starts a program with real pipes. What Node.js makes for one are sockets, and on Linux nothing can open those by name:
// `echo >/dev/stderr` fails in them.
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { closeSync } from 'node:fs'
import { Socket } from 'node:net'
import type { Readable, Writable } from 'node:stream'
import { loadKoffi } from '../shell/windows/native.ts'

const O_CLOEXEC = 0o2000000

export interface PipedProcess {
  child: ChildProcess
  /** Null unless the program is to have an input. */
  stdin: Writable | null
  out: Readable
  err: Readable
  /** Brings the exit, close and error events. The child's own `close` may come before the end of the output. */
  life: EventEmitter
}

interface Pipe {
  read: number
  write: number
}

let pipe2: ((ends: number[], flags: number) => number) | null | undefined

function findPipe2() {
  if (process.platform !== 'linux') return null
  try {
    return loadKoffi().load(null).func('int pipe2(_Out_ int *ends, int flags)')
  } catch {
    return null // an SSH host doesn't have the library, and gets sockets
  }
}

/** Programs that are started meanwhile don't inherit it. */
function makePipe(): Pipe | null {
  if (pipe2 === undefined) pipe2 = findPipe2()
  const ends = [-1, -1]
  return pipe2?.(ends, O_CLOEXEC) === 0 ? { read: ends[0]!, write: ends[1]! } : null
}

const closeAll = (...ends: (number | undefined)[]) => {
  for (const end of ends) if (end !== undefined) closeSync(end)
}

export function startOnPipes(
  program: string,
  words: readonly string[],
  { hasInput = false, ...options }: SpawnOptions & { hasInput?: boolean },
): PipedProcess {
  const [out, err, input] = [makePipe(), makePipe(), hasInput ? makePipe() : null]
  if (!out || !err || (hasInput && !input)) {
    for (const pipe of [out, err, input]) closeAll(pipe?.read, pipe?.write)
    const child = spawn(program, words, { ...options, stdio: [hasInput ? 'pipe' : 'ignore', 'pipe', 'pipe'] })
    return { child, stdin: child.stdin, out: child.stdout!, err: child.stderr!, life: child }
  }
  try {
    const child = spawn(program, words, { ...options, stdio: [input?.read ?? 'ignore', out.write, err.write] })
    const [stdout, stderr] = [out, err].map(({ read }) => new Socket({ fd: read, readable: true, writable: false }))
    const stdin = input && new Socket({ fd: input.write, readable: false, writable: true })
    return { child, stdin, out: stdout!, err: stderr!, life: lifeOf(child, [stdout!, stderr!]) }
  } catch (error) {
    closeAll(out.read, err.read, input?.write)
    throw error
  } finally {
    closeAll(out.write, err.write, input?.read)
  }
}

function lifeOf(child: ChildProcess, outputs: Socket[]): EventEmitter {
  const life = new EventEmitter()
  child.on('exit', (code, signal) => life.emit('exit', code, signal))
  child.on('error', (error) => life.emit('error', error))
  const ends = [child, ...outputs].map((end) => new Promise<unknown>((resolve) => end.once('close', resolve)))
  void Promise.all(ends).then(([code]) => life.emit('close', code))
  return life
}
