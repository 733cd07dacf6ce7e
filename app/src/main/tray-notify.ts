// The one way to tell the user something outside the window.
import type { NoticeDelivery } from '../bridge/channels/app.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import type { Log } from '../foundation/logs/log.ts'
import type { Desktop, Tray } from '../services/shell/shell.ts'
import { APP_ICON_PATH } from './app-icons.ts'

const TITLE_LIMIT = 64
const BODY_LIMIT = 256

export interface TrayNotifyDeps {
  desktop: Pick<Desktop, 'notify'>
  getTray(): Pick<Tray, 'setTooltip'> | null
  getComputerId(): string
  showMainWindow(): void
  inWindowLanguage(text: string): string
  log: Pick<Log, 'info' | 'warn'>
}

export type TrayNotify = ReturnType<typeof createTrayNotify>

export function createTrayNotify(deps: TrayNotifyDeps) {
  const { desktop, getTray, getComputerId, showMainWindow, inWindowLanguage, log } = deps

  /** Never rejects. */
  async function notifyUpdateTray(givenTitle = '', content = '', onClick = showMainWindow): Promise<NoticeDelivery> {
    const title = inWindowLanguage(givenTitle || 'Zolvar Agent').slice(0, TITLE_LIMIT)
    const body = inWindowLanguage(content || title).slice(0, BODY_LIMIT)
    getTray()?.setTooltip(`ZolvarAgent · ${getComputerId()}\n${body === title ? title : `${title} — ${body}`}`)
    try {
      if (await desktop.notify({ title, body, iconPath: APP_ICON_PATH, onClick })) return 'notification'
    } catch (error) {
      log.warn(`系统通知展示失败: ${messageOf(error)}`)
    }
    log.info(`[托盘通知] ${title} ${body}`)
    return 'tooltip-only'
  }

  return { notifyUpdateTray }
}
