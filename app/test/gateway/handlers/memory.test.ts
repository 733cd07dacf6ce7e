import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { RpcHandlerContext } from '../../../src/gateway/handler-context.ts'
import { createMemoryHandlers } from '../../../src/gateway/handlers/memory.ts'
import { handlerContext } from '../../fixtures/agent/handler-context.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * The tuple has the form of the arguments of `requireCore`. Array length counts in `toEqual`, so a
 * row with two elements also asserts that the handler passed no timeout.
 */
type Call = [method: string, params: object, timeoutMs?: number]

/**
 * Every call of one `setUp` gets the same answer; a test that needs another one calls `setUp`
 * again. The throw happens inside an async function, so the handler meets it as a rejected
 * promise.
 */
function setUp(answer: unknown = {}) {
  const sent: Call[] = []
  const bindings: [string, string | null][] = []
  const setSessionWorkspaceContext: RpcHandlerContext['setSessionWorkspaceContext'] = (...binding) =>
    void bindings.push(binding)
  const handlers = createMemoryHandlers({
    ctx: handlerContext({ setSessionWorkspaceContext }),
    async requireCore(...call) {
      sent.push(call)
      if (answer instanceof Error) throw answer
      return answer as never
    },
  })
  const call = (method: string, params: object = {}) => handlers[method as keyof typeof handlers](params as never)
  return { call, sent, bindings }
}

test('parameters reach the core bounded, in their one form, and without what nobody asked for', async () => {
  // For the list of sessions, limit 0 counts as not given and becomes 40, while -5 is raised to 1
  // and 1000 lowered to 100. A path loses its outer blanks, its closing slash and the port 22. Of
  // the message ids `[3, 'x', NaN]` only 3 is left, and then `removeCount` is dropped; it goes
  // along only when no usable id remains.
  const cases: [method: string, params: object, sent: Call][] = [
    ['memory.sessions_list', { limit: 0 }, ['memory.sessions_list', { limit: 40, archived: false }]],
    ['memory.sessions_list', { limit: 1000, archived: 1 }, ['memory.sessions_list', { limit: 100, archived: true }]],
    ['memory.sessions_list', { limit: -5 }, ['memory.sessions_list', { limit: 1, archived: false }]],
    ['memory.messages_recent', {}, ['memory.messages_recent', { sessionId: '', limit: 50, opening: 0 }]],
    ['memory.session_archive', { sessionId: 's' }, ['memory.session_archive', { sessionId: 's', archived: true }]],
    [
      'memory.session_create',
      { title: '', workspacePath: ' ssh://ann@box:22/srv/app/ ', runWorkspaceRoot: '/x' },
      ['memory.session_create', { workspacePath: 'ssh://ann@box/srv/app' }],
    ],
    [
      'memory.message_append',
      { sessionId: 's', role: 'user', content: ' ', reasoning: '  ' },
      ['memory.message_append', { sessionId: 's', role: 'user', content: ' ' }],
    ],
    [
      'memory.messages_delete_turn',
      { sessionId: 's', messageId: [3, 'x', Number.NaN], removeCount: 2 },
      ['memory.messages_delete_turn', { sessionId: 's', messageId: [3] }],
    ],
    [
      'memory.messages_delete_turn',
      { sessionId: 's', messageId: 'x', removeCount: 2 },
      ['memory.messages_delete_turn', { sessionId: 's', messageId: [], removeCount: 2 }],
    ],
    ['memory.session_goal_put', { sessionId: 's' }, ['memory.session_goal_put', { sessionId: 's', goalJson: null }]],
    ['memory.long_recall', { query: ' q ' }, ['memory.long_recall', { query: 'q', limit: 12 }, 120_000]],
    [
      'memory.long_add_many',
      { items: [{ content: 'a', extra: 1 }] },
      ['memory.long_add_many', { items: [{ content: 'a' }], source: 'user' }, 300_000],
    ],
    ['memory.session_memories', { sessionId: 's' }, ['memory.long_by_session', { sessionId: 's', limit: 50 }]],
    ['memory.compaction_archive', { summary: 'x', any: 1 }, ['memory.compaction_archive', { summary: 'x', any: 1 }]],
  ]
  for (const [method, params, expected] of cases) {
    // A new recorder for each row, because the assertion wants exactly one call in `sent`. The
    // method name is passed to `expect` so that a failure tells which row broke.
    const { call, sent } = setUp()
    await call(method, params)
    expect(sent, method).toEqual([expected])
  }
})

test('what is missing is refused before the core is asked', async () => {
  // Some rows lack more than one thing and so fix the order of the checks: `{ role: 'tool' }` has
  // neither session nor content, yet the role is what gets reported. A blank title or payload is
  // refused like a missing one, whereas the table above lets a message with the content ' ' pass.
  const cases: [method: string, params: object, code: string, message: string][] = [
    ['memory.session_set_title', { title: 't', source: 'ai' }, 'INVALID_PARAMS', 'sessionId 必填'],
    ['memory.session_set_title', { sessionId: 's', title: ' ' }, 'INVALID_CONTENT', 'title 必填'],
    ['memory.session_set_title', { sessionId: 's', title: 't' }, 'INVALID_PARAMS', 'source 必填（ai / user）'],
    ['memory.handoff_save', { sessionId: 's', payload: ' ' }, 'INVALID_CONTENT', 'payload 必填'],
    ['memory.handoff_take', { sessionId: ' ' }, 'INVALID_PARAMS', 'sessionId 必填'],
    ['memory.message_append', { role: 'tool' }, 'INVALID_ROLE', '非法 role'],
    ['memory.message_append', { role: 'user', content: '' }, 'INVALID_CONTENT', 'content 必填'],
    ['memory.messages_older', { sessionId: 's' }, 'INVALID_PARAMS', 'beforeId 必填'],
    ['memory.long_add', {}, 'INVALID_CONTENT', 'content 必填'],
    ['memory.project_add', { content: 'x' }, 'INVALID_WORKSPACE', 'workspacePath 必填'],
    [
      'memory.session_create',
      { workspacePath: 'ssh:ann@box:/srv' },
      'INVALID_PARAMS',
      '工作空间路径无法识别：ssh:ann@box:/srv（远端须写成 ssh://user@host/path）',
    ],
  ]
  for (const [method, params, code, message] of cases) {
    const { call, sent } = setUp()
    await expect(call(method, params), method).rejects.toMatchObject({ code, message })
    expect(sent).toEqual([])
  }
  // Having nothing to add or to look for is a success with empty results, and the core is not
  // asked for that either.
  const { call, sent } = setUp()
  expect(await call('memory.long_add_many', { items: [] })).toEqual({ ok: true, results: [] })
  expect(await call('memory.project_recall', {})).toEqual({ ok: true, mode: 'recent', results: [] })
  expect(sent).toEqual([])
})

test('the binding of a session changes only with its stored row', async () => {
  const stored = setUp({ ok: true })
  await stored.call('memory.session_workspace_set', { sessionId: 's', workspacePath: '/srv/app/' })
  await stored.call('memory.session_workspace_set', { sessionId: 's', workspacePath: '' })
  expect(stored.bindings).toEqual([
    ['s', '/srv/app'],
    ['s', ''],
  ])
  // An empty path is stored as null but bound as ''. Deleting the session binds null instead, so
  // the two cases stay distinct in the bindings.
  expect(stored.sent.at(-1)).toEqual(['memory.session_workspace_set', { sessionId: 's', workspacePath: null }])
  await stored.call('memory.session_delete', { sessionId: 's' })
  expect(stored.bindings.at(-1)).toEqual(['s', null])
  // With a core that throws, no binding may be noted at all. A handler that bound first and stored
  // afterwards would leave the session pointing to a folder that its row does not have.
  const failed = setUp(new Error('disk full'))
  await expect(failed.call('memory.session_workspace_set', { sessionId: 's', workspacePath: '/a' })).rejects.toThrow()
  await expect(failed.call('memory.session_delete', { sessionId: 's' })).rejects.toThrow()
  expect(failed.bindings).toEqual([])
})

test('worktrees are shown and remembered as the project they belong to', async () => {
  const repository = tempDir()
  const worktree = join(repository, '.zolvar/worktrees/s1/main')
  mkdirSync(join(repository, '.git'))
  // The URL carries credentials, capitals and the ending .git, and its remote is not called
  // origin. The project is expected to be resolved with host/org/app, so none of that may leak
  // into the identity of the repository.
  writeFileSync(join(repository, '.git/config'), '[core]\n[remote "up"]\n\turl = https://me:pw@Host/Org/App.git\n')

  // The worktree lies inside the repository under .zolvar/worktrees. The list keeps
  // `workspacePath` as stored and adds the project beside it; a session without a workspace gets
  // '' there.
  const list = setUp([
    { id: 's', workspacePath: worktree },
    { id: 't', workspacePath: null },
  ])
  expect(await list.call('memory.sessions_list')).toMatchObject([
    { workspacePath: worktree, workspaceProjectPath: repository },
    { workspaceProjectPath: '' },
  ])
  // Unlike the list, a handoff has its path replaced by that of the repository. When the core has
  // no handoff, its null is passed on unchanged.
  const handoff = setUp({ payload: 'x', workspacePath: worktree })
  expect(await handoff.call('memory.handoff_get', {})).toEqual({ payload: 'x', workspacePath: repository })
  expect(await setUp(null).call('memory.handoff_take', { sessionId: 's' })).toBeNull()

  // One answer serves both calls that adding to a project makes, the resolving and the storing, so
  // it holds the fields of both. The scope project:3 from the first call must turn up in the
  // parameters of the second.
  const project = setUp({ scope: 'project:3', projectId: 3, localMemoryId: 8 })
  const added = await project.call('memory.project_add', { workspacePath: worktree, content: '约定' })
  expect(added).toEqual({ ok: true, localMemoryId: 8, scope: 'project:3', vector: { indexed: false } })
  expect(project.sent).toEqual([
    ['memory.project_resolve', { path: repository, gitOrigin: 'host/org/app' }],
    ['memory.long_add', { content: '约定', source: 'project', scope: 'project:3' }, 120_000],
  ])
  await expect(project.call('memory.project_add', { workspacePath: worktree })).rejects.toMatchObject({
    code: 'INVALID_CONTENT',
  })
})
