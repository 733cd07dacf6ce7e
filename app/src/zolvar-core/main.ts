// zolvar-core: makes the model calls, keeps the runs and owns the session ledger. The host starts it as a child and
// speaks with it in lines of JSON over standard input and output.
import { createLineSplitter } from '../foundation/base/line-splitter.ts'
import { createDispatch } from './dispatch.ts'
import { createMethods } from './methods.ts'

/** The host kills the core 5 s after asking it to end. */
const LAST_REQUESTS_MS = 3000
/** The host may have been told to end by the same signal, and has its last words stored before it hangs up. */
const LAST_WORDS_MS = 4000

const log = (line: string) => void process.stderr.write(`${line}\n`)

// Each write wakes the host, so what is said in one go leaves in one.
let unsent = ''

function write(line: string): void {
  if (!unsent) process.nextTick(sendNow)
  unsent += line
}

function sendNow(): void {
  if (unsent) process.stdout.write(unsent)
  unsent = ''
}

const { receive, idle, ...host } = createDispatch({ findMethod: (method) => methods.find(method), write, log })
const methods = createMethods({ ...host, log })

let ending = false

/** Ends the model calls, lets the store finish what it was given, and leaves. */
async function end(): Promise<void> {
  if (ending) return
  ending = true
  const timeUp = new Promise((resolve) => setTimeout(resolve, LAST_REQUESTS_MS))
  // Lines that the host wrote just before may still wait in the pipe.
  await new Promise((resolve) => setImmediate(resolve))
  await Promise.race([methods.stopModelCalls().then(idle), timeUp])
  methods.closeStore()
  sendNow()
  process.exit(0)
}

process.stdin.setEncoding('utf8')
process.stdin.on('data', createLineSplitter(receive))
process.stdin.on('end', end) // the host is gone
process.stdout.on('error', end)
process.stderr.on('error', () => {}) // nobody reads the log any more
process.on('SIGTERM', () => setTimeout(end, LAST_WORDS_MS))
// A Ctrl+C in the terminal, and its end, reach the whole process group; the host decides what they stop.
for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {})
