import { expect, test } from 'vitest'
import { createMainToolHandlers } from '../../../src/agent/main-tools/registry.ts'

const tools = createMainToolHandlers({ gateway: null, userDataPath: '' })

test('fan_out records the wish to split the work, with at most twelve parts', async () => {
  const subtasks = [{ title: ' a ' }, {}, null, ...Array.from({ length: 15 }, (_, n) => ({ instruction: `${n}` }))]
  const answer = await tools.fan_out?.({ reason: `  two\n ${'x'.repeat(300)}`, subtasks }, {})
  expect(answer).toMatchObject({ ok: true, handoff: 'planner', reason: `two ${'x'.repeat(196)}` })
  const kept = (answer as { subtasks: object[] }).subtasks
  expect([kept.length, kept[0], kept[11]]).toEqual([
    12,
    { title: 'a', instruction: '' },
    { title: '', instruction: '10' },
  ])
  expect(await tools.fan_out?.({ reason: ' \n ' }, {})).toMatchObject({
    ok: false,
    errorCode: 'FAN_OUT_REASON_REQUIRED',
  })
})

test('only exact names are found, and a service that is off says so', async () => {
  for (const name of ['GOAL_START', 'mcp_files__read', 'fs_read_file', 'toString', '__proto__'])
    expect(tools[name], name).toBeUndefined()
  expect(await tools.peer_list?.({}, {})).toEqual({
    ok: false,
    error: '内网互通未启用',
    errorCode: 'PEER_UNAVAILABLE',
  })
})
