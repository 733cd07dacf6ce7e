// Standard output belongs to the program's results: replies, events and what a command was asked for.

import { printable } from '../foundation/base/printable.ts'
import { codeOf, fieldsOf, messageOf, stackOf } from '../foundation/base/unknown-value.ts'
import type { HeadlessLogger } from './log.ts'

/** The true standard output, also after `reserveStdout`. */
export const stdout: NodeJS.WriteStream = process.stdout

let failure: NodeJS.ErrnoException | null = null

/** Why results are missing that somebody may still wait for: a full disk, for instance. */
export const stdoutFailure = () => failure

/** From now on everybody else's standard output, `console.log` included, is standard error. */
export function reserveStdout() {
  stdout.on('error', (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EPIPE') failure = error // else whoever read the results is gone; the work goes on
  })
  Object.defineProperty(process, 'stdout', { configurable: true, get: () => process.stderr })
}

let replyIsOpen = false

/** Takes a reply piece by piece. */
export const replyStream = {
  write(text: string) {
    replyIsOpen = !text.endsWith('\n')
    return stdout.write(stdout.isTTY ? printable(text) : text)
  },
  /** Ends a line that was begun. */
  end() {
    if (replyIsOpen) replyStream.write('\n')
  },
}

/** Standard error. Where a terminal shows both, no log line goes on in the middle of a reply's line. */
export const logStream = {
  write(text: string) {
    const isShared = stdout.isTTY && process.stderr.isTTY
    if (isShared) replyStream.end()
    return process.stderr.write(printable(text))
  },
}

/** What somebody at the terminal can mend. Elsewhere these words, which name places of this machine, are for the log. */
const MENDABLE: ReadonlySet<string> = new Set(['CORE_UNAVAILABLE', 'CORE_START_FAILED', 'SESSION_NOT_FOUND'])
const FULL_OR_DAMAGED = /ENOSPC|EDQUOT|database or disk is full|会话账本打不开/

/** One line for what the user can mend. A fault of the program's own is logged with where it happened: false. */
export function reportFailure(error: unknown, log: HeadlessLogger): boolean {
  const message = messageOf(error)
  const isForUser =
    fieldsOf(error).userSafe === true ||
    MENDABLE.has(codeOf(error)) ||
    FULL_OR_DAMAGED.test(`${codeOf(error)} ${message}`)
  if (isForUser) logStream.write(`${message}\n`)
  else log.error(stackOf(error))
  return isForUser
}
