// The host's half of the scripts that find an element and work on it.
import { isFilled, listOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { numberWithin } from '../call-args.ts'
import type { ElementArgs, WaitArgs } from '../engine.ts'
import { type FrameSpec, normalizeFrameSpec } from './frame-spec.ts'
import type { Field, Target } from './reports.ts'
import { builderOf } from './scripts.ts'

export type Modifier = 'control' | 'meta' | 'alt' | 'shift'

const KEY_MODIFIER_ALIASES = new Map<string, Modifier>([
  ['ctrl', 'control'],
  ['control', 'control'],
  ['cmdorctrl', 'control'],
  ['cmd', 'meta'],
  ['command', 'meta'],
  ['meta', 'meta'],
  ['super', 'meta'],
  ['win', 'meta'],
  ['alt', 'alt'],
  ['option', 'alt'],
  ['shift', 'shift'],
])

export function normalizeModifiers(raw: unknown): Modifier[] {
  const names = typeof raw === 'string' ? raw.split(/[+,\s]/) : listOf(raw)
  return [...new Set(names.flatMap((name) => KEY_MODIFIER_ALIASES.get(trimmed(name).toLowerCase()) ?? []))]
}

const TYPED_INPUTS = ['text', 'search', 'url', 'tel', 'password', 'email', 'number']

/** A date or a colour is chosen: nothing can be typed into it, or added to it. */
export const takesTypedText = ({ tag, type }: Field) => tag !== 'input' || TYPED_INPUTS.includes(type)

/** A script that runs inside the chosen frame gets no `frame`: there that frame is the top. */
export const targetOf = ({ ref, selector, frame }: ElementArgs): Target => ({
  ref: textOf(ref),
  selector: textOf(selector),
  frame: normalizeFrameSpec(frame),
})

export const buildPostKeeperScript = builderOf('postKeeper')
export const buildCheckNamedScript = builderOf('checkNamed')
export const buildBeginClickScript = builderOf('beginClick')
export const buildEndClickScript = builderOf('endClick')
export const buildClickCoordsScript = builderOf('clickCoords')
export const buildDragCoordsScript = builderOf('dragCoords')
export const buildElementBoundsScript = builderOf('elementBounds')
export const buildTargetDiagnosticsScript = builderOf('targetDiagnostics')
export const buildReadFieldScript = builderOf('readField')
export const buildSelectFieldScript = builderOf('selectField')
export const buildTypePrepareScript = builderOf('typePrepare')
export const buildSelectOptionScript = builderOf('selectOption')
export const buildUploadFileScript = builderOf('uploadFile')
export const buildFocusFieldScript = builderOf('focusField')
export const buildScrollTargetScript = builderOf('scrollTarget')
export const buildScrollPageScript = builderOf('scrollPage')
export const buildClearAnnotationScript = builderOf('clearAnnotation')
export const buildImportLocalStorageScript = builderOf('importLocalStorage')
export const buildReadLocalStorageScript = builderOf('readLocalStorage')

/** `annotate` is true, or the most labels to draw. */
export function buildAnnotateScript(annotate: unknown, options: { absolute: boolean; labelInside: boolean }) {
  const maxLabels = numberWithin(annotate === true ? 0 : annotate, 1, 200, 120)
  return builderOf('annotate')({ ...options, maxLabels })
}

const WAITED_FOR = ['value', 'text', 'selector', 'url', 'expression'] as const

/** Of a text alone its name tells the kind: as a selector it would find nothing, and "Order received" not have come. */
export function waitKindOf(args: WaitArgs): string {
  const given = WAITED_FOR.find((name) => isFilled(args[name]))
  return textOf(args.kind || args.type || (given === 'value' ? '' : given) || 'selector').toLowerCase()
}

export const waitValueOf = (args: WaitArgs) => textOf(WAITED_FOR.map((name) => args[name]).find(isFilled))

/** Checks once; the engine polls. */
export function buildWaitConditionScript(args: WaitArgs, frame: FrameSpec) {
  const [kind, value] = [waitKindOf(args), waitValueOf(args)]
  return builderOf('waitCondition')({ kind, value, state: textOf(args.state) || 'visible', frame })
}
