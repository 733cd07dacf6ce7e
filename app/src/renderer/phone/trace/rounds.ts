// The rounds of a trace as texts, and as the elements of the sheet. Those that are there are patched, not built again.

import type { TraceEntry, TraceTool } from '../../../foundation/messages/run-events.ts'
import { setTextIfChanged } from '../../ui/dom.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { phoneStep, t } from '../language.ts'
import { stored } from '../stored.ts'
import { stopTyping, typeOut } from './typewriter.ts'

const DOCK_BRIEF_CHARS = 48
const DOCK_THOUGHT_CHARS = 88

/**
 * On unless switched off: nothing stored reads as an empty string, and store writes false as "0".
 */
export const showsRoundTitles = () => stored('traceRoundTitles') !== '0'

/**
 * A phase that has a text names the round. Otherwise its number does, and a missing or zero round
 * is counted from its place: index 2 gives 3.
 */
const roundLabel = ({ phase, round }: TraceEntry, index: number) =>
  phoneStep(phase ?? '') || t('trace_round', round || index + 1)
const nameOf = ({ name }: TraceTool) => name || 'tool'
const firstLine = (text: string, chars: number) => text.split('\n', 1)[0]!.slice(0, chars)

function thoughtOf({ fullThought, thought, placeholder, phase }: TraceEntry) {
  const text = (fullThought || thought || '').trim()
  // Only placeholders and phases go through phoneStep. Other thoughts are shown as they are.
  return placeholder || phase ? phoneStep(text) : text
}

function roundText(entry: TraceEntry) {
  const tools = entry.tools?.map(
    (tool) => `${nameOf(tool)}: ${phoneStep(tool.summary ?? '') || (tool.pending ? t('running') : '')}`,
  )
  // The thought, an empty line, then a line for each tool. The trim takes the empty line away when
  // either part is missing, and a round with neither says that it is running.
  return [thoughtOf(entry), '', ...(tools ?? [])].join('\n').trim() || t('running')
}

/** One line about the last round. */
export function traceDockSummary(trace: readonly TraceEntry[]) {
  const entry = trace.at(-1)
  if (!entry) return t('running')
  const label = roundLabel(entry, trace.length - 1)
  const tool = entry.tools?.at(-1)
  if (!tool) return firstLine(thoughtOf(entry), DOCK_THOUGHT_CHARS) || label
  // Trimmed before the cut, since a text that begins with a line break would have an empty first
  // line.
  const brief = firstLine((phoneStep(tool.summary ?? '') || tool.argsBrief || '').trim(), DOCK_BRIEF_CHARS)
  // With the brief "a.txt" a tool named read ends the line as "read: a.txt". Without a brief the
  // colon goes too.
  return `${label} · ${nameOf(tool)}${brief && `: ${brief}`}`
}

const newRound = (index: number) =>
  elementOf(
    html`<div class="trace-round" data-round-index="${index}"><strong class="trace-round-title"></strong><p class="trace-round-body"></p></div>`,
  )

/** Only the last round is ever typed out. */
export function renderRounds(body: HTMLElement, trace: readonly TraceEntry[], typing = false) {
  // A timer left running would write its old text over what is set below. typeOut later goes on
  // from the text already there.
  stopTyping()
  while (body.children.length > trace.length) body.lastElementChild!.remove()
  const titled = showsRoundTitles()
  for (const [index, entry] of trace.entries()) {
    // Relies on the order in newRound: title first, then body.
    const [title, text] = (body.children[index] ?? body.appendChild(newRound(index))).children
    title!.toggleAttribute('hidden', !titled)
    setTextIfChanged(title!, roundLabel(entry, index))
    // A round that was still being typed when the next one began gets its whole text at once.
    if (typing && index === trace.length - 1) typeOut(text!, roundText(entry))
    else setTextIfChanged(text!, roundText(entry))
  }
}
