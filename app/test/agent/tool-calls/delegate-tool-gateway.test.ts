/*
 * Checks how the call of an agent, with its loose names and arguments, becomes one gateway method
 * with exact params. The delegate helper puts a recording gateway behind the real function and
 * gives back the first request made, or the answer if none was made. A large table covers the
 * translation. The later tests cover calls refused before any request, and the limits on a worker
 * that has its own copy of the project.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { delegateAgentToolViaGateway } from '../../../src/agent/tool-calls/delegate-tool-gateway.ts'
import type { ToolCallContext } from '../../../src/agent/tool-calls/tool-call.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../../src/foundation/settings/agent-limits.ts'
import { fakeGateway } from '../../fixtures/agent/fake-gateway.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * These fields are expected in every request of the table, so its rows leave them out.
 */
const SCOPE = { runWorkspaceRoot: '/ws', sessionId: 's1' }
const ctx: ToolCallContext = { workspacePath: '/ws', sessionId: 's1', runId: 'r1', undoTurnId: 'turn-1' }

async function delegate(name: string, args: object, context = ctx) {
  const calls: [string, object][] = []
  // The gateway answers undefined to everything, so a tool that needs several requests may stop
  // after the first.
  const gateway = fakeGateway(async (method: string, params: object) => void calls.push([method, params]))
  const answer = await delegateAgentToolViaGateway(gateway, name, args, context)
  // A pair of method and params means that the gateway was asked, and a plain object that the call
  // was answered on the spot. Tests for refusals rely on this difference.
  return calls[0] ?? answer
}

// Each row holds a tool name, its arguments, and the method and params expected. Other spellings
// lead to one method: BASH and host_exec both reach host.exec. Numbers are tidied, so maxBytes
// '1000.9' becomes 1000 and -5 gives way to the default, as maxResults 0 gives way to limit 7. A
// beforeContext of 0 is a real value and stays. Relative file paths are joined to /ws. A kill
// first asks for the list of running jobs, which is why its row shows host.proc_list.
test.each<[name: string, args: object, method: string, params: object]>([
  [
    'BASH',
    { command: 'ls', verify: true },
    'host.exec',
    { command: 'ls', cwd: '/ws', detached: false, keepOnTimeout: false, keepWholeOutput: true, runId: 'r1' },
  ],
  [
    'host_exec',
    { command: 'ls', local: 'yes', cwd: 'sub', detached: 1, waitMs: 5 },
    'host.exec',
    {
      command: 'ls',
      cwd: 'sub',
      local: true,
      detached: true,
      keepOnTimeout: false,
      keepWholeOutput: true,
      waitMs: 5,
      runId: 'r1',
    },
  ],
  ['host_proc', { action: 'KILL', id: 'p' }, 'host.proc_list', { includeFinished: false }],
  ['host_proc', { action: 'output', id: 'p', offset: 3 }, 'host.proc_output', { id: 'p', offset: 3 }],
  ['host_print_image', { filePath: 'a.png' }, 'host.print_image', { filePath: '/ws/a.png' }],
  [
    'computer',
    { action: 'click', coordinate: [1, 2], to: 'x', clickCount: null },
    'computer.action',
    { action: 'click', coordinate: [1, 2], runId: 'r1' },
  ],
  [
    'read_file',
    { path: 'a', maxBytes: '1000.9' },
    'fs.read_file',
    { filePath: '/ws/a', encoding: 'utf8', maxBytes: 1000 },
  ],
  [
    'fs_read_file',
    { filePath: 'a', maxBytes: -5, encoding: 'base64' },
    'fs.read_file',
    { filePath: '/ws/a', encoding: 'base64', maxBytes: AGENT_LIMITS_DEFAULTS.fsReadDefaultMaxBytes },
  ],
  [
    'fs_write_file',
    { filePath: 'a', content: '' },
    'fs.write_file',
    { filePath: '/ws/a', data: '', undoSessionId: 's1', undoTurnId: 'turn-1' },
  ],
  [
    'edit',
    { path: 'a', old_string: 'x', new_string: '' },
    'fs.edit_file',
    { filePath: '/ws/a', oldString: 'x', newString: '', replaceAll: false, undoSessionId: 's1', undoTurnId: 'turn-1' },
  ],
  ['fs_list_dir', {}, 'fs.list_dir', {}],
  [
    'rg',
    { query: 'x', limit: 30, case_insensitive: true, file_type: 'ts' },
    'fs.grep',
    { pattern: 'x', regex: false, caseInsensitive: true, multiline: false, count: false, type: 'ts', maxResults: 30 },
  ],
  [
    'grep',
    { pattern: 'x', path: 'src', maxResults: 0, limit: 7, before_context: 0 },
    'fs.grep',
    {
      pattern: 'x',
      path: '/ws/src',
      regex: false,
      caseInsensitive: false,
      multiline: false,
      count: false,
      beforeContext: 0,
      maxResults: 7,
    },
  ],
  ['glob', { pattern: 'local:/x/*' }, 'fs.glob', { pattern: 'local:/x/*' }],
  ['read_symbol', { symbol: 'f' }, 'fs.read_symbol', { name: 'f' }],
  [
    'lsp',
    { operation: 'workspaceSymbol', path: 'src', name: 'f' },
    'lsp.query',
    { operation: 'workspaceSymbol', query: 'f' },
  ],
  [
    'lsp',
    { operation: 'hover', path: 'a.ts', line: 1, col: 0 },
    'lsp.query',
    { operation: 'hover', filePath: '/ws/a.ts', line: 1, character: 0 },
  ],
  ['codebase_search', { query: 'q' }, 'codebase.search', { query: 'q', workspaceRoot: '/ws' }],
  ['graph_callers', { name: 'f' }, 'graph.callers', { name: 'f', workspaceRoot: '/ws', autoIndex: false }],
  [
    'graph',
    { op: 'lsp_callers', name: 'f', persist: true },
    'graph.lsp_resolve',
    { name: 'f', persist: true, workspaceRoot: '/ws' },
  ],
  ['browser_navigate', { url: 'u', timeoutMs: 9 }, 'browser.navigate', { url: 'u' }],
  [
    'browser_click',
    { ref: 'r', frame: 'f', force: 'true', mode: '', annotate: false },
    'browser.click',
    { ref: 'r', frame: 'f', annotate: false },
  ],
  ['browser_double_click', { ref: 'r', button: 'left' }, 'browser.click', { ref: 'r', clickCount: 2 }],
  [
    'browser_right_click',
    { ref: 'r', clickCount: 3, force: true },
    'browser.click',
    { ref: 'r', button: 'right', force: true },
  ],
  ['browser_screenshot', { filePath: '  ', fullPage: true }, 'browser.screenshot', { fullPage: true }],
  ['browser_pdf', { filePath: 'out.pdf' }, 'browser.pdf', { filePath: '/ws/out.pdf' }],
  ['browser_wait_for', { type: 'text', text: 'x' }, 'browser.wait_for', { kind: 'text', text: 'x' }],
  ['browser_observe', { screenshot: false }, 'browser.observe', { interactive: true, screenshot: false }],
  ['browser_status', { engine: 'auto' }, 'browser.status', {}],
  // With the logins of the session's browser.
  ['web_fetch', { url: 'u', maxChars: 5 }, 'web.fetch', { url: 'u', maxChars: 5, skipCache: true }],
  ['web_search', { query: 'q' }, 'web.search', { query: 'q' }],
])('%s %j', async (name, args, method, params) => {
  // toEqual treats a key with the value undefined as absent, so these rows prove which values
  // arrive, not that unused keys are left out. An extra key with a real value fails the row, which
  // shows that arguments such as the timeoutMs of browser_navigate are dropped.
  expect(await delegate(name, args)).toEqual([method, { ...params, ...SCOPE }])
})

test('opened addresses need neither a workspace nor a session', async () => {
  // SCOPE is left out on purpose: an added workspace root or session id would fail this
  // comparison.
  expect(await delegate('host_open_url', { url: 'u' })).toEqual(['host.open_url', { url: 'u' }])
})

test('what cannot be done is answered before the gateway is asked', async () => {
  // The operation toString exists on every plain object, so a lookup that accepts inherited names
  // would find something there. Tool names in capitals are not all accepted either: BASH works
  // above, FS_READ_FILE is unknown.
  for (const [name, args, error, errorCode] of [
    ['fs_write_file', { filePath: 'a', content: 42 }, 'fs_write_file 缺少有效 content（字符串）'],
    ['fs_edit', { filePath: 'a', oldString: '', newString: 'x' }, 'fs_edit 缺少 oldString 或 edits'],
    ['graph', { operation: 'toString' }, '未知 graph.operation: toString'],
    ['graph', {}, '未知 graph.operation: (空)'],
    ['FS_READ_FILE', {}, '未知工具: FS_READ_FILE'],
    [
      'apply_patch',
      {},
      '没有 apply_patch 命令/工具。请用 fs_edit 修改已有文件，或 fs_write_file 新建/覆盖。',
      'USE_FS_EDIT',
    ],
  ] as const) {
    const answer = (await delegate(name, args)) as object
    // Had the gateway been asked, the answer would be an array without an error, and the match
    // would fail. The code is compared only in the row that names one.
    expect(answer, name).toMatchObject({ error, ...(errorCode && { errorCode }) })
    expect(answer, name).not.toHaveProperty('ok')
  }
})

test('a worker neither writes nor runs anything outside its copy', async () => {
  const ws = tempDir()
  // The copy lies inside the project. Being below the project root is therefore not enough for a
  // path to be allowed; it has to be below the copy.
  const copy = join(ws, '.zolvar/worktrees/r1/build')
  mkdirSync(copy, { recursive: true })
  const worker = { ...ctx, workspacePath: ws, worktreePath: copy }
  // The rows reach out of the copy in different ways: by a file path, by the folder a command
  // starts in, and by a path written inside the command. Asking for local execution changes
  // nothing about it.
  for (const [name, args] of [
    ['fs_write_file', { filePath: '/opt/x', content: '' }],
    ['fs_edit', { filePath: '/opt/x', edits: [{}] }],
    ['browser_har_export', { filePath: '/opt/x' }],
    ['host_exec', { command: 'ls', cwd: '/opt' }],
    ['host_exec', { command: `touch ${ws}/x` }],
    ['host_exec', { command: `touch ${ws}/x`, local: true }],
  ] as const)
    expect(await delegate(name, args, worker), name).toMatchObject({
      errorCode: 'WORKER_SCOPE_DENIED',
      retryable: false,
    })
  // The same command passes once its path lies in the copy. No cwd was given, so it starts in the
  // copy and not in the project root.
  expect(await delegate('host_exec', { command: `touch ${copy}/x` }, worker)).toMatchObject([
    'host.exec',
    { cwd: copy },
  ])

  // The copy on an SSH host is no folder of this machine.
  const remote = { ...ctx, workspacePath: 'ssh://u@h/srv', worktreePath: '/srv/.zolvar/worktrees/r1' }
  // Here worktreePath names a folder on the other host, while the command is to run on this
  // machine, so /etc is not measured against it.
  const call = await delegate('host_exec', { command: 'ls', local: true, cwd: '/etc' }, remote)
  // The workspace root sent along stays the SSH address and is not replaced by the path of the
  // copy.
  expect(call).toMatchObject(['host.exec', { cwd: '/etc', local: true, runWorkspaceRoot: 'ssh://u@h/srv' }])
})
