// The frames of a page under the paths that both engines give them. The driver enters every one, whatever its origin.

import type { Frame, Page } from 'playwright-core'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { ENGINE_PLAYWRIGHT } from '../engine-target.ts'
import {
  frameDescriptorMatches,
  frameNotFound,
  isMainFrameSpec,
  joinFramePaths,
  normalizeFrameSpec,
  sameOriginAs,
} from '../in-page/frame-spec.ts'
import type { PageScript } from '../in-page/scripts.ts'
import { Refusal } from './session.ts'

/** A frame that never loads, or hangs, must not cost the whole page its answer. */
export const FRAME_WAIT_MS = 3000

export interface FrameEntry {
  frame: Frame
  path: string
  depth: number
  main: boolean
  name: string
  url: string
}

const entryOf = (frame: Frame, path: string, depth: number): FrameEntry => ({
  frame,
  path,
  depth,
  main: depth === 0,
  name: frame.name(),
  url: frame.url(),
})

export const topEntryOf = (page: Page) => entryOf(page.mainFrame(), 'main', 0)

async function framesInDocumentOrder(parent: Frame) {
  const elements = await parent.$$('xpath=//*[local-name()="iframe" or local-name()="frame"]')
  const frames = await Promise.all(elements.map((element) => element.contentFrame()))
  await Promise.all(elements.map((element) => element.dispose()))
  return frames
}

/** The driver lists them as they were attached; a path counts them as they stand. Those in shadow roots come last. */
async function childrenOf(parent: Frame): Promise<Frame[]> {
  const attached = parent.childFrames().filter((frame) => !frame.isDetached())
  if (attached.length < 2) return attached
  const standing = await withTimeout(framesInDocumentOrder(parent), FRAME_WAIT_MS, { mode: 'null' })
  return [...new Set([...(standing ?? []).filter((frame) => frame !== null), ...attached])]
}

async function subtreeOf(entry: FrameEntry): Promise<FrameEntry[]> {
  const children = (await childrenOf(entry.frame)).map((child, index) =>
    entryOf(child, joinFramePaths(entry.path, index), entry.depth + 1),
  )
  return [entry, ...(await Promise.all(children.map(subtreeOf))).flat()]
}

/** Parents before their children. */
export const frameListOf = (page: Page) => subtreeOf(topEntryOf(page))

/** The frame that a call's `frame` argument names; the top document without one. */
export async function resolveFrameTarget(page: Page, frame: unknown): Promise<FrameEntry> {
  const spec = normalizeFrameSpec(frame)
  if (isMainFrameSpec(spec)) return topEntryOf(page)
  const entries = await frameListOf(page)
  const found = entries.find((entry) => frameDescriptorMatches(entry, spec))
  if (found) return found
  throw new Refusal(frameNotFound(spec, entries))
}

/** The frame that the argument names, or without one all of them. */
export async function framesInScope(page: Page, frame: unknown): Promise<FrameEntry[]> {
  return isMainFrameSpec(normalizeFrameSpec(frame)) ? frameListOf(page) : [await resolveFrameTarget(page, frame)]
}

export const runIn = <Answer>(frame: Frame, script: PageScript<Answer>) => frame.evaluate<Answer>(script)

/** Null from a frame that fails or does not answer. The top document has the whole call's time. */
export const tryIn = <Answer>({ frame, main, url }: FrameEntry, script: PageScript<Answer>) =>
  url ? withTimeout(runIn(frame, script), main ? 0 : FRAME_WAIT_MS, { mode: 'null' }) : Promise.resolve(null)

/** For an answer: the top document goes without saying. */
export const frameFieldOf = ({ main, path }: FrameEntry) => (main ? {} : { frame: path })

export async function listFrames(page: Page) {
  const frames = (await frameListOf(page)).map(({ frame: _, ...entry }) => ({
    ...entry,
    sameOrigin: entry.main || sameOriginAs(entry.url, page.url()),
    accessible: true,
    canEvaluate: true,
  }))
  return {
    ok: true,
    source: ENGINE_PLAYWRIGHT,
    url: page.url(),
    count: frames.length,
    crossOriginCount: frames.filter(({ sameOrigin }) => !sameOrigin).length,
    frames,
    note: 'Playwright 可进入任意 frame（含跨域）；frame 的 path 可直接作为其它工具的 frame 参数',
  }
}
