// The thinking area of a bubble: whether it is open, and which of its rounds have to be drawn.
// A closed area holds no rounds. It draws them when it is opened.

import { isIsolatedCardEntry, isPrepOnlyTrace, type TraceEntry } from '../../foundation/messages/run-events.ts'
import { setStreamingDetailsOpen, startThinkingTransitionPin } from '../chat/scroll/follow.ts'
import { chatList, isSessionSending } from '../sessions/chat-state.ts'
import { getChatAutoFollow } from '../sessions/view-state.ts'
import { motionMs } from '../ui/dom.ts'
import { createCardBlock } from './cards/card-block.ts'
import { createFold, newElement, placeChildren, setLabel } from './elements.ts'
import { createRoundBlock, type RoundBlock, type RoundChoices, thinkingStepDomKey } from './rounds/round-block.ts'
import { createPrepPanel } from './rounds/step-strips.ts'
import { thinkingOuterSummaryKey } from './rounds/summary-labels.ts'
import { isThinkingDampedFlow } from './trace-prefs.ts'
import { staysExpanded, type TraceView, traceAnswerPhase } from './trace-view.ts'

/** The look of the last rows depends on what follows them, so they are drawn although they are the same. */
const TAIL_ROWS = 2
const LONG_TURN_ROUNDS = 20
/** A long turn that is opened fills in over some frames, so that none is held up. The first frame to show it holds three such shares. */
const NEW_ROUNDS_PER_FRAME = 10

const areas = new WeakMap<Element, ReturnType<typeof createThinkingArea>>()

/** Checks or a continuation may still run after the stream has ended. */
const hasLiveRun = ({ dataset }: HTMLElement) => !!dataset.runSessionId && isSessionSending(dataset.runSessionId)

/** Also for a row that was copied to give it another number: it still shares its tools. */
const isSameRow = (a: TraceEntry, b?: TraceEntry) =>
  a === b || (a.tools === b?.tools && a.fullThought === b.fullThought && a.checkpointId === b.checkpointId)

function holdsSelection(element: Element) {
  const selection = getSelection()
  return selection?.type === 'Range' && selection.getRangeAt(0).intersectsNode(element)
}

function markThinkingFlowEnter(element: HTMLElement) {
  if (!isThinkingDampedFlow()) return
  element.dataset.flowEnter = '1'
  element.addEventListener('animationend', ({ target, animationName }) => {
    if (target === element && animationName === 'thinking-damped-in') delete element.dataset.flowEnter
  })
}

/**
 * A round may skip its layout only once its height is known: a guess would make the list jump when it comes into sight.
 * Written with the next frame's changes: this one has its layout already.
 */
function keepHeights(entries: ResizeObserverEntry[], observer: ResizeObserver) {
  const measured = entries.filter(({ contentRect }) => contentRect.height)
  for (const { target } of measured) observer.unobserve(target)
  requestAnimationFrame(() => {
    for (const { target, contentRect } of measured) {
      if (!(target instanceof HTMLElement)) continue
      target.style.containIntrinsicBlockSize = `auto ${contentRect.height}px`
      target.classList.add('is-measured')
    }
  })
}

function createRoundList(choices: RoundChoices) {
  const element = newElement('div', 'msg-thinking-body')
  let blocks: RoundBlock[] = []
  const heights = new ResizeObserver(keepHeights)
  let prepPanel: ReturnType<typeof createPrepPanel> | null = null
  let drawn: TraceView | null = null
  let nextFrame = 0

  function clear() {
    cancelAnimationFrame(nextFrame)
    heights.disconnect()
    element.replaceChildren()
    blocks = []
    prepPanel = drawn = null
  }

  function drawPreparation({ trace }: TraceView) {
    if (!prepPanel) clear()
    prepPanel ??= createPrepPanel()
    prepPanel.sync(trace[0]?.prepSteps ?? [])
    placeChildren(element, [prepPanel.element])
  }

  function mount(entry: TraceEntry, index: number, view: TraceView) {
    const block = isIsolatedCardEntry(entry)
      ? createCardBlock(entry, view, choices)
      : createRoundBlock(entry, index, view, choices)
    heights.observe(block.element)
    if (view.run === 'streaming' && index === view.trace.length - 1) {
      markThinkingFlowEnter(block.element)
      startThinkingTransitionPin()
    }
    return block
  }

  /** A card is found wherever it has stood: rows come and go before it, and it must keep its place of reading. */
  function drawRow(entry: TraceEntry, index: number, view: TraceView) {
    const key = thinkingStepDomKey(entry, index)
    const block = entry.isolated ? blocks.find((drawnBlock) => drawnBlock.key === key) : blocks[index]
    if (block?.key !== key) return mount(entry, index, view)
    block.sync(entry, view)
    return block
  }

  function drawRounds(view: TraceView) {
    if (prepPanel) clear()
    cancelAnimationFrame(nextFrame)
    const trace = view.trace.slice(0, blocks.length + NEW_ROUNDS_PER_FRAME)
    const before = drawn?.run === view.run && drawn.restorableTurnId === view.restorableTurnId ? drawn.trace : []
    const tailStart = Math.min(before.length, trace.length, blocks.length) - TAIL_ROWS
    const next = trace.map((entry, index) =>
      index < tailStart && isSameRow(entry, before[index]) ? blocks[index]! : drawRow(entry, index, view),
    )
    if (next.length !== blocks.length || next.some((block, index) => block !== blocks[index]))
      placeChildren(
        element,
        next.map((block) => block.element),
      )
    blocks = next
    element.classList.toggle('is-long', view.trace.length > LONG_TURN_ROUNDS)
    drawn = view
    if (trace.length < view.trace.length) nextFrame = requestAnimationFrame(() => drawRounds(view))
  }

  function draw(view: TraceView) {
    if (isPrepOnlyTrace(view.trace)) drawPreparation(view)
    else if (view !== drawn) drawRounds(view)
  }

  return { element, draw, clear }
}

function createThinkingArea(first: TraceView) {
  let view = first
  let userOpen: boolean | null = null
  let clearing: ReturnType<typeof setTimeout> | undefined
  const choices: RoundChoices = new Map()
  const list = createRoundList(choices)
  const { details, summary } = createFold('msg-thinking-outer', 'msg-thinking-outer-summary', {
    onChoice: (open) => (userOpen = open),
    onOpen: draw,
  })
  details.append(list.element)

  function clearList() {
    clearTimeout(clearing)
    clearing = undefined
    list.clear()
  }

  function draw() {
    if (clearing) clearList()
    list.draw(view)
  }

  /** Whoever has opened the area or selected in it is reading it; for one who has scrolled up, a fold moves the text. */
  function fold() {
    if (!details.open || userOpen || !getChatAutoFollow() || holdsSelection(list.element)) return
    if (userOpen === null && view.trace.some(staysExpanded)) return
    setStreamingDetailsOpen(details, false)
    clearing = setTimeout(clearList, motionMs('--motion-slow'))
  }

  function unfold() {
    draw()
    if (details.isConnected) setStreamingDetailsOpen(details, true)
    else details.open = true
  }

  function wantsOpen() {
    if (userOpen !== null) return userOpen
    if (view.run === 'stopped' || view.trace.some(staysExpanded)) return true
    if (traceAnswerPhase(view.trace)) return false
    return view.run === 'streaming' || (details.open && hasLiveRun(view.bubble))
  }

  function update(next: TraceView) {
    if (next.run === 'stopped' && view.run !== 'stopped') {
      userOpen = null
      choices.clear()
    }
    view = next
    setLabel(summary, thinkingOuterSummaryKey(view))
    if (wantsOpen()) return unfold()
    fold()
    if (details.open) draw()
  }

  return { element: details, update, fold }
}

/** The bubble's area, up to date; the caller puts it in its place. Null for an empty trace. */
export function renderThinkingTrace(view: TraceView): HTMLElement | null {
  const { bubble, trace } = view
  if (!trace.length) return null
  const known = areas.get(bubble)
  const area = known?.element.parentNode === bubble ? known : createThinkingArea(view)
  areas.set(bubble, area)
  area.update(view)
  return area.element
}

/** The next render of the bubble builds its area anew. */
export function resetThinkingUiState(bubble: HTMLElement) {
  areas.delete(bubble)
}

/** At the end of a turn, for every area whose run is over. */
export function collapseChatThinkingTraces({ exceptBubble }: { exceptBubble?: HTMLElement | null } = {}) {
  for (const { parentElement: bubble } of chatList.querySelectorAll('.msg:not(.loading) > .msg-thinking-outer[open]'))
    if (bubble && bubble !== exceptBubble && !hasLiveRun(bubble)) areas.get(bubble)?.fold()
}
