// The thread of the tray icon: its unseen window, its menu and its notices.
import type { TrayOptions } from '../shell.ts'
import { bindLibrary } from './native.ts'
import { runWindow, tellMainThread, type WindowBehaviour, waitForExit } from './own-window.ts'
import { cursorPosition, loadWindows, WM, WS_EX } from './user32.ts'

type Icon = TrayOptions['icon']
/** Null is a separator. */
type MenuRow = { label: string; enabled: boolean } | null

export type TrayOrder =
  | { kind: 'place'; icon: Icon; tooltip: string }
  | { kind: 'tooltip'; tooltip: string }
  | { kind: 'menu'; rows: MenuRow[] }
  | { kind: 'notice'; title: string; body: string; icon: Icon | null }

export type TrayNews =
  | { kind: 'placed'; visible: boolean }
  | { kind: 'chosen'; row: number }
  | { kind: 'notice-shown'; shown: boolean }
  | { kind: 'activated' | 'menu-wanted' | 'notice-clicked' | 'session-ends' }

const NIM = { ADD: 0, MODIFY: 1, DELETE: 2 }
const NIF = { MESSAGE: 1, ICON: 2, TIP: 4, INFO: 0x10 }
const NIIF = { INFO: 1, USER: 4, LARGE_ICON: 0x20 }
const NIN_BALLOONUSERCLICK = 0x405
const MF = { STRING: 0, GRAYED: 1, SEPARATOR: 0x800 }
/** Either button chooses, and the call answers the choice. */
const MENU_FLAGS = 0x2 | 0x80 | 0x100
/** After five seconds Windows tells the user that this program is in the way. */
const SESSION_END_WAIT_MS = 4500

/** NOTIFYICONDATAW: where each member begins, and how many UTF-16 units a text has room for. */
const RECORD = { bytes: 976, window: 8, flags: 20, message: 24, icon: 32, noticeFlags: 948, noticeIcon: 968 }
const TEXTS = { tooltip: [40, 128], body: [304, 256], title: [820, 64] } as const

const CLICKS: Record<number, TrayNews> = {
  [WM.LBUTTONDBLCLK]: { kind: 'activated' },
  [WM.RBUTTONUP]: { kind: 'menu-wanted' },
  [NIN_BALLOONUSERCLICK]: { kind: 'notice-clicked' },
}

const { Shell_NotifyIconW } = bindLibrary<{ Shell_NotifyIconW(what: number, record: Buffer): number }>('shell32.dll', {
  Shell_NotifyIconW: 'int $(uint32, void*)',
})
const user32 = bindLibrary<{
  RegisterWindowMessageW(name: string): number
  CreateIcon(module: 0, width: number, height: number, planes: 1, bits: 32, mask: Buffer, pixels: Uint8Array): number
  DestroyIcon(icon: number): number
  CreatePopupMenu(): number
  AppendMenuW(menu: number, flags: number, id: number, label: string | null): number
  TrackPopupMenuEx(menu: number, flags: number, x: number, y: number, window: number, more: null): number
  DestroyMenu(menu: number): number
}>('user32.dll', {
  RegisterWindowMessageW: 'uint32 $(str16)',
  CreateIcon: 'intptr_t $(intptr_t, int, int, uint8, uint8, void*, void*)',
  DestroyIcon: 'int $(intptr_t)',
  CreatePopupMenu: 'intptr_t $()',
  AppendMenuW: 'int $(intptr_t, uint32, uintptr_t, str16)',
  TrackPopupMenuEx: 'int $(intptr_t, uint32, int, int, intptr_t, void*)',
  DestroyMenu: 'int $(intptr_t)',
})
const TASKBAR_CREATED = user32.RegisterWindowMessageW('TaskbarCreated')
const tell = tellMainThread<TrayNews>

function createIcon({ size, rgba }: Icon): number {
  const bgra = rgba.map((value, at) => (at % 2 ? value : (rgba[at ^ 2] ?? 0)))
  return user32.CreateIcon(0, size, size, 1, 32, Buffer.alloc(size * size), bgra)
}

function writeText(record: Buffer, member: keyof typeof TEXTS, text: string) {
  const [at, units] = TEXTS[member]
  record.write(text.slice(0, units - 1), at, 'utf16le')
}

function showMenu(window: number, rows: MenuRow[]) {
  const menu = user32.CreatePopupMenu()
  for (const [index, row] of rows.entries()) {
    if (!row) user32.AppendMenuW(menu, MF.SEPARATOR, 0, null)
    else user32.AppendMenuW(menu, row.enabled ? MF.STRING : MF.GRAYED, index + 1, row.label.replaceAll('&', '&&'))
  }
  const { x, y } = cursorPosition()
  // Without these two calls a click elsewhere would not close it.
  loadWindows().SetForegroundWindow(window)
  const chosen = user32.TrackPopupMenuEx(menu, MENU_FLAGS, x, y, window, null)
  loadWindows().PostMessageW(window, WM.NULL, 0, 0)
  user32.DestroyMenu(menu)
  if (chosen) tell({ kind: 'chosen', row: chosen - 1 })
}

function behave(window: number): WindowBehaviour<TrayOrder> {
  let icon = 0
  let noticeIcon = 0
  let tooltip = ''

  function recordWith(flags: number): Buffer {
    const record = Buffer.alloc(RECORD.bytes)
    record.writeUInt32LE(RECORD.bytes)
    record.writeBigInt64LE(BigInt(window), RECORD.window)
    record.writeUInt32LE(flags, RECORD.flags)
    record.writeUInt32LE(WM.TRAY, RECORD.message)
    record.writeBigInt64LE(BigInt(icon), RECORD.icon)
    writeText(record, 'tooltip', tooltip)
    return record
  }

  function place() {
    const record = recordWith(NIF.MESSAGE | NIF.ICON | NIF.TIP)
    tell({
      kind: 'placed',
      visible: Boolean(Shell_NotifyIconW(NIM.ADD, record) || Shell_NotifyIconW(NIM.MODIFY, record)),
    })
  }

  function showNotice(title: string, body: string, picture: Icon | null) {
    if (noticeIcon) user32.DestroyIcon(noticeIcon)
    noticeIcon = picture ? createIcon(picture) : 0
    const record = recordWith(NIF.INFO)
    writeText(record, 'title', title)
    writeText(record, 'body', body)
    record.writeUInt32LE(noticeIcon ? NIIF.USER | NIIF.LARGE_ICON : NIIF.INFO, RECORD.noticeFlags)
    record.writeBigInt64LE(BigInt(noticeIcon), RECORD.noticeIcon)
    tell({ kind: 'notice-shown', shown: Boolean(Shell_NotifyIconW(NIM.MODIFY, record)) })
  }

  return {
    onOrder(order) {
      if (order.kind === 'menu') return showMenu(window, order.rows)
      if (order.kind === 'notice') return showNotice(order.title, order.body, order.icon)
      tooltip = order.tooltip
      if (order.kind === 'tooltip') return void Shell_NotifyIconW(NIM.MODIFY, recordWith(NIF.TIP))
      icon = createIcon(order.icon)
      place()
    },
    onMessage(message, wParam, lParam) {
      const click = message === WM.TRAY && CLICKS[lParam]
      if (click) tell(click)
      // At login the taskbar may come after us, and it may be started again.
      if (message === TASKBAR_CREATED && icon) place()
      if (message === WM.ENDSESSION && wParam) {
        tell({ kind: 'session-ends' })
        waitForExit(SESSION_END_WAIT_MS) // the answer lets Windows end the process
      }
      return undefined
    },
    onClose() {
      Shell_NotifyIconW(NIM.DELETE, recordWith(0))
      for (const made of [icon, noticeIcon]) if (made) user32.DestroyIcon(made)
    },
  }
}

runWindow(WS_EX.TOOLWINDOW, behave)
