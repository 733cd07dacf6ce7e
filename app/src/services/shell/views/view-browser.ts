// The running browser of a partition: it holds the views that were asked for and no other page, and takes their downloads.

import { EventEmitter } from 'node:events'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { Session } from '../browser/link.ts'
import type { BrowserProcess } from '../browser/process.ts'
import type { AppWindow } from '../shell.ts'
import { createView, type ViewOptions } from './view.ts'

const START_WAIT_MS = 30_000
const COOKIE_WAIT_MS = 5000
const PAGES = [{ type: 'page' }]

export interface DownloadEvents {
  progress: [bytes: { receivedBytes: number; totalBytes: number }]
  /** The file is the listener's to take. Null: it was not completed. */
  ended: [file: string | null]
}

export type Download = EventEmitter<DownloadEvents> & { url: string; suggestedName: string }

export interface ViewBrowserDeps {
  downloadDir: string
  window(): AppWindow | undefined
  onDownload(download: Download): void
  /** Keeps the browser running until the answered function is called. */
  hold(): () => void
}

export type ViewBrowser = Awaited<ReturnType<typeof serveViews>>

function takeDownloads({ root, ended }: BrowserProcess, { downloadDir, onDownload, hold }: ViewBrowserDeps) {
  const underWay = new Map<string, Download>()
  rmSync(downloadDir, { recursive: true, force: true })
  root.tell('Browser.setDownloadBehavior', { behavior: 'allowAndName', downloadPath: downloadDir, eventsEnabled: true })
  root.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename: suggestedName }) => {
    const download = Object.assign(new EventEmitter<DownloadEvents>(), { url, suggestedName })
    underWay.set(guid, download.once('ended', hold()))
    onDownload(download)
  })
  root.on('Browser.downloadProgress', ({ guid, state, receivedBytes, totalBytes }) => {
    const download = underWay.get(guid)
    download?.emit('progress', { receivedBytes, totalBytes })
    if (state !== 'inProgress' && underWay.delete(guid))
      download?.emit('ended', state === 'completed' ? join(downloadDir, guid) : null)
  })
  void ended.then(() => {
    for (const download of underWay.values()) download.emit('ended', null)
  })
}

export async function serveViews(launched: BrowserProcess, deps: ViewBrowserDeps) {
  const { root, ended, close } = launched
  const lives = new Map<string, AbortController>()
  /** Attached, and not yet known to be one that we asked for. */
  const arrivals = new Map<string, Session>()
  let opening = 0
  /** An empty window that stays: with its last one the browser drops every cookie that has no expiry. */
  let anchor: Promise<unknown> | undefined

  /** Closed while it waits, a pop-up would hang the page that opened it; so it runs, with its requests held. */
  function closePopups() {
    if (opening) return
    for (const [targetId, session] of arrivals) {
      session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
      session.tell('Runtime.runIfWaitingForDebugger')
      root.tell('Target.closeTarget', { targetId })
    }
    arrivals.clear()
  }

  async function openTarget() {
    opening++
    try {
      const { targetId } = await root.send('Target.createTarget', { url: 'about:blank', newWindow: true })
      const session = arrivals.get(targetId)
      if (!session) throw codedError('BROWSER_GONE', '浏览器视图不可用')
      arrivals.delete(targetId)
      return { id: targetId, session }
    } finally {
      opening--
      closePopups()
    }
  }

  async function newView(options: ViewOptions) {
    anchor ??= openTarget()
    const [target] = await Promise.all([openTarget(), anchor])
    const life = new AbortController()
    const release = deps.hold()
    lives.set(target.id, life)
    life.signal.addEventListener('abort', () => {
      lives.delete(target.id)
      root.tell('Target.closeTarget', { targetId: target.id })
      release()
    })
    return createView(target, { ...options, browser: launched, window: deps.window(), life })
  }

  root.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    arrivals.set(targetInfo.targetId, launched.session(sessionId))
    closePopups()
  })
  root.on('Target.detachedFromTarget', ({ targetId }) => lives.get(targetId)?.abort('closed'))
  root.on('Target.targetCrashed', ({ targetId }) => lives.get(targetId)?.abort('crashed'))
  void ended.then(() => {
    for (const life of lives.values()) life.abort('crashed')
  })
  takeDownloads(launched, deps)
  root.tell('Target.setDiscoverTargets', { discover: true, filter: PAGES })
  const attaching = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: PAGES }
  await withTimeout(root.send('Target.setAutoAttach', attaching), START_WAIT_MS).catch(async () => {
    await close()
    throw codedError('BROWSER_GONE', `浏览器无法启动：${await ended}`)
  })

  const readCookies = async () => (await withTimeout(root.send('Storage.getCookies'), COOKIE_WAIT_MS)).cookies
  return { root, ended, close, newView, readCookies }
}
