// The icon in the notification area. Notices come from it too: Windows shows its balloons as its own notices.
import type { Notice, Tray, TrayMenuItem, TrayOptions } from '../shell.ts'
import type { TrayNews, TrayOrder } from './tray-thread.ts'
import { openWindowThread } from './window-thread.ts'

/** No display asks for more; a smaller one would be refused. */
const NOTICE_ICON_SIZE = 128

export type WindowsTray = ReturnType<typeof createTray>

export function createTray(options: TrayOptions, onError: (error: unknown) => void) {
  let visible = false
  let menu = options.menu
  /** What the user sees: the menu may be replaced while it is open. */
  let openMenu: TrayMenuItem[] = []
  let onNoticeClick: (() => void) | undefined
  const answers: ((shown: boolean) => void)[] = []

  function hear(news: TrayNews) {
    switch (news.kind) {
      case 'placed':
        visible = news.visible
        return
      case 'activated':
        return options.onActivate()
      case 'menu-wanted':
        openMenu = menu
        return thread.tell({ kind: 'menu', rows: menu.map(rowOf) })
      case 'chosen':
        return run(openMenu[news.row])
      case 'notice-shown':
        return answers.shift()?.(news.shown)
      case 'notice-clicked':
        return clickNotice()
      case 'session-ends':
        return options.onSessionEnd?.()
    }
  }

  function clickNotice() {
    const click = onNoticeClick
    onNoticeClick = undefined
    click?.()
  }

  /** Windows does not say which notice was clicked; a new one takes the place of the last. */
  async function notify({ title, body, iconPath, onClick }: Notice): Promise<boolean> {
    const icon = await loadNoticeIcon(iconPath)
    if (!visible) return false
    onNoticeClick = onClick
    thread.tell({ kind: 'notice', title, body, icon })
    return new Promise((resolve) => answers.push(resolve))
  }

  const thread = openWindowThread<TrayOrder, TrayNews>(
    new URL('./tray-thread.ts', import.meta.url),
    'Zolvar Agent Tray',
    hear,
  )
  thread.opened.catch(onError)
  thread.tell({ kind: 'place', icon: options.icon, tooltip: options.tooltip })

  const tray: Tray = {
    get visible() {
      return visible
    },
    setTooltip: (tooltip) => thread.tell({ kind: 'tooltip', tooltip }),
    setMenu(items) {
      menu = items
    },
    destroy() {
      visible = false
      for (const answer of answers.splice(0)) answer(false)
      thread.close()
    },
  }
  return { tray, notify }
}

const rowOf = (item: TrayMenuItem) => (item === 'separator' ? null : { label: item.label, enabled: Boolean(item.run) })

function run(item: TrayMenuItem | undefined) {
  if (item !== 'separator') item?.run?.()
}

async function loadNoticeIcon(file: string): Promise<TrayOptions['icon'] | null> {
  try {
    const { default: sharp } = await import('sharp')
    const size = NOTICE_ICON_SIZE
    return { size, rgba: await sharp(file).resize(size, size).ensureAlpha().raw().toBuffer() }
  } catch {
    return null // the notice has the system's sign for information
  }
}
