// The line that stands for a round: its label, and the control that puts the files back to before its tools ran.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { tellWhatIsLeft } from '../../chat/set-aside-notice.ts'
import { rollbackToBatchCheckpoint } from '../../turn/records/turn-undo.ts'
import { setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { newElement, placeChildren, setLabel } from '../elements.ts'
import { tracePrefs } from '../trace-prefs.ts'
import type { TraceView } from '../trace-view.ts'
import { thinkingRoundSummaryParts } from './summary-labels.ts'

const SEPARATOR = ' · '

const newSeparator = () => newElement('span', 'msg-thinking-round-summary-sep', SEPARATOR)

/**
 * Each way out ends in one toast, and errors are caught here, so the click handler that awaits
 * this can rely on getting control back.
 */
async function restoreCheckpoint(turnId: string, batchId: string) {
  const fail = (reason?: string) =>
    showAgentToast(t('checkpoint_restore_failed'), reason || t('checkpoint_unknown_error'), { variant: 'error' })
  try {
    const result = await rollbackToBatchCheckpoint(turnId, batchId)
    // A result without `restored` carries only an error; the fields read further down exist just
    // in the other shape.
    if (!('restored' in result)) return fail(result.error)
    // Comes before the check for errors, so that it is also told when only some of the files could
    // be restored.
    tellWhatIsLeft(result)
    const { ok, errors, restored } = result
    // One failed file is enough to report failure, even with `ok` set. If `ok` is false and the
    // list is empty, the reason is undefined and the toast falls back to the general text.
    if (!ok || errors.length) return fail(errors[0]?.error)
    const text = restored ? t('checkpoint_restored_files', restored) : t('checkpoint_restored_none')
    showAgentToast(t('checkpoint_restored'), text, { variant: 'success' })
  } catch (error) {
    fail(messageOf(error))
  }
}

function createRestoreControl(turnId: string, batchId: string) {
  const button = setLabel(newElement('button', 'msg-checkpoint-restore-btn'), 'checkpoint_restore')
  button.dataset.i18nTitle = 'checkpoint_restore_title'
  button.title = t('checkpoint_restore_title')
  button.addEventListener('click', async (event) => {
    // The button sits in the fold's summary: the default action would toggle the round, and a
    // click that bubbled up would be stored as the user's choice.
    event.preventDefault()
    event.stopPropagation()
    // A second click during a running restore is dropped. The mark lives on the button itself, so
    // it holds only as long as draw() keeps this same button.
    if (button.ariaBusy) return
    button.ariaBusy = 'true'
    await restoreCheckpoint(turnId, batchId)
    button.ariaBusy = null
  })
  const separator = newSeparator()
  separator.classList.add('msg-checkpoint-restore-sep') // hidden with the button in earlier turns
  return { separator, button }
}

function setTitled(element: HTMLElement, text: string) {
  setTextIfChanged(element, text)
  if (element.title !== text) element.title = text
}

/**
 * The spans are made once and reused by each draw, so placeChildren can leave them where they are
 * while the round streams.
 */
export function createRoundSummary(summary: HTMLElement) {
  const primary = newElement('span', 'msg-thinking-round-summary-preview')
  const separator = newSeparator()
  const suffix = newElement('span', 'msg-thinking-round-summary-tools')
  let restore: ReturnType<typeof createRestoreControl> | null = null

  function drawLabel(entry: TraceEntry): HTMLElement[] {
    if (!tracePrefs.showTitles) return []
    const parts = thinkingRoundSummaryParts(entry)
    const combined = parts.suffix ? parts.primary + SEPARATOR + parts.suffix : parts.primary
    if (summary.title !== combined) summary.title = combined
    setTitled(primary, parts.primary)
    setTitled(suffix, parts.suffix)
    return parts.suffix ? [primary, separator, suffix] : [primary]
  }

  /** Not while the turn runs: its tools would go on writing to the restored files. */
  function draw(entry: TraceEntry, { run, restorableTurnId }: TraceView) {
    const { checkpointId, tools } = entry
    // One tool that is still pending is enough to withhold the control. Once made, a button is
    // kept over later draws, with the ids it was made with, until one of these conditions drops
    // it.
    if (run === 'streaming' || !restorableTurnId || !checkpointId || tools.some(({ pending }) => pending))
      restore = null
    else restore ??= createRestoreControl(restorableTurnId, checkpointId)
    const label = drawLabel(entry)
    // With titles switched off there is no label, and the separator is left out so that the button
    // does not follow a lone dot.
    placeChildren(summary, [...label, label.length > 0 && restore?.separator, restore?.button])
  }

  return { draw }
}
