// One process of the browser: starts it with a window, and ends it. It also ends with its window.

import { spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { findBrowser } from './find-browser.ts'
import { createLink, type Session } from './link.ts'
import { browserEnvironment, browserFlags, type ProfileOptions, prepareProfile } from './profile.ts'

const OPEN_WAIT_MS = 30_000
const CLOSE_WAIT_MS = 2000
const PAGES = [{ type: 'page' }]
const STDERR_TAIL = 600
/** A window without tabs and address bar is had only from the command line, and not for `about:blank`. */
const FIRST_PAGE = '--app=data:text/html,<title>Zolvar Agent</title><body bgcolor=black>'

/** The page of the browser's window. */
export interface Target {
  id: string
  session: Session
}

export type Browser = ReturnType<typeof startBrowser>

export function startBrowser(options: ProfileOptions) {
  const program = findBrowser()
  const flags = browserFlags(options)
  prepareProfile(options.profileDir)
  // In a group of its own, so that Ctrl-C reaches only us and the browser ends in order. It ends when the pipes close.
  const child = spawn(program, [...flags, '--remote-debugging-pipe', FIRST_PAGE], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: browserEnvironment(),
    detached: process.platform !== 'win32',
  })
  const link = createLink(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const root = link.session()
  const firstPage = Promise.withResolvers<Target>()
  let hasPage = false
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

  root.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId } }) => {
    const session = link.session(sessionId)
    session.tell('Runtime.runIfWaitingForDebugger') // closed while it waits, it would hang the page that opened it
    if (hasPage) root.tell('Target.closeTarget', { targetId })
    else firstPage.resolve({ id: targetId, session })
    hasPage = true
  })
  root.tell('Target.setDiscoverTargets', { discover: true, filter: PAGES })
  root.tell('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: PAGES,
  })

  function page(): Promise<Target> {
    const lost = ended.then((reason) => Promise.reject(new Error(reason)))
    return withTimeout(Promise.race([firstPage.promise, lost]), OPEN_WAIT_MS)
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

  return { root, ended, page, isProcess, close }
}
