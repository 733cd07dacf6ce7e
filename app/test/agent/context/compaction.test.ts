/*
 * Covers the folding of long message lists: the token budget that triggers it, the fold itself,
 * and the archive and telemetry it leaves behind. The budget tests are plain arithmetic, one test
 * runs against a started core, and the failure test puts a hand-made bridge in its place. Outcomes
 * pass from the compaction agent into telemetry rows in a file under the user data directory, and
 * the summary is read back from there. Each test that writes rows uses its own directory, because
 * the figures are counts over that file.
 */
import { appendFileSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { createMainCompactionAgent, recordFoldTelemetry } from '../../../src/agent/context/compaction-agent.ts'
import { buildLoopCompactionHandler } from '../../../src/agent/context/compaction-loop.ts'
import {
  clearCompactionTelemetry,
  compactionTelemetryPath,
  compactionTelemetryRow,
  recordCompactionTelemetry,
  summarizeCompactionTelemetry,
} from '../../../src/agent/context/compaction-telemetry.ts'
import type { CoreBridge } from '../../../src/foundation/core-client/core-bridge.ts'
import type { ChatMessage, FoldFact } from '../../../src/foundation/core-client/core-protocol.ts'
import {
  applyToolSchemaDeduction,
  getEffectiveInputBudget,
  resolveFoldSpec,
} from '../../../src/foundation/settings/input-budget.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { idleGateway } from '../../fixtures/agent/turn-services.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'

/**
 * The two figures for the size before differ on purpose, so that a test can tell which of them the
 * savings are based on.
 */
const fact: FoldFact = {
  level: 2,
  tokensBefore: 120000,
  tokensBeforeEstimated: 110000,
  tokensAfter: 60000,
  triggerSource: 'usage',
  foldedToolResults: 3,
  foldedTexts: 0,
  foldedImages: 0,
}

// Tool schemas can take at most a quarter of a tier's budget: 458752 falls no lower than 344064,
// and 78848 no lower than 59136. The smallest tier stays at 8192 even with a million characters of
// tools, because that is the floor, and input that is not a number ends there too.
test('a run gets the budget of its tier, less what its tools take beyond the reserve', () => {
  const userData = tempDir()
  for (const [contextTierId, toolsChars, tokenBudget] of [
    ['default', 0, 458752],
    ['default', 200_000, 429020],
    ['default', 1_000_000, 344064],
    ['ctx-16k', 1_000_000, 8192],
    ['ctx-32k', 0, 16384],
    ['ctx-32k', 100_000, 12288],
    ['ctx-128k', 0, 78848],
    ['ctx-128k', 200_000, 59136],
  ] as const)
    expect(resolveFoldSpec({ userData, contextTierId, toolsChars }), `${contextTierId} ${toolsChars}`).toMatchObject({
      tokenBudget,
    })
  expect(resolveFoldSpec({ userData }).triggerRatio).toBe(0.88)
  expect(applyToolSchemaDeduction(Number.NaN, 0, 0)).toBe(8192)

  const settings = { contextWindow: 100_000, maxOutputTokens: 10_000, contextReserveTokens: 0 }
  expect(getEffectiveInputBudget(settings), 'no reserve is a choice').toBe(90_000)
  // A missing reserve is filled with 32768, so 100,000 less 10,000 less 32,768 leaves 57,232. A
  // reserve of 0 must not be mistaken for a missing one.
  expect(getEffectiveInputBudget({ ...settings, contextReserveTokens: undefined })).toBe(57_232)
  const customModels = [{ id: 'small', model: 'tiny', contextWindow: 60_000 }]
  // The custom model's window of 60,000 replaces the one in the settings, and the output tokens
  // still come off.
  expect(getEffectiveInputBudget({ ...settings, customModels }, 'custom:small'), 'the model knows best').toBe(50_000)
})

test('a list is folded on request, counted and archived', async () => {
  tempHome()
  // The core is disposed of when the test ends, also when an expectation fails.
  await using core = await startCoreGateway()
  const { gateway, dataDir: userData } = core
  const { id: sessionId } = await gateway.invokeRpc('memory.session_create', {})
  const compactionAgent = createMainCompactionAgent(userData, core.bridge)
  const compact = buildLoopCompactionHandler({ compactionAgent, gateway, sessionId, contextTierId: 'ctx-16k' })!

  const messages: ChatMessage[] = [{ role: 'system', content: 'rules' }]
  // Every tool result follows the assistant message with the matching call id. The results are
  // long and the rest is short, so folding has something to gain only from them.
  for (let i = 0; i < 12; i++)
    messages.push(
      { role: 'assistant', content: null, tool_calls: [call(`c${i}`)] },
      { role: 'tool', tool_call_id: `c${i}`, content: `line ${i} `.repeat(2000) },
    )
  messages.push({ role: 'user', content: 'go on' })
  const tokensBefore = await compactionAgent.estimateTokens(messages)
  const outcome = await compact(messages, { force: true })
  expect(outcome).toMatchObject({ compacted: true, triggered: true, tokenBudget: 8192, triggerRatio: 0.75 })
  // Folding shortens contents but removes no message, so calls and their results stay paired.
  expect(outcome.messages).toHaveLength(messages.length)
  expect(outcome.tokensAfter).toBeLessThan(tokensBefore / 2)
  // The reported size has to be the size of the list handed back, measured by the same estimator.
  expect(await compactionAgent.estimateTokens(outcome.messages)).toBe(outcome.tokensAfter)

  // Level 0 means nothing was folded, so no archive entry is made.
  expect(await compact.archiveFold({ ...fact, level: 0 })).toBeNull()
  const archiveId = await compact.archiveFold(fact)
  // The forced compaction above has already archived once, so the new entry gets a higher id.
  expect(archiveId).toBeGreaterThan(outcome.compactionArchiveId!)
  expect(await gateway.invokeRpc('memory.compaction_recent', { sessionId, limit: 1 })).toMatchObject([
    { id: archiveId, summaryText: '折叠：120000 → 60000 token（L2）' },
  ])
  recordFoldTelemetry(userData, fact, { sessionId })
  recordFoldTelemetry(userData, { ...fact, level: 0 }, { sessionId })
  // The forced run recorded itself. The fold fact adds one automatic row, and the level 0 fact
  // adds none.
  expect(summarizeCompactionTelemetry(userData, undefined, sessionId)).toMatchObject({ forced: 1, auto: 1, ok: 2 })

  const offline = buildLoopCompactionHandler({ compactionAgent, sessionId, gateway: idleGateway() })
  expect(await offline.archiveFold(fact), 'no core, no archive').toBeNull()
})

/**
 * Declared after the test that uses it, which works because test bodies run once the module has
 * been evaluated.
 */
const call = (id: string) => ({ id, type: 'function' as const, function: { name: 'grep', arguments: '{}' } })

test('a fold that fails leaves the list as it was and counts as failed; a stopped one counts not at all', async () => {
  const userData = tempDir()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const messages: ChatMessage[] = [{ role: 'user', content: 'a' }]
  let invoke = () => Promise.reject(new Error('RPC 超时'))
  // The bridge looks up the invoke variable at each call, so reassigning it later changes the
  // behaviour of an agent that already exists.
  const core = { isReady: () => true, invoke: () => invoke() } as unknown as CoreBridge
  const { maybeCompactMessages } = createMainCompactionAgent(userData, core)
  expect(await maybeCompactMessages(messages, { sessionId: 's' })).toMatchObject({
    messages,
    compacted: false,
    triggered: true,
    foldSkipped: 'rpc_error',
    foldError: 'RPC 超时',
  })

  const user = new AbortController()
  // The promise never settles, so only the abort can end the wait. The AbortError must reach the
  // caller instead of turning into a skipped fold.
  invoke = () => new Promise(() => user.abort())
  await expect(maybeCompactMessages(messages, { signal: user.signal })).rejects.toMatchObject({ name: 'AbortError' })
  await expect(createMainCompactionAgent(userData, null).estimateTokens(messages)).rejects.toThrow('zolvar-core 未就绪')
  // Just the RPC failure is counted. Neither the stopped run nor the estimate without a core
  // leaves a row.
  expect(summarizeCompactionTelemetry(userData)).toMatchObject({
    attempted: 1,
    failed: 1,
    byReason: [{ reason: 'rpc_error', count: 1 }],
  })
})

test('a telemetry row tells a failure from nothing to fold, and saves between two estimates', () => {
  const row = (payload: object) => compactionTelemetryRow({ payload })
  expect(row({ triggered: false, compacted: false })).toBeNull()
  // The saving is 110000 less 60000, taken from the estimate before folding, not from the 120000
  // reported as usage. Mixing the two ways of counting would distort the figure.
  expect(row({ ...fact, triggered: true, compacted: true })).toMatchObject({ result: 'compacted', savedTokens: 50000 })
  // Error text is cut to 200 characters in the row.
  expect(row({ triggered: true, foldSkipped: 'rpc_error', foldError: 'e'.repeat(300) })).toMatchObject({
    result: 'failed',
    reason: 'rpc_error',
    detail: 'e'.repeat(200),
  })
  const noop = row({ triggered: true })
  expect([noop?.result, noop?.reason, noop?.detail]).toEqual(['noop', 'no_foldable', undefined])
})

test('the figures of a session are its own, over its last attempts', () => {
  const userData = tempDir()
  // Without any rows the success rate is 0 and not the result of dividing by zero.
  expect(summarizeCompactionTelemetry(userData, 50)).toMatchObject({ windowRows: 50, attempted: 0, successRate: 0 })
  const line = (fields: object) => `${JSON.stringify({ ts: 1, ...fields })}\n`
  const kept = { sessionId: 'a', trigger: 'auto', result: 'compacted', savedTokens: 10, ms: 4 }
  // With the noop row below, session a has 201 rows, one more than the default window of 200. The
  // oldest, with its saving of 999, must therefore fall out of the totals.
  writeFileSync(compactionTelemetryPath(userData), line({ ...kept, savedTokens: 999 }) + line(kept).repeat(199))
  appendFileSync(
    compactionTelemetryPath(userData),
    line({ sessionId: 'a', result: 'noop', detail: '未知 RPC: compaction.fold' }) +
      line({ sessionId: 'ab', result: 'noop', ms: 1 }).repeat(50) +
      '{"torn',
  )
  // Of 200 rows 199 succeeded, which gives 99.5 percent and 199 times 10, or 1990 tokens saved.
  expect(summarizeCompactionTelemetry(userData, undefined, 'a')).toEqual({
    windowRows: 200,
    attempted: 200,
    auto: 200,
    forced: 0,
    ok: 199,
    failed: 1,
    noop: 0,
    successRate: 99.5,
    savedTokensTotal: 1990,
    savedTokensAvg: 10,
    elapsedMsAvg: 4,
    byReason: [{ reason: 'unknown', count: 1 }],
  })
  recordCompactionTelemetry(userData, { trigger: 'force', result: 'noop', ms: 0 })
  expect(clearCompactionTelemetry(userData)).toBe(true)
  expect(summarizeCompactionTelemetry(userData).attempted, 'a waiting line is gone too').toBe(0)
})
