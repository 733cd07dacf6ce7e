// The dialog that connects to an SSH host, and hands over to the choice of a folder there.
import type { AnswerOf } from '../../../bridge/channels/ssh.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { isSameSshTarget, projectWorkspacePath, type SshEndpoint } from '../../../foundation/workspace/target.ts'
import type { HostKeyQuestion } from '../../../gateway/ssh/ssh-actions.ts'
import { bridge } from '../../core/bridge.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { bindSshRemotePath } from './bind-remote.ts'
import { hideSshProgress, showSshProgress } from './deploy-progress.ts'
import { openRemoteDirPicker, resolveSshPickerStartPath } from './dir-picker.ts'
import { pendingHostKey, resetSshHostKeyConfirm, showSshHostKeyConfirm } from './host-key-confirm.ts'
import {
  clearLoginSecrets,
  initSavedLogin,
  loadSshProfileIntoForm,
  readLoginForm,
  type SshConnectRequest,
} from './saved-login.ts'
import { bindSshCard, setSshError } from './ssh-card.ts'

type Connected = Exclude<AnswerOf<'connect'>, HostKeyQuestion>

const card = () => $<HTMLDialogElement>('ssh-connect-overlay')

/** Opened to reconnect: the session goes back to its folder without being asked. */
let skipDirPickerAfterConnect = false

export const showSshConnectError = (message = '') => setSshError($('ssh-connect-error'), message)

function setSshConnectLoading(loading: boolean) {
  const trustLabel = pendingHostKey?.isChanged ? 'ssh_trust_changed' : 'ssh_trust'
  Object.assign($('ssh-connect-submit'), {
    disabled: loading,
    textContent: t(loading ? 'ssh_connecting' : 'ssh_connect'),
  })
  Object.assign($('ssh-trust'), { disabled: loading, textContent: t(loading ? 'ssh_connecting' : trustLabel) })
}

/** Completes when the saved login has been looked up. */
export function openSshConnectModal({ reconnectTo }: { reconnectTo?: SshEndpoint } = {}): Promise<void> {
  skipDirPickerAfterConnect = !!reconnectTo
  showSshConnectError()
  resetSshHostKeyConfirm()
  hideSshProgress()
  setSshConnectLoading(false)
  card().showModal()
  return loadSshProfileIntoForm(reconnectTo)
}

function closeSshConnectModal() {
  card().close()
  skipDirPickerAfterConnect = false
  resetSshHostKeyConfirm()
  clearLoginSecrets()
}

export function submitSshConnect(): Promise<void> {
  resetSshHostKeyConfirm()
  return connect(readLoginForm())
}

/** Never fails: what goes wrong stands in the dialog. */
async function connect(request: SshConnectRequest) {
  if (!bridge.sshConnect) return showSshConnectError(t('ssh_needs_desktop'))
  showSshConnectError()
  setSshConnectLoading(true)
  showSshProgress(6, t('ssh_step_connecting'))
  try {
    const answer = await bridge.sshConnect(request)
    if ('needHostKeyTrust' in answer) return askAboutHostKey(answer, request)
    if (!answer.connected) throw new Error(t('ssh_not_ready'))
    resetSshHostKeyConfirm()
    showSshResolvedHint(answer)
    const { credentialsWarning } = answer
    if (credentialsWarning) showAgentToast(t('ssh_login_not_kept'), credentialsWarning, { variant: 'warn' })
    showSshProgress(32, t('ssh_step_connected'))
    await finishSshConnectFlow(request)
  } catch (error) {
    resetSshHostKeyConfirm() // what was wrong is to be mended in the form
    showSshConnectError(messageOf(error))
    hideSshProgress()
  } finally {
    setSshConnectLoading(false)
  }
}

/** After a trust step it is another key, as that of the host behind a jump host: the user must see that one too. */
function askAboutHostKey(question: HostKeyQuestion, { acceptNewHostKey, ...request }: SshConnectRequest) {
  hideSshProgress()
  showSshHostKeyConfirm(question, request)
  if (acceptNewHostKey) showSshConnectError(t('ssh_trust_failed'))
}

function showSshResolvedHint({ resolved }: Connected) {
  const { fromSshConfig, username, hostname, port, viaJump, authType, warnings } = resolved
  const parts = [
    fromSshConfig && `${username}@${hostname}:${port}`,
    viaJump.length > 0 && t('ssh_via_jump', viaJump.join(' → ')),
    authType === 'agent' && t('ssh_via_agent'),
    warnings[0],
  ].filter(Boolean)
  if (parts.length) showAgentToast(t('ssh_resolved'), parts.join(' · '), { variant: 'info' })
}

async function finishSshConnectFlow(typed: SshEndpoint) {
  const former = (await bridge.getWorkspace().catch(() => null))?.ssh
  const savedFolder = former && isSameSshTarget(former, typed) ? former.remotePath : '/'
  if (skipDirPickerAfterConnect && savedFolder !== '/') {
    await bindSshRemotePath(savedFolder)
    return closeSshConnectModal()
  }
  const start = await resolveSshPickerStartPath(projectWorkspacePath(savedFolder))
  closeSshConnectModal()
  showSshProgress(36, t('ssh_step_pick'))
  openRemoteDirPicker(start)
}

export function initSshConnectDialog() {
  bindSshCard(card(), closeSshConnectModal)
  initSavedLogin()
  $('ssh-connect-form').addEventListener('submit', (event) => {
    event.preventDefault()
    void submitSshConnect()
  })
  $('ssh-trust').addEventListener('click', () => {
    if (pendingHostKey) void connect({ ...pendingHostKey.request, acceptNewHostKey: true })
  })
  $('ssh-trust-back').addEventListener('click', () => {
    resetSshHostKeyConfirm()
    showSshConnectError()
    $('ssh-host').focus()
  })
}
