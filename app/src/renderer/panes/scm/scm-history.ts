// The commit timeline. Pages are appended as the user scrolls, and one commit at a time is opened to its files.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { ScmCommitFile, ScmLogCommit } from '../../../services/git/scm-log.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { inLazyBlocks } from '../../ui/lazy-blocks.ts'
import { type HtmlValue, html, insertHtml, setHtml } from '../../ui/markup.ts'
import { emptyLineHtml } from '../files/view/file-view.ts'
import { scmCommitRowHtml, scmPassingLanesHtml } from './commit-row.ts'
import { type ScmRpc, scmToast } from './scm-calls.ts'
import {
  lineCountsOf,
  pathTextOf,
  scmFileButtonHtml,
  showFileBar,
  showScmDiff,
  showScmDiffNote,
  statusWordOf,
} from './scm-files.ts'

/**
 * Sent as the limit of each scm.log call. The skip that goes with it grows by what was really
 * returned, so full pages ask with skip 0, then 50, then 100.
 */
const SCM_LOG_PAGE = 50
/**
 * The next page is asked for before the end is reached. With a list 600 px high and 2000 px of
 * content, loading starts at a scrollTop of 1240, since 1240 + 600 = 2000 - 160.
 */
const NEXT_PAGE_WITHIN_PX = 160

/**
 * One run through the history of one repository. The object itself is the token of its requests: a
 * page that arrives when `log` no longer holds this object is dropped.
 */
interface ScmLog {
  scmRpc: ScmRpc
  /**
   * By sha. It tells which commits already have a row, and can hold fewer than `listed` counts,
   * because a commit listed twice is kept once.
   */
  commits: Map<string, ScmLogCommit>
  /** How many git has listed. A commit that is made between two pages makes it list one twice. */
  listed: number
  /** The commits that lines still lead to. */
  active: string[]
  done: boolean
  /**
   * Set before the first await of a load, so scroll events during the request can't ask for the
   * same page again.
   */
  loading: boolean
}

/**
 * A new object is made each time a commit is opened, so comparing identity also tells apart two
 * openings of the same sha.
 */
interface ExpandedCommit {
  sha: string
  /** Null while they are read. */
  files: ScmCommitFile[] | null
  /**
   * Empty until a diff is opened. It is kept here and not just in the DOM, so that a redraw can
   * mark the row again.
   */
  shownPath: string
}

let log: ScmLog | null = null
let expanded: ExpandedCommit | null = null

const list = () => $('scm-history-list')
const commitElement = (sha: string) => list().querySelector(`[data-sha="${sha}"]`)
const noteHtml = (text: string) => html`<div class="scm-history-note">${text}</div>`

// ---- Pages -------------------------------------------------------------------------------------------------------

/** Drops the loaded history, and the page that is on its way. The expanded commit opens again when it comes back. */
export function showHistoryNote(text: string) {
  // A page still on its way now fails its `log !== own` check, and the next ensureScmHistory
  // starts again at the first page.
  log = null
  setHtml(list(), emptyLineHtml(text))
}

/** When the pane turns to another repository. */
export function forgetScmHistory() {
  showHistoryNote(t('scm_loading'))
  expanded = null
  $('scm-commit-bar').hidden = true
  showScmDiffNote($('scm-commit-diff'), t('scm_pick_commit'))
}

export function ensureScmHistory(scmRpc: ScmRpc) {
  // A history that is loaded or loading is left alone, so a status refresh doesn't throw away the
  // pages and the scroll position. To force a reload, call showHistoryNote first.
  if (log) return
  showHistoryNote(t('scm_history_loading'))
  // This has to follow showHistoryNote, which sets `log` to null.
  log = { scmRpc, commits: new Map(), listed: 0, active: [], done: false, loading: false }
  void loadScmLog(log)
}

async function loadScmLog(own: ScmLog) {
  const { listed: skip, active: resume } = own
  own.loading = true
  // The first page needs no note here because ensureScmHistory has put one. Either way the list's
  // last child is a note when the page arrives, and appendPage counts on that.
  if (skip) insertHtml(list(), 'beforeend', noteHtml(t('scm_history_more')))
  try {
    const { commits, active, done } = await own.scmRpc('scm.log', { limit: SCM_LOG_PAGE, skip, resume })
    if (log !== own) return
    // Commits listed twice are counted too, because git's skip counts them. With 50 listed and a
    // page of 50 that repeats one commit, 49 rows are added but the next skip is 100.
    Object.assign(own, { listed: skip + commits.length, active, done, loading: false })
    // Zero is possible only when the first page is empty. An empty later page still goes through
    // appendPage, which takes the loading note away.
    if (own.listed)
      appendPage(
        own,
        commits.filter(({ sha }) => !own.commits.has(sha)),
      )
    else showHistoryNote(t('scm_no_commits'))
  } catch (error) {
    // The pages loaded so far go as well: the note replaces the list and `log` becomes null.
    if (log === own) showHistoryNote(t('scm_history_failed', messageOf(error)))
  }
}

function appendPage({ commits: loaded }: ScmLog, commits: ScmLogCommit[]) {
  for (const commit of commits) loaded.set(commit.sha, commit)
  list().lastElementChild?.remove() // the note that the page is loading
  const rows = commits.map(scmCommitRowHtml)
  insertHtml(list(), 'beforeend', html`<div class="lazy-block" style="--rows: ${rows.length}">${rows}</div>`)
  // After a reload the expanded commit may be on this page or a later one. It is drawn as soon as
  // its row exists, with the files it already has.
  if (commits.some(({ sha }) => sha === expanded?.sha)) renderExpandedCommit()
}

function onScmHistoryScroll() {
  const { scrollTop, clientHeight, scrollHeight } = list()
  if (log && !log.loading && !log.done && scrollTop + clientHeight >= scrollHeight - NEXT_PAGE_WITHIN_PX)
    void loadScmLog(log)
}

// ---- The expanded commit -----------------------------------------------------------------------------------------

function filesHtml({ files, shownPath }: ExpandedCommit): HtmlValue {
  // Null files are still being read, while an empty array is an answer without files or a failed
  // read.
  if (!files?.length) return noteHtml(t(files ? 'scm_commit_no_files' : 'scm_commit_files_loading'))
  const rowHtml = (file: ScmCommitFile, at: number) =>
    html`<div class="scm-row${file.path === shownPath && ' active'}" data-row="${at}">${scmFileButtonHtml(file)}</div>`
  return inLazyBlocks(files.map(rowHtml))
}

/**
 * Closes whatever is open in the list and then draws `expanded`, so it serves opening, closing and
 * redrawing alike. If the commit's page is not loaded, nothing is drawn and appendPage calls this
 * again later.
 */
function renderExpandedCommit() {
  const old = list().querySelector('.scm-commit-files')
  old?.previousElementSibling?.setAttribute('aria-expanded', 'false')
  old?.remove()
  const commit = expanded && log?.commits.get(expanded.sha)
  const row = commit && commitElement(commit.sha)
  if (!expanded || !commit || !row) return
  row.ariaExpanded = 'true'
  insertHtml(
    row,
    'afterend',
    html`<div class="scm-commit-files">${scmPassingLanesHtml(commit)}<div>${filesHtml(expanded)}</div></div>`,
  )
}

async function toggleScmCommit(sha: string, scmRpc: ScmRpc) {
  // A click on the open commit closes it. The diff beside the list is left as it is.
  const own: ExpandedCommit | null = sha === expanded?.sha ? null : { sha, files: null, shownPath: '' }
  expanded = own
  renderExpandedCommit()
  if (!own) return
  try {
    own.files = (await scmRpc('scm.commit_files', { sha })).files
  } catch (error) {
    // Without this the row would keep saying that its files are loading.
    own.files = []
    if (expanded === own) scmToast(t('scm_commit_files_failed', messageOf(error)), true)
  }
  // Another commit was opened, or this one closed, while the files were read.
  if (expanded !== own) return
  renderExpandedCommit()
  openScmCommitDiff(0, scmRpc)
}

function openScmCommitDiff(index: number, scmRpc: ScmRpc) {
  const file = expanded?.files?.[index]
  if (!expanded || !file) return
  // Stored before the request, so a redraw during loading already marks this row.
  expanded.shownPath = file.path
  list().querySelector('.scm-row.active')?.classList.remove('active')
  list().querySelector(`[data-row="${index}"]`)?.classList.add('active')
  const counts = lineCountsOf(file)
  const meta = statusWordOf(file) + (counts ? ` · +${counts.added} -${counts.removed}` : '')
  showFileBar($('scm-commit-bar'), pathTextOf(file), meta)
  void showScmDiff($('scm-commit-diff'), scmRpc('scm.commit_diff', { sha: expanded.sha, path: file.path }))
}

export function initScmHistory() {
  list().addEventListener('scroll', onScmHistoryScroll)
  // One listener on the list serves rows that are added or replaced later. The file rows are put
  // after the commit's row and not inside it, so a click on a file finds `data-row` and doesn't
  // toggle the commit.
  list().addEventListener('click', ({ target }) => {
    const { sha, row } = (target as Element).closest<HTMLElement>('[data-sha], [data-row]')?.dataset ?? {}
    if (!log) return
    if (sha) void toggleScmCommit(sha, log.scmRpc)
    else if (row) openScmCommitDiff(Number(row), log.scmRpc)
  })
}
