// One process of the browser: starts it with its debugging pipe, and ends it.

import { spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { findBrowser } from './find-browser.ts'
import { createLink } from './link.ts'
import { browserEnvironment, dropForeignLock, keepStorage } from './profile.ts'

const CLOSE_WAIT_MS = 2000
const STDERR_TAIL = 600

export type BrowserProcess = ReturnType<typeof launchBrowser>

export function launchBrowser(profileDir: string, flags: string[]) {
  dropForeignLock(profileDir)
  keepStorage(profileDir)
  // In a group of its own, so that Ctrl-C reaches only us and the browser ends in order. It ends when the pipes close.
  const child = spawn(findBrowser(), ['--remote-debugging-pipe', ...flags], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: browserEnvironment(profileDir),
    detached: process.platform !== 'win32',
  })
  const link = createLink(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const root = link.session()
  let lastWords = ''

  child.stderr?.on('data', (bytes: Buffer) => {
    lastWords = (lastWords + bytes).slice(-STDERR_TAIL)
  })
  const exited = new Promise<string>((resolve) => {
    child.once('error', (error) => resolve(error.message))
    child.once('exit', (code, signal) => resolve(signal ?? `exit ${code} ${code ? oneLine(lastWords) : ''}`.trim()))
  })

  /** Settles with what is known of the reason, once nothing of the browser runs any more. */
  const ended = Promise.race([link.closed, exited]).then(async () => {
    await withTimeout(exited, CLOSE_WAIT_MS, { mode: 'null' })
    kill()
    return exited
  })

  function kill() {
    try {
      if (child.pid && process.platform !== 'win32') process.kill(-child.pid, 'SIGKILL')
      else child.kill('SIGKILL')
    } catch {
      // Nothing of its group is left.
    }
  }

  /** What was started is the browser, unless it is a script that has started it as a child. */
  async function isProcess(pid: number): Promise<boolean> {
    if (pid === child.pid) return true
    const answer = await root.send('SystemInfo.getProcessInfo').catch(() => null)
    return answer?.processInfo.some(({ id }) => id === pid) ?? false
  }

  /** In order where it can: a kill loses the last writes to the pages' storage. */
  async function close() {
    root.tell('Browser.close')
    if ((await withTimeout(exited, CLOSE_WAIT_MS, { mode: 'null' })) === null) kill()
    await ended
  }

  return { root, session: link.session, ended, isProcess, close }
}
