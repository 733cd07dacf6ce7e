// The planner's states, and what it makes of a model's replies.
import { expect, test } from 'vitest'
import type { PlannerStartParams, PlannerStep } from '../../src/foundation/core-client/planner-protocol.ts'
import { advance, needOf, startRun } from '../../src/zolvar-core/planner/machine.ts'
import { workerMessages } from '../../src/zolvar-core/planner/prompts.ts'
import { readPlan, readVerdict } from '../../src/zolvar-core/planner/replies.ts'
import { createPlannerRuns } from '../../src/zolvar-core/planner/runs.ts'
import { planOf } from '../fixtures/agent/planner-model.ts'

const PARAMS: PlannerStartParams = {
  ...{ model: 'm', sysContent: '', userText: 'do it', chatHistoryBlock: '', hasImages: false, hasExploreTools: false },
  uncommitted: [],
  ...{
    maxWorkerRetries: 1,
    isOnHost: false,
    bestOfN: 0,
    maxOutputTokens: 100,
    temperature: 0,
    maxToolCalls: 9,
    maxRounds: 9,
    resumeCheckpoint: null,
  },
}
/**
 * The first text has braces and a fence inside a string, so a reader that cuts at the first of
 * them fails. It names no worker and gets A; the small b becomes B.
 */
const TWO =
  '{"subtasks": [{"id": "a", "instruction": "use {x} and ```y```"}, {"id": "b", "worker": "b", "title": "second"}]}'

// slice(0, -6) ends inside the word second, and slice(0, -3) before the last brackets. In the row
// with ids of its own, ui is no known letter and takes B, as the next subtask names A; the second
// id 1 becomes 1-2, and the empty subtask is dropped.
test.each([
  ['fenced, with prose', `Use {braces}:\n\`\`\`json\n${TWO}\n\`\`\`\nDone {}`, 'a:A b:B'],
  ['after a draft', `{"subtasks": []} or rather ${TWO}`, 'a:A b:B'],
  ['wrapped', `{"plan": ${TWO}}`, 'a:A b:B'],
  ['cut inside a text', TWO.slice(0, -6), 'a:A b:B'],
  ['cut after a key', `${TWO.slice(0, -3)}, "instruction":`, 'a:A b:B'],
  ['with a line break and a last comma', '{"subtasks": [{"instruction": "one\ntwo, ]",},]}', 't1:A'],
  [
    'with names and ids of its own',
    '{"subtasks": [{"id": 1, "worker": "ui", "title": "x"}, {"id": 1, "worker": "A", "title": "y"}, {}]}',
    '1:B 1-2:A',
  ],
  ['none', 'I would rather not. {"subtasks": "later"}', undefined],
])('a plan is read %s', (_, reply, wanted) => {
  expect(
    readPlan(reply)
      ?.subtasks.map(({ id, worker }) => `${id}:${worker}`)
      .join(' '),
  ).toBe(wanted)
})

test('a verdict is a plain yes or no', () => {
  const replies = ['{"accepted": "true"}', '{"accepted": false, "notes": "cut of', '{"accepted": "maybe"}', 'accepted']
  // A yes in quotes counts, and a reply cut off after its answer can still be read; maybe and a
  // bare word give no verdict.
  expect(replies.map((reply) => readVerdict(reply)?.accepted)).toEqual([true, false, undefined, undefined])
})

/**
 * A row has an output or an error, never both.
 */
const row = (id: string, error: string | null = null) => ({
  id,
  worker: id.toUpperCase(),
  subagentId: null,
  output: error ? null : `${id} done`,
  error,
})
const LOOP = { runId: '', worker: 'A', taskId: 'a', subagentId: '', priorSummary: '' }
const planned: PlannerStep = { step: 'plan_llm', content: JSON.stringify(planOf({ a: 'A', b: 'B' })) }
const worked = (more?: object): PlannerStep => ({
  step: 'worker_batch',
  workerResults: [row('a'), row('b')],
  worktreeCtx: {},
  ...more,
})
/**
 * Without an argument JSON.stringify gives undefined, and the reply becomes the empty text of a
 * silent reviewer.
 */
const judged = (verdict?: object): PlannerStep => ({ step: 'review_llm', content: JSON.stringify(verdict) ?? '' })
const silence: PlannerStep = { step: 'synthesize_llm', content: '' }
const [yes, no] = [judged({ accepted: true }), judged({ accepted: false })]
const refusing = (worker: string) => judged({ accepted: false, retry: [{ worker, reason: 'wrong' }] })
/**
 * toMatchObject compares the length of an array, so a job for a worker not named here fails the
 * test.
 */
const retryOf = (...workers: string[]) => ({
  phase: 'need_retry_workers',
  workerJobs: workers.map((worker) => ({ worker })),
})

// PARAMS allow one retry: the first refusal brings back the workers, the second leads to the
// synthesis. An unreadable reply is asked for once more; after that a plan falls back to the
// user's text, a review goes on without a retry, and a synthesis takes the workers' outputs.
test.each<[string, PlannerStep[], object]>([
  ['an unreadable plan is asked for again', [{ step: 'plan_llm', content: '' }], { phase: 'need_plan_llm' }],
  [
    'and then is one subtask',
    Array(2).fill({ step: 'plan_llm', content: '' }),
    { workerJobs: [{ tasks: [{ instruction: 'do it' }] }] },
  ],
  ['a refusal that names nobody is for all', [planned, worked(), no], retryOf('A', 'B')],
  ['a worker is refused by the name that our texts give it', [planned, worked(), refusing('执行器 B')], retryOf('B')],
  ['or without a list', [planned, worked(), judged({ accepted: false, retry: 'B' })], retryOf('B')],
  ['or in a row of its own', [planned, worked(), judged({ accepted: false, retry: { worker: 'B' } })], retryOf('B')],
  ["a name that can't be read is asked for again", [planned, worked(), refusing('t2')], { phase: 'need_review_llm' }],
  ['and then wipes nothing', [planned, worked(), refusing('t2'), refusing('t2')], { phase: 'need_synthesize_llm' }],
  [
    'a failed job is never accepted',
    [planned, worked({ workerResults: [row('a'), row('b', 'boom')] }), yes],
    retryOf('B'),
  ],
  [
    'a letter that was sent changes no file, and is not sent again',
    [planned, worked({ worktreeCtx: { ok: true, changes: [] } }), yes],
    { phase: 'need_synthesize_llm' },
  ],
  ['retries run out', [planned, worked(), no, worked(), no], { phase: 'need_synthesize_llm' }],
  [
    'a silent reviewer wipes nothing',
    [planned, worked(), judged(), judged(), silence, silence],
    { review: { accepted: false }, content: expect.stringContaining('b done') },
  ],
  [
    'a limit skips the review',
    [planned, worked({ hitRoundLimit: true }), silence, silence],
    { phase: 'done', hitRoundLimit: true, review: null },
  ],
])('%s', (_, steps, wanted) => {
  // Each step turns one state into the next, and needOf tells what the last state asks for.
  expect(needOf(steps.reduce(advance, startRun(PARAMS)))).toMatchObject(wanted)
})

test('only a whole attempt can win, and the review sees the winner alone', () => {
  // The roles all change the same path x, which is why the winners are marked with a conflict
  // later.
  const changed = (...roles: string[]) => ({
    ok: true,
    changes: roles.map((roleId) => ({ repoPath: 'x', kind: 'added', roleId })),
  })
  // The second try covers one subtask, while the patches and changes hold both tries, the second
  // under a role that ends in -BN2.
  const tried = (id: string, error?: string, diff = 'second diff'): PlannerStep => ({
    step: 'best_of_n_attempt',
    workerResults: [{ ...row(id, error), output: `${id} again` }],
    patches: { A: 'first diff', 'A-BN2': diff },
    worktreeCtx: changed('A', 'A-BN2', 'B', 'B-BN2'),
  })
  const picked = (content: string): PlannerStep => ({ step: 'best_of_n_pick_llm', content })
  const start = [planned, worked({ worktreeCtx: changed('A', 'B') }), tried('a')]
  const play = (...steps: PlannerStep[]) => steps.reduce(advance, startRun({ ...PARAMS, bestOfN: 2 }))

  const attempt = play(...start.slice(0, 2))
  const order = workerMessages(attempt, attempt.plan!.subtasks[0]!, LOOP)
  expect(String(order.at(-1)?.content), 'a letter is no draft to choose from').toMatch(/发出的消息.*不要再做一遍/)

  const compared = needOf(play(...start))
  expect(JSON.stringify(compared)).toMatch(/a done.*first diff.*a again.*second diff/)
  // A bare 2 can't be read and is asked for again; 3 is outside the two attempts, and after two
  // failures the first attempt stays.
  expect(needOf(play(...start, picked('2'))).phase).toBe('need_best_of_n_pick_llm')
  expect(play(...start, picked('2'), picked('{"pick": 3}')).plan?.chosen).toMatchObject({ A: { role: 'A' } })

  // A pick written as a text counts too. The second try of b failed, so B keeps its first without
  // a question to the model.
  const judging = play(...start, picked('{"pick": "2", "reason": "shorter"}'), tried('b', 'boom'))
  expect(judging).toMatchObject({
    phase: 'need_review_llm',
    plan: { chosen: { A: { role: 'A-BN2', reason: 'shorter' }, B: { role: 'B' } } },
    results: [{ output: 'a again' }, { output: 'b done' }],
    worktreeCtx: { changes: ['A', 'B'].map((roleId) => ({ roleId, conflict: true })) },
  })
  // A retry goes straight back to the review, with no new round of attempts.
  expect(needOf([no, worked({ worktreeCtx: changed('A-BN2', 'B') })].reduce(advance, judging)).phase).toBe(
    'need_review_llm',
  )
  // The empty diff means that the second try changed nothing, so the first is kept without a pick.
  const idle = play(...start.slice(0, 2), tried('a', undefined, ''))
  expect(idle.plan?.chosen, 'nobody is asked whether to delete the only work').toMatchObject({ A: { role: 'A' } })
  expect(play(planned, worked()).phase, 'without copies').toBe('need_review_llm')
})

test('a run resumes with what has no output, and answers nothing but "cancelled" after a cancel', () => {
  const runs = createPlannerRuns()
  // Each call starts a new run with its own runId; the outputs given here count as done.
  const resume = (...done: string[]) =>
    runs.start({
      ...PARAMS,
      resumeCheckpoint: { plan: readPlan(TWO)!, completedOutputs: done.map((id) => row(id)), exploreNotes: '' },
    })
  expect(resume('a')).toMatchObject({ phase: 'need_workers', workerJobs: [{ worker: 'B' }] })
  const goesOn = runs.workerLoop({ ...LOOP, runId: resume('a').runId, worker: 'B', taskId: 'b' })
  expect(String(goesOn.messages.at(-1)?.content), 'half of the letters may be out').toMatch(/发出的消息.*不要再做一遍/)
  // With both outputs there, no worker is needed and the run starts at the review.
  const { phase, runId } = resume('a', 'b')
  expect(phase).toBe('need_review_llm')
  // The run waits for a review, so a plan is refused with an error. This is checked before the
  // cancel, after which a step is answered instead.
  expect(() => runs.continueRun({ runId, ...planned })).toThrow('不接受步骤 plan_llm')
  runs.cancel(runId)
  expect(runs.continueRun({ runId, ...yes }).phase).toBe('cancelled')
  // A cancelled run is still known, but an unknown id is an error.
  expect(() => runs.continueRun({ runId: 'other', ...yes })).toThrow('找不到该运行')
})
