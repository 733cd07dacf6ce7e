/*
 * Checks the rules behind the session list and the loading of a chat without opening a window.
 * Titles, load modes and page alignment are tables of independent cases. The cache and folder
 * tests are sequences instead, where a step relies on what the earlier ones left behind: entries
 * in the cache module, or the folder order kept in a stubbed local storage. Their steps therefore
 * cannot be reordered.
 */
import { expect, test, vi } from 'vitest'
import type { MessageRow } from '../../../src/foundation/core-client/core-protocol.ts'
import { packMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import {
  groupSessionsByWorkspace,
  type ListedSession,
  sortHistoryFolderGroups,
} from '../../../src/renderer/sessions/list/history-folders.ts'
import { sessionListTitle } from '../../../src/renderer/sessions/list/session-title.ts'
import { type ChatLoadFacts, resolveChatLoadMode } from '../../../src/renderer/sessions/load-session.ts'
import * as cache from '../../../src/renderer/sessions/message-cache.ts'
import { alignRowsToTurnStart } from '../../../src/renderer/sessions/message-pages.ts'

const asked = (text: string, meta: object) => packMessageMeta(text, meta, { role: 'user' })

// '新对话' counts as no title and gives way to the preview; with neither, the result is '对话'. Blanks
// are collapsed and the text is cut after its first sentence, but the dot in '.env' does not end
// one. The limit is 48 characters counted as code points: 60 emoji become 48, where counting
// UTF-16 units would leave 24.
test.for([
  [{ title: '新对话', preview: '修一下登录。再跑测试' }, '修一下登录。'],
  [{ title: '', preview: '' }, '对话'],
  [{ title: '\n First   one. Second.' }, 'First one.'],
  [{ title: '.env is wrong. Fix it' }, '.env is wrong. Fix it'],
  [{ title: '😀'.repeat(60) }, '😀'.repeat(48)],
  [{ preview: asked('body', { trigger: { kind: 'schedule', planName: '日报' } }) }, '日报'],
  [{ preview: asked('', { inputText: 'typed' }) }, 'typed'],
  [{ preview: '【Zadizediva】{broken' }, '对话'],
  [{ preview: '[计划 · 周报]\n周报 · 定时触发\n来源 peerId：7\n汇总数据' }, '汇总数据'],
  [{ preview: '[计划 · 周报]\n【甲 的回复】' }, '[计划 · 周报] 【甲 的回复】'],
] as const)('the list title of %j', ([session, title]) => {
  expect(sessionListTitle(session)).toBe(title)
})

// A row names the facts that differ from all false. A stale cache or diverged rows win over what
// is at hand. A forced refresh reloads a view that owns its rows, unless a run is active; for a
// cached session with an active run it turns 'cache' into 'cache-diverged'.
test.for<[Partial<ChatLoadFacts>, string]>([
  [{ cacheStale: true, viewOwns: true, activeRun: true }, 'fresh'],
  [{ diverged: true, cached: true }, 'fresh'],
  [{ viewOwns: true, forceRefresh: true }, 'fresh'],
  [{ viewOwns: true, forceRefresh: true, activeRun: true }, 'view'],
  [{ viewOwns: true, cached: true }, 'view'],
  [{}, 'fresh'],
  [{ cached: true, activeRun: true, forceRefresh: true }, 'cache-diverged'],
  [{ cached: true, activeRun: true }, 'cache'],
])('the load mode for %j', ([facts, mode]) => {
  const none = {
    forceRefresh: false,
    activeRun: false,
    cacheStale: false,
    cached: false,
    diverged: false,
    viewOwns: false,
  }
  expect(resolveChatLoadMode({ ...none, ...facts })).toBe(mode)
})

// `questions` holds the ids of the user rows, and the page starts as the last 32 rows. With 200
// rows that is 169 to 200, so a question at 169 needs no read, while one at 160 takes one read and
// the surplus before it is cut off. With 732 rows the page starts at 701, and five reads of 100
// reach 201, where the search stops without finding a question.
test.for([
  { why: 'a page that starts a turn', count: 200, questions: [169], first: 169, exhausted: false, reads: 0 },
  { why: 'only the start of its turn', count: 200, questions: [100, 160], first: 160, exhausted: false, reads: 1 },
  { why: 'earlier turns of a short batch', count: 60, questions: [1, 20], first: 20, exhausted: false, reads: 1 },
  { why: 'the first turn', count: 60, questions: [1], first: 1, exhausted: true, reads: 1 },
  { why: 'a turn without end', count: 732, questions: [1], first: 201, exhausted: false, reads: 5 },
])('aligning a page: $why', async ({ count, questions, first, exhausted, reads }) => {
  const ledger = Array.from({ length: count }, (_, at): MessageRow => {
    const role = questions.includes(at + 1) ? 'user' : 'assistant'
    return { id: at + 1, sessionId: 's', role, content: '', reasoning: null, createdAt: 0 }
  })
  // Returns up to `limit` rows that come just before `beforeId`, oldest first. Ids count from 1,
  // so id n sits at index n - 1.
  const readOlder = vi.fn(async (beforeId: number, limit: number) => ledger.slice(0, beforeId - 1).slice(-limit))
  const page = await alignRowsToTurnStart({ rows: ledger.slice(-32), exhausted: false }, readOlder)
  expect(page).toEqual({ rows: ledger.slice(first - 1), exhausted })
  expect(readOlder).toHaveBeenCalledTimes(reads)
})

test('the cache hands out copies, drops the least used window, and keeps a stale session stale', () => {
  const window = [{ role: 'user' as const, content: 'hi', meta: { inputText: 'hi' } }]
  for (let n = 0; n < 16; n++) cache.saveSessionMessageCache(`s${n}`, window)
  // This read does two things: it makes s0 the most recently used entry, and it changes the
  // returned object, which must not reach the cache.
  cache.getSessionMessageCache('s0')![0]!.meta!.inputText = 'changed'
  // The seventeenth session exceeds the room for sixteen. As s0 was just read, s1 is the one to
  // go.
  cache.saveSessionMessageCache('s16', window)
  expect(cache.getSessionMessageCache('s0')).toEqual([{ role: 'user', content: 'hi', meta: { inputText: 'hi' } }])
  expect([cache.getSessionMessageCache('s1'), cache.isSessionMessageCacheStale('s1')]).toEqual([null, false])

  cache.invalidateSessionMessageCache('s0')
  // An update does not revive an invalidated session: it stays without rows and marked stale,
  // unlike s1, which was merely dropped.
  cache.updateSessionMessageCache('s0', window)
  expect([cache.getSessionMessageCache('s0'), cache.isSessionMessageCacheStale('s0')]).toEqual([null, true])
})

test('sessions are grouped by project, and folders keep their places with the unbound one last', () => {
  // Shared by the three calls below, so the order found by one is the starting point of the next.
  const stored = new Map<string, string>()
  vi.stubGlobal('window', {
    localStorage: { getItem: (key: string) => stored.get(key), setItem: stored.set.bind(stored) },
  })
  const foldersOf = (...paths: string[]) =>
    sortHistoryFolderGroups(
      groupSessionsByWorkspace(paths.map((path) => ({ id: path, workspaceProjectPath: path }) as ListedSession)),
    ).map(({ key, sessions }) => `${key} ${sessions.length}`)

  // Both spellings of the drive path meet in 'd:/b', and a trailing slash is dropped, though '/'
  // itself stays. Remote paths keep their case, so A and a are two folders. The unbound group
  // comes last although it was given first.
  expect(foldersOf('', 'D:\\B\\', 'd:/b', '/', 'ssh://u@h/A/', 'ssh://u@h/A', 'ssh://u@h/a')).toEqual([
    'd:/b 2',
    '/ 1',
    'ssh://u@h/A 2',
    'ssh://u@h/a 1',
    ' 1',
  ])
  expect(foldersOf('/new', '', 'ssh://u@h/a', 'd:/b')).toEqual(['d:/b 1', 'ssh://u@h/a 1', '/new 1', ' 1'])
  // '/' was missing from the previous call and has lost its place, so it now comes after '/new'.
  expect(foldersOf('/', '/new')).toEqual(['/new 1', '/ 1'])
})
