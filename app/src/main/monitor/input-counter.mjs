// A process that counts the whole desktop's key presses and clicks, and prints lines of "<presses> <clicks>". Which key
// it was never leaves it, nor the rhythm of the typing. It stands alone because the hook takes its process down with
// the display, and is no TypeScript because stripping types would cost more memory than all the rest of it.
import { uIOhook } from 'uiohook-napi'

const PRINT_DELAY_MS = 500

let presses = 0
let clicks = 0

function print() {
  process.stdout.write(`${presses} ${clicks}\n`)
  presses = clicks = 0
}

function printSoon() {
  if (presses + clicks === 1) setTimeout(print, PRINT_DELAY_MS)
}

uIOhook.on('keydown', () => {
  presses++
  printSoon()
})
uIOhook.on('mousedown', () => {
  clicks++
  printSoon()
})
uIOhook.start()
print() // says that the hook is in place

// The input ends when the program does, also by a crash. An orderly exit would wait for the hook's thread.
process.stdin.on('close', () => process.kill(process.pid, 'SIGKILL')).resume()
