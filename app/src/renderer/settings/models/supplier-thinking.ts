// Detects the thinking support of a supplier's models: one at the user's wish, or the first of a fetched list.
import { mapWithConcurrency } from '../../../foundation/base/map-with-concurrency.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { isNonChatModality } from '../../../foundation/settings/model-api-config.ts'
import type { ProbeTarget } from '../../../gateway/handlers/model.ts'
import { t } from '../../ui/i18n.ts'
import { renderProbeHeaders } from './editor-fields.ts'
import type { SupplierRow } from './supplier-rows.ts'
import { detectThinkingFor } from './thinking-detection.ts'

/** Each model costs six requests. */
const THINKING_AUTO_DETECT_MAX = 12
/**
 * Limits how many models of a batch are under detection together. With twelve models, two are
 * asked first, and another starts once one of them has settled.
 */
const DETECTIONS_AT_A_TIME = 2

export interface Detection {
  endpoint: ProbeTarget
  closed: AbortSignal
  /** Says nothing once the editor is closed. */
  report(text: string, ok?: boolean): void
}

/** A failure leaves the model's earlier declaration. */
async function detectRow(row: SupplierRow, endpoint: ProbeTarget) {
  // The row is marked busy before the first wait. The `finally` takes the mark away after success
  // and failure alike, while an error still goes on to the caller, which words it or counts it.
  row.setDetecting(true)
  try {
    const found = await detectThinkingFor({ ...endpoint, model: row.choice.id })
    row.change({ thinking: found.support })
    return found
  } finally {
    row.setDetecting(false)
  }
}

export async function detectSupplierModelThinking(row: SupplierRow, { endpoint, report }: Detection) {
  // Without a base URL there is nothing to ask, so the user gets the hint and the row is never
  // marked busy.
  if (!endpoint.baseUrl) return report(t('thinking_url_first'), false)
  try {
    const { support, description } = await detectRow(row, endpoint)
    report(t('thinking_with_detail', row.choice.id, description), support === 'supported')
  } catch (error) {
    report(t('thinking_failed', messageOf(error)), false)
  }
}

export async function autoDetectSupplierThinking(
  rows: readonly SupplierRow[],
  { endpoint, closed, report }: Detection,
) {
  const targets = rows.filter(({ choice }) => !isNonChatModality(choice.modality))
  // With 15 chat models the first 12 are asked, and the summary names the other 3 as skipped.
  // Models of a non-chat modality are in neither count.
  const batch = targets.slice(0, THINKING_AUTO_DETECT_MAX)
  if (!batch.length) return
  let done = 0
  let failed = 0
  report(t('thinking_progress', done, batch.length))
  await mapWithConcurrency(batch, DETECTIONS_AT_A_TIME, async (row) => {
    // Checked only as a model's turn comes: a detection under way runs to its end, while the rows
    // still waiting are passed over.
    if (closed.aborted) return
    // The headers are rendered anew for each model id, since one endpoint serves the whole batch.
    // The error is caught here so that one failing model doesn't end the run; it still counts as
    // done in the progress.
    await detectRow(row, { ...endpoint, headers: renderProbeHeaders(endpoint.headers, row.choice.id) }).catch(
      () => failed++,
    )
    report(t('thinking_progress', ++done, batch.length))
  })
  const supported = batch.filter(({ choice }) => choice.thinking === 'supported').length
  const skipped = targets.length - batch.length
  const failNote = failed ? t('thinking_summary_failed', failed) : ''
  const skipNote = skipped ? t('thinking_summary_skipped', skipped) : ''
  // The summary counts as a failure only if every model of the batch failed: 11 failures out of 12
  // still give true.
  report(t('thinking_summary', batch.length, supported, failNote, skipNote), failed < batch.length)
}
