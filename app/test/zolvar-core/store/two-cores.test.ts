// Real cores on one data directory: started at once, both writing, one of them killed.
import { copyFileSync, readdirSync, readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { startRealCore } from '../../fixtures/agent/real-core.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('two cores share a ledger, and a killed one loses no message that it had acknowledged', async () => {
  const dataDir = tempDir()
  const env = { ZOLVAR_DATA_DIR: dataDir }
  // Started together on an empty folder, so neither core finds a finished database.
  const [doomed, survivor] = await Promise.all([startRealCore({ env }), startRealCore({ env })])
  onTestFinished(doomed.stop)
  onTestFinished(survivor.stop)
  // Both create the database.
  const [session] = await Promise.all([
    doomed.bridge.invoke('memory.session_create', { workspacePath: '/srv/app' }),
    survivor.bridge.invoke('memory.sessions_list', {}),
  ])
  // The value is sent to a core as key and header, and must not turn up in any file at the end.
  const secret = 'sk-never-on-disk'
  await survivor.bridge.invoke('core.configure', {
    data_dir: dataDir,
    llm: { apiKey: secret, headers: { authorization: secret } },
    embedding: { apiKey: secret, disabled: true },
  })

  // Filled only once a core has answered, so it holds exactly the messages that were confirmed.
  const acknowledged = new Map<number, string>()
  const append = async (core: typeof doomed, content: string) => {
    const { localMsgId } = await core.bridge.invoke('memory.message_append', {
      sessionId: session.id,
      role: 'user',
      content,
    })
    acknowledged.set(localMsgId, content)
  }
  const texts = Array.from({ length: 400 }, (_, i) => `第 ${i} 条：检查登录失败的原因`)
  // All 800 writes are sent without waiting, so both cores write to the same file at the same
  // time.
  const dying = texts.map((text) => append(doomed, `甲 ${text}`))
  const surviving = texts.map((text) => append(survivor, `乙 ${text}`))
  // Waits for one answer, so the doomed core has confirmed something before it dies while others
  // may still be under way.
  await dying[20]
  process.kill(doomed.pid(), 'SIGKILL')
  // Calls to the killed core may reject, hence `allSettled`. Those of the survivor must all
  // succeed, even though the other died while writing.
  await Promise.all([Promise.allSettled(dying), ...surviving])

  const rows = await survivor.bridge.invoke('memory.messages_after', { limit: 1000 })
  const stored = new Map(rows.map(({ id, content }) => [id, content]))
  // More than 400 means all of the survivor's messages and at least one of the killed core's.
  expect(acknowledged.size).toBeGreaterThan(texts.length)
  // Checked in one direction only: a message may have been stored although its answer never
  // arrived.
  for (const [id, content] of acknowledged) expect(stored.get(id)).toBe(content)

  const found = await survivor.bridge.invoke('memory.messages_search', {
    query: '失败',
    workspacePath: '/srv/app',
    limit: 100,
  })
  expect(found.results).toHaveLength(100)
  process.kill(survivor.pid(), 'SIGTERM')
  // The process has to be gone before the file is opened and checked from here.
  await expect.poll(() => survivor.bridge.isReady()).toBe(false)

  const db = new DatabaseSync(join(dataDir, 'ledger.sqlite'))
  expect(db.prepare('PRAGMA integrity_check').get()).toEqual({ integrity_check: 'ok' })
  db.close()
  // Reads the raw bytes of every file below the folder, so logs and side files are covered as well
  // as the database.
  for (const name of readdirSync(dataDir, { recursive: true, withFileTypes: true }))
    if (name.isFile()) expect(readFileSync(join(name.parentPath, name.name)).includes(secret)).toBe(false)
})

test.for(['while the core runs', 'after the core was killed'])(
  'a backup that is put in place %s is whole',
  async (when) => {
    const dataDir = tempDir()
    const ledger = join(dataDir, 'ledger.sqlite')
    const backup = join(dataDir, 'backup')
    // Starts a core on the same folder each time. `core.stop` is registered for the end of the
    // test, also for cores that the test stops itself.
    const start = async () => {
      const core = await startRealCore({ env: { ZOLVAR_DATA_DIR: dataDir } })
      onTestFinished(core.stop)
      // Creates one session with 20 long messages, so the three titles added before the swap give
      // 60 messages.
      const add = async (title: string) => {
        const { id: sessionId } = await core.bridge.invoke('memory.session_create', { title })
        for (let i = 0; i < 20; i++)
          await core.bridge.invoke('memory.message_append', {
            sessionId,
            role: 'user',
            content: `${title} `.repeat(3000),
          })
      }
      const titles = async () => (await core.bridge.invoke('memory.sessions_list', {})).map(({ title }) => title)
      return { ...core, add, titles }
    }
    const before = await start()
    await before.add('old')
    await before.stop()
    // Copied while no core runs, so the one file is complete. It knows 'old' but not 'newer' or
    // 'newest'.
    copyFileSync(ledger, backup)
    const between = await start()
    await between.add('newer')
    await between.stop()

    const running = await start()
    await running.add('newest')
    if (when.startsWith('after')) {
      process.kill(running.pid(), 'SIGKILL')
      // Waits until the killed core is really gone, so that the rename happens with no process
      // using the ledger.
      await expect.poll(() => running.bridge.isReady()).toBe(false)
    }
    // Swaps the main file only. A killed core cannot tidy up, so side files of the newer ledger
    // may still lie next to the backup and must not be mixed into it.
    renameSync(backup, ledger)
    if (!when.startsWith('after')) {
      // The running core still has the former file open. It must refuse the write and ask for a
      // restart, or the messages would go to a file that no longer has a name.
      await expect(running.add('lost')).rejects.toThrow('请退出程序再重新启动')
      // The former ledger is not lost: it is kept as a copy with all 60 messages, 20 from each of
      // 'old', 'newer' and 'newest'.
      const copy = readdirSync(dataDir).find((name) => name.includes('.replaced-'))!
      const kept = new DatabaseSync(join(dataDir, copy))
      expect(kept.prepare('SELECT count(*) AS messages FROM messages').get()).toEqual({ messages: 60 })
      kept.close()
      await running.stop()
    }
    const after = await start()
    // Exactly the state of the backup: nothing written after it shows up, and 'lost' was never
    // stored.
    expect(await after.titles()).toEqual(['old'])
    // The restored ledger must also take new writes and still pass the integrity check after them.
    await after.add('next')
    await after.stop()
    const db = new DatabaseSync(ledger)
    expect(db.prepare('PRAGMA integrity_check').get()).toEqual({ integrity_check: 'ok' })
    db.close()
  },
)
