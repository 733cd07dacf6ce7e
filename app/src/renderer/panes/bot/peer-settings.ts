// This machine's name, role and switches, in the connect dialog.
import type { PeerStatus } from '../../../services/peer/events.ts'
import { bridge } from '../../core/bridge.ts'
import { followStored } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { answerOf, type Failure, reasonOf, showFailure } from './peer-calls.ts'
import { refreshPeerPanel } from './peer-pane.ts'

/**
 * What the four setters on the bridge have in common: one new value in, and an answer that needs
 * no more than ok, or the reason for a failure.
 */
type Save<Value> = (value: Value) => Promise<{ ok: boolean } & Failure>

const input = (id: string) => $<HTMLInputElement>(id)

/**
 * Runs on each refresh of the panel, so the switches are set to the stored state every time. The
 * text fields go through followStored instead, since someone may be typing in them.
 */
export function renderPeerSettings({ name, role, enabled, autoTurn }: PeerStatus) {
  followStored(input('peer-name'), name)
  followStored(input('peer-role'), role)
  input('peer-enabled').checked = enabled
  input('peer-auto-turn').checked = autoTurn
}

/**
 * The trimmed text is what gets stored and named in the toast. After a failure the field keeps
 * what was typed, for another try.
 */
async function saveField(id: string, save: Save<string>, hint: (value: string) => string) {
  const field = input(id)
  const value = field.value.trim()
  const answer = await answerOf(save(value))
  if (!answer.ok) return showFailure('peer_toast_save_failed', reasonOf(answer))
  // Marks the present text as the stored one before the refresh hands the field to followStored.
  field.defaultValue = field.value
  await refreshPeerPanel()
  showAgentToast(t('peer_toast_name_saved'), hint(value))
}

function bindSwitch(id: string, save: Save<boolean>) {
  const box = input(id)
  box.addEventListener('change', async () => {
    // Kept from before the call, so that a failure puts the box back to the opposite of what was
    // asked, whatever it shows by then.
    const wanted = box.checked
    const answer = await answerOf(save(wanted))
    if (answer.ok) return refreshPeerPanel()
    box.checked = !wanted
    showFailure('peer_toast_toggle_failed', reasonOf(answer))
  })
}

export function initPeerSettings() {
  $('peer-name-form').addEventListener('submit', (event) => {
    event.preventDefault()
    // A blank name is ignored without a message. A blank role, below, is saved and clears the
    // role.
    if (input('peer-name').value.trim())
      void saveField('peer-name', bridge.peerSetName, (name) => t('peer_toast_name_saved_hint', name))
  })
  $('peer-role-form').addEventListener('submit', (event) => {
    event.preventDefault()
    void saveField('peer-role', bridge.peerSetRole, (role) =>
      role ? t('peer_toast_role_saved_hint', role) : t('peer_toast_role_cleared'),
    )
  })
  bindSwitch('peer-enabled', bridge.peerSetEnabled)
  bindSwitch('peer-auto-turn', bridge.peerSetAutoTurn)
}
