// The sub-agents of a run as tabs, and the whole thinking of the selected one.
import { type IsolatedCard, isIsolatedCardEntry } from '../../../foundation/messages/run-events.ts'
import { type CardBody, createCardBody } from '../../trace/cards/card-body.ts'
import { cardStatus, cardTitle, isolatedCardRunning } from '../../trace/cards/card-state.ts'
import { newElement } from '../../trace/elements.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { readSubagentPanelSnapshot, type SubagentPanelSnapshot, selectSubagent } from './run-snapshots.ts'

/**
 * Shows the sub-agents of one run as tabs, with the card of the selected one below.
 * renderSubagentView works from a snapshot: it starts afresh when the key of the run changes, and
 * otherwise updates the tabs and the card body in place. A click stores the selection and renders
 * again from a new snapshot. The tabs, the run and the detail kept here mirror what is in the
 * page, so they have to be reset together.
 */
const SUBAGENT_PANEL_HIGHLIGHT_MS = 1200

/** Kept by id and never reordered: a new one on every update would take the keyboard's focus away. */
const tabs = new Map<string, HTMLElement>()
let shownRun: object | undefined
/**
 * The body is filled again for as long as the same sub-agent is selected, and replaced when
 * another one is.
 */
let detail: { subagentId: string; body: CardBody } | undefined
let highlightTimer = 0

function mountSubagentTab(subagentId: string): HTMLElement {
  const tab = Object.assign(newElement('button', 'subagent-tab'), { type: 'button', role: 'tab' })
  // The title goes into this span: syncSubagentTab writes to the first child of the tab.
  tab.append(newElement('span'))
  // Holds just the id, and reads the snapshot at the time of the click, so a tab that has stood
  // for long still shows the current card.
  tab.addEventListener('click', () => {
    selectSubagent(subagentId)
    renderSubagentView(readSubagentPanelSnapshot())
  })
  tabs.set(subagentId, tab)
  return $('subagent-panel-tabs').appendChild(tab)
}

function syncSubagentTab(card: IsolatedCard, running: boolean, isSelected: boolean) {
  const tab = tabs.get(card.subagentId) ?? mountSubagentTab(card.subagentId)
  setTextIfChanged(tab.firstElementChild!, cardTitle(card))
  tab.title = `${cardTitle(card)} · ${cardStatus(card, running, { withRounds: true })}`
  tab.classList.toggle('is-running', isolatedCardRunning(card, running))
  // Also set before the run of the card is done, so a working sub-agent has this class too.
  tab.classList.toggle('is-cut-short', !card.runDone || card.cutShort === true)
  // toggle() returns the new state, which the ARIA attribute needs as the text "true" or "false".
  tab.ariaSelected = String(tab.classList.toggle('active', isSelected))
}

function renderSubagentDetail(card: IsolatedCard, running: boolean) {
  const title = $('subagent-panel-detail-title')
  title.title = cardTitle(card)
  setTextIfChanged(title, title.title)
  $('subagent-panel-detail-badge').hidden = !card.parallel
  setTextIfChanged($('subagent-panel-detail-status'), cardStatus(card, running, { withRounds: true }))
  if (detail?.subagentId !== card.subagentId) {
    detail = { subagentId: card.subagentId, body: createCardBody() }
    $('subagent-panel-detail-body').replaceChildren(detail.body.element)
  }
  // The user has opened this to read the thinking, whatever the chat is set to show.
  detail.body.fill(card, { running: isolatedCardRunning(card, running), showReasoning: true })
}

export function renderSubagentMeta({ trace, running }: SubagentPanelSnapshot) {
  const cards = trace.filter(isIsolatedCardEntry)
  const working = cards.filter((card) => isolatedCardRunning(card, running)).length
  const meta = $('subagent-panel-meta')
  meta.hidden = !cards.length
  // Three cards of which one is working give "3 · 1 running"; with none working the text is "3 ·
  // ended".
  setTextIfChanged(meta, working ? t('subagents_running', cards.length, working) : t('subagents_ended', cards.length))
}

export function renderSubagentView({ runKey, trace, running, selection }: SubagentPanelSnapshot) {
  const cards = trace.filter(isIsolatedCardEntry)
  // Ids repeat from run to run, so a tab or body with a matching id may still belong to another
  // run.
  if (runKey !== shownRun) {
    shownRun = runKey
    detail = undefined
    tabs.clear()
    $('subagent-panel-tabs').replaceChildren()
  }
  // A sub-agent that is sent out later never takes the view from the one that is being read.
  const selected =
    cards.find(({ subagentId }) => subagentId === selection) ??
    cards.find((card) => isolatedCardRunning(card, running)) ??
    cards[0]
  $('subagent-panel-empty').hidden = cards.length > 0
  $('subagent-panel-tabs').hidden = $('subagent-panel-detail').hidden = !selected
  if (!selected) return
  // Stores a fallback choice as well. If A was picked because it was running, it stays selected
  // after it ends, even while B is still running.
  selectSubagent(selected.subagentId)
  for (const card of cards) syncSubagentTab(card, running, card === selected)
  renderSubagentDetail(selected, running)
}

export function highlightSubagentTab(subagentId: string) {
  const mark = (wanted: string) => {
    for (const [id, tab] of tabs) tab.classList.toggle('is-highlighted', id === wanted)
  }
  mark(subagentId)
  // Without a tab for this id nothing scrolls, so the view has to be rendered first.
  tabs.get(subagentId)?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  // Stops the timer of an earlier call, which would otherwise run mark() in the middle of the new
  // highlight.
  clearTimeout(highlightTimer)
  highlightTimer = window.setTimeout(mark, SUBAGENT_PANEL_HIGHLIGHT_MS, '')
}
