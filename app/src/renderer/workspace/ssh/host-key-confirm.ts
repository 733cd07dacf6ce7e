// The block of the connect dialog in which the user judges a host key that is new or has changed.
import type { HostKeyQuestion } from '../../../gateway/ssh/ssh-actions.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import type { SshConnectRequest } from './saved-login.ts'

/** It holds the login's secrets, and is kept no longer than the question stands. */
export let pendingHostKey: { request: SshConnectRequest; isChanged: boolean } | null = null

function showBlock(shown: boolean) {
  $('ssh-host-key').hidden = !shown
  $('ssh-connect-form').classList.toggle('awaits-host-key', shown)
}

/** It names the machine that has presented the key, which may be a jump host. */
export function showSshHostKeyConfirm(question: HostKeyQuestion, request: SshConnectRequest) {
  const { hostKeyMismatch: isChanged, username, host, port } = question
  pendingHostKey = { request, isChanged }
  $('ssh-host-key-target').textContent = `${username}@${host}:${port}`
  $('ssh-host-key-hint').textContent = t(isChanged ? 'ssh_key_changed' : 'ssh_key_unknown')
  $('ssh-saved-key-row').hidden = !isChanged
  $('ssh-saved-key').textContent = question.savedFingerprint ?? ''
  $('ssh-key-label').textContent = t(isChanged ? 'ssh_fingerprint_current' : 'ssh_fingerprint')
  $('ssh-key-fingerprint').textContent = question.fingerprint
  $('ssh-host-key').classList.toggle('is-changed', isChanged)
  showBlock(true)
  $('ssh-trust-back').focus() // an Enter that is still held must not trust a key
}

export function resetSshHostKeyConfirm() {
  pendingHostKey = null
  showBlock(false)
}
