// Standard output belongs to the program's results: replies, events and what a command was asked for.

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
    return stdout.write(text)
  },
}

/** Standard error. Where a terminal shows both, no log line goes on in the middle of a reply's line. */
export const logStream = {
  write(text: string) {
    const isShared = stdout.isTTY && process.stderr.isTTY
    if (isShared && replyIsOpen) replyStream.write('\n')
    return process.stderr.write(text)
  },
}
