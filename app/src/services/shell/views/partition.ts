// Cookies and storage that last, in a folder of their own, and the windowless browser that runs on it while it is needed.

import { existsSync, mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { launchBrowser } from '../browser/process.ts'
import { quietFlags } from '../browser/profile.ts'
import type { Cookie, NewCookie } from '../browser/view-protocol.ts'
import type { AppWindow } from '../shell.ts'
import type { ViewOptions } from './view.ts'
import type { Download, ViewBrowser } from './view-browser.ts'

/** A browser is kept this long for the next tab or the next cookie. */
const IDLE_MS = 3000

export interface PartitionOptions {
  userAgent: string
  onDownload(download: Download): void
}

export interface PartitionDeps extends PartitionOptions {
  profileDir: string
  disableGpu?: boolean
  window(): AppWindow | undefined
  onRemoved(): void
  quitting: AbortSignal
}

export type Partition = ReturnType<typeof createPartition>

export function createPartition(deps: PartitionDeps) {
  const { profileDir } = deps
  let running: Promise<ViewBrowser> | null = null
  let stopped: Promise<unknown> = Promise.resolve()
  let holders = 0
  let idleTimer: NodeJS.Timeout | undefined
  /** As the last browser left them. Those without an expiry are on no disk, and a login must outlast a look elsewhere. */
  let lastCookies: Cookie[] | null = null

  async function start(): Promise<ViewBrowser> {
    // Loaded at first use: whatever the shell imports delays the window.
    const [{ serveViews }, scale] = await Promise.all([
      import('./view-browser.ts'),
      deps.window()?.scaleFactor(),
      stopped,
    ])
    if (deps.quitting.aborted) throw codedError('BROWSER_GONE', '浏览器窗口已关闭')
    mkdirSync(profileDir, { recursive: true, mode: 0o700 })
    const launched = launchBrowser(profileDir, [
      ...quietFlags(deps),
      '--headless=new',
      '--no-startup-window',
      `--user-agent=${deps.userAgent}`,
      `--screen-info={1920x1080 devicePixelRatio=${scale ?? 1}}`,
    ])
    const browser = await serveViews(launched, { ...deps, downloadDir: join(profileDir, 'Downloads'), hold })
    const cookies = lastCookies?.filter(({ expires }) => expires < 0).map(({ expires: _, ...cookie }) => cookie)
    if (cookies?.length) browser.root.tell('Storage.setCookies', { cookies })
    lastCookies = null
    return browser
  }

  function browser(): Promise<ViewBrowser> {
    if (running) return running
    const starting = start()
    const forget = () => {
      if (running === starting) running = null
    }
    starting.then(({ ended }) => ended).then(forget, forget)
    running = starting
    return starting
  }

  /** The next use starts another. */
  function stop() {
    clearTimeout(idleTimer)
    if (!running) return stopped
    stopped = running
      .then(async ({ readCookies, close }) => {
        lastCookies = await readCookies().catch(() => null)
        await close()
      })
      .catch(() => {}) // it never started
    running = null
    return stopped
  }

  /** Keeps the browser running until the answered function is called. */
  function hold() {
    holders++
    clearTimeout(idleTimer)
    return () => {
      if (--holders === 0) idleTimer = setTimeout(stop, IDLE_MS).unref()
    }
  }

  function use<T>(work: (browser: ViewBrowser) => Promise<T>): Promise<T> {
    const release = hold()
    return browser().then(work).finally(release)
  }

  async function listCookies(): Promise<Cookie[]> {
    await stopped
    if (!running && !existsSync(profileDir)) return []
    if (running || !lastCookies) return use(({ readCookies }) => readCookies())
    return lastCookies.filter(({ expires }) => expires < 0 || expires > Date.now() / 1000)
  }

  const setCookie = (cookie: NewCookie) => use(({ root }) => root.send('Storage.setCookies', { cookies: [cookie] }))

  return {
    newView: (options: ViewOptions) => use(({ newView }) => newView(options)),
    cookies: {
      list: listCookies,
      set: setCookie,
      remove: (cookie: Pick<Cookie, 'name' | 'domain' | 'path'>) => setCookie({ ...cookie, value: '', expires: 1 }),
    },
    stop,
    /** With all that it has stored. */
    async remove() {
      await stop()
      await rm(profileDir, { recursive: true, force: true, maxRetries: 5 }) // the browser's helpers end after it
      deps.onRemoved()
    },
  }
}
