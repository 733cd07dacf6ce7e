// How the page takes the answer of a peer action: whatever went wrong ends in one toast.
import type { PeerActionFailure } from '../../../entrances/peer/actions.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'

export type Failure = Partial<Pick<PeerActionFailure, 'error' | 'message'>>

/** A call that was rejected reads like one that was refused. */
export function answerOf<Answer>(call: Promise<Answer>) {
  return call.catch((error): PeerActionFailure => ({ ok: false, error: '', message: messageOf(error) }))
}

/** In the user's words where `texts` has some for the code; else the code, inside the label `otherwise` if there is one. */
export function reasonOf({ error = '', message }: Failure, texts: Record<string, LabelKey> = {}, otherwise?: LabelKey) {
  if (message) return message
  if (Object.hasOwn(texts, error)) return t(texts[error]!)
  return otherwise ? t(otherwise, error) : error
}

export const showFailure = (title: LabelKey, reason: string) => showAgentToast(t(title), reason, { variant: 'error' })
