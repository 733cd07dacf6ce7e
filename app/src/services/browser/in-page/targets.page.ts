// Finds the element that a call names, by its ref or by a selector, and tells why it can't be used.
import { checkRefOrigin, REF_ATTRIBUTE, REF_FAILURE, refSelector } from '../element-refs.ts'
import { describeElement, occlusionOf, roundBox } from './elements.page.ts'
import { isMainFrameSpec } from './frame-spec.ts'
import {
  absoluteRect,
  framePathOf,
  frameSummary,
  pickFrame,
  type ReadableFrame,
  readableFrames,
} from './frames.page.ts'
import type { Attempt, Failure, Target, TargetDiagnostics } from './reports.ts'
import { changeOf, type KnownControls, type Words } from './surroundings.page.ts'

declare global {
  interface Window {
    /** What the last snapshot that ran in this window listed, in its frames and shadow roots too. */
    __zolvarRefs?: Record<string, Element>
    __zolvarRefSnapshotId?: string
    __zolvarKnown?: KnownControls
    /** The names of items that are drawn elsewhere by now. */
    __zolvarNames?: Words[]
  }
}

const NO_SNAPSHOT = '本会话尚无有效的 snapshot（或它已被关闭）；请先调用 browser_snapshot 再操作 ref'

export const HELD_BACK = '本次调用未执行，同一回答中其后的点击、输入、按键等操作也都不执行'
const CHANGED_FIX =
  '若它仍是要操作的那一项，重复未执行的调用即可（内容一直在变、总被拒绝时改用 CSS selector）；否则请重新 browser_snapshot 取新 ref'

/** A selector that can't be parsed finds nothing. */
export function queryAll(doc: Document, selector: string): ArrayLike<Element> {
  try {
    return doc.querySelectorAll(selector)
  } catch {
    return []
  }
}

function refFailure(ref: string, { defaultView }: Document): Failure | null {
  const checked = checkRefOrigin(ref, defaultView?.__zolvarRefSnapshotId ?? window.__zolvarRefSnapshotId)
  if (checked.ok) return null
  return {
    ...checked,
    url: location.href,
    ...(checked.errorCode === REF_FAILURE.NO_SNAPSHOT && { error: NO_SNAPSHOT }),
  }
}

/** An element that has left its page is not found: whatever was done to it, nobody would see. */
function findByRef(ref: string, doc: Document): Element | undefined {
  const registered = [doc.defaultView, window].map((view) => view?.__zolvarRefs?.[ref.trim()])
  const live = registered.find((element) => element?.isConnected && element.ownerDocument === doc)
  // Pages that match their elements to new HTML strip what isn't in it, and the driver looks for the attribute.
  if (live && !live.hasAttribute(REF_ATTRIBUTE)) live.setAttribute(REF_ATTRIBUTE, ref.trim())
  return live ?? queryAll(doc, refSelector(ref) ?? '')[0]
}

const notFound = (error: string, details: object): Failure => ({
  ok: false,
  error,
  errorCode: 'TARGET_NOT_FOUND',
  ...details,
  frames: frameSummary(),
})

function findInFrame({ ref, selector }: Target, { doc, path, url }: ReadableFrame): Attempt<{ element: Element }> {
  const stale = ref && refFailure(ref, doc)
  if (stale) return stale
  const element = findByRef(ref, doc) ?? queryAll(doc, selector)[0]
  if (element) return { ok: true, element }
  return notFound(`元素未找到（目标 frame ${path} 内无匹配）`, { framePath: path, frameUrl: url, selector })
}

function findAnywhere({ ref, selector }: Target): Attempt<{ element: Element }> {
  if (!ref && !selector) return { ok: false, error: '需要提供 ref 或 selector', errorCode: 'TARGET_REQUIRED' }
  const stale = ref && refFailure(ref, document)
  if (stale) return stale
  for (const { doc } of readableFrames()) {
    const element = ref ? findByRef(ref, doc) : queryAll(doc, selector)[0]
    if (element) return { ok: true, element }
  }
  if (!ref) return notFound('元素未找到', { selector })
  return notFound(`元素未找到（ref ${ref} 在当前页面不存在；若页面已跳转或结构变化，请重新 browser_snapshot）`, { ref })
}

export function resolveTarget(target: Target): Attempt<{ element: Element }> {
  if (isMainFrameSpec(target.frame)) return findAnywhere(target)
  const frame = pickFrame(target.frame)
  return frame.ok ? findInFrame(target, frame) : frame
}

/** For what acts on the element: it must still be known by what the agent has read. */
export function resolveNamed(target: Target): Attempt<{ element: Element }> {
  const found = resolveTarget(target)
  if (!found.ok || !target.ref) return found
  const ref = target.ref.trim()
  const views = [found.element.ownerDocument.defaultView, window]
  const controls = views.map((view) => view?.__zolvarKnown).find((each) => each?.[ref]) ?? {}
  const change = controls[ref] && changeOf(controls[ref], controls)
  if (!change) return found
  const error = `页面已重绘：${ref} 原先属于「${change.before}」，现在属于「${change.now}」；${HELD_BACK}`
  return { ok: false, error, errorCode: REF_FAILURE.EXPIRED, ref, url: location.href, suggestedFix: CHANGED_FIX }
}

const carryOut = <Answer>(found: Attempt<{ element: Element }>, act: (element: Element) => Answer): Answer | Failure =>
  found.ok ? act(found.element) : { ...found, __zolvarStep: 'resolve' }

export const withTarget = <Answer>(target: Target, act: (element: Element) => Answer) =>
  carryOut(resolveTarget(target), act)
export const checkNamed = (target: Target) => withNamed(target, () => ({ ok: true as const }))
export const withNamed = <Answer>(target: Target, act: (element: Element) => Answer) =>
  carryOut(resolveNamed(target), act)

export function targetDiagnostics(target: Target): TargetDiagnostics {
  const found = resolveTarget(target)
  const page = { url: location.href, frames: frameSummary() }
  if (!found.ok) return { ok: false, ...page, error: found.error, errorCode: found.errorCode ?? 'TARGET_NOT_FOUND' }
  const { element } = found
  const { display, visibility, opacity, pointerEvents } = getComputedStyle(element)
  const { coveredBy, point } = occlusionOf(element)
  return {
    ok: true,
    ...page,
    framePath: framePathOf(element),
    target: describeElement(element),
    rect: roundBox(absoluteRect(element)),
    style: { display, visibility, opacity, pointerEvents },
    occluded: Boolean(coveredBy),
    occludedBy: coveredBy && describeElement(coveredBy),
    hitPoint: point,
  }
}
