// The page's frames of every origin, numbered as its documents hold them, and the way into one of them.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { FrameInfo, FrameTree } from '../../shell/browser/view-protocol.ts'
import type { FrameContext } from '../../shell/views/view.ts'
import {
  type FrameDescriptor,
  type FrameSpec,
  frameDescriptorMatches,
  frameNotFound,
  isMainFrameSpec,
  joinFramePaths,
  sameOriginAs,
} from '../in-page/frame-spec.ts'
import type { Attempt, Failure } from '../in-page/reports.ts'
import type { PageScript } from '../in-page/scripts.ts'
import { exceptionTextOf, orNull, type ViewCall } from './view-call.ts'

/**
 * Merges the frame trees of the view's sessions into one list that starts at the top document, and
 * runs page scripts in a chosen frame. resolveFrameTarget turns a spec into a path and an
 * execution context, and evaluateInTarget takes that answer as it is, failures included, so a
 * caller can nest the two. Contexts come from view.contexts by frame id, and a frame may be listed
 * while it has none.
 */
const FRAME_ELEMENTS = "[...document.querySelectorAll('iframe, frame')]"

/**
 * The frameId is the key into view.contexts; depth is 0 for the top document and grows by one with
 * each level.
 */
interface FrameTreeEntry extends FrameDescriptor {
  frameId: string
  depth: number
}

/** Without a context it is the top document. */
export type FrameTarget = Attempt<{ path: string; context?: FrameContext }>

const flatten = ({ frame, childFrames = [] }: FrameTree): FrameInfo[] => [frame, ...childFrames.flatMap(flatten)]

/** The ids of a frame's children in document order. The browser lists them by their age, and each process only its own. */
async function childOrder(call: ViewCall, frameId: string): Promise<(string | undefined)[]> {
  // Without a context no script can run in the frame; the empty order leaves the children as the
  // sessions listed them.
  const context = call.page.view.contexts.get(frameId)
  if (!context) return []
  const { session, contextId } = context
  const { objectId } = (await call.send('Runtime.evaluate', { expression: FRAME_ELEMENTS, contextId }, session)).result
  if (!objectId) return []
  const { result } = await call.send('Runtime.getProperties', { objectId, ownProperties: true }, session)
  // The array's own properties include its length, a number without an objectId, which drops out
  // here.
  const handles = result.flatMap(({ value }) => value?.objectId ?? [])
  const nodes = await Promise.all(handles.map((objectId) => call.send('DOM.describeNode', { objectId }, session)))
  // The handles would otherwise keep the elements alive in the page after this call.
  for (const handle of [objectId, ...handles]) session.tell('Runtime.releaseObject', { objectId: handle })
  return nodes.map(({ node }) => node.frameId)
}

/** Parents before their children. */
async function cdpFrameTree(call: ViewCall): Promise<FrameTreeEntry[]> {
  const { view } = call.page
  const trees = await Promise.all(view.sessions().map((own) => call.send('Page.getFrameTree', {}, own).catch(orNull)))
  const listed = trees.flatMap((tree) => (tree ? flatten(tree.frameTree) : []))
  // Two sessions may list the same frame: it keeps the place of its first listing and the data of
  // its last.
  const frames = [...new Map(listed.map((frame) => [frame.id, frame])).values()]

  async function entriesFrom(frame: FrameInfo, path: string, depth: number): Promise<FrameTreeEntry[]> {
    const children = frames.filter(({ parentId }) => parentId === frame.id)
    // An only child needs no question to the page, since its place is 0 either way.
    const order = (children.length > 1 && (await childOrder(call, frame.id).catch(orNull))) || []
    // Those in shadow roots come last.
    const places = [...new Set([...order, ...children.map(({ id }) => id)])]
    // Every child's id is in places, so indexOf finds each. With order [B, A] and a further child
    // C, the places are B 0, A 1, C 2.
    children.sort((a, b) => places.indexOf(a.id) - places.indexOf(b.id))
    const below = children.map((child) => entriesFrom(child, joinFramePaths(path, places.indexOf(child.id)), depth + 1))
    // The protocol gives a frame's url without its fragment, so a spec could not match on it
    // unless it is put back.
    const url = frame.url + (frame.urlFragment ?? '')
    return [{ frameId: frame.id, path, depth, name: frame.name ?? '', url }, ...(await Promise.all(below)).flat()]
  }

  const top = frames.find(({ id }) => id === view.id)
  return top ? entriesFrom(top, 'main', 0) : []
}

/**
 * The main frame is answered without asking the browser. For others the first match in tree order
 * wins, so an outer frame goes before those inside it.
 */
export async function resolveFrameTarget(call: ViewCall, spec: FrameSpec): Promise<FrameTarget> {
  if (isMainFrameSpec(spec)) return { ok: true, path: 'main' }
  const tree = await cdpFrameTree(call)
  const frame = tree.find((entry) => frameDescriptorMatches(entry, spec))
  if (!frame)
    return {
      ...frameNotFound(spec, tree),
      note: '跨域 frame 也能被 frame 参数命中；用 browser_frames 查看完整 frame 树',
    }
  const context = call.page.view.contexts.get(frame.frameId)
  if (context) return { ok: true, path: frame.path, context }
  const error = 'frame 已找到，但执行上下文尚未就绪（可能仍在加载）；可 browser_wait_for 后再试'
  return { ok: false, errorCode: 'FRAME_CONTEXT_UNAVAILABLE', error }
}

/** The script takes the frame's window for the top. A failure without a code is the script's own exception. */
export async function evaluateInTarget<Answer>(
  call: ViewCall,
  script: PageScript<Answer>,
  target: FrameTarget,
): Promise<Answer | Failure> {
  if (!target.ok) return target
  if (target.path === 'main') return call.evaluate(script)
  try {
    const { result, exceptionDetails: thrown } = await call.run(script, target.context)
    if (!thrown) return result.value as Answer
    return {
      ok: false,
      error: exceptionTextOf(thrown),
      name: thrown.exception?.className ?? 'Error',
      line: thrown.lineNumber + 1,
    }
  } catch (error) {
    // Here the call itself failed, for instance because the frame went away, rather than the
    // script throwing inside the page.
    return orNull(error) ?? { ok: false, errorCode: 'FRAME_EVAL_FAILED', error: messageOf(error) }
  }
}

export async function listFrames(call: ViewCall) {
  const { url, title } = call.page.state
  const frames = (await cdpFrameTree(call)).map((frame) => {
    const main = frame.path === 'main'
    const sameOrigin = main || sameOriginAs(frame.url, url)
    // Origin and context are separate questions: a cross-origin frame with a context is
    // accessible, and so is a same-origin one whose context is still missing, though canEvaluate
    // is false for it.
    const canEvaluate = main || call.page.view.contexts.has(frame.frameId)
    return { ...frame, main, sameOrigin, accessible: sameOrigin || canEvaluate, canEvaluate }
  })
  return {
    ok: true,
    source: 'cdp',
    url,
    title,
    count: frames.length,
    crossOriginCount: frames.filter(({ sameOrigin }) => !sameOrigin).length,
    frames,
    note: 'frame 的 path 可直接作为其它工具的 frame 参数（如 frame:"0.1"）；也可用 name 或 /url正则/',
  }
}
