// What is changed in a request for an endpoint that refuses it, and which of those changes each endpoint needs.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import { isContextOverflowError, parseHttpStatus } from '../../foundation/llm/llm-reconnect-retry.ts'
import { mapChatImages } from '../../foundation/llm/outbound-images.ts'

export type RequestBody = Record<string, unknown>

interface Repair {
  /** The words by which a refusal asks for it. */
  askedBy: RegExp
  /** Null when the body has nothing of the kind. */
  apply(body: RequestBody): RequestBody | null
  /** The refusal may have been about this one request, so the next is tried whole again. */
  once?: true
  /** Helps a request that does not fit into the model's context. */
  makesRoom?: true
}

const REFUSAL_STATUS = [400, 422]
const IMAGE_LEFT_OUT = '（图片已省略：模型接口不接受）'

const messagesOf = ({ messages }: RequestBody): ChatMessage[] => (Array.isArray(messages) ? messages : [])

// One copy for each message, since what was encoded of a message is kept by its identity.
const withoutReasoning = new WeakMap<ChatMessage, ChatMessage>()

function dropReasoning(message: ChatMessage): ChatMessage {
  if (!('reasoning_content' in message)) return message
  return withoutReasoning.getOrInsertComputed(message, ({ reasoning_content: _refused, ...rest }) => rest)
}

const withText = new WeakMap<ChatMessage, ChatMessage>()

function fillText(message: ChatMessage): ChatMessage {
  if (message.content !== null) return message
  return withText.getOrInsertComputed(message, (empty) => ({ ...empty, content: '' }))
}

const REPAIRS: readonly Repair[] = [
  {
    askedBy: /stream_options/,
    apply: ({ stream_options: refused, ...rest }) => (refused ? rest : null),
  },
  {
    // Some models only stream, or only think while they do. The answer is read either way.
    askedBy: /(?<!up)stream/,
    apply: (body) => (body.stream ? null : { ...body, stream: true, stream_options: { include_usage: true } }),
  },
  {
    askedBy: /reasoning_content/,
    apply(body) {
      const messages = messagesOf(body)
      return messages.some((message) => 'reasoning_content' in message)
        ? { ...body, messages: messages.map(dropReasoning) }
        : null
    },
  },
  {
    askedBy: /content/,
    apply(body) {
      const messages = messagesOf(body)
      return messages.some(({ content }) => content === null) ? { ...body, messages: messages.map(fillText) } : null
    },
  },
  {
    askedBy: /max_tokens/,
    apply: ({ max_tokens: limit, ...rest }) => (limit === undefined ? null : { ...rest, max_completion_tokens: limit }),
  },
  {
    // More than the model can write, or than the question leaves room for: its own limit counts then.
    askedBy: /max_\w*tokens|completion/,
    once: true,
    makesRoom: true,
    apply({ max_tokens, max_completion_tokens, ...rest }) {
      return (max_tokens ?? max_completion_tokens) === undefined ? null : rest
    },
  },
  {
    askedBy: /temperature/,
    apply: ({ temperature: refused, ...rest }) => (refused === undefined ? null : rest),
  },
  {
    askedBy: /image|图片|图像|多模态|multimodal|vision/i,
    once: true,
    apply(body) {
      const copy = { ...body, messages: messagesOf(body).map((message) => ({ ...message })) }
      return mapChatImages(copy, () => ({ type: 'text', text: IMAGE_LEFT_OUT })) ? copy : null
    },
  },
]

/** By endpoint and model. Finding out again would cost every round a second request. */
const needed = new Map<string, Set<Repair>>()

/** The body of one request as it goes out, changed by each refusal. */
export function createRepairedBody(url: string, given: RequestBody) {
  const key = `${url} ${given.model}`
  const applied = new Set(needed.get(key))
  let body = [...applied].reduce((changed, { apply }) => apply(changed) ?? changed, given)

  return {
    current: () => body,

    /** False when the failure is none that a repair mends. */
    repairFor(error: unknown): boolean {
      if (!REFUSAL_STATUS.includes(parseHttpStatus(error))) return false
      const isOverflow = isContextOverflowError(error)
      for (const repair of REPAIRS) {
        if (isOverflow && !repair.makesRoom) continue
        const repaired = repair.askedBy.test(messageOf(error)) && repair.apply(body)
        if (!repaired) continue
        applied.add(repair)
        body = repaired
        return true
      }
      return false
    },

    /** Only after a success: a service that misses a field names it just like one that refuses it. */
    remember(): void {
      needed.set(key, new Set(applied.values().filter(({ once }) => !once)))
    },
  }
}
