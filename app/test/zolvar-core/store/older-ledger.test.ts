/*
 * Builds ledger files as earlier code would have left them, opens them with `openStore` and checks
 * that old rows survive and deleted ones are really gone. The first test applies only the first
 * migration, the second applies them all by hand. In both the older handle is closed before the
 * store opens the same file.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { openDatabase } from '../../../src/zolvar-core/store/database.ts'
import { MIGRATIONS, openStore } from '../../../src/zolvar-core/store/open.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a ledger of the first version keeps its messages and snapshots, and no message id is ever given twice', async () => {
  const folder = tempDir()
  const first = openDatabase(join(folder, 'ledger.sqlite'), MIGRATIONS.slice(0, 1))
  // Message 7 is deleted again, so the highest id present is 3 while the highest ever given is 7.
  for (const sql of [
    `INSERT INTO sessions (id, title, titleSource, projectPath, createdAt, updatedAt) VALUES ('s', '', 'ai', '', 1, 1)`,
    `INSERT INTO messages VALUES (3, 's', 'user', 1, '旧问题', NULL), (7, 's', 'assistant', 2, 'gone', NULL)`,
    'DELETE FROM messages WHERE id = 7',
    `INSERT INTO snapshots (createdAt, sessionId, systemText, messagesJson) VALUES (1, 's', 'rules', '[1]')`,
  ])
    first.prepareWrite(sql).run()
  first.close()

  const { messages, sessions, snapshots, close } = openStore(folder)
  onTestFinished(close)
  const append = (sessionId: string) => messages.append({ sessionId, role: 'assistant', content: 'new' })
  expect(await messages.search({ query: '问题', limit: 5, snippetChars: 20 })).toMatchObject([{ snippet: '旧问题' }])
  expect(snapshots.get(1)).toMatchObject({ systemText: 'rules', messagesJson: '[1]' })
  // 8 and not 4: numbering goes on after the highest id ever given, even across the migrations.
  // The same holds below after a withdrawn turn and a removed session.
  expect(append('s')).toBe(8)
  messages.removeTurn('s', [8], 0)
  expect(append('s')).toBe(9)
  expect(messages.recent('s', 5).map(({ id }) => id)).toEqual([3, 9])
  sessions.remove('s')
  expect(append(sessions.create({}).id)).toBe(10)
})

test('a ledger gives up the text and the place of deleted sessions, also one that was made before it could', async () => {
  const folder = tempDir()
  const file = join(folder, 'ledger.sqlite')
  const older = new DatabaseSync(file)
  for (const sql of MIGRATIONS) older.exec(sql)
  // Running the migrations by hand does not record them; without this number they would count as
  // still to be applied.
  older.exec(`PRAGMA user_version = ${MIGRATIONS.length}`)
  older.close()

  const { messages, sessions, forgetDeleted, close } = openStore(folder)
  onTestFinished(close)
  forgetDeleted()
  const ids = Array.from({ length: 20 }, (_, i) => sessions.create({ title: `Geheimnis ${i}` }).id)
  // Each message has 200,000 characters, about 4 MB in all. The single session kept at the end
  // fits well below the 500,000 bytes allowed.
  for (const sessionId of ids) messages.append({ sessionId, role: 'user', content: 'Geheimnis '.repeat(20_000) })
  expect(statSync(file).size).toBeGreaterThan(1_000_000)
  for (const sessionId of ids.slice(1)) sessions.remove(sessionId)
  // latin1 maps each byte to one character, so `length` is the file size and the pattern can
  // search binary pages.
  const left = readFileSync(file, 'latin1')
  expect(left.length).toBeLessThan(500_000)
  // Only titles have a number after the word, so the message text cannot match.
  expect(left.match(/Geheimnis \d+/g)).toEqual(['Geheimnis 0'])
  // The write-ahead log must be empty too, or deleted text could still be read there.
  expect(statSync(`${file}-wal`).size).toBe(0)
})
