// The words and rows in which the goal tab shows a goal. It judges nothing: the view brings every number.
import type { GoalPanelView } from '../../../agent/goals/goal-view.ts'
import { fmtMonthDayClock } from '../../ui/format.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { icon } from '../../ui/icons.ts'
import { type HtmlValue, html } from '../../ui/markup.ts'

const BAR_CELLS = 12

/** Of a check that did not get to pass or fail. */
const NOTE_LABELS: Partial<Record<string, LabelKey>> = {
  blocked: 'goal_note_blocked',
  timeout: 'goal_note_timeout',
  error: 'goal_note_error',
  missing: 'goal_note_error',
}
/**
 * Icon name and default label for each state. The keys also end up in the row's class, as in
 * "is-not-run", so renaming one changes the styling hook too.
 */
const MARKS = {
  passed: ['check', 'goal_passed'],
  'not-run': ['warning', 'goal_note_error'],
  failed: ['close', 'goal_failed'],
  pending: ['open', 'goal_open'],
} as const

/**
 * The outcome wins over the status, so a closed goal is named by how it ended.
 */
const statusWord = ({ outcome, status }: GoalPanelView) => t(`goal_status_${outcome ?? status}`)
const exitText = (exitCode: number | null) => (exitCode === null ? '' : ` exit=${exitCode}`)
const note = (text: string) => html`<p class="settings-note">${text}</p>`
const section = (title: string, content: HtmlValue) => html`<section><h3>${title}</h3>${content}</section>`

/**
 * Null is settled first, whatever the note says. A false result with the note "timeout" gives
 * "not-run", while a false result with a note that has no label gives "failed".
 */
function stateOf(fact: { ok: boolean | null; note: string }) {
  if (fact.ok === null) return 'pending'
  return fact.ok ? 'passed' : NOTE_LABELS[fact.note] ? 'not-run' : 'failed'
}

function markOf(state: keyof typeof MARKS, label: LabelKey = MARKS[state][1]) {
  return html`<span class="goal-mark" role="img" aria-label="${t(label)}">${icon(MARKS[state][0])}</span>`
}

const commandRow = (state: string, mark: HtmlValue, command: string, meta: string) =>
  html`<div class="goal-row is-${state}">${mark}<code>${command}</code><span class="settings-note">${meta}</span></div>`

export function goalMetaText(view: GoalPanelView): string {
  if (!view.outcome) return `${statusWord(view)} · ${t('goal_round_of', view.attempt, view.maxAttempts)}`
  const closed = t('goal_closed_at', statusWord(view), fmtMonthDayClock(view.completedAt))
  // An open goal has already returned above, so being superseded changes the text of closed goals
  // only.
  return view.superseded ? t('goal_history', closed) : closed
}

function progressText(view: GoalPanelView): string {
  if (view.progressFrom === 'outcome') return statusWord(view)
  const counted =
    view.progressFrom === 'checks'
      ? t('goal_checks_passed', view.checksPassed, view.checksTotal)
      : t('goal_todos_done', view.todosDone, view.todosTotal)
  // The comparison with false is strict: a missing last fact, or one still at null, adds no
  // failure text.
  return view.lastFact?.ok === false ? `${counted} · ${t('goal_last_failed')}` : counted
}

function todosHtml({ todos, todosDone, todosTotal, outcome }: GoalPanelView) {
  const rows = todos.map(({ text, done }) => {
    const state = done ? 'passed' : 'pending'
    const mark = markOf(state, done ? 'goal_status_complete' : 'goal_open')
    return html`<div class="goal-row is-${state}">${mark}<span class="goal-todo">${text}</span></div>`
  })
  const left = outcome && todosDone < todosTotal && note(t('goal_todos_left', todosTotal - todosDone))
  return todosTotal > 0 && section(t('goal_todos', todosDone, todosTotal), [rows, left])
}

function checkHtml(check: GoalPanelView['checks'][number]) {
  const { command, runs, round, exitCode } = check
  const word = NOTE_LABELS[check.note]
  // A note that has a label takes the place of the exit code, which is shown only for checks
  // without such a note.
  const meta = word ? t('goal_runs_noted', t(word), runs, round) : t('goal_runs', runs, exitText(exitCode), round)
  // With zero runs the meta text is dropped for "never run", even if a note is set.
  return commandRow(stateOf(check), markOf(stateOf(check)), command, runs ? meta : t('goal_never_run'))
}

function factHtml(fact: GoalPanelView['evidence'][number]) {
  // The brackets keep the exit code behind whichever word is chosen; a null code adds nothing.
  const mark = t(fact.ok ? 'goal_passed' : (NOTE_LABELS[fact.note] ?? 'goal_failed')) + exitText(fact.exitCode)
  return commandRow(
    stateOf(fact),
    html`<span class="goal-mark">${mark}</span>`,
    fact.command,
    t('goal_round', fact.round),
  )
}

export function goalBodyHtml(view: GoalPanelView) {
  const { objective, progress, checks, evidence, lastFact } = view
  // Progress has to lie between 0 and 1. A value of 0.5 fills 6 of 12 cells, and 0.96 gives 11.52,
  // which rounds to a full bar. A negative count would make repeat throw, and a value well above 1
  // would make the bar longer than its 12 cells.
  const bar = '▓'.repeat(Math.round(progress * BAR_CELLS)).padEnd(BAR_CELLS, '░')
  return [
    html`<section><p class="goal-objective">${objective}</p>
      <p class="settings-note"><span class="goal-bar" aria-hidden="true">${bar}</span>${progressText(view)}</p></section>`,
    todosHtml(view),
    checks.length
      ? section(t('goal_checks_declared'), checks.map(checkHtml))
      : section(t('goal_checks'), note(t('goal_no_checks'))),
    section(t('goal_facts'), evidence.length ? evidence.toReversed().map(factHtml) : note(t('goal_no_facts'))),
    lastFact?.tail &&
      html`<section class="goal-tail"><h3>${t('goal_tail')}</h3><pre tabindex="0">${lastFact.tail}</pre></section>`,
  ]
}
