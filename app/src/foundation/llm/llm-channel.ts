// Which text of a model belongs to its reasoning and which to its answer, decided by each model's channel policy.
import { fieldsOf, isRecord } from '../base/unknown-value.ts'

export const CHANNEL_REASONING = 'reasoning'
export const CHANNEL_ANSWER = 'answer'

/** Upstream fields that may carry the reasoning, best first. */
export const REASONING_KEY_CANDIDATES: readonly string[] = Object.freeze(['reasoning_content', 'reasoning', 'thinking'])

export interface ChannelPolicy {
  /** Upstream field that is tried before the usual ones; empty names none. */
  reasoningField: string
  /** The model has one text field, and what it says there is reasoning. */
  singleChannel: boolean
  /** Assistant messages must carry their reasoning back in every later request. */
  echoReasoning: boolean
}

export interface ChannelPiece {
  channel: typeof CHANNEL_REASONING | typeof CHANNEL_ANSWER
  text: string
  source: 'upstream'
}

export const DEFAULT_CHANNEL_POLICY: Readonly<ChannelPolicy> = Object.freeze({
  reasoningField: 'reasoning_content',
  singleChannel: false,
  echoReasoning: false,
})

/** Keyed by the exact model id in lower case: models of one vendor differ in what they can do. */
export const CHANNEL_POLICY_BY_MODEL: Readonly<Record<string, Partial<ChannelPolicy>>> = Object.freeze({
  'mimo-v2.5-pro': { singleChannel: true },
})

const normalizeModelId = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toLowerCase()

export function normalizeChannelPolicy(declaration?: unknown): ChannelPolicy {
  const declared = fieldsOf(declaration)
  const singleChannel = declared.singleChannel === true
  return {
    reasoningField:
      typeof declared.reasoningField === 'string'
        ? declared.reasoningField.trim()
        : singleChannel
          ? ''
          : DEFAULT_CHANNEL_POLICY.reasoningField,
    singleChannel,
    echoReasoning: declared.echoReasoning === true,
  }
}

/** A given declaration replaces the built-in table as a whole, also when it is empty. */
export function getChannelPolicy(modelName?: unknown, declaration?: unknown): ChannelPolicy {
  if (isRecord(declaration)) return normalizeChannelPolicy(declaration)
  const id = normalizeModelId(modelName)
  return normalizeChannelPolicy(Object.hasOwn(CHANNEL_POLICY_BY_MODEL, id) ? CHANNEL_POLICY_BY_MODEL[id] : undefined)
}

/** The declaration that the model settings hold for a model, as it stands there. */
export function channelPolicyFromSettings(settings: unknown, modelName: unknown): Record<string, unknown> | undefined {
  const id = normalizeModelId(modelName)
  if (!id || !isRecord(settings)) return undefined
  if (isRecord(settings.channelPolicyByModel)) {
    for (const [key, declaration] of Object.entries(settings.channelPolicyByModel))
      if (normalizeModelId(key) === id && isRecord(declaration)) return declaration
  }
  if (Array.isArray(settings.customModels)) {
    for (const entry of settings.customModels)
      if (isRecord(entry) && normalizeModelId(entry.name) === id && isRecord(entry.channelPolicy))
        return entry.channelPolicy
  }
  return undefined
}

function pickReasoningText(delta: Record<string, unknown>, reasoningField: string) {
  const own = reasoningField ? delta[reasoningField] : undefined
  if (typeof own === 'string' && own) return own
  for (const key of REASONING_KEY_CANDIDATES) {
    const text = delta[key]
    if (typeof text === 'string' && text) return text
  }
  return ''
}

/** Stamps the text of a streamed delta or a whole message; `policy` may be a policy, a declaration or a model name. */
export function classifyDelta(delta: unknown, policy?: unknown): ChannelPiece[] {
  const { singleChannel, reasoningField } =
    policy === undefined || typeof policy === 'string' ? getChannelPolicy(policy) : normalizeChannelPolicy(policy)
  if (!isRecord(delta)) return []
  const content = typeof delta.content === 'string' ? delta.content : ''
  if (singleChannel) return content ? [{ channel: CHANNEL_REASONING, text: content, source: 'upstream' }] : []
  const pieces: ChannelPiece[] = []
  if (content) pieces.push({ channel: CHANNEL_ANSWER, text: content, source: 'upstream' })
  const reasoning = pickReasoningText(delta, reasoningField)
  if (reasoning) pieces.push({ channel: CHANNEL_REASONING, text: reasoning, source: 'upstream' })
  return pieces
}
