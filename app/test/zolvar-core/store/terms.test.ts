/*
 * Checks that search matches the literal text of messages in Chinese, code and mixed scripts, and
 * that excerpts are cut cleanly. The first test goes through the ledger's search, the second calls
 * `literalExcerpt` directly.
 */
import { expect, test } from 'vitest'
import { literalExcerpt } from '../../../src/zolvar-core/store/terms.ts'
import { openLedger } from './ledger.ts'

test('messages are found by what literally stands in them', async () => {
  const { call, session } = await openLedger()
  const texts = {
    zh: '昨天把数据库迁移到了新的服务器，登录正常',
    code: 'call getConfigValue("a") in app_config_load.ts, see ÉCOLE',
    mixed: '用GPU跑一遍',
    novel: 'Never translate names: it is Martha’s house, „Größe“ stays',
    meta: '【Zadizediva】{"inputText":"秘密字段"}\n正文',
  }
  for (const content of Object.values(texts))
    await call('memory.message_append', { sessionId: session.id, role: 'user', content })

  // All words of a query must occur, so 登录 没有 finds nothing. Order counts within a word: 录登 has
  // the right characters the wrong way round. Case and the shape of quotation marks do not matter.
  const cases: [query: string, expected: (keyof typeof texts)[]][] = [
    ['迁移', ['zh']],
    ['常', ['zh']],
    ['登录 数据库', ['zh']],
    ['登录 没有', []],
    ['录登', []],
    ['GETCONFIG', ['code']],
    ['ConfigValue("a")', ['code']],
    ['config_load', ['code']],
    ['école', ['code']],
    ['GPU', ['mixed']],
    ['用gpu跑', ['mixed']],
    ["martha's", ['novel']],
    ['"never translate names"', ['novel']],
    ['“größe”', ['novel']],
    ['秘密', []],
    ['正文', ['meta']],
    ['" OR *', []],
    ['？！', []],
  ]
  for (const [query, expected] of cases) {
    const { results } = await call('memory.messages_search', { query, snippetChars: 2000 })
    // Only `meta` has a second line. Its first line is metadata, which can neither be found nor
    // appear in a snippet.
    const bodies = expected.map((key) => texts[key].split('\n').at(-1))
    expect(
      results.map(({ snippet }) => snippet),
      query,
    ).toEqual(bodies)
  }
})

test('an excerpt lies around the place found and keeps whole characters', () => {
  // Each emoji takes two UTF-16 units. With 21 units and a target of two, 19 are left for the
  // surroundings, an odd number that invites cutting a pair in half.
  const text = `${'😀'.repeat(50)}目标${'😀'.repeat(50)}`
  const excerpt = literalExcerpt(text, '目标', 21)!
  expect(excerpt).toContain('目标')
  expect(excerpt.length).toBeLessThanOrEqual(21)
  // False if a lone half of a pair stood at either end.
  expect(excerpt.isWellFormed()).toBe(true)
  // One missing word is enough for null, as in the search.
  expect(literalExcerpt(text, '目标 无', 21)).toBeNull()
})
