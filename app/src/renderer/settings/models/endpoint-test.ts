// One test request to an endpoint, and which of an editor's fields its failure points at.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { fieldsOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { parseProbeBody, probeRefusalOf } from '../../../foundation/llm/probe-answer.ts'
import type { ProbeParams } from '../../../gateway/handlers/model.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { setStatusLine } from '../../ui/controls.ts'
import { t } from '../../ui/i18n.ts'
import { checkFilled, showFieldError } from './editor-fields.ts'

/**
 * Limits how much of an unreadable answer the failure message quotes.
 */
const QUOTED_BODY_CHARS = 160

/**
 * These are also keys of TestControls, so a blamed field leads straight to its input.
 */
export type BlamedField = 'name' | 'baseUrl' | 'apiKey'

export interface TestControls extends Record<BlamedField, HTMLInputElement> {
  test: HTMLButtonElement
  status: HTMLElement
}

/** Without a status no service was reached. Limits and faults of the service are no field's fault. */
export function blameField(status: number | undefined, words: string): BlamedField | undefined {
  // The order decides. 429 comes before the words, since a rate limit may well mention a key or a
  // model. Words come before 403: a 403 that names a model points at the name, one that names
  // nothing at the key. A 503 saying "model overloaded" blames no field.
  if (status === undefined) return 'baseUrl'
  if (status === 401) return 'apiKey'
  if (status === 429) return undefined
  if (/api[ _-]?key|密钥|令牌/i.test(words)) return 'apiKey'
  if (/model|模型/i.test(words) && status < 500) return 'name'
  if (status === 403) return 'apiKey'
  return status === 404 || status === 405 || (status >= 300 && status < 400) ? 'baseUrl' : undefined
}

/**
 * The field rides on the error, from which runEndpointTest reads it to mark the input.
 */
const refusal = (words: string, field: BlamedField | undefined) => codedError('PROBE_REFUSED', words, { field })

/** The body of a served request. */
export async function probeEndpoint(params: ProbeParams) {
  // A call that rejects brought no answer at all, so the address is blamed without asking
  // blameField.
  const answer = await gatewayCall('model.probe', { ...params, sessionId: currentSessionId }).catch((error) => {
    throw refusal(messageOf(error), 'baseUrl')
  })
  const body = parseProbeBody(answer)
  // A success that is not JSON suggests an address that serves something else, such as a web page.
  // For a failure the status alone counts, as a page's text could mention a model by chance: 404
  // blames the address, 502 nothing. An empty text is not refused here.
  if (answer.text && body === undefined) {
    const field = answer.ok ? 'baseUrl' : blameField(answer.status, '')
    throw refusal(t('probe_not_json', answer.text.slice(0, QUOTED_BODY_CHARS)), field)
  }
  const words = probeRefusalOf(answer)
  if (words) throw refusal(words, blameField(answer.status, words))
  return fieldsOf(body)
}

/** `test` reports its own success. */
export async function runEndpointTest(controls: TestControls, closed: AbortSignal, test: () => Promise<void>) {
  // checkFilled also clears the errors of the last attempt.
  if (!checkFilled(controls.name, controls.baseUrl)) return setStatusLine(controls.status, t('model_fill_first'), false)
  controls.test.disabled = true
  setStatusLine(controls.status, t('probe_running'))
  try {
    await test()
  } catch (error) {
    // After closing, the fields may already show another entry, so neither the failure nor the
    // button is touched.
    if (closed.aborted) return
    const { field } = error as { field?: BlamedField }
    setStatusLine(controls.status, t('probe_failed', messageOf(error)), false)
    // An error without a field, such as an answer with no vector, shows in the status line only.
    if (field) showFieldError(controls[field], messageOf(error))
  }
  if (!closed.aborted) controls.test.disabled = false
}
