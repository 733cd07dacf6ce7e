/*
 * Follows a tool call through its harness: arguments are converted when the call is created, the
 * tool runs, a failure is classified, and a passing one is tried again after a wait. It also
 * covers the time limit for calls that never return and the registry that hands out one harness
 * per run. Fake timers stand in for the clock, so waits of minutes pass only when a test moves the
 * time, and a call must be started before the clock is advanced and awaited after it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { noteSubagentActivity } from '../../../src/agent/tool-calls/subagent-activity.ts'
import { createToolCall } from '../../../src/agent/tool-calls/tool-call.ts'
import {
  classifyFailure,
  clearToolHarnessSessionsForSession,
  getToolHarnessSession,
  raceToolStall,
  resolveToolStallMs,
  ToolHarnessSession,
} from '../../../src/agent/tool-calls/tool-harness.ts'

beforeEach(() => void vi.useFakeTimers())

const coded = (message: string, fields: object) => Object.assign(new Error(message), fields)

// A code of null means no failure at all. Numbers such as 503 count as a status only in a fitting
// place: 'returned 503' is passing, 'returned 503 rows' and 'error-503.html' are not. A file error
// keeps its own code and stays final even when its path contains 'timeout'. A returned retryable:
// false gives way to time-out words, but the same flag on a thrown error wins over them.
test.each<[what: string, outcome: { result?: unknown; thrown?: unknown }, code: string | null, retryable?: boolean]>([
  ['a plain result', { result: { ok: true } }, null],
  ['text', { result: 'error: timeout' }, null],
  ['a refusal without words', { result: { ok: false } }, null],
  [
    'a declared code',
    { result: { ok: false, errorCode: 'MCP_UNAVAILABLE', error: 'timeout' } },
    'MCP_UNAVAILABLE',
    false,
  ],
  ['a declared retry', { result: { error: 'x', retryable: true } }, 'TRANSIENT', true],
  ['a time-out in words', { result: { error: '请求超时', retryable: false } }, 'TRANSIENT', true],
  ['an HTTP status', { result: { error: 'HTTP/1.1 503' } }, 'TRANSIENT', true],
  ['a status with its name', { thrown: new Error('502 Bad Gateway') }, 'TRANSIENT', true],
  ['the bare status of a foreign service', { result: { error: '搜索失败（429）' } }, 'TRANSIENT', true],
  ['a status that was returned', { thrown: new Error('upstream returned 503') }, 'TRANSIENT', true],
  ['a count that was returned', { result: { error: 'query returned 503 rows' } }, 'TOOL_ERROR', false],
  ['a status field', { thrown: coded('no answer', { statusCode: 429 }) }, 'TRANSIENT', true],
  ['a file named like a status', { result: { error: '文件不存在：docs/error-503.html' } }, 'TOOL_ERROR', false],
  ['a number that is no status', { result: { error: '第 502 行有语法错误：503 条' } }, 'TOOL_ERROR', false],
  ['a missing argument', { result: { error: '缺少 filePath' } }, 'POLICY', false],
  ['a missing file', { thrown: coded("ENOENT: open '/x/timeout-503'", { code: 'ENOENT' }) }, 'ENOENT', false],
  [
    'a file named after a time-out',
    { thrown: coded('没有 src/timeout.ts', { code: 'FILE_NOT_FOUND' }) },
    'FILE_NOT_FOUND',
    false,
  ],
  ['a lost connection', { thrown: coded('read ECONNRESET', { code: 'ECONNRESET' }) }, 'ECONNRESET', true],
  ['an answer that got lost', { thrown: new TypeError('fetch failed') }, 'TRANSIENT', true],
  [
    'a server that went away',
    { thrown: coded('Connection closed', { code: 'CONNECTION_CLOSED' }) },
    'CONNECTION_CLOSED',
    true,
  ],
  [
    'a server that was never reached',
    { thrown: new Error('http://h/mcp 无法连接（fetch failed）') },
    'EXCEPTION',
    false,
  ],
  [
    'a gateway that did not wait for the answer',
    { thrown: coded('HTTP 504：<h1>504 Gateway Time-out</h1>', { code: 'CLIENT_HTTP_NOT_IMPLEMENTED' }) },
    'CLIENT_HTTP_NOT_IMPLEMENTED',
    true,
  ],
  ['a thrown time-out', { thrown: new Error('Timeout waiting') }, 'TRANSIENT', true],
  ['a time-out that says no', { thrown: coded('timeout', { retryable: false }) }, 'EXCEPTION', false],
  ['a thrown text', { thrown: 'broken' }, 'EXCEPTION', false],
])('%s is classified', (_what, { result, thrown }, errorCode, retryable) => {
  const failure = classifyFailure(result, thrown)
  // For a null code both sides collapse to null, so these rows leave retryable out.
  expect(failure && [failure.errorCode, failure.retryable]).toEqual(errorCode && [errorCode, retryable])
})

test('a passing failure is tried again after growing waits, and everything after the call runs once', async () => {
  const after = vi.fn()
  const seen: number[] = []
  const outcomes: unknown[] = [{ error: '请求超时' }, new Error('socket hang up'), { ok: true, data: 1 }]
  const call = createToolCall({ name: 'peer_list', extraAfterHooks: [{ id: 'x', stage: 'after', run: after }] })
  const running = new ToolHarnessSession().execute(call, () => {
    // Noting the fake time of each run makes the waits between them measurable.
    seen.push(Date.now())
    const outcome = outcomes[seen.length - 1]
    if (outcome instanceof Error) throw outcome
    return outcome
  })
  await vi.runAllTimersAsync()
  expect(await running).toEqual({ ok: true, data: 1 })
  // The wait doubles, from 400 to 800 ms.
  expect([seen[1]! - seen[0]!, seen[2]! - seen[1]!]).toEqual([400, 800])
  expect(after).toHaveBeenCalledOnce()

  const failing = new ToolHarnessSession().execute('peer_list', {}, () => ({ error: '请求超时', path: '/x' }))
  await vi.runAllTimersAsync()
  // Four attempts are the first run and three repeats. The final failure is built anew, and the
  // tool's own path field is not carried over.
  expect(await failing).toEqual({ ok: false, error: '请求超时', errorCode: 'TRANSIENT', retryable: true, attempts: 4 })
})

// When an answer is lost, nobody knows whether the call took effect. A command or a sent mail
// could then happen twice, so these run once, while reads and queries may be repeated.
test.each([
  ['host_exec', 1],
  ['mcp_mail__send', 1],
  ['mcp_mcp-postgres__query', 4],
  ['fs_read_file', 4],
])('a call of %s whose answer got lost runs %i time(s)', async (name, attempts) => {
  // The answer is lost in both possible ways, as a returned error and as a rejected promise.
  for (const lose of [() => ({ error: 'gateway timeout' }), () => Promise.reject(new Error('socket hang up'))]) {
    const tool = vi.fn(lose)
    // Both arguments are given to every tool, so one set serves all four names.
    const call = createToolCall({ name, args: { filePath: 'a', command: 'a' } })
    const answer = new ToolHarnessSession().execute(call, tool)
    await vi.runAllTimersAsync()
    // For a tool that must not be repeated, retryable is false even though the words describe a
    // passing failure.
    expect(await answer).toMatchObject({ ok: false, retryable: attempts > 1, attempts })
    expect(tool).toHaveBeenCalledTimes(attempts)
  }
})

test('arguments that came as text have the types of the schema, and texts stay', () => {
  const edits = [{ oldText: 'a', newText: 'b' }]
  // Only fields that the schema does not want as text are converted. '[1]' stays text as file
  // content, while edits in the same form becomes an array. Text that cannot be converted is kept
  // as it came: 'soon' is no number, and '1' does not count as true.
  for (const [name, sent, args] of [
    ['fs_edit', { filePath: '1', edits: JSON.stringify(edits) }, { filePath: '1', edits }],
    ['fs_write_file', { filePath: 'a.json', content: '[1]' }, { filePath: 'a.json', content: '[1]' }],
    ['host_exec', { command: '5', timeoutMs: '5000', detached: 'True' }, { timeoutMs: 5000, detached: true }],
    ['host_exec', { command: 'a', timeoutMs: 'soon', detached: '1' }, { timeoutMs: 'soon', detached: '1' }],
    ['fs_edit', { oldText: 'a', newText: '', edits: '' }, { oldText: 'a', newText: '', edits: undefined }],
  ] as const)
    expect(createToolCall({ name, args: sent }).args).toMatchObject(args)
})

test('a check that fails after the call neither repeats the call nor hides its result', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const fail = () => {
    // These words would count as a passing failure if the tool had thrown them, so a hook error
    // treated like a tool error would run the tool again.
    throw new Error('timeout')
  }
  const call = createToolCall({ name: 'peer_list', extraAfterHooks: [{ id: 'x', stage: 'after', run: fail }] })
  const tool = vi.fn(() => ({ ok: true }))
  expect(await new ToolHarnessSession().execute(call, tool)).toEqual({ ok: true })
  // One run of the tool, and one warning as the only trace of the failed hook.
  expect([tool.mock.calls.length, warn.mock.calls.length]).toEqual([1, 1])
})

test('a call that never returns is given up, unless a sub-agent goes on working', async () => {
  const never = () => new Promise(() => {})
  const stuck = new ToolHarnessSession().execute('host_exec', { command: 'sleep 9999' }, never)
  // The limit for host_exec is 12 minutes. Giving up is final, hence the single attempt.
  await vi.advanceTimersByTimeAsync(12 * 60_000)
  expect(await stuck).toMatchObject({
    errorCode: 'TOOL_STALLED',
    retryable: false,
    error: expect.stringMatching(/^host_exec 超过 12 分钟/),
    suggestedFix: expect.stringContaining('detached=true'),
    attempts: 1,
  })

  const settled = vi.fn()
  const subagent = new ToolHarnessSession().execute('subagent', { task: 'look', prompt: 'look' }, never)
  void subagent.then(settled)
  await vi.advanceTimersByTimeAsync(44 * 60_000)
  // This sign of work comes at minute 44, one minute before the limit of 45. At minute 89 the call
  // is still open; with no further sign it has been given up by minute 134.
  noteSubagentActivity()
  await vi.advanceTimersByTimeAsync(45 * 60_000)
  expect(settled).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(45 * 60_000)
  expect(await subagent).toMatchObject({ errorCode: 'TOOL_STALLED', error: expect.stringContaining('45 分钟') })

  const short = raceToolStall(never(), null, 30_000)
  // The expectation is attached before the clock moves. Otherwise the promise would reject while
  // nothing handles it. The 30 seconds appear as 1 minute in the message.
  const refused = expect(short).rejects.toThrow('工具 超过 1 分钟')
  await vi.advanceTimersByTimeAsync(30_000)
  await refused
  expect(await raceToolStall(Promise.resolve('unwatched'), null, 0)).toBe('unwatched')
  // A long limit of 0 does not leave the sub-agent without a watch; the general limit of 5
  // applies.
  expect(resolveToolStallMs('subagent', { toolStallMs: 5, toolStallMsLong: 0 })).toBe(5)
})

test('a harness belongs to one run of one session, and no two write their output to one folder', () => {
  const main = getToolHarnessSession({ sessionId: 'A', runId: 'run-1', model: 'm' })
  // The same session and run with its own harnessRunKey gives a separate harness.
  const sub = getToolHarnessSession({ sessionId: 'A', runId: 'run-1', harnessRunKey: 'sub-7' })
  const other = getToolHarnessSession({ sessionId: 'AB', runId: 'run-2' })
  expect(new Set([main.runKey, sub.runKey, other.runKey, new ToolHarnessSession().runKey]).size).toBe(4)
  expect(main.runKey).toMatch(/^run-1-/)
  // undoTurnId is not part of the identity: the same harness comes back with the new field added,
  // and the model from the first request remains.
  expect(getToolHarnessSession({ sessionId: 'A', runId: 'run-1', undoTurnId: 't' })).toBe(main)
  expect(main.ctx).toMatchObject({ model: 'm', undoTurnId: 't' })
  clearToolHarnessSessionsForSession('')
  // 'AB' begins with 'A' but must survive, so a session is cleared by its whole id and not by a
  // prefix.
  clearToolHarnessSessionsForSession('A')
  expect(getToolHarnessSession({ sessionId: 'A', runId: 'run-1' })).not.toBe(main)
  expect(getToolHarnessSession({ sessionId: 'A', runId: 'x', harnessRunKey: 'sub-7' })).not.toBe(sub)
  expect(getToolHarnessSession({ sessionId: 'AB', runId: 'run-2' })).toBe(other)
})
