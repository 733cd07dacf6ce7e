// A browser's window under Windows. It keeps the system's frame; hiding it and knowing its state are ours.
import { setTimeout as sleep } from 'node:timers/promises'
import type { Frame, FrameOptions } from '../frame.ts'
import type { TakeFrame } from '../platform.ts'
import { claimTaskbarButton } from './app-id.ts'
import { GWL_EXSTYLE, loadWindows, SW, setExtendedStyle, WS_EX } from './user32.ts'

/** Of every browser of the family. Its menus and bubbles have it too, but no button to minimise them. */
export const BROWSER_WINDOW_CLASS = 'Chrome_WidgetWin_1'
const GWL_STYLE = -16
const WS_MINIMIZEBOX = 0x20000
const LWA_ALPHA = 2
const FIND_WAIT_MS = 3000
const FIND_POLL_MS = 15
/** Windows tells only a window's own process of what the user does with it. */
const STATE_POLL_MS = 400
const CHANGE_TAKES_MS = 60

type IsBrowser = (pid: number) => Promise<boolean>

/** The window is looked for from the browser's start on: at login it must be gone again at once. */
export function expectBrowserWindow(isBrowser: IsBrowser, options: FrameOptions, life: AbortSignal): TakeFrame {
  let giveUpAt = Number.POSITIVE_INFINITY
  const owners = new Map<number, Promise<boolean>>()
  const isOurs = (pid: number) => owners.getOrInsertComputed(pid, isBrowser)

  async function find() {
    for (; !life.aborted; await sleep(FIND_POLL_MS)) {
      const isLastLook = performance.now() > giveUpAt // this process may have stood still since the one before
      for (const { window, pid } of browserWindows()) if (await isOurs(pid)) return createFrame(window, options, life)
      if (isLastLook) break
    }
    return null
  }

  const found = find()
  return () => {
    giveUpAt = performance.now() + FIND_WAIT_MS
    return found
  }
}

function browserWindows() {
  const user32 = loadWindows()
  const next = (after: number) => user32.FindWindowExW(0, after, BROWSER_WINDOW_CLASS, null)
  const windows: { window: number; pid: number }[] = []
  for (let window = next(0); window; window = next(window)) {
    if (!user32.IsWindowVisible(window) || !(user32.GetWindowLongW(window, GWL_STYLE) & WS_MINIMIZEBOX)) continue
    const pid = new Uint32Array(1)
    user32.GetWindowThreadProcessId(window, pid)
    windows.push({ window, pid: pid[0] ?? 0 })
  }
  return windows
}

function createFrame(window: number, { shown, onChange }: FrameOptions, life: AbortSignal): Frame {
  const user32 = loadWindows()
  let hidden = false
  let maximised = false

  function refresh() {
    if (hidden || life.aborted || !user32.IsWindowVisible(window)) return
    const minimised = Boolean(user32.IsIconic(window))
    if (!minimised) maximised = Boolean(user32.IsZoomed(window))
    onChange({ shown: true, minimised, maximised, focused: user32.GetForegroundWindow() === window })
  }

  /** Never waits for the browser, which may hang. */
  function change(how: number) {
    hidden = how === SW.HIDE
    user32.ShowWindowAsync(window, how)
    setTimeout(refresh, CHANGE_TAKES_MS).unref()
  }

  function hide() {
    change(SW.HIDE)
    onChange({ shown: false, minimised: false, focused: false })
  }

  function setOpacity(opacity: number) {
    // A layered window is drawn more slowly, so an opaque one is left as it is.
    if (opacity >= 1 && !(user32.GetWindowLongW(window, GWL_EXSTYLE) & WS_EX.LAYERED)) return
    setExtendedStyle(window, WS_EX.LAYERED, true)
    user32.SetLayeredWindowAttributes(window, 0, Math.round(opacity * 255), LWA_ALPHA)
  }

  if (shown) refresh()
  else hide()
  claimTaskbarButton(window)
  const polling = setInterval(refresh, STATE_POLL_MS).unref()
  life.addEventListener('abort', () => clearInterval(polling))

  return {
    show() {
      change(user32.IsIconic(window) ? SW.RESTORE : SW.SHOW)
      user32.SetForegroundWindow(window)
    },
    hide,
    minimise: () => change(SW.MINIMIZE),
    setMaximised: (wanted) => change(wanted ? SW.MAXIMIZE : SW.RESTORE),
    setOpacity,
    refresh,
  }
}
