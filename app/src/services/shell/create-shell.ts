// The shell on an installed browser: keeps one running, and the program's window in it.

import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { BROWSER_PROFILE_DIR } from '../../foundation/home/user-data-dir.ts'
import { createAppWindow } from './app-window.ts'
import { type Browser, startBrowser } from './browser/browser.ts'
import { createChannels } from './channels.ts'
import { createContent } from './content.ts'
import type { FloatingOptions, OpenSurface } from './floating/floating.ts'
import { createPlatform } from './platform.ts'
import type { Shell, ShellOptions, WindowOptions } from './shell.ts'
import { createPartition, type Partition, type PartitionOptions } from './views/partition.ts'
import { ORIGIN } from './wire.ts'

/** The browser of a killed run holds the profile for about two seconds more. */
const RESTART_DELAYS_MS = [0, 500, 1000, 2000]
/** A browser that has lived this long starts the count anew. */
const SOUND_LIFE_MS = 30_000

/**
 * The first browser is started before this returns, because `keepBrowserRunning` and `runBrowser`
 * run without a pause up to the wait for its end. A window opened right afterwards therefore finds
 * `browser` set.
 */
export function createShell({ userData, content: files, windowSize, disableGpu, log, onFailure }: ShellOptions): Shell {
  const windowless = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  const platform = createPlatform(windowless, log)
  const channels = createChannels(log)
  const content = createContent(files)
  let entry: ReturnType<typeof createAppWindow> | undefined
  const quitting = new AbortController()
  const partitions = new Map<string, Partition>()
  let browser: Browser | null = null
  /** The one that runs, or the next. */
  let nextBrowser = Promise.withResolvers<Browser>()

  // Runs browsers one after another until `quit`. Four quick losses in a row are followed by waits
  // of 0, 500, 1000 and 2000 ms; the fifth finds no delay at index 4 and throws, which reaches
  // `onFailure`.
  async function keepBrowserRunning() {
    if (process.getuid?.() === 0) log.warn('以 root 身份运行：浏览器沙箱已关闭')
    for (let losses = 0; ; losses++) {
      const startedAt = performance.now()
      const reason = await runBrowser()
      if (quitting.signal.aborted) return
      // After a long life the loss counts as the first again: the delay is 0, and the loop then
      // goes on to 1.
      if (performance.now() - startedAt > SOUND_LIFE_MS) losses = 0
      const delay = RESTART_DELAYS_MS[losses]
      if (delay === undefined) throw new Error(`浏览器无法启动：${reason}`)
      log.error(`浏览器进程已退出，正在重新启动: ${reason}`)
      // Quitting rejects this wait at once, which ends the loop; the final `catch` swallows that
      // rejection.
      await sleep(delay, undefined, { signal: quitting.signal })
    }
  }

  async function runBrowser(): Promise<string> {
    const started = startBrowser({
      profileDir: join(userData, BROWSER_PROFILE_DIR),
      windowSize,
      windowless,
      disableGpu,
    })
    browser = started
    nextBrowser.resolve(started)
    // Every other permission is refused without a question.
    started.root.tell('Browser.setPermission', {
      origin: ORIGIN,
      permission: { name: 'microphone' },
      setting: 'granted',
    })
    // At the first start there is no entry and this does nothing. After a loss it brings the same
    // window back in the new browser.
    openIn(started)
    const reason = await started.ended
    browser = null
    // The used promise is replaced as soon as the browser has ended, so that whoever asks from now
    // on waits for the next browser and does not get the dead one.
    nextBrowser = Promise.withResolvers()
    entry?.release()
    return reason
  }

  function openIn(running: Browser) {
    entry?.open(running).catch((error) => {
      if (quitting.signal.aborted) return
      log.error(`窗口打开失败: ${messageOf(error)}`)
      return running.close() // the next one tries again
    })
  }

  // `entry` is never cleared, so a second call throws for the whole life of the shell. Without a
  // running browser the window is only noted, and `runBrowser` opens it later.
  function openWindow(options: WindowOptions) {
    if (entry) throw new Error('The shell has one window')
    entry = createAppWindow(options, { channels, content, log, windowless, platform })
    if (browser) openIn(browser)
    return entry.window
  }

  // The floating window's code is loaded at first use. Between two browsers the call waits for the
  // next one.
  const floatingOn = (openSurface: OpenSurface) => async (options: FloatingOptions) => {
    const { openFloatingWindow } = await import('./floating/floating-window.ts')
    return openFloatingWindow(options, { browser: await nextBrowser.promise, content, openSurface, log })
  }

  // One partition exists per name: while it lives, a further call returns it and ignores the new
  // options. The profile's folder must exist already, or `realpathSync` throws.
  function partition(name: string, options: PartitionOptions) {
    // The real path of the window's profile: the browser may not see the link to it.
    const ownProfile = realpathSync(join(userData, BROWSER_PROFILE_DIR))
    // Characters other than letters, digits, underscore and hyphen cannot shape the path:
    // `persist:web` becomes `persist_web`.
    const profileDir = join(ownProfile, 'partitions', name.replace(/[^\w-]/g, '_'))
    const onRemoved = () => partitions.delete(name)
    // Looked up at each call, since a partition may be made before the window is.
    const window = () => entry?.window
    return partitions.getOrInsertComputed(name, () =>
      createPartition({ ...options, profileDir, disableGpu, window, onRemoved, quitting: quitting.signal }),
    )
  }

  // The signal goes first: `keepBrowserRunning` must see it when the browser ends, or it would
  // start another.
  async function quit() {
    quitting.abort()
    entry?.release()
    platform.dispose()
    await Promise.all([browser?.close(), ...partitions.values().map(({ stop }) => stop())])
  }

  keepBrowserRunning().catch((error) => quitting.signal.aborted || onFailure(error))

  return {
    channels,
    desktop: platform.desktop,
    openWindow,
    openFloating: platform.openSurface && floatingOn(platform.openSurface),
    partition,
    serveScheme: content.serveScheme,
    quit,
  }
}
