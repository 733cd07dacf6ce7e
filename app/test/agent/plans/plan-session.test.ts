/*
 * Drives a plan's session through the store and a gateway: a run's answer is written and read
 * back, and the user's turn is worded for starts that are on time or late. ensurePlanSession comes
 * first, since it yields the session that the run and its messages belong to.
 */
import { expect, test } from 'vitest'
import { buildKnowledgeSystemPrompt } from '../../../src/agent/knowledge/upkeep/prompt.ts'
import { createPlanSessions } from '../../../src/agent/plans/plan-session.ts'
import { createPlansStore } from '../../../src/agent/plans/plans-store.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../../src/foundation/settings/agent-limits-schema.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a run whose program ended just after its answer has ended as that says, and only by an answer of its own', async () => {
  const { gateway } = await startCoreGateway()
  const plansStore = createPlansStore(tempDir(), () => {})
  const sessions = createPlanSessions({ gateway, plansStore, warn() {} })
  const { id, deliver } = await sessions.ensurePlanSession(
    plansStore.upsert({ name: 'p', prompt: 'go', trigger: 'idle' }),
  )
  const { sessionId } = deliver
  for (const result of [
    { ok: true, content: 'sent' },
    { ok: false, error: 'no model' },
    { ok: false, aborted: true },
  ]) {
    const plan = plansStore.beginRun(id, { runId: 'r', sessionId })!
    // From the second pass on, the session already holds the answer of the pass before; null shows
    // that it isn't taken for the answer of the run just begun.
    expect(await sessions.readStoredResult(plan)).toBeNull()
    await sessions.writeAnswer(plan, sessionId, result)
    // The answer is then no longer the last message, so it has to be found further back.
    await gateway.invokeRpc('memory.message_append', { sessionId, role: 'user', content: 'thanks' })
    const { ok, aborted } = result
    expect(await sessions.readStoredResult(plan)).toMatchObject({ ok, sessionId, ...(aborted && { aborted }) })
  }
})

test('a run that comes late says so to the model', async () => {
  const { gateway } = await startCoreGateway()
  const plansStore = createPlansStore(tempDir(), () => {})
  const sessions = createPlanSessions({ gateway, plansStore, warn() {} })
  const plan = await sessions.ensurePlanSession(
    plansStore.upsert({ prompt: 'leave in 10 minutes', onceAt: '2027-01-01' }),
  )
  const taskDue = async (minutesAgo: number) =>
    (await sessions.writeUserTurn(plan, AGENT_LIMITS_DEFAULTS, Date.now() - minutesAgo * 60_000)).userText
  expect(await taskDue(1)).toMatch(/定时触发\n/)
  // One minute still counts as on time, while forty minutes bring the planned time into the text.
  expect(await taskDue(40)).toMatch(/定时触发（原定 /)
  // Six characters cut from the real turn, so a new prefix there that the knowledge prompt doesn't
  // follow fails here.
  const mark = (await taskDue(1)).slice(0, '[计划 · '.length)
  expect(buildKnowledgeSystemPrompt({}), 'knowledge tells by it what is only repeated').toContain(`「${mark}」`)
})
