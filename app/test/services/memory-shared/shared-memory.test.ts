// Against a real server.

import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { runSharedMemoryConsolidation } from '../../../src/agent/knowledge/upkeep/shared-memory.ts'
import { setLlmCompleteBridge } from '../../../src/foundation/llm/llm-complete.ts'
import { getAgentLimits } from '../../../src/foundation/settings/agent-limits.ts'
import type { SharedMemoryPatch } from '../../../src/services/memory-shared/shared-memory-store.ts'
import { startSession } from '../../fixtures/agent/turn-session.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { listen } from '../../fixtures/network/listen.ts'
import { type Postgres, postgresAvailable, startPostgres } from '../../fixtures/servers/postgres.ts'
import { createMachine } from '../../fixtures/servers/shared-memory.ts'

async function machineOn(settings: SharedMemoryPatch, nodeId?: string) {
  const machine = createMachine(tempDir(), nodeId)
  onTestFinished(machine.sharedMemory.dispose)
  machine.sharedMemory.saveSettings(settings)
  return { ...machine, probed: await machine.sharedMemory.probe() }
}

const memory = (content: string, more: { kind?: string; importance?: number } = {}) => ({
  content,
  importance: 3,
  ...more,
})

test('settings are cleaned, and the password is neither stored nor shown in plain', async () => {
  const { sharedMemory, userData } = createMachine(tempDir())
  expect(sharedMemory.getStatus()).toMatchObject({ reason: 'no-password', enabled: true })
  expect(await sharedMemory.probe()).toEqual({ ok: false, reason: 'unconfigured' })
  sharedMemory.saveSettings({
    host: 'postgres://ann:hunter2@db.lan:5/x',
    port: '70000',
    database: ' ',
    password: 'hunter2',
  })
  sharedMemory.saveSettings({ user: 'bob' })
  const status = sharedMemory.getStatus()
  expect(status).toMatchObject({
    host: 'db.lan',
    port: 5432,
    database: 'zolvar_memory',
    user: 'bob',
    reason: 'unprobed',
  })
  const stored = readFileSync(join(userData, 'shared-memory.json'), 'utf8')
  expect(JSON.stringify(status) + stored).not.toContain('hunter2')

  const cutOff = stored.slice(0, -9)
  writeFileSync(join(userData, 'shared-memory.json'), cutOff)
  sharedMemory.saveSettings({ host: 'new.lan', password: 'again' })
  expect(sharedMemory.getStatus()).toMatchObject({ host: 'new.lan', reason: 'unprobed' })
  const aside = readdirSync(userData).find((name) => name.startsWith('shared-memory.json.corrupt-'))
  expect(readFileSync(join(userData, aside!), 'utf8')).toBe(cutOff)
})

test('a failure of TLS that is not the server’s own "no" never leads to plain text', async () => {
  let connections = 0
  const server = createServer((socket) => {
    connections++
    socket
      .on('error', () => {})
      .once('data', () => socket.write('S', () => socket.once('data', () => socket.end('no ssl here'))))
  })
  onTestFinished(() => void server.close())
  const { probed } = await machineOn({ host: '127.0.0.1', port: await listen(server), password: 'x' })
  expect(probed).toMatchObject({ reason: 'unreachable', error: expect.stringMatching(/ssl/i) })
  expect(connections).toBe(1)
})

describe.skipIf(!postgresAvailable)('with a server', () => {
  let postgres: Postgres
  beforeAll(async () => {
    postgres = await startPostgres()
    return postgres.close
  })

  let databases = 0
  async function newDatabase() {
    const database = `db${++databases}`
    await postgres.sql(`CREATE DATABASE ${database}`)
    return { login: { ...postgres.login, database }, sql: (text: string) => postgres.sql(text, database) }
  }

  test('one machine recalls what another learned, also after the server has restarted', async () => {
    const { login, sql } = await newDatabase()
    const [ann, bob] = await Promise.all([machineOn(login, 'ann'), machineOn(login, 'bob')])
    expect([ann.probed, bob.probed]).toMatchObject([{ ok: true, hasTrgm: true }, { ok: true }])
    const hostile = "'); DROP TABLE shared_memory; -- $1 \\"
    const items = [
      memory('The  build needs\nnode 26', { importance: 2 }),
      memory('The build needs node 26', { importance: 5 }),
      memory(hostile),
      memory('the build password is tulip', { kind: 'Secret' }),
      memory('the build of my diary', { kind: 'private' }),
      memory('short'),
    ]
    expect(await ann.sharedMemory.mirrorItems(items, 'test')).toBe(3)
    expect(await sql('SELECT content, importance, node_id FROM shared_memory ORDER BY id')).toEqual([
      { content: 'The build needs node 26', importance: 1, node_id: 'ann' },
      { content: hostile, importance: 0.6, node_id: 'ann' },
    ])
    const recalled = { mode: 'keyword', results: [{ content: 'The build needs node 26' }] }
    const recall = ({ sharedMemory }: typeof ann) =>
      sharedMemory.recall("which node\0 does the build need?'", { limit: 1 })
    expect(await recall(bob)).toMatchObject(recalled)
    expect(await sql('SELECT sum(access_count)::int AS hits FROM shared_memory')).toEqual([{ hits: 1 }])

    await postgres.stop()
    expect(await recall(bob)).toEqual({ mode: 'none', results: [] })
    expect(bob.sharedMemory.getStatus().reason).toBe('unreachable')
    await postgres.start()
    expect(await recall(ann), 'she did not notice').toMatchObject(recalled)
    vi.setSystemTime(Date.now() + 60_000)
    await expect.poll(bob.sharedMemory.active).toBe(true)
    expect(await recall(bob)).toMatchObject(recalled)
    expect([...ann.lines, ...bob.lines].join()).not.toContain(login.password)
  })

  test('a user who may install no extension gets the important entries; a wrong password is named', async () => {
    const { login, sql } = await newDatabase()
    await sql(`CREATE ROLE plain LOGIN PASSWORD 'p'; GRANT CREATE ON SCHEMA public TO plain`)
    const { sharedMemory, probed } = await machineOn({ ...login, user: 'plain', password: 'p' })
    expect(probed).toMatchObject({ ok: true, hasTrgm: false, hasVector: false })
    await sharedMemory.mirrorItems([memory('a lesser fact'), memory('a greater fact', { importance: 5 })], 'test')
    expect((await sharedMemory.recall('lesser')).results).toMatchObject([{ content: 'a greater fact' }, { score: 0 }])
    expect(await sharedMemory.testConnection({ password: 'wrong' })).toMatchObject({
      error: expect.stringContaining('password'),
    })
    expect(sharedMemory.active()).toBe(true)
  })

  test('only one machine consolidates, and no entry goes without the text that replaces it', async () => {
    const { login, sql } = await newDatabase()
    const [ann, bob] = [await machineOn(login, 'ann'), await machineOn(login, 'bob')]
    await ann.sharedMemory.mirrorItems(
      ['use pnpm here', 'we use pnpm', 'pnpm is used', 'tabs, not blanks', 'the cat is called Tom'].map((text) =>
        memory(text),
      ),
      'test',
    )
    const answer = (contents: string[]) =>
      JSON.stringify({ memories: contents.map((content) => ({ content })), archive_memory_ids: [1, '2', 3, 999] })
    const hold = Promise.withResolvers<void>()
    const session = await startSession([
      { status: 400, body: { error: { message: 'no' } } },
      { text: answer(Array.from({ length: 9 }, (_, at) => `merged text ${at}`)) },
      { text: answer(['we use pnpm']), holdStart: hold.promise },
    ])
    setLlmCompleteBridge(session.core.bridge)
    const { invokeRpc } = session.gateway
    const { localMemoryId } = await invokeRpc('memory.long_add', { content: 'the cat is called Tom' })
    await invokeRpc('memory.long_status_set', { memoryId: localMemoryId, status: 'forgotten' })
    const userData = session.core.dataDir
    const consolidate = ({ sharedMemory, log }: typeof ann) =>
      runSharedMemoryConsolidation(
        { ...session, userData, sharedMemory, log, limits: getAgentLimits(userData), workspacePath: '' },
        'manual',
      )

    expect(await consolidate(ann), 'a failure starts no cool-down').toMatchObject({
      ok: false,
      error: expect.stringContaining('400'),
    })
    expect(await sql(`SELECT content FROM shared_memory WHERE status = 'forgotten'`)).toEqual([
      { content: 'the cat is called Tom' },
    ])
    expect(await consolidate(bob), 'the ninth text was cut off').toEqual({
      ok: true,
      scanned: 4,
      merged: 0,
      created: 8,
    })
    expect(await consolidate(ann)).toEqual({ ok: false, reason: 'locked_or_cooldown' })

    await sql(
      `UPDATE memory_consolidations SET finished_at = now() - interval '7 hours'; DELETE FROM shared_memory WHERE id > 4;
       UPDATE shared_memory SET updated_at = '2026-01-01Z'`,
    )
    const running = consolidate(ann)
    await expect.poll(() => session.service.requests.length).toBe(3)
    expect(await consolidate(bob)).toEqual({ ok: false, reason: 'locked_or_cooldown' })
    expect(JSON.stringify(session.service.requests)).not.toContain('Tom')
    hold.resolve()
    expect(await running).toEqual({ ok: true, scanned: 4, merged: 2, created: 1 })
    expect(await sql(`SELECT content FROM shared_memory WHERE status = 'active' ORDER BY id`)).toEqual([
      { content: 'we use pnpm' },
      { content: 'tabs, not blanks' },
    ])
    const { results } = await bob.sharedMemory.recall('pnpm', { limit: 1 })
    expect(results, 'no newer than what it was made of').toMatchObject([{ createdAt: Date.UTC(2026, 0) }])
  })
})
