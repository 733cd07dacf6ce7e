// One index's section of the pane: it reads and draws the status, polls while that is of use, and starts builds.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { IndexStatus } from '../../../foundation/core-client/core-protocol.ts'
import { isPaneVisible, railButtonOf } from '../../frame/side-panel.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { type LabelKey, labelButton, shownReport, t } from '../../ui/i18n.ts'
import { type IndexScope, resolveIndexPanelScope } from './index-scope.ts'
import { type RowTexts, skippedText } from './status-texts.ts'

/**
 * Makes the controller for one index's section, with its timer and counters held in the closure so
 * that two sections never share them. A refresh finds the workspace, reads the status, draws it
 * and ends in follow, which sets the timer for the next refresh. startBuild shows a starting text,
 * sends the request and then refreshes, after which polling carries the display on. Reads come
 * every 2 seconds during a build and every 5 seconds otherwise, with one sooner read when a build
 * has just ended.
 */
const BUSY_POLL_MS = 2000
const IDLE_POLL_MS = 5000
/** One build often sets off the next. */
const FOLLOW_UP_MS = 1500

/**
 * The kind is the prefix of the section's element ids, and the keys of the texts are their
 * endings: "codebase" and "files" lead to "codebase-panel-files".
 */
export interface SectionSource<Status> {
  kind: 'codebase' | 'graph'
  read(scope: IndexScope): Promise<Status>
  textsOf(status: Status): RowTexts
}

/** Each section writes only its own mark, so the one that is idle never hides the other's build. */
function applyIndexRailBusy(kind: SectionSource<unknown>['kind'], isBuilding: boolean) {
  const button = railButtonOf('index')
  // The idle mark is an empty string because the test below needs a falsy value; "0" would count
  // as busy.
  button.setAttribute(`data-busy-${kind}`, isBuilding ? '1' : '')
  const isBusy = button.classList.toggle('is-busy', !!(button.dataset.busyCodebase || button.dataset.busyGraph))
  labelButton(button, isBusy ? 'index_busy' : 'index_title', isBusy ? 'index_busy_tooltip' : 'index_title')
}

export function createStatusSection<Status extends IndexStatus>({ kind, read, textsOf }: SectionSource<Status>) {
  let wasIndexing = false
  let poll = 0
  /** Only the newest read is drawn: an older one may be about another workspace. */
  let lastRead = 0

  const part = <T extends HTMLElement>(name: string) => $<T>(`${kind}-panel-${name}`)

  // Rows not named in the texts keep what they show, which lets startBuild change the state row
  // alone. Without a failure the red mark and the tooltip of an earlier one are reset.
  function draw(texts: RowTexts, failure = '') {
    // The conversion comes before the fallback, so the number 0 is shown as "0" and only an empty
    // text becomes a dash.
    for (const [name, text] of Object.entries(texts)) setTextIfChanged(part(name), String(text) || '—')
    part('state').classList.toggle('is-failed', !!failure)
    part('state').title = shownReport(failure)
  }

  function drawSkipped(text: string) {
    setTextIfChanged(part('skipped'), text)
    part('skipped').hidden = !text
  }

  function drawNoWorkspace() {
    // Clears the rows first, as draw then fills in just the summary and the state.
    for (const value of part('state').closest('dl')!.querySelectorAll('dd')) setTextIfChanged(value, '—')
    draw({ summary: t('index_no_workspace'), state: t('index_choose_workspace') })
    drawSkipped('')
  }

  /** A build is followed also behind a closed panel, since the rail shows it. */
  function follow(isIndexing: boolean, hasWorkspace = true) {
    // Must be worked out before wasIndexing is overwritten. The first idle read after a build
    // gives 1500 ms, the one after that 5000.
    const idleMs = wasIndexing ? FOLLOW_UP_MS : IDLE_POLL_MS
    wasIndexing = isIndexing
    applyIndexRailBusy(kind, isIndexing)
    // A refresh by hand may come while a timer is pending; without this two chains of polling
    // would run side by side.
    clearTimeout(poll)
    if (isIndexing || (hasWorkspace && isPaneVisible('index')))
      poll = window.setTimeout(refresh, isIndexing ? BUSY_POLL_MS : idleMs)
  }

  /** Never fails. */
  async function refresh(): Promise<void> {
    const thisRead = ++lastRead
    const scope = await resolveIndexPanelScope()
    // Three results are told apart below: null for no workspace, a string for a failed read, an
    // object for a status.
    const outcome = scope && (await read(scope).catch(messageOf))
    if (thisRead !== lastRead) return
    for (const button of part('rebuild').parentElement!.querySelectorAll('button')) button.disabled = !scope
    if (outcome === null) {
      drawNoWorkspace()
      follow(false, false)
    } else if (typeof outcome === 'string') {
      draw({ summary: t('index_read_failed'), state: t('index_read_failed_why', outcome) }, outcome)
      // A failed read ends the following of a build, but an open pane goes on asking and so
      // recovers by itself.
      follow(false)
    } else {
      draw(textsOf(outcome), outcome.lastError)
      drawSkipped(skippedText(outcome))
      follow(outcome.indexing)
    }
  }

  async function startBuild(
    button: HTMLButtonElement,
    startingText: LabelKey,
    start: (scope: IndexScope) => Promise<unknown>,
  ) {
    const scope = await resolveIndexPanelScope()
    if (!scope) return
    const hadFocus = document.activeElement === button
    button.disabled = true
    draw({ state: t(startingText) })
    // The failure is caught here so that the button is enabled again and the refresh still runs.
    await start(scope).catch((error) => draw({ state: t('index_start_failed', messageOf(error)) }, messageOf(error)))
    button.disabled = false
    // Disabling a focused button can drop the focus to the body. It is given back only in that
    // case, not when the user has moved elsewhere.
    if (hadFocus && document.activeElement === document.body) button.focus()
    await refresh()
  }

  return {
    refresh,
    startBuild,
    onHidden() {
      // During a build the timer stays, since the rail still needs its end.
      if (!wasIndexing) clearTimeout(poll)
    },
  }
}
