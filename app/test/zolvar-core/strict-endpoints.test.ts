// Single requests to endpoints that take less than they are given.
import { expect, onTestFinished, test } from 'vitest'
import { askModel } from '../../src/zolvar-core/llm/request.ts'
import { type ChatBody, startModelService, strictly } from '../fixtures/agent/model-service.ts'

/**
 * Reads the limit under either name. A body with neither counts as 0, so leaving the limit out
 * passes both size checks below.
 */
const limitOf = ({ max_tokens, max_completion_tokens }: ChatBody) => Number(max_tokens ?? max_completion_tokens ?? 0)

// Each function returns the refusal text, or false when the body is acceptable. The first row
// names one fault at a time: with both present, `max_tokens` is reported before `temperature`, so
// dropping only the limit's old name still gets refused.
test.each<[string, (body: ChatBody) => string | false]>([
  [
    'a temperature and a limit under its old name',
    (body) =>
      ('max_tokens' in body && "Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead.") ||
      ('temperature' in body && "'temperature' does not support 0.3 with this model."),
  ],
  ['a whole answer', (body) => !body.stream && 'enable_thinking must be set to false for non-streaming calls'],
  [
    'more than the model can write',
    (body) => limitOf(body) > 16384 && 'max_tokens is too large. This model supports at most 16384 completion tokens.',
  ],
  [
    'more than the question leaves room for',
    (body) =>
      limitOf(body) > 7000 &&
      "This model's maximum context length is 8192 tokens. However, you requested 33000 (32768 in the completion).",
  ],
])('an endpoint that refuses %s is asked again without', async (_what, findFault) => {
  const service = await startModelService(strictly(findFault, [{ text: 'yes' }]))
  // Registered before the request, so the service is closed even when the call or the expectation
  // throws.
  onTestFinished(service.close)
  // 32768 exceeds both 16384 and 7000, so this one body breaks either size rule.
  const answer = await askModel({
    url: service.chatUrl,
    headers: undefined,
    body: { model: 'm', messages: [{ role: 'user', content: 'well?' }], temperature: 0.3, max_tokens: 32768 },
    stream: false,
    signal: new AbortController().signal,
    onPiece() {},
  })
  expect(answer.content).toBe('yes')
})
