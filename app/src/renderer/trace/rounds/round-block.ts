// One round of a thinking area: a fold with its reasoning, and below that, always in sight, what the round did.

import { isIsolatedCardEntry, type TraceEntry } from '../../../foundation/messages/run-events.ts'
import { shownStep, t } from '../../ui/i18n.ts'
import { createFold, lineWith, newElement, placeChildren } from '../elements.ts'
import { createRoundFiles } from '../tools/round-files.ts'
import { createToolList } from '../tools/tool-list.ts'
import { tracePrefs } from '../trace-prefs.ts'
import {
  isLatestRound,
  isLiveRound,
  isThinkingRoundInProgress,
  reasoningOf,
  requestTraceUpgrade,
  shownReasoningOf,
  staysExpanded,
  type TraceView,
} from '../trace-view.ts'
import { createRoundSummary } from './round-summary.ts'
import { renderBootPanel } from './step-strips.ts'

/** The rounds that the user has opened or closed by hand, by their keys. */
export type RoundChoices = Map<string, boolean>
export type RoundBlock = ReturnType<typeof createRoundBlock>

/** A shorter reasoning has nothing to scroll. */
const SCROLLING_CHARS = 200
const AT_END_PX = 24

export function thinkingStepDomKey(entry: TraceEntry, index: number): string {
  if (isIsolatedCardEntry(entry)) return `sa:${entry.subagentId}`
  const { phase, round } = entry
  const number = round ?? index + 1
  return `${phase || `r${number}`}::${number}::${index}`
}

function visibleThoughtDisplay(entry: TraceEntry, live: boolean): string {
  const text = shownReasoningOf(entry)
  return live && (entry.placeholder || !text) ? t('thinking_waiting') : text
}

/** Reasoning that streams keeps its newest line in sight, unless the user has scrolled back in it. */
function followingEnd(box: HTMLElement, grow: () => void) {
  const atEnd = box.scrollHeight - box.scrollTop - box.clientHeight < AT_END_PX
  grow()
  if (atEnd) box.scrollTop = box.scrollHeight
}

/** A running turn may have stored more rows since: the same place is not always the same round. */
const isSameThinkingEntry = (a: TraceEntry, b: TraceEntry) => (a.phase ?? '') === (b.phase ?? '') && a.round === b.round

export function createRoundBlock(firstEntry: TraceEntry, index: number, firstView: TraceView, choices: RoundChoices) {
  let entry = firstEntry
  let view = firstView
  /** In place of the head that the display shape of a stored trace has kept. */
  let wholeThought = ''
  const key = thinkingStepDomKey(entry, index)

  const { details, summary } = createFold('msg-thinking-round-details', 'msg-thinking-round-summary', {
    onChoice(open) {
      choices.set(key, open)
      markFolded(open)
    },
    onOpen() {
      followThought(fillBody)
      void upgradeThought()
    },
  })
  const summaryLine = createRoundSummary(summary)
  const body = details.appendChild(newElement('div', 'msg-thinking-round'))
  const thought = newElement('div', 'msg-thinking-thought')
  const note = newElement('div', 'msg-thinking-live-note')
  const beat = newElement('div', 'msg-thinking-beat')
  const narration = newElement('div', 'msg-thinking-narration')
  const files = createRoundFiles()
  const tools = createToolList(index)
  const element = newElement('div', 'msg-thinking-step')

  const isComplete = () => !isThinkingRoundInProgress(entry, index, view)

  function markFolded(open: boolean) {
    details.classList.toggle('is-collapsed-auto', !open && isComplete())
  }

  async function upgradeThought() {
    if (!entry.fullThoughtTruncated || wholeThought || !tracePrefs.showReasoning) return
    const stored = (await requestTraceUpgrade(view))?.[index]
    if (!stored || !isSameThinkingEntry(stored, entry)) return
    wholeThought = reasoningOf(stored)
    fillBody()
  }

  function fillBody() {
    const text = wholeThought || visibleThoughtDisplay(entry, isLiveRound(view, index))
    placeChildren(body, [
      entry.bootSteps && renderBootPanel(entry.bootSteps),
      lineWith(thought, tracePrefs.showReasoning ? text : ''),
      lineWith(note, view.run === 'streaming' ? shownStep(entry.liveNote ?? '') : ''),
    ])
  }

  function fillBeat() {
    placeChildren(beat, [
      lineWith(narration, entry.visibleContent?.trim()),
      isLatestRound(view, index) && files.draw(entry),
      tools.draw(entry.tools, view, isComplete()),
    ])
    beat.classList.toggle('is-empty', !beat.firstChild)
  }

  function fillAll() {
    summaryLine.draw(entry, view)
    markFolded(details.open)
    if (details.open) fillBody()
    fillBeat()
  }

  /** All of the round changes at once, between the two readings of the layout. */
  function followThought(fill: () => void) {
    if (isLiveRound(view, index) && reasoningOf(entry).length > SCROLLING_CHARS) followingEnd(thought, fill)
    else fill()
  }

  const draw = () => followThought(fillAll)

  /** A round that is in the page is never closed by the program; a stop opens it. */
  function sync(nextEntry: TraceEntry, nextView: TraceView) {
    if (nextView.run === 'stopped' && view.run !== 'stopped') details.open = true
    entry = nextEntry
    view = nextView
    draw()
  }

  element.dataset.stepKey = details.dataset.stepKey = key
  element.append(details, beat)
  // Without its title a round has nothing to click on.
  details.classList.toggle('msg-thinking-no-title', !tracePrefs.showTitles)
  details.open = !tracePrefs.showTitles || (choices.get(key) ?? (view.run !== 'finished' || staysExpanded(entry)))
  draw()
  return { key, element, sync }
}
