// The index methods of the gateway over the real core, for a folder of this machine.

import { appendFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MODEL_SETTINGS_FILE } from '../../../src/foundation/settings/model-api-config.ts'
import { INDEX_UPKEEP } from '../../../src/gateway/index-upkeep.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import { createLspDiagnosticsService } from '../../../src/services/lsp/diagnostics/diagnostics-service.ts'
import { startRealCore } from '../../fixtures/agent/real-core.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { useLanguageServers } from '../../fixtures/servers/language-servers.ts'

const FILES = {
  'src/cart.ts': 'export class Cart {\n  total() {\n    return 1\n  }\n}\nexport function price() {\n  return 2\n}\n',
  'src/shop.ts': `import { price } from './cart'\nexport const prices = [1].map(price)\nexport function buy() {\n  return price()\n}\n`,
  'long.js': `function long() {\n${'  step()\n'.repeat(500)}}\n`,
}

/**
 * Starts a real core with its own data folder and binds a gateway to a fresh copy of the files.
 * Extra services are passed in only by the test that needs upkeep, so elsewhere an index changes
 * only when a call builds it.
 */
async function openWorkspace(services: object = {}) {
  const root = tempDir()
  writeFiles(root, FILES)
  const { bridge, dataDir, stop } = await startRealCore()
  const readableDir = join(dataDir, 'readable')
  const gateway = createLocalGateway({
    userDataPath: dataDir,
    readableDir,
    log: () => {},
    coreBridge: bridge,
    ...services,
  })
  // The gateway stops first, because it still uses the core that the second step ends.
  onTestFinished(() => gateway.stop().then(stop))
  gateway.setWorkspace(root)
  await gateway.syncCoreConfig()
  return { root, dataDir, gateway, bridge, call: gateway.invokeRpc }
}

test('every question says that an index is missing, and a search brings the graph along', async () => {
  const { call, root, dataDir } = await openWorkspace()
  // An answer that does not fail is returned as it is, so a call that wrongly succeeds shows up in
  // the comparison.
  const codeOf = (answer: Promise<unknown>) => answer.catch((error) => error.code)
  expect(
    await Promise.all([
      codeOf(call('codebase.search', { query: ' ' })),
      codeOf(call('codebase.search', { query: 'price' })),
      codeOf(call('graph.callers', { name: 'price' })),
      codeOf(call('graph.impact', {})),
      codeOf(call('graph.status', { workspaceRoot: '/proc' })),
    ]),
  ).toEqual(['INVALID_QUERY', 'INDEX_REQUIRED', 'GRAPH_INDEX_REQUIRED', 'INVALID_PARAMS', 'PATH_NOT_ALLOWED'])
  // With autoIndex off a symbol search neither builds nor fails: it returns an empty list with a
  // note that there is no structure index yet.
  expect(await call('graph.symbol_search', { query: 'price', autoIndex: false })).toEqual({
    results: [],
    note: expect.stringContaining('还没有结构索引'),
  })
  expect(await call('graph.repo_map', {})).toMatchObject({ indexed: false, markdown: '' })
  expect(await call('index.remote_wait_ready', {})).toEqual({ ok: true, skipped: true, reason: 'local_workspace' })

  writeFileSync(join(root, 'keys.json'), '{"note": "price"}')
  // The link makes keys.json the file behind the model settings. It contains the word price and is
  // the fourth file counted by the index, yet the search below must not return it.
  symlinkSync(join(root, 'keys.json'), join(dataDir, MODEL_SETTINGS_FILE))
  expect(await call('codebase.index', {})).toMatchObject({ ok: true, fileCount: 4 })
  const { results } = await call('codebase.search', { query: 'price' })
  expect(results.map(({ path }) => path).sort()).toEqual(['src/cart.ts', 'src/shop.ts'])
  // No file contains this Chinese word, so the words alone find nothing, and the hint tells that
  // no vectors were built.
  expect((await call('codebase.search', { query: '价格' })).hint).toContain('未建向量')
  // No step here asks for a graph index by name, so the test has to wait for the one that is built
  // in the background.
  await expect.poll(() => call('graph.status', {})).toMatchObject({ indexed: true, indexing: false })
  expect(await call('graph.callers', { name: 'price' })).toMatchObject({ sites: [{ callerSymbol: 'buy', line: 4 }] })
  expect(await call('graph.lsp_resolve', { name: 'price' })).toMatchObject({ ok: false, error: 'LSP 未启用' })
})

test('an index that has no room for all files never lets what it lacks pass for absent', async () => {
  const { call, bridge } = await openWorkspace()
  await Promise.all([call('codebase.index', {}), call('graph.index', {})])
  expect(await call('codebase.search', { query: 'price' })).not.toHaveProperty('note')
  // Taken before the spy replaces it, as the mock would otherwise call itself without end.
  const { invoke } = bridge
  vi.spyOn(bridge, 'invoke').mockImplementation(async (method, ...rest) => {
    const answer = await invoke(method, ...rest)
    // Only the status answers are altered, to claim that 7 files did not fit. The searches
    // themselves still run in the real core.
    return method.endsWith('.status') ? { ...(answer as object), skipped: { beyondLimit: 7 } } : answer
  })
  // Nothing contains lamp and nothing calls buy, so both answers are empty, which is when a reader
  // could take a missing file for a missing symbol.
  const answers = [call('codebase.search', { query: 'lamp' }), call('graph.callers', { name: 'buy' })]
  for (const answer of await Promise.all(answers))
    expect(answer).toMatchObject({ note: expect.stringContaining('不代表不存在') })
})

test('a symbol is read by its name or a line in it, within the cap', async () => {
  const { call, root } = await openWorkspace()
  const read = (params: object) => call('fs.read_symbol', params)
  expect(await read({ name: 'price' })).toMatchObject({ errorCode: 'SYMBOL_NOT_FOUND', degraded: false })
  await call('graph.index', {})
  for (const [params, answer] of [
    [
      { name: 'price' },
      { path: 'src/cart.ts', source: 'graph', code: '    6| export function price() {\n    7|   return 2\n    8| }' },
    ],
    [{ name: 'price', filePath: 'long.js' }, { path: 'src/cart.ts' }],
    [
      { filePath: 'src/cart.ts', line: 3 },
      { name: 'total', kind: 'method' },
    ],
    [{ filePath: join(root, 'src/cart.ts'), line: 5, name: 'total' }, { name: 'Cart' }],
    [{ name: 'long' }, { endLine: 400, truncated: true }],
    [{ name: 'long', maxLines: 5 }, { endLine: 20 }],
    [
      { name: 'long', maxLines: 5000 },
      { endLine: 502, truncated: false },
    ],
  ] as const)
    expect(await read(params), JSON.stringify(params)).toMatchObject(answer)
  for (const [params, code] of [
    [{ filePath: 'long.js' }, 'MISSING_PARAM'],
    [{ filePath: 'local:/x', name: 'a' }, 'LOCAL_PATH_UNSUPPORTED'],
    [{ filePath: '/proc/version', line: 1 }, 'PATH_NOT_ALLOWED'],
  ] as const)
    await expect(read(params)).rejects.toMatchObject({ code })
  writeFiles(root, { 'src/cart.ts': '\n' })
  expect(await read({ name: 'price' })).toMatchObject({ errorCode: 'SYMBOL_STALE' })
})

test('the graph follows changes from outside, and a language server confirms its callers', async () => {
  const { call, root, dataDir } = await openWorkspace({ ...INDEX_UPKEEP, createLspDiagnosticsService })
  // The servers begin switched off, so that the first enrichment is refused and the setting can be
  // seen to take effect.
  useLanguageServers(dataDir, undefined, { enabled: false })
  writeFiles(root, { 'tsconfig.json': '{}' })
  await call('graph.index', {})
  expect(await call('graph.lsp_enrich', {})).toEqual({ ok: false, error: 'LSP 未启用' })
  await call('lsp.settings_set', { enabled: true })
  const summary = await call('graph.lsp_enrich', {})
  expect(summary).toMatchObject({ ok: true, errors: [] })
  // Compared by identity: while nothing has changed, a second run hands back the same summary
  // object.
  expect(await call('graph.lsp_enrich', {})).toBe(summary)
  expect((await call('graph.callers', { name: 'price' })).sites).toContainEqual(
    expect.objectContaining({ callerSymbol: 'buy', confidence: 1 }),
  )
  // The same kind of read came from the graph in the test above; with a server running, the server
  // is the source.
  expect(await call('fs.read_symbol', { filePath: 'src/cart.ts', name: 'total' })).toMatchObject({ source: 'lsp' })

  // At once: the refresh would begin only seconds later.
  await call('fs.write_file', { filePath: 'src/shop.ts', data: `\n\n${FILES['src/shop.ts']}` })
  const answers = await Promise.all([1, 2].map(() => call('graph.callers', { name: 'price', autoIndex: false })))
  for (const { sites } of answers) expect(sites).toMatchObject([{ callerSymbol: 'buy', line: 6 }])

  const pathsOf = async (query: string) =>
    (await call('graph.symbol_search', { query, autoIndex: false })).results.map(({ path }) => path)
  // Written past the gateway, so only the watch on the folder can notice it, and the test has to
  // poll.
  appendFileSync(join(root, 'long.js'), 'function added() {}\n')
  await expect.poll(() => pathsOf('added')).toEqual(['long.js'])
  // Moving the whole folder out of the workspace must remove the symbols of each file in it.
  renameSync(join(root, 'src'), join(tempDir(), 'src'))
  await expect.poll(() => pathsOf('buy')).toEqual([])
})
