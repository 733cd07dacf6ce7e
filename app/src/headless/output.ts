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

const DISK_FULL = /ENOSPC|EDQUOT|database or disk is full/

/** One line for what somebody can mend. Only a fault of the program's own shows where it happened. */
export function reportFailure(error: unknown, log: HeadlessLogger) {
  const message = messageOf(error)
  if (DISK_FULL.test(`${codeOf(error)} ${message}`)) logStream.write(`磁盘空间不足，请腾出空间后重试：${message}\n`)
  else if (fieldsOf(error).userSafe || /^(?!ERR_)./.test(codeOf(error))) logStream.write(`${message}\n`)
  else return log.error(stackOf(error))
  log.debug(stackOf(error))
}
