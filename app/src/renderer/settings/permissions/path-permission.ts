// The composer's button for full access: a second view of the sandbox mode.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { confirmDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { labelButton, t } from '../../ui/i18n.ts'
import { icon } from '../../ui/icons.ts'
import { setHtml } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { lastNonDangerMode, readPermissions, writePermissions } from './permissions.ts'

/**
 * Shows whether paths are unrestricted and switches the sandbox mode on a click. Reads and writes
 * go through `permissions.ts`, which calls `renderComposerPathPerm` with each answer, so the
 * button needs no painting here. The two modules import each other, which works because they use
 * the imports only inside functions.
 */
const button = () => $('btn-composer-path-perm')

let isToggling = false

export function renderComposerPathPerm(unrestricted: boolean) {
  button().ariaPressed = String(unrestricted)
  button().classList.toggle('is-unrestricted', unrestricted)
  setHtml(button(), icon(unrestricted ? 'unfenced' : 'fence'))
  labelButton(button(), 'path_perm', unrestricted ? 'path_perm_unrestricted' : 'path_perm_restricted')
}

async function toggleComposerPathPerm() {
  // Asked afresh instead of taken from the button, which may be out of date. The read also renews
  // `lastNonDangerMode`, needed below for the way back.
  const opens = !(await readPermissions()).unrestrictedPaths
  if (opens && !(await confirmDialog(t('path_perm_confirm')))) return
  // Closing returns to the last restricted mode that was seen, or to `workspace-write` if there
  // was none. The notice then follows the answer, not the wish.
  const { unrestrictedPaths } = await writePermissions({
    sandboxMode: opens ? 'danger-full-access' : lastNonDangerMode,
  })
  if (unrestrictedPaths) showAgentToast(t('path_perm'), t('path_perm_opened'), { variant: 'warn' })
  else showAgentToast(t('path_perm'), t('path_perm_closed'))
}

export function initComposerPathPerm() {
  // Guarded by a flag: a disabled button would lose the focus that the question gives back to it.
  button().addEventListener('click', async () => {
    if (isToggling) return
    // Set before the first wait, so a second click while the question is open does nothing.
    isToggling = true
    try {
      await toggleComposerPathPerm()
    } catch (error) {
      showAgentToast(t('path_perm'), t('settings_save_failed', messageOf(error)), { variant: 'error' })
    } finally {
      isToggling = false
    }
  })
}
