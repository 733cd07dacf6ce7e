/*
 * Runs the checks that stand before a tool call and compares the error code of each refusal, where
 * null means the call may go on. Most tests build a call and send it straight through the 'before'
 * stage. The first and the repeat test go through a harness session instead, because they need
 * what follows a refusal: telemetry rows and a count of equal calls. The heartbeat test hands one
 * budget object to many calls, so its cases depend on their order.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { getActiveAgentLoopCount } from '../../../src/agent/run/loop-runner.ts'
import {
  createToolCall,
  formatArgsBrief,
  type ToolCallContext,
  type ToolCallDescription,
} from '../../../src/agent/tool-calls/tool-call.ts'
import { listHookIds, runToolGateStage } from '../../../src/agent/tool-calls/tool-gate.ts'
import { ToolHarnessSession } from '../../../src/agent/tool-calls/tool-harness.ts'
import { flushLog } from '../../../src/foundation/logs/rotating-log.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

// One running loop means the turn under test is alone. The heartbeat test raises the number to 2
// for a single call.
vi.mock('../../../src/agent/run/loop-runner.ts', () => ({ getActiveAgentLoopCount: vi.fn(() => 1) }))

/**
 * Each check gets a new session, so no repeat count passes from one call to the next. Only an
 * object inside ctx, such as wakeBudget, carries state between checks.
 */
function check(name: string, args: object, ctx: ToolCallContext = {}, more: Partial<ToolCallDescription> = {}) {
  return runToolGateStage('before', createToolCall({ name, args, harness: new ToolHarnessSession(ctx), ...more }))
}

test('the checks stand in their order, and a refusal leaves one row behind', async () => {
  expect(listHookIds()).toEqual([
    'before:validate-args',
    'before:tool-permission',
    'before:read-only-scope',
    'before:subagent-scope',
    'before:repeat-guard',
    'after:telemetry',
    'after:spill-output',
  ])
  const userDataPath = tempDir()
  const harness = new ToolHarnessSession({ userDataPath, sessionId: 's1', model: 'm' })
  const invoke = vi.fn(() => ({ ok: true }))
  expect(await harness.execute('read_file', {}, invoke)).toMatchObject({
    ok: false,
    errorCode: 'MISSING_PATH',
    retryable: false,
  })
  expect(invoke).not.toHaveBeenCalled()
  // The calls use the names read_file and bash, while the rows below hold fs_read_file and
  // host_exec: names are translated before anything is recorded.
  await harness.execute('bash', { command: 'ls' }, invoke)
  await harness.execute('bash', { command: 'ls' }, () => ({ error: 'x' }))

  const file = join(userDataPath, 'tool-telemetry.jsonl')
  // Rows can still be waiting in memory, so they are flushed before the file is read.
  flushLog(file)
  const rows = readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
  // The refused call overrides durationMs with 0, since its tool never ran. The other two rows
  // need only hold some number.
  const common = { model: 'm', sessionId: 's1', attempt: 0, ts: expect.any(Number), durationMs: expect.any(Number) }
  expect(rows).toEqual([
    { ...common, tool: 'fs_read_file', ok: false, errorCode: 'MISSING_PATH', durationMs: 0 },
    { ...common, tool: 'host_exec', ok: true, errorCode: 'ok' },
    { ...common, tool: 'host_exec', ok: false, errorCode: 'TOOL_ERROR' },
  ])
  expect(harness.spillSeq).toBe(1)
})

test('a permission must be on, wherever it is read from', async () => {
  const computer = (permissions: object | null, ctx = {}) =>
    check('computer', { action: 'screenshot' }, ctx, { permissions })
  // Only the boolean true grants a permission; the text 'true' is denied. With neither permissions
  // nor a data folder there is nothing to decide by, and the call passes.
  expect(await computer({ osControl: true })).toBeNull()
  expect(await computer({ osControl: 'true' })).toMatchObject({ errorCode: 'PERMISSION_DENIED' })
  expect(await computer(null), 'nobody knows').toBeNull()
  const userDataPath = tempDir()
  // When the call brings no permissions, this file in the data folder decides.
  writeFileSync(join(userDataPath, 'host-permissions.json'), '{"osControl":false}')
  const block = await computer(null, { userDataPath })
  expect(block).toMatchObject({ errorCode: 'PERMISSION_DENIED', retryable: false })
  expect(block?.error).toContain('「电脑控制（键鼠 / 截屏）」')

  // Tools that no gateway method checks, named by a model that was not offered them.
  const [off, readOnly] = [
    { hostControl: false, fsWrite: true, camera: true },
    { hostControl: true, fsWrite: false },
  ]
  // The worktree call needs both permissions: with hostControl off the message names that one, and
  // with hostControl on it names the missing fsWrite.
  for (const [name, args, permissions, missing] of [
    ['camera_look', {}, off, '「本机控制」'],
    ['skill_create', { name: 'a', description: 'b' }, off, '「本机控制」'],
    ['worktree', { action: 'apply_run', runId: 'r' }, off, '「本机控制」'],
    ['worktree', { action: 'apply_run', runId: 'r' }, readOnly, '「写文件」'],
  ] as const)
    expect((await check(name, args, {}, { permissions }))?.error, name).toContain(missing)
})

test('a call repeated unchanged is stopped, and another one in between starts the count again', async () => {
  const harness = new ToolHarnessSession()
  const run = (args: object) => harness.execute('grep', args, () => ({ ok: true }))
  const outcomes: unknown[] = []
  // The two argument objects differ only in key order and still count as the same call. Calls 1 to
  // 7 run, the eighth (index 7) is stopped, and so is the ninth.
  for (let n = 0; n < 9; n++)
    outcomes.push(await run(n % 2 ? { pattern: 'a', path: 'b' } : { path: 'b', pattern: 'a' }))
  expect(outcomes.slice(0, 7)).toEqual(Array(7).fill({ ok: true }))
  expect(outcomes[7]).toMatchObject({
    errorCode: 'REPEAT_BLOCK',
    repeated: true,
    error: expect.stringContaining('连续 8 次'),
  })
  expect(outcomes[8]).toMatchObject({ errorCode: 'REPEAT_BLOCK' })
  // The call was stopped before its tool ran, so there is no number of attempts to report.
  expect(outcomes[7]).not.toHaveProperty('attempts')
  await run({ pattern: 'other' })
  expect(await run({ pattern: 'a', path: 'b' })).toEqual({ ok: true })

  expect(formatArgsBrief('host_exec', { command: 'x'.repeat(100) })).toBe('x'.repeat(80))
  // The JSON text is 6 + 73 + 2 = 81 characters long. The first 80 are kept, which drops the
  // closing brace, and an ellipsis follows; the command above is cut at 80 without one.
  expect(formatArgsBrief('grep', { p: 'x'.repeat(73) })).toBe(`{"p":"${'x'.repeat(73)}"…`)
})

test('a turn of the heartbeat acts only within its power, its root and its budget', async () => {
  const root = tempDir()
  mkdirSync(join(root, 'sub'))
  // The checks count in this object themselves. Both write and exec point to it, so they spend
  // from the same budget.
  const budget = { writes: 0, execs: 0, maxWrites: 3, maxExecs: 1, timeoutMs: 120_000 }
  const write: ToolCallContext = { wakePower: 'write', wakeRoot: root, wakeBudget: budget }
  const exec: ToolCallContext = { ...write, wakePower: 'exec' }
  const eyes = { readOnly: true, senses: { eyes: true } }
  const file = (filePath: string) => ({ filePath, content: '' })
  const camera = { permissions: { camera: true } }
  // The order of the rows matters. Three allowed writes (a/b.txt, ..cache and the fs_edit) use up
  // maxWrites, so the write to 'c' fails on the budget; the one allowed host_exec does the same to
  // the last row. '..cache' is a plain name inside the root, although it begins with two dots,
  // while '.' is the root itself and is refused.
  for (const [name, args, ctx, code] of [
    ['fs_read_file', { filePath: '/x' }, { readOnly: true }, null],
    ['fs_write_file', file('a'), { readOnly: true }, 'READ_ONLY_SCOPE'],
    ['web_fetch', { url: 'http://x.y' }, write, 'READ_ONLY_SCOPE'],
    ['browser_pdf', {}, exec, 'READ_ONLY_SCOPE'],
    ['camera_look', {}, { readOnly: true }, 'SENSE_DISABLED'],
    ['camera_look', {}, eyes, null],
    ['fs_read_file', { filePath: 'a' }, { wakePower: 'write' }, 'WAKE_NO_ROOT'],
    ['fs_write_file', file('a/b.txt'), write, null],
    ['fs_write_file', file(join(root, '..cache')), write, null],
    ['fs_write_file', file('.'), write, 'WAKE_PATH_OUTSIDE'],
    ['fs_write_file', file('../x'), write, 'WAKE_PATH_OUTSIDE'],
    ['fs_write_file', file('~/x'), write, 'WAKE_PATH_OUTSIDE'],
    ['fs_write_file', file('$HOME/x'), write, 'WAKE_PATH_OUTSIDE'],
    ['fs_write_file', file('local:/etc/x'), write, 'WAKE_PATH_OUTSIDE'],
    ['browser_screenshot', { filePath: '/etc/x.png' }, exec, 'WAKE_PATH_OUTSIDE'],
    ['browser_screenshot', {}, exec, null],
    ['fs_edit', { filePath: `local:${root}/a`, oldString: 'a', newString: 'b' }, write, null],
    ['fs_write_file', file('c'), write, 'WAKE_BUDGET'],
    ['host_exec', { command: 'ls', detached: true }, exec, 'WAKE_POLICY_DENIED'],
    ['host_exec', { command: 'ls', cwd: '..' }, exec, 'WAKE_PATH_OUTSIDE'],
    ['host_exec', { command: 'touch /etc/x' }, exec, 'WAKE_NEEDS_APPROVAL'],
    ['host_exec', { command: 'ls', cwd: 'sub' }, exec, null],
    ['host_exec', { command: 'ls' }, exec, 'WAKE_BUDGET'],
  ] as const) {
    const block = await check(name, args, ctx, camera)
    expect(block?.errorCode ?? null, `${name} ${JSON.stringify(args)}`).toBe(code)
  }
  // Refused calls cost nothing, and neither did the screenshot without a path.
  expect(budget).toMatchObject({ writes: 3, execs: 1 })

  // What the user's sandbox would ask about is refused at once: nobody is there to answer.
  const asking = { permissions: { sandboxMode: 'read-only', osControl: true } }
  // The writes are already used up here, yet the answer is WAKE_NEEDS_APPROVAL and not
  // WAKE_BUDGET, so the approval question is settled first.
  for (const [name, args] of [
    ['fs_write_file', file('a')],
    ['computer', { action: 'key', key: 'a' }],
  ] as const)
    expect(await check(name, args, exec, asking)).toMatchObject({ errorCode: 'WAKE_NEEDS_APPROVAL' })

  // The value 2 holds for one call only. The same click passes right after, when the count is back
  // to 1.
  vi.mocked(getActiveAgentLoopCount).mockReturnValueOnce(2)
  const busy = await check('browser_click', { ref: 'r' }, exec)
  expect(busy).toMatchObject({ errorCode: 'WAKE_YIELD', error: expect.stringContaining('2 个轮次') })
  expect(await check('browser_click', { ref: 'r' }, exec)).toBeNull()

  for (const [asked, allowed] of [
    [600_000, 120_000],
    [undefined, 120_000],
    [30_000, 30_000],
  ]) {
    // The shared budget has no exec left, so each case takes a copy with the count at 0.
    const harness = new ToolHarnessSession({ ...exec, wakeBudget: { ...budget, execs: 0 } })
    const args = { command: 'ls', timeoutMs: asked, waitMs: 1000, keepOnTimeout: true }
    const call = createToolCall({ name: 'host_exec', args, harness })
    expect(await runToolGateStage('before', call)).toBeNull()
    // The gate rewrites the arguments of the call: a longer or absent time limit becomes the
    // 120,000 of the budget, a shorter one stays, and waitMs and keepOnTimeout lose their values.
    expect(call.args, 'nothing runs on in the background').toEqual({ command: 'ls', timeoutMs: allowed })
  }
})

test('a sub-agent calls only what is in its own list', async () => {
  // Twelve names, of which the message shows ten: grep and t0 to t8.
  const allowedToolNames = ['grep', ...Array.from({ length: 11 }, (_, n) => `t${n}`)]
  // rg passes as grep, so the list is compared with the translated name.
  expect(await check('rg', { pattern: 'x' }, { allowedToolNames })).toBeNull()
  const block = await check('write_file', { path: 'a', content: '' }, { allowedToolNames })
  expect(block).toMatchObject({ errorCode: 'SUBAGENT_TOOL_SCOPE', error: expect.stringContaining('t8 等。') })
  // An empty list allows nothing; it does not mean that there is no limit.
  const lost = await check('grep', { pattern: 'x' }, { allowedToolNames: [] })
  expect(lost?.error).toContain('这一轮的工具表是空的。')
})
