// The copy on the host in which the viewed session works: how many of its files wait, and applying them to the project.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { confirmDialog } from '../../ui/dialogs.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { shownReport, t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { refreshWorkspaceMenuItems } from './ssh-pane.ts'

const NOTHING = '—'
const LISTED_FILES = 8

/** The session whose values are shown; empty while there are none. */
let shownSessionId = ''

const applyButton = () => $<HTMLButtonElement>('ssh-worktree-apply')

function showBlock({ place = NOTHING, fullPath = '', pending = NOTHING, canApply = false }) {
  setTextIfChanged($('ssh-worktree-place'), place)
  $('ssh-worktree-place').title = fullPath
  setTextIfChanged($('ssh-worktree-pending'), pending)
  applyButton().hidden = !canApply
}

/** The pane asks for one reading at a time. The values of the same session stay while it is under way. */
export async function refreshSessionWorktreePanel(linked: boolean) {
  if (!isPaneVisible('ssh')) return
  const sessionId = currentSessionId
  const hasValues = linked && shownSessionId === sessionId
  if (!hasValues) {
    shownSessionId = ''
    showBlock(linked ? { pending: t('ssh_copy_reading') } : {})
  }
  if (!linked) return
  const preview = await bridge.worktreeRemotePreview?.({ sessionId }).catch(() => null)
  if (sessionId !== currentSessionId) return showBlock({})
  if (!preview) return hasValues ? undefined : showBlock({ pending: t('ssh_copy_read_failed') })
  shownSessionId = sessionId
  if (!preview.ok)
    return showBlock(
      'code' in preview && preview.code === 'not_session_worktree' ? {} : { place: shownReport(preview.error) },
    )
  const { wtPath, files } = preview
  showBlock({
    place: wtPath.split('/').slice(-2).join('/'),
    fullPath: wtPath,
    pending: files.length ? t('ssh_copy_files', files.length) : t('ssh_copy_no_files'),
    canApply: files.length > 0,
  })
}

const warn = (title: string, reason: string) => showAgentToast(title, reason, { variant: 'warn' })

/** The session is named, so that what is applied is what was confirmed, whatever the window shows by then. */
async function confirmAndApply(sessionId: string) {
  const preview = await bridge.worktreeRemotePreview!({ sessionId }).catch((error) =>
    warn(t('ssh_copy_preview_failed'), messageOf(error)),
  )
  if (!preview) return
  if (!preview.ok) return warn(t('ssh_copy_cannot_apply'), preview.error)
  const { files } = preview
  if (!files.length) return showAgentToast(t('ssh_copy_nothing'), '', { variant: 'info' })

  const lines = files.slice(0, LISTED_FILES).map(({ code, path }) => `${code}  ${path}`)
  if (files.length > LISTED_FILES) lines.push(t('ssh_copy_more', files.length - LISTED_FILES))
  if (!(await confirmDialog([t('ssh_copy_confirm', files.length), '', ...lines].join('\n')))) return
  const answer = await bridge.worktreeRemoteApply!({ sessionId, files }).catch((error) => ({
    ok: false,
    error: messageOf(error),
  }))
  if (answer.ok) showAgentToast(t('ssh_copy_applied'), t('ssh_copy_applied_body', files.length), { variant: 'info' })
  else warn(t('review_apply_failed'), answer.error)
}

let isApplying = false

export async function applySessionWorktreeChanges() {
  if (isApplying) return
  isApplying = true
  await confirmAndApply(currentSessionId)
  isApplying = false
  void refreshWorkspaceMenuItems()
}
