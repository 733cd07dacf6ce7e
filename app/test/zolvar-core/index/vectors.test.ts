/*
 * Builds search indexes with a real core and checks when their vectors are made, reused or done
 * without. The vectors come from a tiny local model or from a small HTTP service, and buildVectors
 * runs a build to its end and returns the status whose counts are compared. An embedding has to be
 * configured before a build, or the build makes chunks alone. Where a test builds more than once,
 * the later counts of reused vectors depend on what the earlier builds left.
 */
import { mkdirSync, readdirSync, renameSync, rmdirSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { startModelService } from '../../fixtures/agent/model-service.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { freePort, listen } from '../../fixtures/network/listen.ts'
import { indexFolder, startIndexCore } from './indexed-folder.ts'
import { writeTinyModel } from './tiny-model.ts'

const FILES = { 'a.js': 'feed(cat)\n', 'b.js': 'walk(dog)\n' }

async function buildVectors({ ask, idle }: Awaited<ReturnType<typeof indexFolder>>) {
  // The build may still run when start has answered, so the status is read after idle. A failed
  // embedding shows in lastError and doesn't throw.
  await ask('codebase.index.start', { vectors: true })
  await idle('codebase.status')
  return ask('codebase.status')
}

test('the local model finds by meaning what shares no word with the query', async () => {
  const localModelDir = tempDir()
  const core = await indexFolder(FILES, { localModelDir })
  // The folder is still empty here. The model written next is picked up without another configure.
  await expect(core.bridge.invoke('embedding.query', { texts: ['cat'] })).rejects.toMatchObject({
    code: 'EMBEDDING_DISABLED',
  })
  writeTinyModel(localModelDir, [
    ['cat', '猫'],
    ['dog', '狗'],
  ])
  expect(await buildVectors(core)).toMatchObject({
    vectorCount: 2,
    embeddingDims: 768,
    embeddingModel: 'bge-base-zh-v1.5',
  })
  // 狗 lies on the axis of dog, and the other characters are unknown words with rows of zeros, so
  // the query points at b.js alone.
  expect(await core.ask('codebase.search', { query: '狗在哪里' })).toMatchObject({
    results: [{ path: 'b.js' }],
    vectorSearch: true,
  })
  // Each word is one token, so dog comes after 600 others and is cut off; otherwise the second
  // number would not be 0. The first is 1 because the sum comes back at unit length.
  const { vectors } = await core.bridge.invoke('embedding.query', { texts: [`${'cat '.repeat(600)}dog`] })
  expect(vectors[0]!.slice(0, 2)).toEqual([1, 0]) // the model takes 512 tokens
})

test('only new text is embedded, and a missing, failing or other service costs only the vectors', async () => {
  const service = await startModelService()
  onTestFinished(service.close)
  const core = await indexFolder(FILES)
  const embedWith = (baseUrl: string, model: string) =>
    core.bridge.configure({ embedding: { baseUrl, model, dimensions: 32 } })
  expect(await buildVectors(core)).toMatchObject({ chunkCount: 2, lastError: '未配置向量通道：片段已建，向量未建' })

  await embedWith(service.baseUrl, 'one')
  expect(await buildVectors(core)).toMatchObject({ vectorsReused: 0, vectorsEmbedded: 2, lastError: '' })
  // The text of b.js is unchanged and keeps its vector; the one of the old a.js is no longer
  // counted.
  writeFiles(core.root, { 'a.js': 'feed(bird)\n' })
  expect(await buildVectors(core)).toMatchObject({ vectorsReused: 1, vectorsEmbedded: 1, vectorCount: 2 })

  const dead = `http://127.0.0.1:${await freePort()}/v1`
  // The model is the same, so the stored vectors still fit, but the query can't be turned into
  // one, and the words alone find the file.
  await embedWith(dead, 'one')
  expect(await core.ask('codebase.search', { query: 'bird' })).toMatchObject({
    results: [{ path: 'a.js' }],
    vectorSearch: false,
  })
  // Another model name makes the stored vectors stale. They stay, under the name of their own
  // model, until new ones can be made.
  await embedWith(dead, 'two')
  const failed = await buildVectors(core)
  expect(failed).toMatchObject({ indexed: true, vectorCount: 2, embeddingModel: 'one', embeddingStale: true })
  expect(failed.lastError).toContain('片段已建，向量未建完')

  await embedWith(service.baseUrl, 'two')
  expect(await buildVectors(core)).toMatchObject({ vectorsReused: 0, vectorsEmbedded: 2, embeddingStale: false })
})

test('a busy service that takes a few short texts at a time gets them so', async () => {
  const refusals = [
    [429, 'slow down'],
    [400, 'batch size is invalid, it should not be larger than 10'],
    [413, 'input must have less than 512 tokens'],
  ] as const
  let requests = 0
  const server = createServer(async (request, response) => {
    const { input } = (await json(request)) as { input: string[] }
    // Faults stand in the order of refusals, and the first true one picks the answer: 24 texts in
    // a second request would give index 1, the 400. Without a fault indexOf gives -1, and the
    // fallback is 200.
    const faults = [!requests++, input.length > 10, input.some((text) => text.length > 600)]
    const [status, message] = refusals[faults.indexOf(true)] ?? [200]
    const data = input.map((text) => ({ embedding: [text.length, 1] }))
    response.writeHead(status, { 'retry-after': '0' }).end(JSON.stringify(message ? { error: { message } } : { data }))
  })
  onTestFinished(() => void server.close())
  // Text 9 has over 1500 characters, more than the 600 that the service takes, so it has to be
  // sent shorter to get a vector.
  const cats = Array.from({ length: 24 }, (_, i) => [
    `${i}.js`,
    `feed(cat${i}) // ${'long '.repeat(i === 9 ? 300 : 1)}\n`,
  ])
  const baseUrl = `http://127.0.0.1:${await listen(server)}/v1`
  const core = await indexFolder(Object.fromEntries(cats), { baseUrl, model: 'one', dimensions: 64 })
  expect(await buildVectors(core)).toMatchObject({ vectorCount: 24, lastError: '' })
})

test('a direct endpoint is asked in its own form, which the test in the settings has shown to work', async () => {
  // A body without a list of texts is refused with 422, so the build passes only if the core sends
  // this form.
  const service = await startModelService(({ body: { texts } }) =>
    Array.isArray(texts) ? { body: { embeddings: texts.map(({ length }) => [length, 1]) } } : { status: 422 },
  )
  onTestFinished(service.close)
  const core = await indexFolder(FILES, { baseUrl: `${service.baseUrl}/embed`, model: 'one', dimensions: 64 })
  // The 2 is the length of the vectors that came back, not the 64 of the settings.
  expect(await buildVectors(core)).toMatchObject({ vectorCount: 2, embeddingDims: 2, lastError: '' })
})

test('an index of an older form is made again without an error, and keeps its vectors', async () => {
  const service = await startModelService()
  onTestFinished(service.close)
  const core = await indexFolder(FILES, { baseUrl: service.baseUrl, model: 'one', dimensions: 32 })
  await buildVectors(core)
  const folder = join(core.dataDir, 'index')
  const file = join(folder, readdirSync(folder).find((name) => name.endsWith('.sqlite'))!)
  const db = new DatabaseSync(file)
  db.exec('PRAGMA user_version = 1')
  db.close()

  // This question is the first to meet the old form: it is answered as empty, and idle then waits
  // for the new build.
  expect(await core.ask('graph.callers', { name: 'feed' })).toEqual({ sites: [], callGraphBuilt: false })
  await core.idle('codebase.status')
  expect(await core.ask('codebase.status')).toMatchObject({ chunkCount: 2, vectorCount: 2, lastError: '' })
  expect(await core.ask('graph.status')).toMatchObject({ indexed: false }) // it never was
  expect(await core.ask('codebase.search', { query: 'dog' })).toMatchObject({
    results: [{ path: 'b.js' }],
    vectorSearch: true,
  })
  expect(readdirSync(folder).filter((name) => name.includes('.old'))).toEqual([])
})

test.each(['', 'project'])('vectors outlast the time without the disk on which their root is /%s', async (folder) => {
  const service = await startModelService()
  onTestFinished(service.close)
  // One data_dir for the cores of this test lets the index outlast each of them.
  const config = { data_dir: tempDir(), embedding: { baseUrl: service.baseUrl, model: 'one', dimensions: 32 } }
  const disk = join(tempDir(), 'disk')
  const root = join(disk, folder)
  async function build(place: string) {
    await using core = await startIndexCore(place, config)
    // await using stops the core on leaving the function, so the build must be awaited before the
    // return.
    const status = await buildVectors(core)
    return status
  }
  writeFiles(root, FILES)
  await build(root)
  renameSync(disk, `${disk}.away`)
  // An empty folder stays where the disk was. With '' it is the root itself, with 'project' the
  // root is missing, hence the two messages.
  mkdirSync(disk)
  expect((await build(root)).lastError).toContain(folder ? '工作区目录不存在' : '工作区目录是空的')
  const other = tempDir()
  writeFiles(other, { 'c.js': 'c()' })
  await build(other) // it clears what was left by roots that are gone

  // rmdirSync removes only an empty folder, so the failed build must not have written into it.
  rmdirSync(disk)
  renameSync(`${disk}.away`, disk)
  expect(await build(root)).toMatchObject({ vectorsReused: 2, vectorsEmbedded: 0, lastError: '' })
})

test('the copy of a second conversation on a host takes the vectors of the first', async () => {
  const service = await startModelService()
  onTestFinished(service.close)
  const embedding = { baseUrl: service.baseUrl, model: 'one', dimensions: 32 }
  const copies = join(tempDir(), '.zolvar/worktrees')
  // The numbers are the texts still to be embedded: both in the first copy, walk(horse) in the
  // second, none in the third.
  for (const [session, embedded] of [
    ['sess-1', 2],
    ['sess-2', 1],
    ['sess-3', 0],
  ] as const) {
    const root = join(copies, session, 'main')
    writeFiles(root, { ...FILES, 'b.js': embedded === 2 ? FILES['b.js'] : 'walk(horse)\n' })
    await using core = await startIndexCore(root, { embedding })
    // Each copy has an index file of its own, so a vector that isn't embedded here has to come
    // from another copy.
    await core.bridge.configure({ embedding, index_db_path: join(root, '.zolvar/index.sqlite') })
    expect(await buildVectors(core)).toMatchObject({ vectorCount: 2, vectorsEmbedded: embedded, lastError: '' })
  }
})
