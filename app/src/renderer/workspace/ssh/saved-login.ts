// The login fields of the connect dialog, and what is remembered for their host.
import type { SshProfileReply } from '../../../bridge/channels/ssh.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { SshEndpoint } from '../../../foundation/workspace/target.ts'
import type { SshConnectIntent } from '../../../services/ssh/connect-payload.ts'
import { bridge } from '../../core/bridge.ts'
import { confirmDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'

export type SshConnectRequest = SshConnectIntent & SshEndpoint

const input = $<HTMLInputElement>

/** A saved login is used whatever the box says: that only decides whether it is kept. */
export function readLoginForm(): SshConnectRequest {
  const privateKeyPath = input('ssh-key-path').value.trim()
  const usesAgent = input('ssh-use-agent').checked
  const password = privateKeyPath || usesAgent ? '' : input('ssh-password').value
  // Without a path it opens the key that the SSH configuration names for the host.
  const passphrase = input('ssh-passphrase').value
  const usesKey = privateKeyPath || (passphrase && !password)
  return {
    host: input('ssh-host').value.trim(),
    port: Number(input('ssh-port').value) || 22,
    username: input('ssh-username').value.trim(),
    authType: usesAgent ? 'agent' : usesKey ? 'key' : password ? 'password' : 'auto',
    remember: input('ssh-remember').checked,
    useSaved: true,
    ...(privateKeyPath && { privateKeyPath }),
    ...(usesKey && { passphrase }),
    ...(password && { password }),
  }
}

export function clearLoginSecrets() {
  input('ssh-password').value = input('ssh-passphrase').value = ''
}

function hintOf({ storeCorrupt, remember, canEncrypt, hasSecret, authType }: SshProfileReply): LabelKey | null {
  if (storeCorrupt) return 'ssh_saved_corrupt'
  if (remember && !canEncrypt) return 'ssh_saved_no_encryption'
  if (remember && authType === 'key') return 'ssh_saved_key'
  return remember && hasSecret ? 'ssh_saved_password' : null
}

let lastLookup = 0

/** Without an endpoint the fields keep what was typed last. Never fails. */
export async function loadSshProfileIntoForm(endpoint?: SshEndpoint) {
  if (endpoint) {
    input('ssh-host').value = endpoint.host
    input('ssh-port').value = String(endpoint.port)
    input('ssh-username').value = endpoint.username
  }
  clearLoginSecrets() // they were meant for another login
  const lookup = ++lastLookup
  const { host, port, username } = readLoginForm()
  const profile = host && username ? await bridge.sshGetProfile?.({ host, port, username }).catch(() => null) : null
  if (lookup !== lastLookup) return
  const hint = profile && hintOf(profile)
  input('ssh-remember').checked = !!profile?.remember
  input('ssh-key-path').value = profile?.authType === 'key' ? profile.privateKeyPath : ''
  Object.assign($('ssh-saved-hint'), { textContent: hint ? t(hint) : '', hidden: !hint })
  $('ssh-reset-store').hidden = !profile?.storeCorrupt
}

async function resetSshCredentialsStore() {
  if (!bridge.sshCredentialsReset || !(await confirmDialog(t('ssh_reset_question')))) return
  try {
    const { moved, backupPath } = await bridge.sshCredentialsReset()
    showAgentToast(t('ssh_reset_done'), moved ? t('ssh_reset_moved', backupPath) : t('ssh_reset_absent'), {
      variant: 'info',
    })
  } catch (error) {
    showAgentToast(t('ssh_reset_failed'), messageOf(error), { variant: 'error' })
  }
  await loadSshProfileIntoForm()
}

async function pickPrivateKey() {
  const path = await bridge.pickPrivateKey?.()
  if (path) input('ssh-key-path').value = path
}

export function initSavedLogin() {
  for (const field of [$('ssh-host'), $('ssh-username')])
    field.addEventListener('change', () => void loadSshProfileIntoForm())
  $('ssh-key-browse').addEventListener('click', () => void pickPrivateKey())
  $('ssh-reset-store').addEventListener('click', () => void resetSshCredentialsStore())
}
