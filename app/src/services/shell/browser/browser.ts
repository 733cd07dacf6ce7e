// One process of the browser: starts it, opens its pages, and ends it.

import { type ChildProcess, spawn } from 'node:child_process'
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

/** A page in a window of its own. It waits until it is told to run. */
export interface Target {
  id: string
  session: Session
  /** Its window was closed while the browser lives on. */
  onClosed(listener: () => void): void
}

export type Browser = ReturnType<typeof startBrowser>

export function startBrowser(options: ProfileOptions) {
  const program = findBrowser()
  const flags = browserFlags(options)
  prepareProfile(options.profileDir)
  // In a group of its own, so that Ctrl-C reaches only us and the browser ends in order. It ends when the pipes close.
  const child = spawn(program, [...flags, '--remote-debugging-pipe', '--no-startup-window'], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: browserEnvironment(),
    detached: process.platform !== 'win32',
  })
  const link = createLink(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const root = link.session()
  const launchers = new Set<ChildProcess>()
  const awaitedPages: ((target: Target) => void)[] = []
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
    // One that finds no browser to hand over to would become one itself, and hold the profile.
    for (const launcher of launchers) launcher.kill('SIGKILL')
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
    const take = awaitedPages.shift()
    if (!take) {
      // Closed while it waits, it would hang the page that opened it.
      session.tell('Runtime.runIfWaitingForDebugger')
      root.tell('Target.closeTarget', { targetId })
      return
    }
    const onClosed = (listener: () => void) =>
      root.on('Target.detachedFromTarget', (detached) => detached.sessionId === sessionId && listener())
    take({ id: targetId, session, onClosed })
  })
  root.tell('Target.setDiscoverTargets', { discover: true, filter: PAGES })
  const ready = root.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: PAGES,
  })
  ready.catch(() => {}) // heard as its end

  /** A window without tabs and address bar is had only from the command line; a second launch hands that over. */
  function launchWindow(title: string) {
    const blank = `data:text/html,<title>${encodeURIComponent(title)}</title><body bgcolor=black>`
    const launcher = spawn(program, [...flags, `--app=${blank}`], { stdio: 'ignore' })
    launchers.add(launcher)
    for (const end of ['exit', 'error']) launcher.once(end, () => launchers.delete(launcher))
  }

  async function openPage(title: string): Promise<Target> {
    await ready
    const opened = new Promise<Target>((resolve) => awaitedPages.push(resolve))
    if (options.windowless) root.tell('Target.createTarget', { url: 'about:blank', newWindow: true })
    else launchWindow(title)
    const lost = ended.then((reason) => Promise.reject(new Error(reason)))
    return withTimeout(Promise.race([opened, lost]), OPEN_WAIT_MS)
  }

  async function processId(): Promise<number> {
    const { processInfo } = await root.send('SystemInfo.getProcessInfo')
    return processInfo.find(({ type }) => type === 'browser')?.id ?? 0
  }

  /** In order where it can: a kill loses the last writes to the pages' storage. */
  async function close() {
    root.tell('Browser.close')
    if ((await withTimeout(exited, CLOSE_WAIT_MS, { mode: 'null' })) === null) kill()
    await ended
  }

  return { root, ended, openPage, processId, close }
}
