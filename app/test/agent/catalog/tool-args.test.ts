/*
 * Holds the checks on tool arguments to a table of calls, then those on MCP tools to small
 * schemas. Each row of `CASES` runs as a test of its own and goes through `validateToolArgs`:
 * without a code the call must pass, with one it must be refused for that reason. Many rows come
 * in pairs that mark an edge, such as page 10 and page 11 of `web_search`, so a moved limit fails
 * on one side. The second test gives the schema along with the arguments, because there the rules
 * come from the server and not from the catalog.
 */
import { expect, test } from 'vitest'
import { validateMcpInputArgs, validateToolArgs } from '../../../src/agent/catalog/tool-args.ts'

/**
 * Valid as a coordinate, so the drag that uses it is refused for its missing `to` and not for
 * where it starts.
 */
const point = [1, 2]
/** Tool, arguments, and the refusal: its code, then a piece of its text; nothing for a call that may go on. */
const CASES: [tool: string, args: unknown, code?: string, text?: string][] = [
  [' ', {}, 'INVALID_NAME'],
  // What the schemas say.
  ['fs_write_file', { filePath: 'a', content: '' }],
  ['fs_write_file', { filePath: 5 }, 'MISSING_CONTENT', 'fs_write_file 缺少 content'],
  ['fs_write_file', { filePath: '  ', content: 'x' }, 'MISSING_PATH', 'fs_write_file 缺少 filePath'],
  [' fs_read_file ', null, 'MISSING_PATH'],
  ['fs_read_file', { filePath: 'a', offset: null }],
  ['fs_read_file', { filePath: 'a', offset: '5' }, 'INVALID_ARG', 'offset 应该是 number'],
  ['web_search', { query: 'x', page: 10, fetchTop: 0 }],
  ['web_search', { query: 'x', page: 11 }, 'INVALID_ARG', 'web_search 的 page 超出范围（11）'],
  ['pet_set', { count: 64 }],
  ['pet_set', { count: 64.5 }, 'INVALID_ARG'],
  ['memory_recall', { query: 'x', scope: 'All' }, 'INVALID_ARG', 'scope 必须是 all / project / global（收到「All」）'],
  ['apply_patch', { anything: 1 }, 'USE_FS_EDIT'],
  // Their conditions.
  ['host_proc', {}],
  ['host_proc', { action: 'output' }],
  ['host_proc', { action: 'kill', pid: 0 }],
  ['host_proc', { action: 'kill' }, 'MISSING_ARG', 'host_proc 需要 id 或 pid 之一（action=kill 时）'],
  ['lsp', { operation: 'workspaceSymbol' }, 'MISSING_ARG', 'lsp 缺少 query（operation=workspaceSymbol 时）'],
  ['lsp', { operation: 'documentSymbol', filePath: 'a' }],
  ['lsp', { operation: 'hover' }, 'MISSING_PATH', 'lsp 缺少 filePath（operation 不是 workspaceSymbol 时）'],
  ['lsp', { operation: 'hover', filePath: 'a' }, 'MISSING_ARG', 'operation 不是 workspaceSymbol/documentSymbol'],
  ['read_symbol', { name: 'f' }],
  ['read_symbol', { filePath: 'a' }, 'MISSING_ARG', 'read_symbol 需要 filePath + name 或 filePath + line 或 name 之一'],
  ['plan_create', {}],
  ['plan_create', { goal: {} }, 'MISSING_ARG', 'plan_create 缺少 prompt'],
  ['plan_create', { prompt: 'p', goal: { objective: 'o' } }, 'MISSING_ARG', 'plan_create 缺少 goal.checks'],
  ['plan_create', { prompt: 'p', goal: { objective: 'o', checks: [] } }],
  ['plan_create', { prompt: 'p', goal: { objective: 'o', checks: [] }, rrule: 'r' }, 'INVALID_ARG', '的这组参数互斥'],
  ['plan_update', { id: '1' }, 'MISSING_ARG', 'todos 或 workspace 之一'],
  ['plan_update', { id: '1', workspace: '' }],
  ['plan_update', { id: '1', name: 'Bert', description: 'remind me of Bert' }, 'MISSING_ARG', '缺少 prompt'],
  ['plan_update', { id: '1', rrule: 'r', onceAt: 't' }, 'INVALID_ARG', '的这组参数互斥'],
  ['goal_check', { checkId: 'a' }],
  ['goal_check', {}, 'MISSING_ARG'],
  ['worktree', {}],
  ['worktree', { action: 'create' }, 'MISSING_ARG', 'worktree 缺少 runId（action 属于 create/preview_run/'],
  ['worktree', { action: 'remove' }, 'MISSING_PATH'],
  ['agent_capability', { action: 'request' }, 'MISSING_ARG', 'kind'],
  // What no schema can say.
  ['host_exec', { command: '  ' }, 'MISSING_ARG', 'host_exec 缺少 command'],
  ['host_exec', { command: 'x'.repeat(12_001) }, 'TOO_LONG'],
  ['host_exec', { command: 'cd a && apply_patch p' }, 'USE_FS_EDIT'],
  ['host_exec', { command: 'run my_apply_patch apply_patches' }],
  ['fs_edit', { filePath: 'a' }, 'MISSING_OLD'],
  ['fs_edit', { filePath: 'a', oldString: 'b', newString: '' }],
  ['web_fetch', { url: 'HTTPS://EXAMPLE.COM' }],
  ['web_fetch', { url: 'ftp://example.com' }, 'INVALID_URL'],
  ['host_open_url', { url: 'example' }, 'INVALID_URL'],
  ['graph', { operation: 'module_deps' }],
  ['graph', { operation: 'impact' }, 'MISSING_PATH', 'graph.impact 缺少 path'],
  ['graph', { operation: 'callees' }, 'MISSING_ARG', 'graph.callees 缺少 name'],
  ['graph', { operation: 'draw' }, 'MISSING_ARG', 'graph.operation 必须是 find_symbol / module_deps /'],
  ['skill_delete', { dir: 'C:/skills/x' }],
  ['skill_delete', { dir: '\\\\nas\\x' }],
  ['skill_delete', { dir: 'C:x' }, 'INVALID_ARG'],
  ['skill_delete', { dir: 'skills/x' }, 'INVALID_ARG'],
  ['ssh', { action: 'connect', profile: ' ', host: 'box' }],
  ['ssh', { action: 'connect' }, 'MISSING_ARG'],
  ['ssh', { action: 'status', password: '' }, 'INVALID_ARG', '明文密码'],
  ['ssh', { action: 'port_forward' }],
  ['ssh', { action: 'port_forward', forwardAction: 'add', remotePort: 0 }, 'MISSING_ARG'],
  ['mcp_manage', { action: 'repair_env', repairKind: 'npm-cache-busy' }],
  ['mcp_manage', { action: 'add', id: 'a', name: 'A', transport: 'sse' }, 'MISSING_ARG', '远端服务需要 url'],
  ['mcp_manage', { action: 'add', id: 'a', name: 'A', url: 'http://x' }],
  ['mcp_manage', { action: 'add', id: 'a', name: 'A' }, 'MISSING_ARG', '本地服务需要 command'],
  ['mcp_manage', { action: 'update', id: 'a', transport: 'sse' }, 'MISSING_ARG', '至少要给一项'],
  ['mcp_manage', { action: 'add', transport: 'http' }, 'INVALID_ARG', 'stdio / streamable-http / sse'],
  ['mcp_tool_schema', {}, 'MISSING_ARG'],
  ['mcp_x__y', {}],
  ['browser_double_click', {}, 'MISSING_ARG', 'browser_double_click 需要 ref 或 selector'],
  ['browser_drag', { ref: 'r', dx: 0, dy: 0 }, 'MISSING_ARG', 'toRef/toSelector'],
  ['browser_drag', { ref: 'r', dy: 3 }],
  ['browser_expect', { assertions: [] }, 'MISSING_ARG'],
  ['browser_import_storage', { cookies: [], localStorage: {} }, 'MISSING_ARG'],
  // The screen.
  ['computer', { action: ' click' }, 'INVALID_ACTION'],
  ['computer', { action: 'click', modifiers: [' Shift ', null, ''] }],
  ['computer', { action: 'click', modifiers: ['Shfit'] }, 'INVALID_ARG', '「shfit」'],
  ['computer', { action: 'type', text: 'a', modifiers: [] }, 'INVALID_ARG'],
  ['computer', { action: 'click', coordinate: [1] }, 'INVALID_ARG'],
  ['computer', { action: 'move' }, 'MISSING_ARG', 'coordinate'],
  ['computer', { action: 'drag', coordinate: point }, 'MISSING_ARG', 'to（终点'],
  ['computer', { action: 'right_click', button: 'Right' }, 'INVALID_ARG'],
  ['computer', { action: 'screenshot', region: ['1', '2', '3', '4'] }],
  ['computer', { action: 'screenshot', region: [1, 2, 0, 4] }, 'INVALID_ARG', '0×4'],
  ['computer', { action: 'click', region: [1, 2, 3, 4] }, 'INVALID_ARG'],
  ['computer', { action: 'type', text: ' ' }],
  ['computer', { action: 'key', key: ' ctrl+Shift+1 ' }],
  ['computer', { action: 'key', key: 'ctrl-c' }, 'INVALID_ARG'],
  ['computer', { action: 'scroll' }],
  ['computer', { action: 'scroll', amount: 1.5 }],
  ['computer', { action: 'scroll', amount: 0 }, 'INVALID_ARG'],
  ['computer', { action: 'wait' }, 'INVALID_ARG'],
  ['computer', { action: 'wait_until' }],
  ['computer', { action: 'wait_until', condition: 'Stable' }, 'INVALID_ARG'],
  ['computer', { action: 'activate_window', handle: 0 }, 'MISSING_ARG'],
]

// `text` falls back to an empty string, which every string contains: a row with a code alone
// leaves the wording of the refusal open.
test.each(CASES)('%s %j: %s', (tool, args, code, text = '') => {
  const verdict = validateToolArgs(tool, args)
  // `toEqual` takes the whole verdict, so a call that passes may not carry an error or a hint
  // beside `ok`. The return keeps such rows from the check for refusals below.
  if (!code) return expect(verdict).toEqual({ ok: true })
  // Only these three fields are compared; a refusal may say more. `error` must be a string even
  // where the row names no text.
  expect(verdict).toMatchObject({ ok: false, errorCode: code, error: expect.stringContaining(text) })
})

test("an MCP server's tool is held against what its own schema requires", () => {
  // Both fields are required, so leaving one out, giving null and giving the wrong type can be
  // told apart below.
  const schema = { type: 'object', properties: { q: { type: 'string' }, n: { type: 'integer' } }, required: ['q', 'n'] }
  // `validateToolArgs` lets the same tool name pass with no arguments at all, as a row above
  // shows; what the tool requires is found out only here, from `given`.
  const check = (args: unknown, given: unknown = schema) => validateMcpInputArgs('mcp_x__y', args, given)
  // `integer` is taken as any number here: 1.5 passes, while the table has `pet_set` refuse a
  // count of 64.5.
  expect(check({ q: 'a', n: 1.5 })).toEqual({ ok: true })
  // Zero is a value that was given. A check for truthy values would call `n` missing.
  expect(check({ q: 'a', n: 0 })).toEqual({ ok: true })
  expect(check({ q: '', n: 0 }), 'an empty file is written so').toEqual({ ok: true })
  // Both missing names are told at once, in the order of `required`, so that one more try can mend
  // the call. The unknown `extra` is not mentioned.
  expect(check({ extra: 1 })).toMatchObject({ errorCode: 'MISSING_ARG', error: 'mcp_x__y 缺少参数：q、n' })
  // Null counts as a wrong type and not as missing, since the key is there. For an optional
  // argument of a built-in tool it is as good as absent: `fs_read_file` passes with `offset:
  // null`.
  expect(check({ q: null, n: 1 })).toMatchObject({ error: 'mcp_x__y 参数类型错误：q' })
  // A list of types allows any of them, and a property without a type allows everything, null
  // included. This schema has no `type` of its own either, which must not matter.
  const free = { properties: { v: { type: ['array', 'null'] }, w: {} }, required: ['v', 'w'] }
  // Null stands once in each field: `w` takes it for want of a type, `v` because its list names
  // it.
  expect(
    [
      { v: [], w: null },
      { v: null, w: {} },
    ].map((args) => check(args, free).ok),
  ).toEqual([true, true])
  // A wrong type has the code `MISSING_ARG` too, unlike the `INVALID_ARG` that `validateToolArgs`
  // gives for an `offset` of '5'. Whoever tells the two apart for an MCP tool has to read the
  // message.
  expect(check({ q: 1, n: 1 })).toMatchObject({ errorCode: 'MISSING_ARG', error: 'mcp_x__y 参数类型错误：q' })
  // Without `required` nothing can be missing, though the properties are still described.
  expect(check({}, { properties: schema.properties })).toEqual({ ok: true })
  // A schema that describes something other than an object refuses even empty arguments; the code
  // and the wording are left open.
  expect(check({}, { type: 'string' })).toMatchObject({ ok: false })
})
