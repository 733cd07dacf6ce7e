// Standard output belongs to the program's results: replies, events and what a command was asked for.

/** The true standard output, also after `reserveStdout`. */
export const stdout: NodeJS.WriteStream = process.stdout

/** From now on everybody else's standard output, `console.log` included, is standard error. */
export function reserveStdout() {
  stdout.on('error', () => {}) // whoever read the results is gone; the work goes on
  Object.defineProperty(process, 'stdout', { configurable: true, get: () => process.stderr })
}
