// The settings of the shared memory. The main process judges the connection; a stored password never comes here.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { ProbeResult, SharedMemoryStatus } from '../../../services/memory-shared/shared-memory-service.ts'
import type { SharedMemoryPatch } from '../../../services/memory-shared/shared-memory-store.ts'
import { bridge } from '../../core/bridge.ts'
import { followStored, onClickOnce, setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { fmtDateTime } from '../../ui/format.ts'
import { type LabelKey, shownReport, t } from '../../ui/i18n.ts'

/**
 * Keeps the connection form in step with the stored settings and runs the four buttons below it. A
 * status fetched over the bridge fills the form and the status line. The default of a control
 * holds what is stored and its value holds what is shown, so that edits can be told apart from
 * untouched fields. Saving and testing read the form through readSharedMemoryPatch, while the
 * other two actions send nothing from it. Each action ends in a Hint, which bindAction puts into
 * the one hint line that they share.
 */
const ERROR_MAX_CHARS = 240
const TEXT_FIELDS = ['host', 'port', 'database', 'user'] as const
const SHARED_MEMORY_REASON_TEXT = {
  disabled: 'shm_disabled',
  unconfigured: 'shm_unconfigured',
  'no-password': 'shm_no_password',
  unreachable: 'shm_unreachable',
  unprobed: 'shm_unprobed',
} as const

/** Without `ok` it is neutral. */
type Hint = [text: string, ok?: boolean]

const input = (name: string) => $<HTMLInputElement>(`shared-memory-${name}`)

/**
 * "PostgreSQL 16.2 on x86_64" gives "PostgreSQL 16.2". A banner without such a part is cut to its
 * first 24 characters, and an empty one gives plain "PostgreSQL".
 */
const shortServerVersion = (banner: string) =>
  /PostgreSQL\s+\d+(\.\d+)?/i.exec(banner)?.[0] ?? (banner.trim().slice(0, 24) || 'PostgreSQL')

function renderSharedMemoryStatus(status: SharedMemoryStatus) {
  const { reason, serverVersion, hasVector, nodeId, lastSyncAt, limits, lastError, canEncrypt } = status
  const line = $('shared-memory-status')
  const isFault = reason === 'unreachable' // not being set up is how every machine begins
  // No reason means that the memory is available. Of the reasons only "unreachable" is shown as a
  // fault; the others stay neutral.
  if (reason) setStatusLine(line, t(SHARED_MEMORY_REASON_TEXT[reason]), isFault ? false : undefined)
  else {
    const recall = t(hasVector ? 'shm_by_vector' : 'shm_by_text')
    setStatusLine(line, t('shm_available', shortServerVersion(serverVersion), recall), true)
  }
  // With a reason, the only detail is the last error, cut to ERROR_MAX_CHARS. A lastSyncAt of 0
  // yields false here and is filtered out below.
  const details = reason
    ? [shownReport(lastError).slice(0, ERROR_MAX_CHARS)]
    : [
        t('shm_node', nodeId),
        lastSyncAt > 0 && t('shm_last_sync', fmtDateTime(lastSyncAt)),
        t('shm_recall_limit', limits.recallLimit),
      ]
  // The filter drops false and empty parts, so no separator is left hanging. The note on missing
  // encryption is added in both cases.
  $('shared-memory-detail').textContent = [...details, !canEncrypt && t('shm_no_encryption')]
    .filter(Boolean)
    .join(' · ')
}

function followSettings(status: SharedMemoryStatus) {
  const box = input('enabled')
  // Equal to its default means untouched. This has to be compared before the next line moves the
  // default: stored off and ticked by the user gives true against false, so the tick survives a
  // new status.
  if (box.checked === box.defaultChecked) box.checked = status.enabled
  box.defaultChecked = status.enabled
  for (const name of TEXT_FIELDS) followStored(input(name), String(status[name]))
  $('shared-memory-password-hint').hidden = !status.hasPassword
}

/**
 * What nobody has touched may have been changed elsewhere since the form was filled. Only a password that was typed goes
 * to the very server that stood beside it.
 */
async function readSharedMemoryPatch(): Promise<SharedMemoryPatch> {
  const password = input('password').value
  // If this call fails, the error goes up to bindAction, and nothing is saved or tested.
  if (!password) followSettings(await bridge.sharedMemoryStatus())
  const texts = Object.fromEntries(TEXT_FIELDS.map((name) => [name, input(name).value]))
  // An empty password spreads to nothing, so the patch has no password key at all instead of an
  // empty one.
  return { enabled: input('enabled').checked, ...texts, ...(password && { password }) }
}

/** Also on the way back from another page of the settings: what was typed and not yet saved is still there. */
export async function loadSharedMemoryStatus() {
  try {
    const status = await bridge.sharedMemoryStatus()
    // A typed password holds back the refill, so the server beside it stays as it is. The status
    // line is drawn either way.
    if (!input('password').value) followSettings(status)
    renderSharedMemoryStatus(status)
  } catch (error) {
    setStatusLine($('shared-memory-status'), t('shm_unavailable'), false)
    $('shared-memory-detail').textContent = shownReport(messageOf(error))
  }
}

const probeReasonText = ({ reason, error }: Extract<ProbeResult, { ok: false }>) =>
  reason === 'unconfigured' ? t('shm_probe_incomplete') : t('shm_probe_failed', error || t('shm_unknown_reason'))

/** What the user has typed since then stays: a server that does not answer is tried for seconds. */
function followSaved(patch: SharedMemoryPatch, status: SharedMemoryStatus) {
  // What was sent becomes the new baseline before followSettings compares. A box saved as ticked
  // and left alone then counts as untouched, while one unticked during the save differs from its
  // default and stays unticked.
  for (const name of TEXT_FIELDS) input(name).defaultValue = String(patch[name])
  input('enabled').defaultChecked = patch.enabled === true
  // Cleared only if it is still the password that was sent; one typed during the save is kept.
  if (input('password').value === patch.password) input('password').value = ''
  followSettings(status)
}

async function saveSharedMemorySettings(): Promise<Hint> {
  const patch = await readSharedMemoryPatch()
  const saved = await bridge.sharedMemorySave(patch)
  // A refused save returns before followSaved, so the edits and the typed password remain in the
  // form.
  if (!saved.ok) return [saved.error, false]
  const { probe, status } = saved
  followSaved(patch, status)
  renderSharedMemoryStatus(status)
  if (probe.ok) return [t('shm_saved_connected'), true]
  // The settings are stored by now, whatever the probe says. Switched off is a neutral outcome,
  // any other failed probe a fault.
  return probe.reason === 'disabled' ? [t('shm_saved_off')] : [t('shm_saved_but', probeReasonText(probe)), false]
}

async function testSharedMemoryConnection(): Promise<Hint> {
  // A test leaves the form's baseline, the typed password and the status line alone.
  const tested = await bridge.sharedMemoryTest(await readSharedMemoryPatch())
  if (!tested.ok) return [tested.reason ? t('shm_test_incomplete') : tested.error || t('shm_test_failed'), false]
  const recall = t(tested.hasVector ? 'shm_test_vector' : 'shm_test_text')
  return [t('shm_test_passed', shortServerVersion(tested.serverVersion), recall), true]
}

async function reprobeSharedMemory(): Promise<Hint> {
  const { probe, status } = await bridge.sharedMemoryProbe()
  renderSharedMemoryStatus(status)
  if (probe.ok) return [t('shm_probe_connected'), true]
  return probe.reason === 'disabled' ? [t('shm_probe_off')] : [probeReasonText(probe), false]
}

async function consolidateSharedMemoryNow(): Promise<Hint> {
  const result = await bridge.sharedMemoryConsolidate()
  if (result.ok) {
    // The result carries only counts, so the status is fetched anew for the status line.
    renderSharedMemoryStatus(await bridge.sharedMemoryStatus())
    return [t('shm_consolidated', result.scanned, result.merged, result.created), true]
  }
  if (result.reason === 'locked_or_cooldown') return [t('shm_cooldown')]
  return [result.reason ? t('shm_inactive') : result.error || t('shm_consolidate_failed'), false]
}

function bindAction(button: HTMLElement, working: LabelKey, action: () => Promise<Hint>) {
  const hint = $('shared-memory-hint')
  onClickOnce(button, async () => {
    setStatusLine(hint, t(working))
    // The catch turns a rejected action into a failed hint, so the working text never stays behind
    // after an error.
    setStatusLine(hint, ...(await action().catch((error): Hint => [messageOf(error), false])))
    // With "nearest" the page scrolls only when the hint is not fully in view.
    hint.scrollIntoView({ block: 'nearest' })
  })
}

export function bindSharedMemoryPage() {
  bindAction($('shared-memory-save'), 'shm_saving', saveSharedMemorySettings)
  bindAction($('shared-memory-test'), 'shm_connecting', testSharedMemoryConnection)
  bindAction($('shared-memory-refresh'), 'shm_probing', reprobeSharedMemory)
  bindAction($('shared-memory-consolidate'), 'shm_consolidating', consolidateSharedMemoryNow)
}
