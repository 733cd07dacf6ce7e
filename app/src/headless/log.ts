// The headless program's log: one line a message on standard error, since standard output belongs to results.
import { EventEmitter } from 'node:events'

const LEVELS = { error: 0, warn: 1, info: 2, debug: 3 } as const
export type LogLevel = keyof typeof LEVELS

export interface LoggerOptions {
  level?: unknown
  stream?: { write(text: string): unknown }
  prefix?: string
  now?: () => Date
}
export type HeadlessLogger = ReturnType<typeof createLogger>

export function normalizeLevel(level?: unknown): LogLevel {
  const name = String(level ?? '')
    .trim()
    .toLowerCase()
  return Object.hasOwn(LEVELS, name) ? (name as LogLevel) : 'info'
}

/** Both shapes that services expect: a function of one text, and an object with a method for each level. */
export function createLogger({
  level: wanted,
  stream = process.stderr,
  prefix = 'zolvar-headless',
  now = () => new Date(),
}: LoggerOptions = {}) {
  const level = normalizeLevel(wanted)
  // A closed pipe is reported as an event, which would end the process if nobody listened.
  if (stream instanceof EventEmitter && !stream.listeners('error').includes(ignoreWriteError)) {
    stream.on('error', ignoreWriteError)
  }

  const writer = (name: LogLevel) => (message?: unknown) => {
    if (LEVELS[name] > LEVELS[level]) return
    try {
      stream.write(`[${prefix}] ${now().toISOString()} ${name.toUpperCase()} ${String(message ?? '')}\n`)
    } catch {
      // A log line is not worth the caller's work.
    }
  }
  const info = writer('info')
  return Object.assign((message?: unknown) => info(message), {
    error: writer('error'),
    warn: writer('warn'),
    info,
    debug: writer('debug'),
    level,
    isDebug: () => level === 'debug',
  })
}

function ignoreWriteError() {}
