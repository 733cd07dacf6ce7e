// The envelope of a stored chat message: one line of JSON facts about the turn in front of the body that the model reads.
import { isRecord, textOf, trimmed } from '../base/unknown-value.ts'

/** Recognised only at the very start of a stored text. */
export const MESSAGE_META_PREFIX = '【Zadizediva】'
// Compact JSON escapes line feeds, so the first "}" before a line feed ends the record.
const MESSAGE_META_RE = new RegExp(`^${MESSAGE_META_PREFIX}(\\{.*?\\})\\n(.*)$`, 's')

const ATTACHMENT_META_KEYS = ['path', 'workspaceRelative', 'absolutePath', 'originalName', 'mime'] as const
const META_STRING_MAX = 20_000
const META_DEPTH_MAX = 6
const TRIGGER_KIND_MAX = 40
const TRIGGER_FIELD_MAX = 200
const INLINE_DATA_RE = /^\s*(?:data|blob):/i

export type AttachmentReference = { [K in (typeof ATTACHMENT_META_KEYS)[number]]?: string } & { size?: number }

/** Who started a turn that no person typed. */
export interface MessageTrigger {
  kind: string
  planId?: string
  planName?: string
  at?: string
}

export interface MessageMeta {
  inputText?: string
  attachments?: AttachmentReference[]
  trigger?: MessageTrigger
  modelLabel?: string
  modelId?: string
  ts?: number
  undoTurnId?: string
  traceRunId?: string
  [key: string]: unknown
}

/** References of staged attachments; bytes, previews and entries without any path never reach the ledger. */
function slimAttachmentsForPersist(list: unknown): AttachmentReference[] {
  if (!Array.isArray(list)) return []
  return list.filter(isRecord).flatMap((staged) => {
    const reference: AttachmentReference = {}
    for (const key of ATTACHMENT_META_KEYS) {
      const text = textOf(staged[key])
      if (text && text.length <= META_STRING_MAX) reference[key] = text
    }
    const size = Number(staged.size)
    if (size && Number.isFinite(size)) reference.size = size
    return reference.path || reference.absolutePath || reference.workspaceRelative ? [reference] : []
  })
}

function slimTrigger(trigger: unknown): MessageTrigger | undefined {
  if (!isRecord(trigger)) return undefined
  const kind = trimmed(trigger.kind).slice(0, TRIGGER_KIND_MAX)
  if (!kind) return undefined
  const slim: MessageTrigger = { kind }
  for (const key of ['planId', 'planName', 'at'] as const) {
    const text = trimmed(trigger[key]).slice(0, TRIGGER_FIELD_MAX)
    if (text) slim[key] = text
  }
  return slim
}

function userRecord(meta: Record<string, unknown>): MessageMeta {
  const record: MessageMeta = {}
  const inputText = trimmed(meta.inputText)
  if (inputText) record.inputText = inputText
  const attachments = slimAttachmentsForPersist(meta.attachments)
  if (attachments.length) record.attachments = attachments
  const trigger = slimTrigger(meta.trigger)
  if (trigger) record.trigger = trigger
  return record
}

/** The value without inline data, over-long texts and deep nesting; undefined when it is dropped itself. */
function sanitizeMetaValue(value: unknown, depth: number): unknown {
  if (typeof value === 'string') return value.length > META_STRING_MAX || INLINE_DATA_RE.test(value) ? undefined : value
  if (typeof value === 'function' || typeof value === 'symbol') return undefined
  if (typeof value !== 'object' || value === null) return value
  if (depth >= META_DEPTH_MAX) return undefined
  if (Array.isArray(value))
    return value.map((member) => sanitizeMetaValue(member, depth + 1)).filter((member) => member !== undefined)
  return Object.fromEntries(
    Object.entries(value)
      .map(([key, member]) => [key, sanitizeMetaValue(member, depth + 1)] as const)
      .filter(([, member]) => member !== undefined),
  )
}

function replyRecord(meta: Record<string, unknown>): MessageMeta {
  // Both belong to the user message of the turn; leaving them out first also saves walking them.
  const { attachments: _attachments, trigger: _trigger, ...own } = meta
  return sanitizeMetaValue(own, 0) as MessageMeta
}

/** The text to store for a message: its body, behind the envelope when there is anything to say about it. */
export function packMessageMeta(content: unknown, meta?: unknown, options?: { role?: string }): string {
  const body = textOf(content)
  if (!isRecord(meta)) return body
  try {
    const record = options?.role === 'user' ? userRecord(meta) : replyRecord(meta)
    // Words that look like an envelope get one around them: a stranger's would else pass for facts about the turn.
    const needsEnvelope = Object.keys(record).length > 0 || MESSAGE_META_RE.test(body)
    return needsEnvelope ? `${MESSAGE_META_PREFIX}${JSON.stringify(record)}\n${body}` : body
  } catch {
    return body // a record that can't be written must not cost the message
  }
}

export function unpackMessageMeta(raw: unknown): { content: string; meta: MessageMeta | null } {
  const text = textOf(raw)
  const match = MESSAGE_META_RE.exec(text)
  if (match) {
    try {
      return { content: match[2]!, meta: JSON.parse(match[1]!) as MessageMeta }
    } catch {
      // not a record of ours: the whole text is the body
    }
  }
  return { content: text, meta: null }
}
