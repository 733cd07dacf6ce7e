// The frames that a script can see from its window, which counts as the top, and where their elements lie.
// An element of a frame is no instance of this window's classes, so elements are told by their tags.
import {
  type FrameDescriptor,
  type FrameSpec,
  frameDescriptorMatches,
  isMainFrameSpec,
  joinFramePaths,
  summarizeFramesForHint,
} from './frame-spec.ts'
import type { Attempt, Box } from './reports.ts'

const FRAME_MAX_DEPTH = 6
const FRAME_MAX_COUNT = 60

export interface FrameEntry extends FrameDescriptor {
  /** Null for a frame of another origin. */
  doc: Document | null
}
export type ReadableFrame = FrameEntry & { doc: Document }

export const hasTag = <Tag extends keyof HTMLElementTagNameMap>(
  element: Element,
  ...tags: Tag[]
): element is HTMLElementTagNameMap[Tag] => tags.some((tag) => tag === element.localName)

export const isFrameElement = (element: Element): element is HTMLIFrameElement =>
  element.localName === 'iframe' || element.localName === 'frame'

/** The list that the browser gives: an old library may have replaced an array's `entries`. */
export const frameElementsIn = (root: ParentNode) => root.querySelectorAll<HTMLIFrameElement>('iframe, frame')

const topEntry = (): ReadableFrame => ({ path: 'main', name: '', url: location.href, doc: document })

/** Depth first, in document order. */
export function frameEntries(): FrameEntry[] {
  const entries: FrameEntry[] = [topEntry()]
  function collect(parent: Document, parentPath: string, depth: number) {
    if (depth > FRAME_MAX_DEPTH) return
    for (const [index, { contentDocument: doc, name, id, src }] of frameElementsIn(parent).entries()) {
      if (entries.length > FRAME_MAX_COUNT) return
      const path = joinFramePaths(parentPath, index)
      entries.push({ path, name: name || id, url: doc?.URL ?? src, doc })
      if (doc) collect(doc, path, depth + 1)
    }
  }
  collect(document, 'main', 0)
  return entries
}

export const readableFrames = () => frameEntries().filter((entry): entry is ReadableFrame => entry.doc !== null)

export const frameSummary = () =>
  summarizeFramesForHint(frameEntries().map((entry) => ({ ...entry, accessible: entry.doc !== null })))

export function pickFrame(spec: FrameSpec): Attempt<ReadableFrame> {
  const picked = isMainFrameSpec(spec) ? topEntry() : readableFrames().find((row) => frameDescriptorMatches(row, spec))
  if (picked) return { ok: true, ...picked }
  return {
    ok: false,
    error: '未找到匹配的 frame',
    errorCode: 'FRAME_NOT_FOUND',
    frames: frameSummary(),
    note: '跨域 iframe 内部无法用本引擎访问；改用 engine=playwright，或用 browser_frames 查看完整 frame 树',
  }
}

/** The frame elements between the script's document and the element, outermost first. */
function framesAround({ ownerDocument }: Element): HTMLIFrameElement[] {
  const frame = ownerDocument === document ? null : ownerDocument.defaultView?.frameElement
  return frame && isFrameElement(frame) ? [...framesAround(frame), frame] : []
}

export function framePathOf(element: Element): string {
  const places = framesAround(element).map((frame) => [...frameElementsIn(frame.ownerDocument)].indexOf(frame))
  return places.join('.') || 'main'
}

/** Where a frame's viewport begins in that of its parent, inside its border and padding, and at what scale it is drawn. */
export function framePlace(frame: HTMLElement) {
  const { left, top, width, height } = frame.getBoundingClientRect()
  const { paddingLeft, paddingTop } = getComputedStyle(frame)
  const [scaleX, scaleY] = [width / frame.offsetWidth || 1, height / frame.offsetHeight || 1]
  return {
    x: left + (frame.clientLeft + Number.parseFloat(paddingLeft)) * scaleX,
    y: top + (frame.clientTop + Number.parseFloat(paddingTop)) * scaleY,
    scaleX,
    scaleY,
  }
}

/** The element's box, or one of its parts, in the viewport of the script's window. */
export function absoluteRect(element: Element, part: Box = element.getBoundingClientRect()): Box {
  let { x, y, width, height } = part
  for (const { scaleX, scaleY, ...origin } of framesAround(element).map(framePlace).toReversed()) {
    x = origin.x + x * scaleX
    y = origin.y + y * scaleY
    width *= scaleX
    height *= scaleY
  }
  return { x, y, width, height }
}
