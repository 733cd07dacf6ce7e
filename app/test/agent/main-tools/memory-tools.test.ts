/*
 * Checks the tools that search past conversations and memories, fetch single messages and archive
 * memories. The tests fill a core started for them through its RPC methods and write project
 * memory as a file in the workspace. They then call the handlers with a context whose session or
 * workspace path decides what may be found. One test swaps the core for a caller that throws, to
 * see which tools report a failure and which pass it on.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  buildCompletionMessagesFromHistory,
  completionHistoryHelpers,
  loadRecentTurnMessages,
} from '../../../src/agent/context/session-transcript.ts'
import { createMemoryHandlers } from '../../../src/agent/main-tools/memory-tools.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

interface Recalled {
  /**
   * Covers the results of both recall tools, which is why the fields are optional: the
   * conversation search is checked by kind and snippet, the memory search by content. The
   * handlers' results are cast to it, so nothing verifies the shape.
   */
  total: number
  note: string
  results: { kind?: string; id?: number; snippet?: string; content: string }[]
}

test('earlier conversations and memories are found, each in its own place, and wrong ones archived', async () => {
  tempHome()
  await using core = await startCoreGateway()
  const { gateway, dataDir: userDataPath } = core
  const { invokeRpc } = gateway
  const tools = createMemoryHandlers({ gateway, userDataPath })
  const recall = (name: keyof typeof tools, args: object, ctx: object) =>
    tools[name]({ ...args }, ctx) as unknown as Promise<Recalled>

  const [here, elsewhere] = [tempDir(), tempDir()]
  // Opens a new session for every message, so that each can be addressed, limited to or withdrawn
  // on its own.
  const say = async (workspacePath: string, content: string) => {
    const { id } = (await invokeRpc('memory.session_create', { workspacePath })) as { id: string }
    const row = await invokeRpc('memory.message_append', { sessionId: id, role: 'user', content })
    return { id, messageId: (row as { localMsgId: number }).localMsgId }
  }
  const kept = await say(here, 'the lantern is green')
  const taken = await say(here, 'the lantern was withdrawn')
  await say(elsewhere, 'the lantern of another project')
  // Withdrawing a message doesn't hide it from the search: it must still turn up, but marked as
  // "retracted".
  await invokeRpc('memory.messages_delete_turn', { sessionId: taken.id, messageId: [taken.messageId] })

  const query = { query: 'lantern' }
  const found = await recall('session_recall', { ...query, folded: true, limit: 50 }, { workspacePath: here })
  expect(found.results.map(({ kind, snippet }) => [kind, snippet])).toEqual([
    ['message', expect.stringContaining('green')],
    ['retracted', expect.stringContaining('withdrawn')],
  ])
  // The withdrawn message lies in another session of the same workspace, so one hit remains.
  const own = await recall('session_recall', { ...query, scope: 'session' }, { sessionId: kept.id })
  expect(own.total).toBe(1)
  // Without a session or a workspace nothing may leak in from others.
  expect(await recall('session_recall', { ...query, scope: 'session' }, {})).toMatchObject({ total: 0 })
  expect((await recall('session_recall', query, {})).note).toContain('没有绑定工作空间')

  // The two long entries differ in their last character alone, far behind a shared beginning. They
  // are treated as the same memory and the first one stands for both.
  const long = `${'x'.repeat(90)} lantern`
  writeFiles(here, {
    '.zolvar/memory.md': `# 项目记忆\n- Lantern  first\n- other\n- ${long} 1\n- ${long} 2\n* lantern\n`,
  })
  await invokeRpc('memory.long_add', { content: 'lantern first', scope: 'global' })
  const memories = await recall('memory_recall', query, { worktreePath: here })
  // The project's entries come before the global one, with double spaces collapsed. "lantern
  // first" appears twice because a project entry and a global one aren't merged, even if they
  // differ only in case.
  expect(memories.results.map(({ content }) => content)).toEqual(['Lantern first', `${long} 1`, 'lantern first'])
  // No entry contains this character, so the whole project list comes back instead of nothing. It
  // has three entries: "Lantern first", "other" and one for the long pair; the line with "*" isn't
  // counted.
  expect(await recall('memory_recall', { query: '锁', scope: 'project' }, { workspacePath: here })).toMatchObject({
    total: 3,
  })
  expect(await recall('memory_recall', { ...query, scope: 'project' }, {})).toMatchObject({ total: 0 })

  // The last result is the global memory, which was saved through the core and so has an id to
  // archive.
  const { id } = memories.results.at(-1)!
  // Values that can't be ids are dropped before counting, so four given values make one request.
  const forgotten = await tools.memory_forget({ memoryIds: [id, 'x', -1, 0] }, {})
  expect(forgotten).toMatchObject({ ok: true, archived: [id], requested: 1 })
  expect(await recall('memory_recall', { ...query, scope: 'global' }, {})).toMatchObject({ total: 0 })
})

test('among hundreds of project memories, a question in plain words finds the one that answers it', async () => {
  tempHome()
  await using core = await startCoreGateway()
  const { gateway, dataDir: userDataPath } = core
  const workspacePath = tempDir()
  const others = Array.from({ length: 150 }, (_, n) => `- the module ${n} owns the table t${n}`)
  const telling = ['部署命令是 make ship', 'the staging server listens on port 4711'].map((entry) => `- ${entry}`)
  writeFiles(workspacePath, { '.zolvar/memory.md': [...others, ...telling].join('\n') })
  await gateway.invokeRpc('memory.long_add', { content: 'the user wants short answers' })
  const tools = createMemoryHandlers({ gateway, userDataPath })
  const recall = async (query: string) => {
    const { results } = (await tools.memory_recall({ query }, { workspacePath })) as unknown as Recalled
    return results.map(({ content }) => content)
  }
  // The question and the entry share just the word 部署 and no spaces separate it, so splitting at
  // spaces wouldn't find it. The unrelated modules must stay out.
  expect(await recall('怎么部署这个项目')).toEqual(['部署命令是 make ship'])
  // All 150 module lines share "the" with the question, while the answer is the last line of the
  // file. It must make it into the seven project entries that are returned, and these keep the
  // order of the file: modules 0 to 5, then the port. The global memory follows.
  expect(await recall('which port does the server use'), 'the newest first').toEqual([
    ...[...others.slice(0, 6), telling[1]!].map((entry) => entry.slice('- '.length)),
    'the user wants short answers',
  ])
  expect((await recall('the answers that the user wants')).at(-1)).toBe('the user wants short answers')

  // The copy has no memory file of its own; the entry must come from the project around it, as the
  // source shows.
  const copy = join(workspacePath, '.zolvar/worktrees/sess-1/main')
  writeFiles(copy, { 'a.ts': '' })
  const inCopy = await tools.memory_recall({ query: 'staging', scope: 'project' }, { workspacePath: copy })
  expect(inCopy).toMatchObject({ results: [{ source: join(workspacePath, '.zolvar/memory.md') }] })
})

test('missing arguments and a failing core are named', async () => {
  const invokeRpc = async () => {
    throw new Error('core down')
  }
  const tools = createMemoryHandlers({ gateway: { invokeRpc }, userDataPath: '' })
  expect(await tools.session_recall({ query: ' ' }, {})).toEqual({ error: 'query 必填' })
  expect(await tools.memory_forget({ memoryIds: [] }, {})).toEqual({
    error: 'memoryIds 必填（来自 memory_recall 的结果）',
  })
  // A single memoryId is accepted as well. With the core down, forgetting reports that nothing was
  // archived, whereas recalling below rejects with the core's own error.
  expect(await tools.memory_forget({ memoryId: 3 }, {})).toMatchObject({ ok: false, archived: [], requested: 1 })
  await expect(tools.memory_recall({ query: 'q' }, { workspacePath: '/ws' })).rejects.toThrow('core down')
})

test('a message that a request carries only in part can be had whole, such as a translation that is to be saved', async () => {
  tempHome()
  await using core = await startCoreGateway()
  const { gateway, dataDir: userDataPath } = core
  const { invokeRpc } = gateway
  const tools = createMemoryHandlers({ gateway, userDataPath })
  // Long enough that the request carries it shortened, with a messageId in the text that remains.
  // The short first message goes out whole and has no such id.
  const chapter = Array.from({ length: 900 }, (_, i) => `第${i}段：老灯塔看守人久久地望着大海。`).join('\n')
  const [{ id: sessionId }, { id: other }] = [
    await invokeRpc('memory.session_create', {}),
    await invokeRpc('memory.session_create', {}),
  ]
  const say = (role: 'user' | 'assistant', content: string) =>
    invokeRpc('memory.message_append', { sessionId, role, content })
  await say('user', 'translate chapter 12')
  await say('assistant', chapter)
  await say('user', `and this one: ${chapter}${chapter}`)

  const history = await loadRecentTurnMessages(gateway, sessionId)
  const request = buildCompletionMessagesFromHistory(history, '', null, false, completionHistoryHelpers())
  // Takes the ids from the request text, as a model would have to, so they arrive as strings of
  // digits. Messages without an id drop out, which leaves two calls.
  const wholeTexts = request
    .flatMap(({ content }) => /messageId=(\d+)/.exec(String(content))?.[1] ?? [])
    .map((messageId) => tools.session_recall({ messageId }, { sessionId }))
  expect(await Promise.all(wholeTexts)).toMatchObject([
    { data: chapter },
    { data: `and this one: ${chapter}${chapter}` },
  ])

  // A messageId of 0 counts as not given, so the query is used. Otherwise this would end in a
  // lookup of a message that doesn't exist.
  const query = { query: 'translate chapter', scope: 'session', messageId: 0 }
  const found = await tools.session_recall(query, { sessionId })
  expect(found).toMatchObject({ results: [{ messageId: history[0]!.id }] })
  // An id alone isn't enough: the message belongs to the first session, and asking from another
  // one must give an error.
  expect(await tools.session_recall({ messageId: history[1]!.id }, { sessionId: other })).toHaveProperty('error')
})
