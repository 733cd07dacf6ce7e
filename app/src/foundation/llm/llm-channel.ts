// Which text of a model belongs to its reasoning and which to its answer, decided by each model's channel policy.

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

const DEFAULT_CHANNEL_POLICY: Readonly<ChannelPolicy> = Object.freeze({
  reasoningField: 'reasoning_content',
  singleChannel: false,
  echoReasoning: false,
})

/** Keyed by the exact model id in lower case: models of one vendor differ in what they can do. */
const CHANNEL_POLICY_BY_MODEL = new Map<string, Partial<ChannelPolicy>>([
  ['mimo-v2.5-pro', { singleChannel: true, reasoningField: '' }],
])

export function getChannelPolicy(modelName = ''): ChannelPolicy {
  return { ...DEFAULT_CHANNEL_POLICY, ...CHANNEL_POLICY_BY_MODEL.get(modelName.trim().toLowerCase()) }
}
