/*
 * Pins down the tool catalog and the rules that decide which part of it a given agent is offered.
 * The first tests look at the definitions themselves: schemas, names, order and lookup. The later
 * ones feed the catalog, or lists of names, through the builders for main turns, explore and build
 * workers and wake turns, and compare the resulting names. Exact counts and the full ordered list
 * are deliberate tripwires, so adding or moving a tool means changing the numbers and the list
 * here as well.
 */
import { expect, test } from 'vitest'
import { aliveWakeToolNames, isAliveWakeToolAllowed } from '../../../src/agent/catalog/alive-tool-tiers.ts'
import * as catalog from '../../../src/agent/catalog/tool-catalog.ts'
import {
  buildBuildTools,
  buildExploreTools,
  buildMainAgentTools,
  COORDINATOR_ONLY_TOOL_NAMES,
  EXPLORE_TOOL_NAMES,
  isReadOnlyMcpToolName,
} from '../../../src/agent/catalog/tool-sets.ts'
import type { JsonSchema, ToolDef } from '../../../src/foundation/llm/tool-def.ts'

const { ALL_KNOWN_TOOLS, ALL_STATIC_TOOLS, getToolByName, toolsByNames } = catalog
const namesOf = (tools: readonly ToolDef[]) => tools.map((tool) => tool.function.name)

/**
 * Walks a schema depth first and carries the path along, so that a failure names the spot, such as
 * "tool.list[].key". Every required field must be declared among the properties, and enum values
 * must not repeat. An array without items makes the recursion throw, which fails the test too.
 */
function checkSchema(schema: JsonSchema, path: string) {
  expect(['string', 'number', 'integer', 'boolean', 'array', 'object'], path).toContain(schema.type)
  for (const field of schema.required ?? []) expect(Object.keys(schema.properties ?? {}), path).toContain(field)
  if (schema.enum) expect(new Set(schema.enum).size, path).toBe(schema.enum.length)
  if (schema.type === 'array') checkSchema(schema.items!, `${path}[]`)
  for (const [key, property] of Object.entries(schema.properties ?? {})) checkSchema(property, `${path}.${key}`)
}

test('every schema is sound, and the tools stand in their order under unique names', () => {
  for (const { type, function: fn } of ALL_KNOWN_TOOLS) {
    expect(type).toBe('function')
    // Descriptions must contain at least one Han character, so one written purely in English
    // fails.
    expect(fn.description, fn.name).toMatch(/\p{Script=Han}/u)
    expect(fn.parameters.type).toBe('object')
    checkSchema(fn.parameters, fn.name)
  }
  // Collecting the names in a set first proves that none occurs twice, since the ordered list
  // below also holds 92.
  expect(new Set(namesOf(ALL_KNOWN_TOOLS)).size).toBe(92)
  // The order is what the model sees.
  expect(namesOf(ALL_KNOWN_TOOLS).join(' ')).toBe(
    'host_open_url host_print_image host_exec host_proc fs_read_file fs_edit fs_write_file fs_list_dir web_fetch web_search ' +
      'browser_navigate browser_reload browser_back browser_forward browser_snapshot browser_a11y_snapshot browser_network ' +
      'browser_console browser_click browser_type browser_select_option browser_hover browser_drag browser_scroll ' +
      'browser_press_key browser_screenshot browser_pdf browser_evaluate browser_wait_for browser_tabs browser_downloads ' +
      'browser_upload_file browser_observe browser_expect browser_visual_diff browser_viewport browser_import_storage ' +
      'browser_export_storage browser_cookies browser_dialog browser_route browser_emulate browser_har_export ' +
      'browser_frames browser_timeline browser_status browser_close ' +
      'codebase_search grep glob read_symbol lsp graph agents_md_propose skill_create skill_delete skill_update ' +
      'memory_recall memory_forget session_recall plan_create plan_list plan_delete plan_run plan_cancel plan_update ' +
      'plan_set_enabled mcp_tool_schema mcp_manage agent_clarify session_new session_set_workspace fan_out subagent ' +
      'subagent_status computer camera_look desktop_camera_look desktop_camera_ptz ssh worktree peer_list peer_send ' +
      'peer_claim agent_inspect agent_capability ' +
      'goal_start goal_update goal_check goal_finish pet_set pet_act',
  )
  expect(ALL_STATIC_TOOLS).toHaveLength(86)
})

test('tools are found by their exact name', () => {
  expect(getToolByName('goal_start')).toBe(catalog.GOAL_START_TOOL)
  // The lookup neither trims nor folds case. The name "constructor" guards against a plain object
  // lookup, which would find the inherited member instead of a tool.
  for (const name of [' grep', 'GREP', '', null, 'constructor']) expect(getToolByName(name)).toBeNull()
  // Unknown names are skipped, but order and repeats are kept, so a caller that needs unique tools
  // must see to it itself.
  expect(toolsByNames(['grep', 'no_such_tool', 'grep'])).toEqual([catalog.GREP_TOOL, catalog.GREP_TOOL])
})

test('weak tool callers are told by size marks in the model id', () => {
  // The mark may be a size, as in 7b, 0.6b or 1_8b, or a word such as mini. It has to end at a
  // boundary: "qwen-7b_chat" counts as weak and "qwen-7bchat" does not.
  const weak =
    'qwen2.5-7b-instruct Llama-3.1-8B-Instruct qwen3-0.6b qwen1.5-1_8b llama3:8b gpt-4o-mini o4-mini mistral-small microsoft/phi-2 gemma-2b gemma-12b tinyllama-1.1b-chat qwen-7b_chat'
  // These ids hold near misses. In "mixtral-8x7b" the 7b is only one factor of the size, "4bit" is
  // not a size of 4b, and "smallthinker" merely begins with a mark. 8.5b and 9b already count as
  // strong, though gemma-12b above is weak, so the limit is not one number for every family.
  const strong =
    'qwen3-14b 8.5b 9b mixtral-8x7b mixtral-8x22b moe-4x2b moe-8x7.5b qwen2.5-32b-instruct-awq model-4bit ravoror-m1 RavoRor-Text-01 mistral-small-latest smallthinker phi-3-mini-4k deepseek-v4.1-flash qwen-7bchat'
  // The id with a space in it is added by hand because the list is split at spaces.
  for (const id of [...weak.split(' '), 'foo-7 b']) expect(catalog.isWeakToolCallerModel(id), id).toBe(true)
  for (const id of [...strong.split(' '), '', null]) expect(catalog.isWeakToolCallerModel(id), `${id}`).toBe(false)
})

test('a turn without a window gets runtime, peer and MCP tools; an explicit list is complete as it is', async () => {
  const entry = { agentName: 'mcp_x__y', serverId: 'x', toolName: 'y', description: 'Look up' }
  const runtime = { listAgentTools: async () => ({ tools: [entry] }) }
  const failing = { listAgentTools: () => Promise.reject(new Error('no server')) }
  const basic = [...catalog.PLAN_RUNTIME_TOOL_NAMES, 'peer_list', 'peer_send', 'peer_claim']
  // A server that cannot list its tools costs the turn only the MCP tools. The rejection must not
  // reach the caller.
  expect(namesOf(await buildMainAgentTools(failing))).toEqual(basic)
  expect(namesOf(await buildMainAgentTools(runtime))).toEqual([...basic, 'mcp_x__y'])
  // With an explicit list nothing is added, not even the basic tools, and entries that are
  // unknown, blank or not strings fall out.
  expect(namesOf(await buildMainAgentTools(runtime, ['fs_read_file', 'nope', ' ', 5, 'grep']))).toEqual([
    'fs_read_file',
    'grep',
  ])
  // An empty list is a choice and gives no tools, unlike a missing one, which gives the basic set.
  expect(await buildMainAgentTools(runtime, [])).toEqual([])
  // A model keeps to its list: what host_exec sends to the background is lost to it when host_proc is not there.
  const named = JSON.stringify(toolsByNames(basic))
    .replaceAll('\\n', ' ')
    .match(/\b[a-z]+(_[a-z]+)+\b/g)
  // Collects the snake_case words from the basic tools' definitions and keeps those that are real
  // tools outside the basic set. The escaped line breaks had to become spaces first, or the letter
  // n would stick to the next word and hide a name. Names without an underscore, such as grep, are
  // not covered.
  expect(named?.filter((name) => getToolByName(name) && !basic.includes(name))).toEqual([])
})

// The wake list is taken with eyes on, its larger form, so that the camera-side additions are held
// to the same rule.
test('who may only look is offered nothing that changes something', () => {
  for (const name of [...EXPLORE_TOOL_NAMES, ...aliveWakeToolNames('read', { eyes: true })])
    expect(catalog.factsOf(name).changes, name).toBe('nothing')
})

test('workers keep their part of a list', () => {
  // Compared as sets, so this checks that no explore tool is missing from the catalog and none is
  // added, but says nothing about order.
  expect(new Set(namesOf(buildExploreTools(ALL_STATIC_TOOLS)))).toEqual(EXPLORE_TOOL_NAMES)
  const build = namesOf(buildBuildTools(ALL_STATIC_TOOLS))
  // The length only fits if every coordinator-only name really exists in the static list. A stale
  // name in that set would make the difference wrong.
  expect(build).toHaveLength(ALL_STATIC_TOOLS.length - COORDINATOR_ONLY_TOOL_NAMES.size)
  expect(build).toEqual(expect.arrayContaining(['host_exec', 'fan_out', 'skill_update', 'plan_update']))
  expect(isReadOnlyMcpToolName('mcp_mcp-postgres__query')).toBe(true)
  for (const name of ['mcp_notes__add', 'mcp_manage', 'mcp_mcp-postgres_7aigaz']) {
    expect(isReadOnlyMcpToolName(name), name).toBe(false)
  }
})

// Two separate questions are asked: whether a call is permitted for a power, and which names are
// offered at all. An empty power still allows grep, and the unknown power "admin" does not open
// host_exec, so an unrecognised value grants no shell.
test('a wake turn may call what its power allows and sees only what is switched on', () => {
  for (const [power, name, allowed] of [
    ['read', 'fs_write_file', false],
    ['write', 'fs_write_file', true],
    ['write', 'host_exec', false],
    ['exec', 'browser_click', true],
    ['exec', 'browser_cookies', false],
    ['exec', 'peer_send', false],
    ['exec', 'subagent', false],
    ['', 'grep', true],
    ['admin', 'host_exec', false],
  ] as const)
    expect(isAliveWakeToolAllowed(power, name), `${power} ${name}`).toBe(allowed)
  expect(aliveWakeToolNames('read')).toHaveLength(12)
  // Switches must be the boolean true. The string 'true' leaves the list at 12, while the real
  // value adds two names.
  expect(aliveWakeToolNames('read', { eyes: 'true' })).toHaveLength(12)
  expect(aliveWakeToolNames('read', { eyes: true })).toHaveLength(14)
  const exec = aliveWakeToolNames('exec', { browserAutomation: true })
  // Turning on browser automation brings in browser tools only. The computer and camera tools need
  // more than the exec power.
  expect(exec).toContain('browser_click')
  expect(exec).not.toContain('computer')
  expect(exec).not.toContain('camera_look')
})
