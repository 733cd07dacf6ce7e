// The session ledger: how fast messages are put on record, and found again among many.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { openStore } from '../../src/zolvar-core/store/open.ts'
import { literalQuery } from '../../src/zolvar-core/store/terms.ts'
import type { BenchRow } from '../bench.ts'
import { timesFloor } from '../bench-report.ts'
import { medianTime } from '../measure.ts'

/**
 * messageOf picks from this list with a remainder of 8, so it must keep at least eight entries, or
 * some messages would contain the word undefined.
 */
const SUBJECTS = ['登录失败', '数据库迁移', '前端构建', '接口超时', '权限检查', '日志轮转', '单元测试', '内存占用']
/**
 * The text depends on i alone, so the ledger and the plain table get the same messages. Message
 * 996 names module996 and handleRequest17, and 权限检查 twice, since 996 % 8 and (996 >> 3) % 8 are
 * both 4. Among 100,000 messages module996 comes up in 100, which makes it the rare word of the
 * second search.
 */
const messageOf = (i: number) =>
  `第 ${i} 条：请检查${SUBJECTS[i % 8]}的原因，再看 module${i % 997}.ts 里的 handleRequest${i % 89} 是否处理了` +
  `${SUBJECTS[(i >> 3) % 8]}，最后把结论写进 notes/${i % 31}.md，并说明还有哪些地方可能受到影响。`

function openLedger() {
  const folder = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  const store = openStore(folder)
  const { id: sessionId } = store.sessions.create({})
  return {
    file: path.join(folder, 'ledger.sqlite'),
    search: (query: string) => store.messages.search({ query, limit: 20, snippetChars: 240 }),
    append(from: number, count: number) {
      for (let i = from; i < from + count; i++)
        store.messages.append({ sessionId, role: i % 2 ? 'assistant' : 'user', content: messageOf(i) })
    },
    // The store is closed before its folder is removed. A caller holds the ledger with using, so
    // this also runs when a measurement throws.
    [Symbol.dispose]() {
      store.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

function searchRow(name: string, query: string): BenchRow {
  return {
    name,
    unit: 'ms',
    floor: 'bare full-text query',
    async measure() {
      using ledger = openLedger()
      // Filling the ledger stays outside both timings.
      ledger.append(0, 100_000)
      const value = await medianTime(50, () => ledger.search(query))
      // A second connection to the file that the store still has open, so both queries run over
      // the same rows.
      const db = new DatabaseSync(ledger.file)
      const bare = db.prepare('SELECT rowid FROM messageTerms WHERE messageTerms MATCH ? ORDER BY rowid DESC LIMIT 20')
      // literalQuery runs inside the timed function, so its cost counts towards the floor too.
      const floor = await medianTime(50, () => bare.all(literalQuery(query)))
      db.close()
      return { value, floor }
    },
  }
}

export const rows: BenchRow[] = [
  {
    name: 'messages put on record',
    unit: '/s',
    floor: 'plain inserts, equally durable',
    goal: timesFloor(2),
    async measure() {
      const batch = 5000
      using ledger = openLedger()
      // Each run appends the same 5000 texts again, so the ledger grows from run to run, as the
      // plain table does below.
      const time = await medianTime(5, () => ledger.append(0, batch))
      // The plain database lies in the ledger's folder and goes with it on disposal, so it has to
      // be closed before measure returns.
      const db = new DatabaseSync(`${ledger.file}.plain`)
      db.exec(
        'PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; CREATE TABLE plain (id INTEGER PRIMARY KEY, text)',
      )
      const insert = db.prepare('INSERT INTO plain (text) VALUES (?)')
      const plainTime = await medianTime(5, () => {
        // There is no transaction around the loop, so SQLite commits each insert by itself.
        for (let i = 0; i < batch; i++) insert.run(messageOf(i))
      })
      db.close()
      // The times are in milliseconds: a batch of 5000 in 250 ms gives 20,000 a second.
      return { value: (batch / time) * 1000, floor: (batch / plainTime) * 1000 }
    },
  },
  searchRow('a Chinese word of two characters among 100,000 messages', '迁移'),
  searchRow('two words, one of them rare, among 100,000 messages', 'module996 权限'),
]
