/*
 * Checks how a finished turn is judged from its evidence. `collectEvidence` reads edited files,
 * command results and page checks out of the trace, and `evaluateReadiness` turns them into one
 * reason and a note. `evaluateTurnReadiness` first asks the gateway for diagnostics and the
 * browser's journals, then judges everything together. When several things are wrong, only the
 * first in a fixed order is named, and a gateway that fails leaves the judgement to the trace.
 */
import { expect, test } from 'vitest'
import {
  collectEvidence,
  evaluateReadiness,
  evaluateTurnReadiness,
  type TurnReadinessOptions,
} from '../../../src/agent/turn/turn-readiness.ts'
import type { TraceEntry, TraceTool } from '../../../src/foundation/messages/run-events.ts'
import { fakeGateway } from '../../fixtures/agent/fake-gateway.ts'
import { toolRow } from '../../fixtures/agent/trace-tool.ts'

const traceOf = (...tools: TraceTool[]): TraceEntry[] => [{ round: 1, thought: '', fullThought: '', tools }]
/**
 * `verify` is the model's word on whether the command is a check. Left undefined, the command
 * itself decides, so a failing 'npm test' still counts, while false takes it out.
 */
const run = (command: string, result: object, verify?: boolean) => toolRow('host_exec', { command, verify }, { result })
const edit = (filePath: string, result: object = { ok: true }) => toolRow('fs_edit', { filePath }, { result })
const expectPage = (result: object) => toolRow('browser_expect', {}, { result })
const unmet = {
  ok: false,
  failed: 2,
  results: [
    { id: 'h1', pass: true },
    { id: 'title', pass: false, expected: 'Home', actual: 'Login' },
  ],
}

test('the trace alone decides by the last result of each command', () => {
  // Commands are compared with their blanks folded, so 'make test' and 'make  test' are one
  // command and its later success cancels the failure. A success of 'make test' does not cancel
  // the failure of 'make build', since each command keeps its own last result.
  const cases: [why: string, tools: TraceTool[], reason: string | null, note: string][] = [
    ['fixed', [run('make test', { code: 1 }, true), run('make  test', { code: 0 }, true)], null, ''],
    [
      'another command passed',
      [run('make test', { code: 0 }, true), run('make build', { code: 1 }, true)],
      'validation_failed',
      '（make build exit 1）',
    ],
    ['no check, the model says', [run('npm test', { code: 1 }, false)], null, ''],
    ['no word of a test, but a check', [run('./go', { code: 2 }, true)], 'validation_failed', '（./go exit 2）'],
    [
      'a goal check has no code',
      [edit('a'), toolRow('goal_check', {}, { result: { ok: false } })],
      'validation_failed',
      '（goal_check）',
    ],
    ['a failed write', [edit('a', { ok: false })], null, ''],
    ['unmet page', [expectPage(unmet)], 'browser_expect_failed', '：title，期望 Home，实际 Login。'],
    ['met at last', [expectPage(unmet), expectPage({ ok: true, failed: 0 })], null, ''],
    ['did not run', [expectPage({ error: 'stale ref' })], 'browser_expect_failed', '：stale ref。'],
  ]
  for (const [why, tools, reason, note] of cases) {
    const verdict = evaluateReadiness(collectEvidence(traceOf(...tools)))
    // The three fields move together: without a reason the verdict is ok and nothing is shown to
    // the user, and with one it is the reverse.
    expect([verdict.reason, verdict.ok, verdict.surfaceToUser], why).toEqual([reason, !reason, !!reason])
    expect(verdict.note, why).toContain(note)
  }
  expect(evaluateReadiness(collectEvidence(traceOf({ name: 'grep' })))).toMatchObject({ ok: true, skipped: true })
  expect(evaluateReadiness(collectEvidence(traceOf({ name: 'computer' }))).skipped).toBe(false)
  // A result that says `ok: false` is a failure even with exit code 0.
  expect(run('x', { code: 0, ok: false }).failed).toBe(true)
  // A file edited twice is listed once, and one whose edit failed is not listed.
  expect(collectEvidence(traceOf(edit('a'), edit('b', { error: 'x' }), edit('a'))).filePaths).toEqual(['a'])
})

test('a planner turn is judged by what its workers did, in the copies that they did it in', () => {
  const copy = '/w/.zolvar/worktrees/run-1/A/a.ts'
  const rounds = traceOf(edit('a.ts', { path: copy }), run('npm test', { code: 1, stdout: '2 failed' }))
  // The card has no tools of its own. All the evidence sits in its nested rounds, and the path is
  // taken from the result, not from the relative argument.
  const card = { ...traceOf()[0]!, isolated: true, rounds } as TraceEntry
  const evidence = collectEvidence([card])
  expect(evidence.filePaths).toEqual([copy])
  expect(evaluateReadiness(evidence)).toMatchObject({ ok: false, reason: 'validation_failed' })
})

test('page errors come before diagnostics, diagnostics before commands, and only those of this turn count', async () => {
  const asked: [method: string, params: Record<string, unknown>][] = []
  // The table is read at the time of each call, so the steps below change what the gateway says by
  // editing it. The 404 of the icon and the matching console line are noise that must not be
  // counted.
  const answers: Record<string, object> = {
    'workspace.diagnostics': {
      ok: true,
      items: [
        { file: 'a.ts', diagnostics: [{ severity: 'error', line: 3, message: 'no\n such' }, { severity: 'hint' }] },
      ],
    },
    'browser.console': {
      entries: [
        { source: 'exception', text: 'boom' },
        { source: 'console', text: 'Failed to load resource: the server responded with a status of 404 (Not Found)' },
      ],
    },
    'browser.network': { entries: [{ status: 404, failed: true, url: '/favicon.ico' }] },
  }
  // The trace gives each source a cause to be asked or counted: an edit, a browser action and a
  // failed command.
  const options: TurnReadinessOptions = {
    gateway: fakeGateway(async (method, params) => {
      asked.push([method, params as Record<string, unknown>])
      const answer = answers[method]
      // A method without an entry fails like a broken gateway, which the later steps use by
      // deleting one.
      if (!answer) throw new Error(method)
      return answer
    }),
    trace: traceOf(edit('a.ts'), { name: 'browser_click' }, run('make test', { code: 1 }, true)),
    sessionId: 's',
    userDataPath: '/data',
    startedAt: Date.now() - 5000,
  }
  // All three kinds of error are present here, so the reason shows which one comes first.
  const first = await evaluateTurnReadiness(options)
  expect(first.reason).toBe('browser_runtime_errors')
  expect(first.note).toContain('：[exception] boom。')
  expect(first.evidence).toMatchObject({
    filePaths: ['a.ts'],
    browser: { consoleErrorCount: 1, networkErrorCount: 0, lastAssertion: null },
    diagnostics: { errorCount: 1, samples: ['a.ts:3 no such'] },
  })
  const params = Object.fromEntries(asked)
  expect(params['workspace.diagnostics']).toMatchObject({ files: ['a.ts'], minSeverity: 'error', listedOnly: true })
  expect(params['browser.console']).toMatchObject({ errorsOnly: true, sessionId: 's' })
  // The turn began 5000 ms before the call, so the window for the journal has to reach back at
  // least that far.
  expect(params['browser.console']!['sinceMs']).toBeGreaterThanOrEqual(5000)

  delete answers['browser.console'] // the other journal still counts
  const second = await evaluateTurnReadiness(options)
  expect([second.reason, second.note.includes('（共 1 处，首条：a.ts:3 no such）')]).toEqual([
    'diagnostic_errors',
    true,
  ])
  // The entry has no method and no status, so the note falls back to GET and to the error text.
  answers['browser.network'] = { entries: [{ failed: true, url: 'http://x/api', error: 'refused' }] }
  expect((await evaluateTurnReadiness(options)).note).toContain('GET http://x/api → refused')

  // With the gateway down the diagnostics are null, meaning not known, while the browser counts 0
  // errors. The failed command in the trace then decides.
  const offline = await evaluateTurnReadiness({
    ...options,
    gateway: fakeGateway(() => Promise.reject(new Error('down'))),
  })
  expect([offline.reason, offline.evidence.browser?.errorCount, offline.evidence.diagnostics]).toEqual([
    'validation_failed',
    0,
    null,
  ])
  expect(await evaluateTurnReadiness({ ...options, trace: 'broken' as never })).toMatchObject({
    ok: true,
    skipped: true,
  })
})
