// A server's answer as a tool result. Text stands in it once, and the bytes of pictures only in `visionImages`.
import { isRecord, listOf, textOf } from '../../../foundation/base/unknown-value.ts'
import type { SecretMask } from './secret-mask.ts'

/**
 * Turns a server's raw answer into an error text, or into a result with text, other parts and
 * pictures. Content items that are not records are dropped, and the rest pass through the mask,
 * except images, which are cut down to their type. Pictures are therefore taken from the unreduced
 * items.
 */
type Part = Record<string, unknown>

/** As the server sent it. */
export interface McpAnswer {
  content?: unknown
  structuredContent?: unknown
  isError?: unknown
}

export type McpCallResult =
  | { ok: true; content: string; raw?: { content: Part[] }; visionImages?: { mime: string; base64: string }[] }
  | { error: string }

function textOfPart(part: Part): string {
  if (part.type === 'text') return textOf(part.text)
  return part.type === 'image' ? '[image]' : JSON.stringify(part)
}

const extractMcpImages = (parts: Part[]) =>
  parts.flatMap(({ type, data, mimeType, mime }) =>
    type === 'image' && typeof data === 'string' && data
      ? { mime: textOf(mimeType || mime) || 'image/png', base64: data }
      : [],
  )

/** The structured form repeats the text, where there is any, and the pictures. */
function structuredText(structured: unknown, pictures: string[], mask: SecretMask): string {
  // Matching the end also catches a data URL, where the base64 follows a prefix.
  const isPicture = (value: unknown) => typeof value === 'string' && pictures.some((bytes) => value.endsWith(bytes))
  return structured === undefined
    ? ''
    : JSON.stringify(mask.inJson(structured), (_name, value) => (isPicture(value) ? '[image]' : value))
}

/**
 * The structured form is added when no text part has text: one image with structured {"a":1},
 * unchanged by the mask, gives "[image]" and then {"a":1} on the next line.
 */
export function formatMcpCallResult(answer: McpAnswer, mask: SecretMask): McpCallResult {
  const given = listOf(answer.content).filter(isRecord)
  const parts = given.map((part) =>
    part.type === 'image' ? { type: 'image', mimeType: part.mimeType ?? null } : mask.inJson(part),
  )
  const visionImages = extractMcpImages(given)
  const pictures = visionImages.map(({ base64 }) => base64)
  const hasText = parts.some((part) => part.type === 'text' && part.text)
  const texts = [...parts.map(textOfPart), hasText ? '' : structuredText(answer.structuredContent, pictures, mask)]
  const text = texts.filter(Boolean).join('\n')
  // Nothing but a literal true counts as failure, and the error keeps the joined text alone,
  // without raw parts or pictures.
  if (answer.isError === true) return { error: text || 'MCP 工具返回错误' }
  const others = parts.filter(({ type }) => type !== 'text')
  return {
    ok: true,
    content: text || '(无文本输出)',
    ...(others.length > 0 && { raw: { content: others } }),
    ...(visionImages.length > 0 && { visionImages }),
  }
}
