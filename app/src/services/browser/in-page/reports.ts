// What the scripts that work on elements are told, and what they answer. An expected failure is an answer too.
import type { FrameHint, FrameSpec } from './frame-spec.ts'

/** The ref wins over the selector; '' for what is not given. */
export interface Target {
  ref: string
  selector: string
  frame: FrameSpec
}

export interface Offset {
  dx: number
  dy: number
}

export interface Point {
  x: number
  y: number
}

export interface Box extends Point {
  width: number
  height: number
}

export type Failure = {
  ok: false
  error: string
  errorCode?: string
  frames?: FrameHint[]
  note?: string
  snapshotId?: string
  currentSnapshotId?: string
  suggestedFix?: string
  [detail: string]: unknown
}

export type Attempt<Facts = unknown> = ({ ok: true } & Facts) | Failure

export interface ElementDescription {
  tag: string
  id?: string
  class?: string
  text?: string
  rect: Box
  selector: string
}

/** In the viewport of the script's window. A covered element has one too: the caller decides what to do about it. */
export interface ClickPoint extends Point {
  tag: string
  /** A ref alone tells nobody later what was clicked. */
  name: string
  framePath: string
  occludedBy?: ElementDescription
  errorCode?: 'TARGET_OCCLUDED'
  crossOriginFrame?: true
  /** The control's label lies over it, or under it, and a click there counts for the control. */
  ownLabel?: true
  /** The page would not be told of a click. */
  isDisabled?: true
}

export interface DragPoints {
  startX: number
  startY: number
  endX: number
  endY: number
}

export interface Field {
  value: string
  tag: string
  type: string
  hasFocus: boolean
  /** Why nothing can be typed into it. */
  refusal?: string
}

/**
 * What would take typed text: the element itself, an editor inside it that draws its own text, something beside it that
 * has the focus (an editor's own, if a click on the element put it there), or nothing.
 */
export type FieldFocus = 'field' | 'editor' | 'beside' | 'none'

export type Choice = {
  value: string
  label: string
  /** All that a list with several has now. */
  chosen?: string[]
  note?: string
}

/** In the top document, whatever its scroll position. */
export interface ElementBounds extends Box {
  framePath: string
  inViewport: boolean
}

export interface UploadedFile {
  fileName: string
  mime: string
  base64: string
}

export type Upload =
  | { mode: 'input' | 'nested-input'; fileName: string; fileCount: number; replaced: string[] }
  | { mode: 'dropzone'; fileName: string; width: number; height: number }

/** The file itself, which the browser shows in a viewer of its own. */
export type PdfFile = { ok: true; base64: string } | { ok: false; error: string }

export interface WaitCondition {
  /** "load", "url" or "text"; any other kind takes the value for a selector. */
  kind: string
  value: string
  state: string
  frame: FrameSpec
}

export type WaitReport = {
  ok: boolean
  error?: string
  errorCode?: string
  frames?: FrameHint[]
  [fact: string]: unknown
}

export interface AnnotateOptions {
  /** Also labels the elements of the frames that the script can read. */
  absolute: boolean
  labelInside: boolean
  maxLabels: number
}

export type TargetDiagnostics = { url: string; frames: FrameHint[] } & (
  | { ok: false; error: string; errorCode: string }
  | {
      ok: true
      framePath: string
      target: ElementDescription
      rect: Box
      style: { display: string; visibility: string; opacity: string; pointerEvents: string }
      occluded: boolean
      occludedBy?: ElementDescription
      hitPoint?: Point
    }
)
