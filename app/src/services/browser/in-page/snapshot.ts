// The snapshot, by which the model sees a page: what is asked of the page, and the record that comes back.
import { textOf } from '../../../foundation/base/unknown-value.ts'
import { mintSnapshotId, normalizeSnapshotId } from '../element-refs.ts'
import type { SnapshotArgs } from '../engine.ts'
import { joinFramePaths } from './frame-spec.ts'
import { builderOf } from './scripts.ts'

const SNAPSHOT_MODES = ['interactive', 'all', 'dom'] as const
export type SnapshotMode = (typeof SNAPSHOT_MODES)[number]

export interface SnapshotPlan {
  mode: SnapshotMode
  maxElements: number
  snapshotId: string
  /** The number of the first ref. */
  refOffset: number
  /** For an engine that runs the script in each frame itself. */
  ownDocumentOnly: boolean
}

export interface SnapshotElement {
  ref: string
  tag: string
  role: string
  type: string
  name: string
  href: string
  value: string
  checked?: boolean
  disabled?: true
  /** The item of one of several that read alike. */
  near?: string
  frame: 'main' | 'iframe'
  options?: { value: string; label: string; group?: string; selected: boolean; disabled?: true }[]
  framePath: string
  selector?: string
  clickable?: true
  heading?: true
  occludedBy?: string
}

export interface SnapshotFrame {
  path: string
  name: string
  id: string
  src: string
  sameOrigin: boolean
}

export interface BlockedIframe {
  framePath: string
  src: string
  id: string
  name: string
  crossOrigin: true
  selectors: string[]
}

export interface SnapshotSample {
  reason: string
  tag: string
  selector: string
  framePath: string
}

export interface SnapshotCoverage {
  mode: SnapshotMode
  included: number
  omitted: number
  filteredVisible: number
  scanned: number
  maxElements: number
  scanLimitHit: boolean
  frames: number
  blockedFrames: number
  omittedBy?: 'maxElements'
  samples?: SnapshotSample[]
  filteredSamples?: SnapshotSample[]
}

export type BrowserSnapshot = {
  url: string
  title: string
  snapshotId: string
  mode: SnapshotMode
  framePath: string
  textPreview: string
  /** Where the text goes on, and how to read it there. */
  textRest?: string
  elements: SnapshotElement[]
  frames: SnapshotFrame[]
  blockedIframes: BlockedIframe[]
  coverage: SnapshotCoverage
  note: string
}

function normalizeSnapshotMode({ mode, interactive }: SnapshotArgs): SnapshotMode {
  const named = SNAPSHOT_MODES.find((known) => known === textOf(mode).toLowerCase())
  return named ?? (interactive === false ? 'all' : 'interactive')
}

export const snapshotPlanOf = (args: SnapshotArgs): SnapshotPlan => ({
  mode: normalizeSnapshotMode(args),
  maxElements: Number(args.maxElements) > 0 ? Number(args.maxElements) : 120,
  snapshotId: normalizeSnapshotId(args.snapshotId) ?? mintSnapshotId(),
  refOffset: 0,
  ownDocumentOnly: false,
})

export const buildSnapshotScript = builderOf('snapshot')

/** A snapshot that was taken inside the frame at `base`, with its paths counted from the top. */
export function relocateFramePaths(snapshot: BrowserSnapshot, base: string): BrowserSnapshot {
  if (base === 'main') return snapshot
  const moved = <Row extends { framePath: string }>(row: Row) => ({
    ...row,
    framePath: joinFramePaths(base, row.framePath),
  })
  return moved({
    ...snapshot,
    elements: snapshot.elements.map((element) => moved({ ...element, frame: 'iframe' as const })),
    frames: snapshot.frames.map((frame) => ({ ...frame, path: joinFramePaths(base, frame.path) })),
    blockedIframes: snapshot.blockedIframes.map(moved),
  })
}
