// Handoffs: the stored summary of a session, which one new session can take over once.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { HandoffRow } from '../../foundation/core-client/core-protocol.ts'
import { onComposerSessionActivated } from '../composer/init-composer.ts'
import { loadComposerModelPickForSession, saveComposerModelPick } from '../composer/model-pick/model-pick.ts'
import { bridge } from '../core/bridge.ts'
import { gatewayCall, gwState } from '../core/gateway.ts'
import { alertDialog } from '../ui/dialogs.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { currentSessionId } from './chat-state.ts'
import { createNewSession } from './new-session.ts'

const DONE_SHOWN_MS = 2000

/** New session → the session whose handoff its first message carries. */
const pendingHandoffBySession = new Map<string, string>()

export function consumePendingSessionHandoff(sessionId: string): string | undefined {
  const fromSessionId = pendingHandoffBySession.get(sessionId)
  pendingHandoffBySession.delete(sessionId)
  return fromSessionId
}

export async function generateHandoffForSession(sessionId: string, button: HTMLButtonElement) {
  if (!gwState.authed) return
  if (!bridge.sessionHandoffGenerate) return alertDialog(t('handoff_unsupported'))
  const show = (sign: string, disabled: boolean) => Object.assign(button, { textContent: sign, disabled })
  show('…', true)
  try {
    await bridge.sessionHandoffGenerate({ sessionId })
    show('✓', true)
    setTimeout(show, DONE_SHOWN_MS, '⇄', false)
  } catch (error) {
    show('⇄', false)
    await alertDialog(t('handoff_failed', messageOf(error)))
  }
}

/** The newest handoff of another session. A failure counts as none, so that it never blocks a new chat. */
export async function fetchLatestHandoff(): Promise<HandoffRow | null> {
  try {
    const latest = await gatewayCall('memory.handoff_latest', { excludeSessionId: currentSessionId })
    return latest?.payload ? latest : null
  } catch (error) {
    console.error('读取会话交接失败:', error)
    return null
  }
}

async function takeSessionHandoff(sessionId: string) {
  try {
    return await gatewayCall('memory.handoff_take', { sessionId })
  } catch (error) {
    console.error('领取会话交接失败:', error)
    return null
  }
}

async function restoreSessionHandoff({ sessionId, title, payload }: HandoffRow) {
  try {
    await gatewayCall('memory.handoff_save', { sessionId, title, payload })
  } catch (error) {
    console.error('交接放回失败:', error)
  }
}

export async function continueFromHandoff(latest: HandoffRow) {
  // Taken first, so that a double click or a second window does not make two sessions of it.
  const taken = await takeSessionHandoff(latest.sessionId)
  if (!taken) {
    const advice = '可能已被别的窗口领走；刷新后点「+」看还有没有可继续的交接。'
    return showAgentToast('这份交接已经不在了', advice, { variant: 'warn' })
  }
  const sessionId = await createNewSession(taken.workspacePath?.trim() || undefined)
  if (!sessionId) {
    await restoreSessionHandoff(taken)
    return showAgentToast('接手失败', '新会话没建起来，交接已放回；可再试一次或看主进程日志。', { variant: 'warn' })
  }
  saveComposerModelPick(loadComposerModelPickForSession(taken.sessionId), sessionId)
  onComposerSessionActivated(sessionId) // shows that model
  pendingHandoffBySession.set(sessionId, taken.sessionId)
  const fromTitle = taken.title.trim()
  showAgentToast(
    fromTitle ? `已接手「${fromTitle}」` : '已接手上一份交接',
    '这一轮发出去的第一条会自动带上交接（一次性，用过即删）。',
    { variant: 'info' },
  )
}

export async function continueFromLastSession() {
  if (!gwState.authed) return
  const latest = await fetchLatestHandoff()
  await (latest ? continueFromHandoff(latest) : alertDialog(t('handoff_none')))
}
