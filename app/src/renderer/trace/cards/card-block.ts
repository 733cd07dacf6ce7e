// The card of one sub-agent or worker in a thinking area. It is open until the user folds it, and keeps its key wherever it moves.
import { type IsolatedCard, isIsolatedCardEntry, type TraceEntry } from '../../../foundation/messages/run-events.ts'
import { openSubagentPanelDetail } from '../../panes/subagents/trace-pane.ts'
import { setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { createFold, newElement, setLabel } from '../elements.ts'
import { type RoundBlock, type RoundChoices, thinkingStepDomKey } from '../rounds/round-block.ts'
import { tracePrefs } from '../trace-prefs.ts'
import type { TraceView } from '../trace-view.ts'
import { createCardBody } from './card-body.ts'
import { cardStatus, cardTitle, isolatedCardRunning } from './card-state.ts'

function createDetailLink(open: () => void) {
  const button = setLabel(newElement('button', 'msg-thinking-subagent-detail'), 'card_detail')
  button.dataset.i18nTitle = 'card_detail_title'
  button.title = t('card_detail_title')
  button.addEventListener('click', (event) => {
    event.preventDefault() // or the card would fold
    // The fold's summary has its own click listener, which stores a choice. Without this a click
    // on the link would be remembered as the user folding the card, though preventDefault keeps it
    // open.
    event.stopPropagation()
    open()
  })
  return button
}

export function createCardBlock(firstCard: IsolatedCard, firstView: TraceView, choices: RoundChoices): RoundBlock {
  let card = firstCard
  let view = firstView
  // For a card the key is built from its subagentId alone, so the index 0 plays no part and the
  // key holds when the card moves to another place.
  const key = thinkingStepDomKey(card, 0)
  const { details, summary } = createFold(
    'msg-thinking-round-details msg-thinking-subagent',
    'msg-thinking-round-summary',
    {
      onChoice: (open) => choices.set(key, open),
      onOpen: fillBody,
    },
  )
  const name = newElement('span', 'msg-thinking-subagent-name')
  const status = newElement('span', 'msg-thinking-subagent-status')
  const body = createCardBody()
  const element = newElement('div', 'msg-thinking-step')

  const isRunning = () => isolatedCardRunning(card, view.run === 'streaming')

  function fillBody() {
    body.fill(card, { running: isRunning(), showReasoning: tracePrefs.showReasoning })
  }

  function draw() {
    const [title, state] = [cardTitle(card), cardStatus(card, view.run === 'streaming')]
    setTextIfChanged(name, title)
    setTextIfChanged(status, state)
    summary.title = `${title} · ${state}`
    details.classList.toggle('is-running', isRunning())
    details.classList.toggle('msg-thinking-parallel', card.parallel)
    // A folded body is left as it was; the fold calls fillBody itself when it opens, so nothing
    // stale is shown.
    if (details.open) fillBody()
  }

  function sync(next: TraceEntry, nextView: TraceView) {
    // Entries are compared by identity: new content shows only if it comes as a new object or
    // along with a change of the run.
    const isSame = next === card && nextView.run === view.run
    // Taken over even when nothing is redrawn, because the detail link reads the view at the time
    // of the click.
    view = nextView
    if (isSame || !isIsolatedCardEntry(next)) return
    card = next
    draw()
  }

  const openDetail = () => openSubagentPanelDetail(card.subagentId, view.run === 'streaming' ? null : view.trace)
  summary.append(
    name,
    newElement('span', 'msg-thinking-round-summary-sep', ' · '),
    status,
    createDetailLink(openDetail),
  )
  details.append(body.element)
  // A stored false must win here, so only a missing choice falls back to open. Set before draw(),
  // which fills the body only of an open card.
  details.open = choices.get(key) ?? true
  element.dataset.stepKey = details.dataset.stepKey = key
  element.append(details)
  draw()
  return { key, element, sync }
}
