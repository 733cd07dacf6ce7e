/*
 * Builds the table of main tool handlers over an idle gateway and checks it from three sides: how
 * fan_out tidies loose input, whether each name in the catalog has a taker, and which names the
 * table must not resolve. Each test makes its own table through createTools, so no state passes
 * between them. The handlers are called directly with an empty turn context, without a model.
 */
import { expect, test } from 'vitest'
import { ALL_KNOWN_TOOLS } from '../../../src/agent/catalog/groups.ts'
import { createMainToolHandlers } from '../../../src/agent/main-tools/registry.ts'
import { delegateAgentToolViaGateway } from '../../../src/agent/tool-calls/delegate-tool-gateway.ts'
import { isRendererOnlyTool } from '../../../src/agent/tool-calls/renderer-tool-delegate.ts'
import { fakeGateway } from '../../fixtures/agent/fake-gateway.ts'
import { idleGateway, toolServices } from '../../fixtures/agent/turn-services.ts'

const createTools = () => createMainToolHandlers(toolServices(idleGateway()))

test('fan_out records the wish to split the work, with at most twelve parts', async () => {
  const tools = createTools()
  // Of these 18 entries the empty object and the null are dropped before the cut to twelve. So 'a'
  // comes first, followed by the instructions '0' to '10', which puts '10' at index 11.
  const subtasks = [{ title: ' a ' }, {}, null, ...Array.from({ length: 15 }, (_, n) => ({ instruction: `${n}` }))]
  // Runs of white space become one space and the ends are trimmed, then the text is cut to 200
  // characters: 'two ' takes 4 and leaves room for 196 of the x's.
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

test('every tool of the catalog has somebody who runs it', async () => {
  const tools = createTools()
  const gateway = fakeGateway(async () => ({ ok: true }))
  const ofTheRun = ['subagent', 'subagent_status'] // the sub-agent runner takes these before the bridge
  // The fake gateway says ok to everything, so the unknown-tool error can only come from the
  // delegate having no route for that name.
  for (const { name } of ALL_KNOWN_TOOLS.map((tool) => tool.function))
    if (!tools[name] && !isRendererOnlyTool(name) && !ofTheRun.includes(name))
      expect(await delegateAgentToolViaGateway(gateway, name, {})).not.toEqual({ error: `未知工具: ${name}` })
})

test('only exact names are found, and a service that is off says so', async () => {
  const tools = createTools()
  // The last two names exist on the prototype of an ordinary object, so a plain lookup in the
  // table would find something for them.
  for (const name of ['GOAL_START', 'mcp_files__read', 'fs_read_file', 'toString', '__proto__'])
    expect(tools[name], name).toBeUndefined()
  expect(await tools.peer_list?.({}, {})).toEqual({
    ok: false,
    error: '内网互通未启用',
    errorCode: 'PEER_UNAVAILABLE',
  })
})
