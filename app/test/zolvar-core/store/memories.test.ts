/*
 * Runs the memory methods on a real ledger with a made-up embedding, so that the score of each
 * recall can be foreseen. A text goes from being added, with or without a vector, through recall
 * by meaning or by words, to being forgotten, aged or indexed anew. Projects get their scope here
 * as well, from a path or a git origin. The tests build up state step by step, so the order of the
 * calls matters within each of them.
 */
import { expect, test, vi } from 'vitest'
import { openStore } from '../../../src/zolvar-core/store/open.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { openLedger } from './ledger.ts'

/** Texts about fruit and texts about anything else lie at a right angle. */
const vectorOf = (text: string) => (/苹果|水果|梨/.test(text) ? [3, 0] : [0, 2])

test('memories are found by meaning, and by their words when vectors fail', async () => {
  // Records each text handed to the embedding, which shows what leaves the ledger for it.
  const embedded: string[] = []
  let fails = false
  let model = 'a@2'
  const { call, logged, session } = await openLedger({
    embeddingModel: () => model,
    async embed(texts) {
      if (fails) throw new Error('服务没有回答')
      embedded.push(...texts)
      return texts.map(vectorOf)
    },
  })
  expect((await call('memory.long_recall', { query: '水果' })).mode).toBe('none')
  expect(embedded).toEqual([]) // nothing to compare with

  // Five items give three rows: the empty one is skipped, and the repeated one answers with the id
  // of the first. The secret is stored but gets no vector.
  const { results: added } = await call('memory.long_add_many', {
    items: [
      { content: '用户爱吃苹果' },
      { content: '代码用两个空格缩进', importance: 9 },
      { content: '保险箱密码在抽屉里', kind: 'secret' },
      { content: '' },
      { content: '用户爱吃苹果' },
    ],
    sessionId: session.id,
  })
  expect(added).toMatchObject([
    { vector: { indexed: true } },
    { vector: { indexed: true } },
    { vector: { indexed: false } },
    { skipped: true },
    { duplicate: true, localMemoryId: added[0]!.localMemoryId },
  ])
  expect(embedded).not.toContain('保险箱密码在抽屉里')

  // Flattens an answer to its mode followed by "content score" strings, so that one comparison
  // covers mode, order and score.
  const recall = async (query: string) => {
    const { mode, results } = await call('memory.long_recall', { query })
    return [mode, ...results.map(({ content, injectScore }) => `${content} ${injectScore?.toFixed(2)}`)]
  }
  // Query and memory both have the vector [3, 0]. The score is 1.00 and not the bare product 9, so
  // length does not count.
  expect(await recall('哪些水果')).toEqual(['semantic', '用户爱吃苹果 1.00'])
  // The query has the vector [0, 2], like the text about indentation, which therefore scores 1.00.
  // The secret has no vector and is found because the query stands in it.
  expect(await recall('保险箱')).toEqual(['semantic', '保险箱密码在抽屉里 1.00', '代码用两个空格缩进 1.00'])
  fails = true
  // Each memory contains one of the two words, hence 0.50.
  expect(await recall('苹果 缩进')).toEqual(['keyword', '代码用两个空格缩进 0.50', '用户爱吃苹果 0.50'])
  expect(logged).toHaveLength(1)
  // A failed embedding does not fail the save; the memory only stays without a vector until a
  // reindex.
  const saved = await call('memory.long_add', { content: '断网时记下的梨' })
  expect(saved.vector).toEqual({ indexed: false })
  expect((await recall(' '))[0]).toBe('recent')

  // Vectors of another model are worth nothing until they are made anew.
  fails = false
  // The stored vectors were made under 'a@2'. No memory contains the word 水果 itself, so recall has
  // nothing left to go by.
  model = 'b@2'
  expect((await recall('水果'))[0]).toBe('none')
  // Three of the four memories are indexed: apple, indentation and pear. The secret is passed over
  // here too.
  expect(await call('memory.long_reindex', { limit: 10 })).toEqual({ indexed: 3 })
  expect(await recall('水果')).toEqual(['semantic', '断网时记下的梨 1.00', '用户爱吃苹果 1.00'])

  // The three memories added with this session id go, the secret among them. The pear was saved
  // without a session and stays.
  expect(await call('memory.long_forget_session', { sessionId: session.id })).toEqual({ archived: 3 })
  expect(await recall('水果')).toEqual(['semantic', '断网时记下的梨 1.00'])
  expect(await call('memory.long_forgotten', {})).toHaveLength(3)
})

test('unused memories lose importance and leave recall; used, expired and foreign ones are kept apart', async () => {
  // Only `Date` is faked; real timers and promises keep running, so awaited calls still finish.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { call } = await openLedger()
  const days = (n: number) => vi.advanceTimersByTime(n * 86_400_000)
  await call('memory.long_add', { content: '没人再问的事' })
  await call('memory.long_add', { content: '常用的约定' })
  // Expires after one day, long before the first round ends on day 100.
  await call('memory.long_add', { content: '明天过期', expiresAt: Date.now() + 86_400_000 })
  await call('memory.long_add', { content: '项目里的约定', scope: 'project:1' })
  // In each round the recall comes before the decay, so the used memory has just been asked for
  // when ages are judged. The other one reaches 300 days unused, past both limits.
  for (let round = 0; round < 3; round++) {
    days(100)
    await call('memory.long_recall', { query: '常用的约定' })
    await call('memory.long_decay', { staleDays: 90, archiveDays: 200 })
  }
  expect(await call('memory.long_recent', {})).toMatchObject([{ content: '常用的约定', importance: 3 }])
  // A second pass at the same moment changes nothing more.
  expect(await call('memory.long_decay', {})).toEqual({ aged: 0, archived: 0 })
  expect(await call('memory.long_forgotten', {}), 'archived for their age').toEqual([])
})

test('a project keeps its memories when its repository moves', async () => {
  const { call } = await openLedger()
  // The path is looked up first by itself; the origin helps when the path is unknown.
  const resolve = (path: string, gitOrigin: string | null) => call('memory.project_resolve', { path, gitOrigin })
  const project = { scope: 'project:1', projectId: 1, rootPath: '/srv/app' }
  expect(await resolve('/srv/app', null)).toEqual({ ...project, aliased: false })
  // A trailing slash makes no other path. This call also teaches project 1 its origin, which the
  // next one needs.
  expect(await resolve('/srv/app/', 'host/app')).toEqual({ ...project, aliased: false })
  // The new path is unknown but the origin is not, so it becomes an alias while `rootPath` stays.
  expect(await resolve('/home/app', 'host/app')).toEqual({ ...project, aliased: true })
  expect(await resolve('/home/app', null)).toEqual({ ...project, aliased: true })
  // Neither path nor origin is known, so a second project is made. The alias added next takes the
  // path away from it.
  expect((await resolve('/home/other', null)).projectId).toBe(2)
  await call('memory.project_alias_add', { projectId: 1, path: '/home/other' })
  expect((await resolve('/home/other', null)).projectId).toBe(1)
  expect((await call('memory.project_list', {})).at(-1)).toMatchObject({ id: 1, gitOrigin: 'host/app', aliases: 2 })
})

test('a vector that comes after the data folder has changed goes to no memory of the new ledger', async () => {
  const [old, next] = [openStore(tempDir()), openStore(tempDir())]
  // `getStore` reads this variable on each call, so assigning it switches the ledger in the middle
  // of a running `long_add`.
  let store = old
  const { call } = await openLedger({
    getStore: () => store,
    async embed(texts) {
      store = next
      // A secret is not embedded; any other kind would call this function again without end. The
      // row gives the late vector a memory in the new ledger that it could wrongly land on.
      await call('memory.long_add', { content: 'of the new ledger', kind: 'secret' })
      return texts.map(vectorOf)
    },
  })
  expect(await call('memory.long_add', { content: '苹果' })).toMatchObject({ vector: { indexed: false } })
  expect(await call('memory.long_vector_status', {})).toMatchObject({ total: 1, indexed: 0 })
  for (const opened of [old, next]) opened.close()
})
