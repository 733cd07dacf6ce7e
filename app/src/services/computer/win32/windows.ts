// The top-level windows of Windows: which there are, and bringing one forward.
import { setTimeout as sleep } from 'node:timers/promises'
import type { Rect } from '../../shell/shell.ts'
import { rectOf } from '../../shell/windows/native.ts'
import { GWL_EXSTYLE, SW, WS_EX } from '../../shell/windows/user32.ts'
import { computerError } from '../call.ts'
import { parseKeyCombo } from '../keys.ts'
import type { Win32Input } from './input.ts'
import type { User32 } from './user32.ts'

const GW_HWNDNEXT = 2
const GW_CHILD = 5
const TITLE_UNITS = { read: 256, kept: 200 }
const AFTER_ALT_MS = 60
const FRONT_CHANGE = { pollMs: 10, polls: 100 }

interface WindowRow {
  handle: number
  title: string
  /** Null while it is minimised: the system parks it far off the screen. */
  rect: Rect | null
  minimized: boolean
  active: boolean
}

export interface Front {
  /** 0 for a moment while it changes. */
  window: number
  /** When mouse or keyboard were last used, be it by the agent. */
  inputAt: number
}

const activateFailedError = (title: string) =>
  computerError(
    'ACTIVATE_FAILED',
    `切换前台失败：「${title}」没有成为前台窗口。Windows 只允许前台进程、或刚收到用户输入的进程抢焦点；系统会静默拒绝并闪一下任务栏。`,
    '别反复重试同一个窗口：改成直接 action=click 点击目标窗口可见的位置（这会带来真实用户输入，之后就能切成功了），或让用户自己点一下任务栏/Alt+Tab。',
  )

const windowGoneError = (handle: number) =>
  computerError(
    'INVALID_WINDOW',
    `窗口句柄无效：${handle}（窗口已不存在）`,
    '先 action=list_windows 重新取当前窗口清单（窗口可能已关闭或句柄已过期），再用新句柄。',
  )

export type Win32Windows = ReturnType<typeof createWin32Windows>

export function createWin32Windows(user32: User32, input: Win32Input) {
  const isInFront = (handle: number) => user32.GetForegroundWindow() === handle

  function titleOf(handle: number): string {
    const text = Buffer.alloc(TITLE_UNITS.read * 2)
    const units = user32.GetWindowTextW(handle, text, TITLE_UNITS.read)
    return text.toString('utf16le', 0, units * 2).trim()
  }

  function rowOf(handle: number): WindowRow | null {
    if (!user32.IsWindowVisible(handle) || user32.GetWindowLongW(handle, GWL_EXSTYLE) & WS_EX.TOOLWINDOW) return null
    const title = titleOf(handle).slice(0, TITLE_UNITS.kept)
    const edges = new Int32Array(4)
    if (!title || !user32.GetWindowRect(handle, edges)) return null
    const rect = rectOf(edges)
    const minimized = Boolean(user32.IsIconic(handle))
    if (!minimized && (rect.width <= 0 || rect.height <= 0)) return null
    return { handle, title, rect: minimized ? null : rect, minimized, active: isInFront(handle) }
  }

  /** The topmost first. */
  function listWindows(max: number): WindowRow[] {
    const rows: WindowRow[] = []
    const seen = new Set<number>() // windows that change places meanwhile can bend the chain into a ring
    let handle = user32.GetWindow(user32.GetDesktopWindow(), GW_CHILD)
    for (; handle && !seen.has(handle) && rows.length < max; handle = user32.GetWindow(handle, GW_HWNDNEXT)) {
      seen.add(handle)
      const row = rowOf(handle)
      if (row) rows.push(row)
    }
    return rows
  }

  /** Judged by which window is in front afterwards, never by what the system answers. */
  async function bringForward(handle: number): Promise<boolean> {
    if (isInFront(handle)) return true
    user32.SetForegroundWindow(handle)
    // None is, until the window's program has taken notice. An Alt would open its menu, and the text to come run commands.
    for (let polls = 0; isInFront(0) && polls < FRONT_CHANGE.polls; polls++) await sleep(FRONT_CHANGE.pollMs)
    return isInFront(handle)
  }

  async function activateWindow(handle: number) {
    if (!user32.IsWindow(handle)) throw windowGoneError(handle)
    if (user32.IsIconic(handle)) user32.ShowWindow(handle, SW.RESTORE)
    if (await bringForward(handle)) return
    // A process that has just sent input may take the foreground.
    input.pressKeyCombo(parseKeyCombo('alt'), '重置前台锁（Alt）')
    await sleep(AFTER_ALT_MS)
    if (!(await bringForward(handle))) throw activateFailedError(titleOf(handle) || `#${handle}`)
  }

  function front(): Front {
    const info = new Uint32Array([8, 0]) // its size, and the time
    user32.GetLastInputInfo(info)
    return { window: user32.GetForegroundWindow(), inputAt: info[1] ?? 0 }
  }

  return {
    listWindows,
    activateWindow,
    front,
    foregroundWindowTitle: () => titleOf(user32.GetForegroundWindow()),
  }
}
