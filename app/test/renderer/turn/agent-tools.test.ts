/*
 * Checks which tools a turn is offered under different permission switches, models and hosts. Each
 * case sets the methods of one global host object, builds the tools, and compares their names with
 * those that must be there and those that must not.
 */
import { expect, test, vi } from 'vitest'
import { DEFAULTS } from '../../../src/gateway/sandbox/host-permissions.ts'
import { gwState } from '../../../src/renderer/core/gateway.ts'
import { buildAgentTools } from '../../../src/renderer/turn/prepare/agent-tools.ts'

/**
 * Hoisted so that the global exists before the imported modules are evaluated. The object itself
 * is returned because the cases change it in place.
 */
const host = vi.hoisted(() => {
  const zolvia: Record<string, unknown> = {}
  Object.assign(globalThis, { zolvia })
  return zolvia
})

test.each([
  {
    when: 'by default',
    has: 'host_exec fs_edit browser_click computer agent_clarify worktree',
    lacks: 'camera_look browser_cookies browser_pdf fan_out session_recall mcp_tool_schema',
  },
  {
    when: 'without host control',
    switches: { hostControl: false, camera: true },
    has: 'web_fetch graph',
    lacks: 'host_open_url grep camera_look skill_create',
  },
  {
    when: 'without writing',
    switches: { fsWrite: false },
    has: 'grep',
    lacks: 'fs_edit fs_write_file agents_md_propose worktree',
  },
  { when: 'for a small model', model: 'tiny-7b', has: 'browser_navigate', lacks: 'browser_click computer' },
  {
    when: 'when the switches are unknown',
    switches: null,
    has: 'ssh memory_recall',
    lacks: 'web_fetch host_exec',
  },
  {
    when: 'in a browser',
    inBrowser: true,
    has: 'subagent',
    lacks: 'agent_clarify session_new session_set_workspace ssh',
  },
])('the tools of a turn $when', async ({ switches, model, inBrowser, has, lacks }) => {
  gwState.authed = true
  for (const method of ['onAgentMainToolDelegate', 'sshConnect']) host[method] = inBrowser ? undefined : () => {}
  // Only null makes the query fail. Switches left out are undefined, which spreads to nothing and
  // leaves the defaults.
  host.getPermissions = () =>
    switches === null ? Promise.reject(new Error('gone')) : Promise.resolve({ ...DEFAULTS, ...switches })
  const names = (await buildAgentTools('', { model })).map((tool) => tool.function.name)
  expect(names).toEqual(expect.arrayContaining(has.split(' ')))
  // arrayContaining tolerates extra names, so the unwanted ones need this check of their own.
  expect(names.filter((name) => lacks.split(' ').includes(name))).toEqual([])
})
