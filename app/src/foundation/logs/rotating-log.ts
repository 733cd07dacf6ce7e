// The one writer of growing log files: batched appends, rotation by renaming, bounded memory, no failure for the caller.
import {
  appendFileSync,
  close as closeFile,
  fstatSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  write as writeToFile,
} from 'node:fs'
import { dirname, resolve } from 'node:path'

export const DEFAULT_MAX_BYTES = 2 * 1024 * 1024
const DEFAULT_FLUSH_INTERVAL_MS = 250
const DEFAULT_MAX_BUFFER_CHARS = 256 * 1024
const SMALLEST_LIMIT = 1024
const IN_FLIGHT_WAIT_MS = 500
/** Conversations and terminal output stand in logs, some of them in folders that others can read. */
const PRIVATE = 0o600

export interface RotatingLogOptions {
  /** Size above which the file becomes the backup `.1`. */
  maxBytes?: number
  backups?: number
  /** 0 starts a flush at every write. */
  flushIntervalMs?: number
  maxBufferChars?: number
}
export type RotatingLog = ReturnType<typeof createRotatingLog>

const logs = new Map<string, RotatingLog>()
let exitFlushInstalled = false

/** One log for each path: later callers share it, and the options of the first stay in force. */
export function getRotatingLog(filePath: string, options: RotatingLogOptions = {}): RotatingLog | null {
  if (!filePath) return null
  installExitFlush()
  const path = resolve(filePath)
  let log = logs.get(path)
  if (!log) {
    log = createRotatingLog(path, options)
    logs.set(path, log)
  }
  return log
}

/** For those about to read the file, which lacks the newest lines until then. */
export function flushLog(filePath: string): boolean {
  const log = findLog(filePath)
  log?.flushSync()
  return !!log
}

export function closeLog(filePath: string): boolean {
  const log = findLog(filePath)
  if (!log) return false
  log.close()
  return logs.delete(log.filePath)
}

/** Empties the file and keeps it. Pending text is written first, or it would come back afterwards. */
export function truncateLog(filePath: string): boolean {
  if (!filePath) return false
  flushLog(filePath)
  try {
    mkdirSync(dirname(resolve(filePath)), { recursive: true })
    writeFileSync(filePath, '', { mode: PRIVATE })
    return true
  } catch {
    return false
  }
}

function findLog(filePath: string) {
  return filePath ? logs.get(resolve(filePath)) : undefined
}

function installExitFlush() {
  if (exitFlushInstalled) return
  exitFlushInstalled = true
  process.on('exit', () => {
    for (const log of logs.values()) log.flushSync()
  })
}

function createRotatingLog(filePath: string, options: RotatingLogOptions) {
  const maxBytes = Math.max(SMALLEST_LIMIT, Number(options.maxBytes) || DEFAULT_MAX_BYTES)
  const backups = Math.max(1, Math.floor(Number(options.backups) || 1))
  const interval = Number(options.flushIntervalMs ?? DEFAULT_FLUSH_INTERVAL_MS)
  const flushIntervalMs = Number.isNaN(interval) ? DEFAULT_FLUSH_INTERVAL_MS : interval
  const maxBufferChars = Math.max(SMALLEST_LIMIT, Number(options.maxBufferChars) || DEFAULT_MAX_BUFFER_CHARS)

  let buffer = ''
  let droppedChars = 0
  let closed = false
  let timer: NodeJS.Timeout | undefined
  let inFlight: { fd: number; sizeAfter: number } | undefined

  function write(text: string) {
    if (closed || !text) return
    buffer += text
    // Cutting at every write would copy the whole buffer each time.
    if (buffer.length > 2 * maxBufferChars) dropOldest()
    if (flushIntervalMs <= 0) flush()
    else timer ??= setTimeout(flush, flushIntervalMs).unref()
  }

  function dropOldest() {
    const excess = buffer.length - maxBufferChars
    if (excess <= 0) return
    buffer = buffer.slice(excess)
    droppedChars += excess
  }

  function takeBuffer() {
    dropOldest()
    const chunk = buffer
    buffer = ''
    return chunk
  }

  function prepareFile() {
    try {
      mkdirSync(dirname(filePath), { recursive: true })
    } catch {
      // The append meets the same failure.
    }
    rotateIfNeeded()
  }

  function rotateIfNeeded() {
    try {
      if (fileSize() <= maxBytes) return
      rmSync(`${filePath}.${backups}`, { force: true })
      for (let i = backups; i >= 1; i--) {
        const source = i === 1 ? filePath : `${filePath}.${i - 1}`
        if (statSync(source, { throwIfNoEntry: false })) renameSync(source, `${filePath}.${i}`)
      }
    } catch {
      // An oversized file is better than a lost line.
    }
  }

  function fileSize() {
    return statSync(filePath, { throwIfNoEntry: false })?.size ?? 0
  }

  function flush() {
    clearTimeout(timer)
    timer = undefined
    if (closed || inFlight || !buffer) return
    const chunk = Buffer.from(takeBuffer())
    prepareFile()
    let fd: number
    try {
      fd = openSync(filePath, 'a', PRIVATE)
      inFlight = { fd, sizeAfter: fstatSync(fd).size + chunk.length }
    } catch {
      return // the chunk is lost, the log goes on
    }
    writeToFile(fd, chunk, () => {
      inFlight = undefined
      closeFile(fd, () => {}) // a network drive may report a full disk only here
      flush()
    })
  }

  /** Lets a running append finish first: its lines are older, and at the process's end nobody else waits for it. */
  function settleInFlight() {
    if (!inFlight) return
    const pause = new Int32Array(new SharedArrayBuffer(4))
    const deadline = Date.now() + IN_FLIGHT_WAIT_MS
    while (fstatSync(inFlight.fd).size < inFlight.sizeAfter && Date.now() < deadline) Atomics.wait(pause, 0, 0, 1)
  }

  function flushSync() {
    try {
      settleInFlight()
      if (!buffer) return
      const chunk = takeBuffer()
      prepareFile()
      appendFileSync(filePath, chunk, { mode: PRIVATE })
    } catch {
      // The chunk is lost, the log goes on.
    }
  }

  function close() {
    closed = true
    clearTimeout(timer)
    flushSync()
  }

  function stats() {
    dropOldest()
    let size = 0
    try {
      size = fileSize()
    } catch {
      // An unreadable path counts as empty.
    }
    return { filePath, size, maxBytes, pendingChars: buffer.length, droppedChars }
  }

  return { filePath, write, flush, flushSync, close, stats }
}
