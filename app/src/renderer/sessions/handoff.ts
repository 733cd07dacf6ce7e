// Handoffs: the stored summary of a session, which one new session can take over once.

import { fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { HandoffRow } from '../../foundation/core-client/core-protocol.ts'
import { onComposerSessionActivated } from '../composer/init-composer.ts'
import { loadComposerModelPickForSession, saveComposerModelPick } from '../composer/model-pick/model-pick.ts'
import { bridge } from '../core/bridge.ts'
import { gatewayCall, gwState } from '../core/gateway.ts'
import { readStoredJson, writeStored } from '../core/stored-keys.ts'
import { alertDialog } from '../ui/dialogs.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { currentSessionId } from './chat-state.ts'
import { hasMessages } from './composer-drafts.ts'
import { createNewSession } from './new-session.ts'

const DONE_SHOWN_MS = 2000

/** New session → the session whose handoff it has taken over, until a message of its own is answered. */
const pendingHandoffs = () => fieldsOf(readStoredJson('sessionHandoffs'))
/** The same from then on: the old session's rules and open ends are nowhere in the messages of the new one. */
const answeredHandoffs = () => fieldsOf(readStoredJson('sessionHandoffsAnswered'))

const storePendingHandoff = (sessionId: string, from?: string) =>
  writeStored('sessionHandoffs', JSON.stringify({ ...pendingHandoffs(), [sessionId]: from }))

export const pendingSessionHandoff = (sessionId: string) => textOf(pendingHandoffs()[sessionId])

/** What each of its messages carries. */
export const sessionHandoff = (sessionId: string) =>
  pendingSessionHandoff(sessionId) || textOf(answeredHandoffs()[sessionId])

export function settleSessionHandoff(sessionId: string) {
  const from = pendingSessionHandoff(sessionId)
  if (!from) return
  storePendingHandoff(sessionId)
  writeStored('sessionHandoffsAnswered', JSON.stringify({ ...answeredHandoffs(), [sessionId]: from }))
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

export interface OfferedHandoff extends HandoffRow {
  /** The new chat that has taken it and was left before its first message: no row of the list leads back there. */
  leftIn?: string
}

async function fetchLeftHandoff(): Promise<OfferedHandoff | null> {
  for (const [leftIn, from] of Object.entries(pendingHandoffs()).reverse()) {
    if (leftIn === currentSessionId || (await hasMessages(leftIn))) continue
    const handoff = await gatewayCall('memory.handoff_get', { sessionId: textOf(from) })
    if (handoff) return { ...handoff, leftIn }
  }
  return null
}

/** The newest one, mostly of the session in view: it has become too long. A failure counts as none, and never blocks a new chat. */
export async function fetchLatestHandoff(): Promise<OfferedHandoff | null> {
  try {
    const latest = await gatewayCall('memory.handoff_latest', {})
    const left = await fetchLeftHandoff()
    return left && left.createdAt > (latest?.createdAt ?? 0) ? left : latest
  } catch (error) {
    console.error('读取会话交接失败:', error)
    return null
  }
}

async function takeSessionHandoff({ leftIn, ...handoff }: OfferedHandoff): Promise<HandoffRow | null> {
  const { sessionId } = handoff
  if (leftIn) {
    const isThere = pendingSessionHandoff(leftIn) === sessionId
    if (pendingSessionHandoff(leftIn)) storePendingHandoff(leftIn)
    return isThere ? handoff : null
  }
  try {
    return await gatewayCall('memory.handoff_take', { sessionId })
  } catch (error) {
    console.error('领取会话交接失败:', error)
    return null
  }
}

/** The new chat gets a copy of its own: the old session may be deleted before the first message. */
async function keepTakenHandoff(sessionId: string, { title, payload, sessionId: from }: HandoffRow) {
  storePendingHandoff(sessionId, from)
  try {
    await gatewayCall('memory.handoff_save', { sessionId, title, payload })
    await gatewayCall('memory.handoff_take', { sessionId }) // or it would be offered to others
    if (pendingSessionHandoff(sessionId)) storePendingHandoff(sessionId, sessionId)
  } catch (error) {
    console.error('交接副本未能保存:', error) // the old session's is still there
  }
}

async function restoreSessionHandoff({ sessionId, title, payload }: HandoffRow) {
  try {
    await gatewayCall('memory.handoff_save', { sessionId, title, payload })
  } catch (error) {
    console.error('交接放回失败:', error)
  }
}

export async function continueFromHandoff(latest: OfferedHandoff) {
  // Taken first, so that a double click or a second window does not make two sessions of it.
  const taken = await takeSessionHandoff(latest)
  if (!taken) {
    return showAgentToast(t('handoff_gone'), t('handoff_gone_body'), { variant: 'warn' })
  }
  const sessionId = await createNewSession(taken.workspacePath?.trim() || undefined)
  if (!sessionId) {
    await restoreSessionHandoff(taken)
    return showAgentToast(t('handoff_take_failed'), t('handoff_take_failed_body'), { variant: 'warn' })
  }
  saveComposerModelPick(loadComposerModelPickForSession(taken.sessionId), sessionId)
  onComposerSessionActivated(sessionId) // shows that model
  await keepTakenHandoff(sessionId, taken)
  const fromTitle = taken.title.trim()
  showAgentToast(fromTitle ? t('handoff_taken_from', fromTitle) : t('handoff_taken'), t('handoff_taken_body'), {
    variant: 'info',
  })
}

export async function continueFromLastSession() {
  if (!gwState.authed) return
  const latest = await fetchLatestHandoff()
  await (latest ? continueFromHandoff(latest) : alertDialog(t('handoff_none')))
}
