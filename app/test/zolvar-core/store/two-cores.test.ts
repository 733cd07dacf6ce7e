// Real cores on one data directory: started at once, both writing, one of them killed.
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import type { CoreMethod, CoreParams, CoreResult } from '../../../src/core-protocol.ts'
import { createLineSplitter } from '../../../src/line-splitter.ts'
import { tempDir } from '../../fixtures/temp-dir.ts'

const MAIN = join(import.meta.dirname, '../../../src/zolvar-core/main.ts')

function startCore(dataDir: string) {
  const child: ChildProcessWithoutNullStreams = spawn(process.execPath, [MAIN, 'serve-stdio'], {
    env: { ...process.env, ZOLVAR_DATA_DIR: dataDir },
  })
  onTestFinished(() => void child.kill('SIGKILL'))
  const open = new Map<number, PromiseWithResolvers<unknown>>()
  child.stdin.on('error', () => {}) // what is written after a kill is lost, as it should be
  child.stdout.setEncoding('utf8').on(
    'data',
    createLineSplitter((line) => {
      const { id, result, error } = JSON.parse(line)
      if (error) open.get(id)?.reject(Object.assign(new Error(error.message), { code: error.code }))
      else open.get(id)?.resolve(result)
    }),
  )
  function call<M extends CoreMethod>(method: M, params: CoreParams<M>): Promise<CoreResult<M>> {
    const id = open.size + 1
    const answer = Promise.withResolvers<unknown>()
    open.set(id, answer)
    child.stdin.write(`${JSON.stringify({ id, method, params })}\n`)
    return answer.promise as Promise<CoreResult<M>>
  }
  return { child, call }
}

test('two cores share a ledger, and a killed one loses no message that it had acknowledged', async () => {
  const dataDir = tempDir()
  const [doomed, survivor] = [startCore(dataDir), startCore(dataDir)]
  // Both create the database.
  const [session] = await Promise.all([
    doomed.call('memory.session_create', { workspacePath: '/srv/app' }),
    survivor.call('memory.sessions_list', {}),
  ])
  const secret = 'sk-never-on-disk'
  await survivor.call('core.configure', {
    data_dir: dataDir,
    llm: { apiKey: secret, headers: { authorization: secret } },
    embedding: { apiKey: secret, disabled: true },
  })

  const acknowledged = new Map<number, string>()
  const append = async (core: typeof doomed, content: string) => {
    const { localMsgId } = await core.call('memory.message_append', { sessionId: session.id, role: 'user', content })
    acknowledged.set(localMsgId, content)
  }
  const texts = Array.from({ length: 400 }, (_, i) => `第 ${i} 条：检查登录失败的原因`)
  const dying = texts.map((text) => append(doomed, `甲 ${text}`))
  const surviving = texts.map((text) => append(survivor, `乙 ${text}`))
  await dying[20]
  doomed.child.kill('SIGKILL')
  await Promise.all([once(doomed.child, 'exit'), ...surviving])

  const rows = await survivor.call('memory.messages_after', { limit: 1000 })
  const stored = new Map(rows.map(({ id, content }) => [id, content]))
  expect(acknowledged.size).toBeGreaterThan(texts.length)
  for (const [id, content] of acknowledged) expect(stored.get(id)).toBe(content)

  const found = await survivor.call('memory.messages_search', { query: '失败', workspacePath: '/srv/app', limit: 100 })
  expect(found.results).toHaveLength(100)
  survivor.child.kill('SIGTERM')
  await once(survivor.child, 'exit')

  const db = new DatabaseSync(join(dataDir, 'ledger.sqlite'))
  expect(db.prepare('PRAGMA integrity_check').get()).toEqual({ integrity_check: 'ok' })
  db.close()
  for (const name of readdirSync(dataDir, { recursive: true, withFileTypes: true }))
    if (name.isFile()) expect(readFileSync(join(name.parentPath, name.name)).includes(secret)).toBe(false)
})
