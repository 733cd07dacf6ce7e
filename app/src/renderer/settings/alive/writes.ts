// Sends a change to the heartbeat, redraws from the status that it answers with, and tells how it went.
import type { StatusReply } from '../../../bridge/channels/alive.ts'
import type { AliveOption, AliveStatus } from '../../../entrances/alive/controls.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { aliveHint } from '../../panes/alive/lines.ts'
import { refreshAliveStatus, renderAliveStatus } from '../../panes/alive/readings.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'

/** Null when the change was not made; the controls then show what is stored. */
export async function writeAlive(
  reply: Promise<StatusReply>,
  doneText: string,
  failed: LabelKey,
  tell = aliveHint,
): Promise<AliveStatus | null> {
  const answer = await reply.catch((error) => ({ ok: false as const, error: t(failed, messageOf(error)) }))
  if (answer.ok) {
    renderAliveStatus(answer.status)
    tell(doneText, true)
    return answer.status
  }
  await refreshAliveStatus()
  tell(answer.error, false)
  return null
}

export const setAliveOption = (name: AliveOption, value: string | boolean, tell = aliveHint) =>
  writeAlive(bridge.aliveSetOption!({ name, value }), t('alive_saved'), 'settings_save_failed', tell)
