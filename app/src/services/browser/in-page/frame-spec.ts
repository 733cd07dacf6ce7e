// How a call names a frame. Both engines and the page match with this one rule, so a name means the same everywhere.
import { isGiven, isRecord, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'

export const FRAME_FIX = '用 browser_frames 查看 frame 树，按 path/name/url 重新指定 frame'
const HINT_ROWS = 16
const HINT_URL_LENGTH = 160

export type FrameSpec =
  { kind: 'main' } | { kind: 'path'; path: string[] } | { kind: 'name' | 'url' | 'urlRegex'; value: string }

export const MAIN_FRAME: FrameSpec = { kind: 'main' }

export interface FrameDescriptor {
  /** "main" for the top document, else the frames' places in document order from the top down: "0.1". */
  path: string
  name: string
  url: string
}

export interface FrameHint extends FrameDescriptor {
  accessible: boolean
}

/** Null for a text that is no path. */
function normalizeFramePath(raw: unknown): FrameSpec | null {
  const path = textOf(raw).split(/[./]/).map(trimmed).filter(Boolean)
  if (!path.length) return MAIN_FRAME
  return path.every((piece) => /^\d+$/.test(piece)) ? { kind: 'path', path } : null
}

function specOfRecord({ path, index, name, regex, urlRegex, url }: Record<string, unknown>): FrameSpec {
  if (Array.isArray(path)) return normalizeFramePath(path.join('.')) ?? MAIN_FRAME
  const byPath = [path, index].filter(isGiven).map(normalizeFramePath).find(Boolean)
  if (byPath) return byPath
  if (name) return { kind: 'name', value: textOf(name) }
  if (regex || urlRegex) return { kind: 'urlRegex', value: textOf(regex || urlRegex) }
  return url ? { kind: 'url', value: textOf(url) } : MAIN_FRAME
}

export function normalizeFrameSpec(raw: unknown): FrameSpec {
  if (isRecord(raw)) return specOfRecord(raw)
  if (typeof raw === 'number') return normalizeFramePath(raw) ?? MAIN_FRAME
  const text = trimmed(raw)
  if (['main', 'top', 'self'].includes(text)) return MAIN_FRAME
  const expression = /^\/(.+)\/[gimsuy]*$/.exec(text)?.[1]
  if (expression) return { kind: 'urlRegex', value: expression }
  if (text.startsWith('url:')) return { kind: 'url', value: text.slice('url:'.length) }
  return normalizeFramePath(text) ?? { kind: text.includes('/') ? 'url' : 'name', value: text }
}

export const isMainFrameSpec = (spec: FrameSpec) => spec.kind === 'main'

export function frameDescriptorMatches({ path, name, url }: FrameDescriptor, spec: FrameSpec): boolean {
  if (spec.kind === 'main') return path === 'main'
  if (spec.kind === 'path') return path === spec.path.join('.')
  if (spec.kind === 'name') return name === spec.value
  if (spec.kind === 'url') return url.includes(spec.value)
  try {
    return new RegExp(spec.value).test(url)
  } catch {
    return false // no valid expression
  }
}

export function describeFrameSpec(spec: FrameSpec): string {
  if (spec.kind === 'main') return 'main'
  if (spec.kind === 'path') return `path=${spec.path.join('.')}`
  return { name: `name=${spec.value}`, url: `url~${spec.value}`, urlRegex: `url=/${spec.value}/` }[spec.kind]
}

/** For the `frame` of a result, which the top document leaves out. */
export const chosenFrameOf = (spec: FrameSpec) => (isMainFrameSpec(spec) ? undefined : describeFrameSpec(spec))

export const summarizeFramesForHint = (frames: (FrameDescriptor & { accessible?: boolean })[]): FrameHint[] =>
  frames
    .slice(0, HINT_ROWS)
    .map(({ path, name, url, accessible = true }) => ({ path, name, url: url.slice(0, HINT_URL_LENGTH), accessible }))

/** What an engine answers when no frame of its own list matches. */
export const frameNotFound = (spec: FrameSpec, frames: FrameDescriptor[]) => ({
  ok: false as const,
  errorCode: 'FRAME_NOT_FOUND',
  error: `未找到匹配的 frame（${describeFrameSpec(spec)}）`,
  frames: summarizeFramesForHint(frames),
})

/** `path` counts from the frame at `base`; the answer counts from the top. */
export function joinFramePaths(base: string, path: string | number): string {
  if (path === 'main') return base
  return base === 'main' ? String(path) : `${base}.${path}`
}

export function sameOriginAs(a: string, b: string): boolean {
  const [first, second] = [URL.parse(a), URL.parse(b)]
  return first && second ? first.origin === second.origin : a === b
}
