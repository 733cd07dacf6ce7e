// The source control pane: reads the repository's state, switches between working tree and history, and runs the
// actions that write.
import { createKeyedQueue } from '../../../foundation/base/keyed-queue.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { ScmRow, ScmStatus } from '../../../services/git/scm.ts'
import { gwState } from '../../core/gateway.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { activeViewSessionWorkspacePath } from '../../sessions/session-workspace.ts'
import { bindArrowKeys } from '../../ui/arrow-keys.ts'
import { confirmDialog } from '../../ui/dialogs.ts'
import { $, setLineText } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { createScmRpc, type ScmRpc, scmToast } from './scm-calls.ts'
import { ensureScmHistory, forgetScmHistory, initScmHistory, showHistoryNote } from './scm-history.ts'
import { initStatusList, renderScmFileList, type ScmAction, scmSummaryText, showStatusNote } from './status-list.ts'

const SCM_CONNECT_RETRY_MS = 1000
const SCM_CONNECT_RETRY_LIMIT = 30

type ScmMode = 'changes' | 'history'

let mode: ScmMode = 'changes'
/** Null unless the last answer was about a repository. */
let repository: { status: ScmStatus; scmRpc: ScmRpc } | null = null
/** The calls of the refresh that was asked for last. An older refresh may have read an older state. */
let newestRpc: ScmRpc | null = null
/** The actions that have not ended. Those of one workspace follow each other. */
let actions: { workspace: string | null; isCommit: boolean }[] = []
const inOrder = createKeyedQueue()
/** By workspace: what was written for one repository must not be committed to another. */
const drafts = new Map<string | null, string>()
let retryTimer = 0
let connectRetries = 0

const messageBox = () => $<HTMLTextAreaElement>('scm-commit-message')

const actionsHere = () => actions.filter(({ workspace }) => workspace === activeViewSessionWorkspacePath)

const showDraft = () => {
  messageBox().value = drafts.get(activeViewSessionWorkspacePath) ?? ''
}

const showSummary = (text: string) => setLineText($('scm-summary'), text)

function syncScmCommitUi() {
  const button = $<HTMLButtonElement>('scm-commit')
  button.hidden = $('scm-commit-box').hidden = !repository || mode !== 'changes'
  button.disabled = actionsHere().length > 0 || !messageBox().value.trim()
  const staged = repository?.status.groups.staged.length
  $('scm-commit-hint').textContent = staged ? t('scm_staged_count', staged) : ''
}

// ---- Reading -----------------------------------------------------------------------------------------------------

function showNoRepository(summary: string, inList: string, inView: string, inHistory = inList) {
  repository = null
  showSummary(summary)
  showStatusNote(inList, inView)
  showHistoryNote(inHistory)
  syncScmCommitUi()
}

function showRepository() {
  if (!repository) return
  const { status, scmRpc } = repository
  if (mode === 'changes') renderScmFileList(status, scmRpc)
  else if (status.unborn) showHistoryNote(t('scm_no_commits'))
  else ensureScmHistory(scmRpc)
}

function waitForGateway() {
  showNoRepository(t('scm_waiting'), t('scm_waiting_gateway'), t('scm_loads_when_connected'))
  clearTimeout(retryTimer)
  if (connectRetries++ < SCM_CONNECT_RETRY_LIMIT) retryTimer = window.setTimeout(renderScmPane, SCM_CONNECT_RETRY_MS)
}

async function renderScmPaneAsync(scmRpc = createScmRpc()) {
  if (!gwState.authed) return waitForGateway()
  connectRetries = 0
  newestRpc = scmRpc
  showSummary(t('scm_reading'))
  const status = await scmRpc('scm.status', {}).catch(messageOf)
  if (newestRpc !== scmRpc) return
  if (typeof status === 'string')
    return showNoRepository(t('scm_unavailable'), t('scm_status_failed', status), t('scm_check_workspace'))
  if (!status.isRepo)
    return showNoRepository(t('scm_not_repo_short'), t('scm_not_repo'), t('scm_needs_repo'), t('scm_not_repo_history'))
  repository = { status, scmRpc }
  showSummary(scmSummaryText(status))
  syncScmCommitUi()
  showRepository()
}

export function renderScmPane() {
  if (isPaneVisible('scm')) void renderScmPaneAsync()
}

/** Nothing of the repository before stays on show, so nothing of it can be clicked. */
function startOver() {
  newestRpc = null
  showDraft()
  forgetScmHistory()
  showNoRepository(t('scm_not_connected'), t('scm_loading'), t('scm_pick_file'))
  renderScmPane()
}

function setScmMode(wanted: ScmMode) {
  if (wanted === mode) return
  mode = wanted
  $('scm-pane').dataset.mode = mode
  for (const button of $('scm-modes').querySelectorAll('button'))
    button.ariaSelected = String(button.classList.toggle('active', button.dataset.mode === mode))
  $('scm-changes').hidden = mode !== 'changes'
  $('scm-history').hidden = mode !== 'history'
  syncScmCommitUi()
  showRepository()
}

function refreshByHand() {
  if (mode === 'history') showHistoryNote(t('scm_history_loading'))
  renderScmPane()
}

// ---- Writing -----------------------------------------------------------------------------------------------------

/** Git may have done a part of an action that failed, so the state is read again either way. */
async function write(failure: LabelKey, action: () => Promise<unknown>, isCommit = false) {
  const own = { workspace: activeViewSessionWorkspacePath, isCommit }
  actions.push(own)
  syncScmCommitUi()
  try {
    await inOrder(own.workspace ?? '', async () => {
      await action().catch((error) => scmToast(t(failure, messageOf(error)), true))
      await renderScmPaneAsync()
    })
  } finally {
    actions = actions.filter((other) => other !== own)
    syncScmCommitUi()
  }
}

function discardQuestion({ path, group }: ScmRow): LabelKey {
  if (group === 'untracked') return 'scm_confirm_delete'
  const keepsStaged = group === 'unstaged' && repository?.status.groups.staged.some((row) => row.path === path)
  return keepsStaged ? 'scm_confirm_discard_unstaged' : 'scm_confirm_discard'
}

/** The list may be old, and the file may change behind the question: only what the user was shown goes. */
async function discard({ path, group }: ScmRow, scmRpc: ScmRpc) {
  const seen = scmRpc('scm.content_mark', { path })
  seen.catch(() => {}) // told below, if it matters
  await renderScmPaneAsync(scmRpc)
  const row = repository?.scmRpc === scmRpc && repository.status.groups[group].find((row) => row.path === path)
  if (!row || !(await confirmDialog(t(discardQuestion(row), path)))) return
  await write('scm_discard_failed', async () => {
    const { mark: contentMark } = await seen
    const entries = [{ path, origPath: row.origPath, keepStaged: group === 'unstaged', contentMark }]
    await scmRpc('scm.discard', { entries, deleteUntracked: true })
  })
}

function runAction(action: ScmAction, rows: ScmRow[], scmRpc: ScmRpc) {
  // Its hooks can take minutes, and may look at the files.
  if (actionsHere().some(({ isCommit }) => isCommit)) return scmToast(t('scm_busy'), true)
  if (action === 'discard') return discard(rows[0]!, scmRpc)
  if (action === 'stage')
    return write('scm_stage_failed', () => scmRpc('scm.stage', { paths: rows.map(({ path }) => path) }))
  // A staged rename is two entries of the index.
  const paths = rows.flatMap(({ path, origPath, status }) => (status === 'R' ? [path, origPath] : path))
  return write('scm_unstage_failed', () => scmRpc('scm.unstage', { paths }))
}

async function scmCommitCurrent() {
  const message = messageBox().value.trim()
  if (!message) return scmToast(t('scm_message_first'), true)
  if (!repository) return
  if (actionsHere().length) return scmToast(t('scm_busy'), true)
  const { scmRpc, status } = repository
  const draftedFor = activeViewSessionWorkspacePath
  const commit = async () => {
    const { sha } = await scmRpc('scm.commit', { message, commitMark: status.commitMark })
    // Hooks can take minutes, and the next message may have been begun.
    if (drafts.get(draftedFor)?.trim() === message) drafts.delete(draftedFor)
    showDraft()
    showHistoryNote(t('scm_history_loading'))
    scmToast(t('scm_committed', sha).trim())
  }
  await write('scm_commit_failed', commit, true)
}

export function initScmPane() {
  initStatusList(runAction)
  initScmHistory()
  for (const list of [$('scm-modes'), $('scm-file-list'), $('scm-history-list')]) bindArrowKeys(list)
  for (const button of $('scm-modes').querySelectorAll('button'))
    button.addEventListener('click', () => setScmMode(button.dataset.mode as ScmMode))
  $('scm-refresh').addEventListener('click', refreshByHand)
  $('scm-commit').addEventListener('click', scmCommitCurrent)
  messageBox().addEventListener('input', () => {
    drafts.set(activeViewSessionWorkspacePath, messageBox().value)
    syncScmCommitUi()
  })
  messageBox().addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.isComposing) return
    event.preventDefault()
    void scmCommitCurrent()
  })
  onPageEvent('zolvar:workspace-change', startOver)
  onPageEvent('zolvar:language-change', startOver)
  onPageEvent('zolvar:files-settled', renderScmPane)
}
