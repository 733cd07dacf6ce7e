// The one estimate of how many tokens a text, a message or a whole request takes; the core counts with the same factors.
import { AGENT_LIMITS_DEFAULTS } from '../settings/agent-limits-schema.ts'
import { isChatImagePart } from './outbound-images.ts'

const CHARS_PER_TOKEN = AGENT_LIMITS_DEFAULTS.charsPerToken
const CJK_CHARS_PER_TOKEN = AGENT_LIMITS_DEFAULTS.cjkCharsPerToken
export const IMAGE_PART_EQUIV_CHARS = Number(AGENT_LIMITS_DEFAULTS.visionPartEqChars)
export const IMAGE_PART_EQUIV_TOKENS = Math.ceil(IMAGE_PART_EQUIV_CHARS / CHARS_PER_TOKEN)

const MESSAGE_OVERHEAD_TOKENS = 6
const TOKENS_PER_UNREADABLE_TOOL = 120

/** Counts code points, CJK ones apart. One pass over the code units: this runs over whole histories. */
function countChars(text: string): { cjk: number; other: number } {
  let cjk = 0
  let pairs = 0
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i)
    if (unit < 0x3040) continue
    if (unit >= 0xd800 && unit <= 0xdbff) {
      const next = text.charCodeAt(i + 1)
      if (next >= 0xdc00 && next <= 0xdfff) {
        pairs++
        i++
      }
    } else if (
      (unit >= 0x4e00 && unit <= 0x9fff) ||
      (unit >= 0x3400 && unit <= 0x4dbf) ||
      unit <= 0x30ff ||
      (unit >= 0xac00 && unit <= 0xd7af) ||
      (unit >= 0xf900 && unit <= 0xfaff)
    ) {
      cjk++
    }
  }
  return { cjk, other: text.length - pairs - cjk }
}

export function estimateTextTokens(value: unknown): number {
  const text = String(value ?? '')
  if (!text) return 0
  const { cjk, other } = countChars(text)
  return Math.ceil(cjk / CJK_CHARS_PER_TOKEN + other / CHARS_PER_TOKEN)
}

function estimateJsonTokens(value: object): number {
  try {
    return estimateTextTokens(JSON.stringify(value))
  } catch {
    return 0 // circular or otherwise not expressible: no request could carry it either
  }
}

export function estimateContentTokens(content: unknown): number {
  // Images first: an endpoint prices the pixels, not the length of the encoded data.
  if (isChatImagePart(content)) return IMAGE_PART_EQUIV_TOKENS
  if (content === null || content === undefined) return 0
  if (typeof content !== 'object') return estimateTextTokens(content)
  if (Array.isArray(content)) return content.reduce<number>((sum, part) => sum + estimateContentTokens(part), 0)
  const { text, content: inner } = content as { text?: unknown; content?: unknown }
  const deciding = text ?? inner
  return typeof deciding === 'string' ? estimateTextTokens(deciding) : estimateJsonTokens(content)
}

export function estimateMessageTokens(message: unknown): number {
  if (!message || typeof message !== 'object') return MESSAGE_OVERHEAD_TOKENS
  const { content, tool_calls: toolCalls } = message as { content?: unknown; tool_calls?: unknown }
  return MESSAGE_OVERHEAD_TOKENS + estimateContentTokens(content) + (toolCalls ? estimateContentTokens(toolCalls) : 0)
}

export function estimateMessagesTokens(messages?: readonly unknown[] | null): number {
  return (messages ?? []).reduce<number>((sum, message) => sum + estimateMessageTokens(message), 0)
}

export function estimateToolsTokens(tools?: readonly unknown[] | null): number {
  if (!Array.isArray(tools) || !tools.length) return 0
  try {
    return estimateTextTokens(JSON.stringify(tools))
  } catch {
    return tools.length * TOKENS_PER_UNREADABLE_TOOL
  }
}
