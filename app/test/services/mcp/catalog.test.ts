/*
 * Follows registry records from single objects up to whole listings, with a scripted network
 * answering in place of the internet. The first test feeds normalizeRegistryItem bare objects; the
 * others run a McpCatalog over a real server store, so that an install shows in the store and a
 * change in the store shows in the next listing. The network's answer depends on the path or the
 * query, and the recorded requests reveal what came from the cache. The paging test is one long
 * sequence whose steps need the cache, the cursor and the servers that earlier steps left behind.
 */
import dns from 'node:dns'
import { expect, type Mock, test, vi } from 'vitest'
import { McpCatalog } from '../../../src/services/mcp/catalog/catalog.ts'
import { normalizeRegistryItem, registryNameToMcpId } from '../../../src/services/mcp/catalog/catalog-entries.ts'
import { DEFAULT_REGISTRY_URL } from '../../../src/services/mcp/catalog/registry-address.ts'
import { startInternet } from '../../fixtures/network/internet.ts'
import { startMcp } from './mcp-steps.ts'

/**
 * The extra fields are spread into the package itself, so they can give it a version, a transport
 * or variables. The result is a fragment to merge into the fields of an item.
 */
const npm = (identifier: string, more = {}) => ({ packages: [{ registryType: 'npm', identifier, ...more }] })
/**
 * The status sits next to the server under `_meta`, not inside it.
 */
const official = (meta: object) => ({
  server: { name: 'x' },
  _meta: { 'io.modelcontextprotocol.registry/official': meta },
})
const item = (name: string, fields: object) => ({ server: { name, version: '2.0.0', ...fields } })

/**
 * The two store functions are handed over detached from their object, so they have to work without
 * it as `this`. Installed states come from the first, and installs are written through the second.
 */
function openCatalog() {
  const { store, userData } = startMcp()
  const ways = { listInstalled: store.listMcpServersForUi, upsertInstalled: store.upsertMcpFromCatalog }
  return { store, catalog: new McpCatalog({ userDataPath: userData, log() {}, ...ways }) }
}

test('what an item of the registry becomes', () => {
  const read = (fields: object) => normalizeRegistryItem(item('a/b', fields), 'source')
  // A is optional, B and C are required. The first required name becomes the hint and the
  // remaining required ones the other variables, so A shows up in neither.
  const variables = [{ name: 'A' }, ...['B', 'C'].map((name) => ({ name, isRequired: true }))]
  expect(read(npm('t', { version: '1.2.0', environmentVariables: variables }))?.installSpec).toEqual({
    command: 'npx',
    args: ['-y', 't@1.2.0'],
    envHint: 'B',
    otherVariables: ['C'],
  })
  // The empty remote is passed over, and ' SSE' is trimmed and lower-cased. The same three names
  // serve as headers here, and again B is the first required one.
  expect(read({ remotes: [{}, { type: ' SSE', url: 'https://r.test', headers: variables }] })).toMatchObject({
    category: 'remote',
    remoteTransport: 'sse',
    authHeaderName: 'B',
    authRequired: true,
  })
  const pypi = { packages: [{ registryType: 'pypi', identifier: 't' }] }
  // These entries stay visible but cannot be added; a null would make canAdd undefined and fail
  // the check. An identifier starting with dashes would reach npx as an option, and a version such
  // as npm:other would install a different package under this name.
  for (const fields of [
    pypi,
    npm('t', { transport: { type: 'sse' } }),
    npm('--call=rm'),
    npm('t', { version: 'npm:other' }),
  ])
    expect(read(fields)?.canAdd, JSON.stringify(fields)).toBe(false)
  // Unlike the entries above, these vanish from the catalog altogether.
  for (const dropped of [
    null,
    item(' ', {}),
    official({ status: 'deprecated' }),
    official({ status: 'deleted' }),
    official({ isLatest: false }),
  ])
    expect(normalizeRegistryItem(dropped, 'source')).toBeNull()
  expect(['acme/weather.beta', '--a--b--', ''].map((name) => registryNameToMcpId(name))).toEqual([
    'acme-weather-beta',
    'a-b',
    'mcp-ztntfp',
  ])
})

test('the registry is paged, cached and searched; its entries are added, upgraded and restored', async () => {
  // The pages are built anew for each request, because item copies the fields. A later change to
  // both.remotes would otherwise never reach a response.
  const both = { ...npm('both'), remotes: [{ url: 'https://r.test' }] }
  const pages = (): Record<string, object[]> => ({
    first: [item('a/local', npm('local')), item('a/pg', npm('postgres-mcp-hardened'))],
    second: [item('b/both', both), item('b/none', {})],
  })
  const { requests } = await startInternet(({ searchParams }, response) => {
    const environmentVariables = ['ADDRESS', 'PASSWORD'].map((name) => ({ name, isRequired: true }))
    // Version 3.0.0 offers a package with two required variables and also a remote address, so an
    // upgrade could change the transport if nothing prevented it.
    const newest = {
      ...npm('local', { environmentVariables }),
      version: '3.0.0',
      remotes: [{ url: 'https://new.test' }],
    }
    const found = searchParams.get('search') === 'local' ? [item('a/local', newest)] : []
    // The second page names itself as the next one. Such a cursor has to count as the end, or the
    // listing would ask for the same page for ever.
    const page = { servers: pages()[searchParams.get('cursor') ?? 'first'], metadata: { nextCursor: 'second' } }
    response.end(JSON.stringify(searchParams.has('search') ? { servers: found } : page))
  })
  const { catalog, store } = openCatalog()
  const states = async (options = {}) =>
    (await catalog.listEntries(options)).entries.map(({ installState }) => installState)
  expect(await catalog.listEntries()).toMatchObject({ hasMore: true, loadedCount: 2 })
  // The second entry counts as installed from the start, because its package belongs to the
  // built-in server mcp-postgres, which the store already has.
  expect(await states()).toEqual(['available', 'installed'])
  // Two listings, one request: the second was answered from the cache.
  expect(requests.map(({ url }) => url.search)).toEqual(['?limit=45&version=latest'])

  expect(await catalog.install('a/local')).toMatchObject({ action: 'install', mcpId: 'a-local' })
  // The search brings 3.0.0 against the installed 2.0.0. Repeating it sends nothing, so the
  // requests stay at two: one page and one search.
  expect(await states({ search: 'local' })).toEqual(['upgrade'])
  expect(await states({ search: 'local' })).toEqual(['upgrade'])
  expect(requests).toHaveLength(2)
  // The user adds an argument after the package. The upgrade must swap the version in place and
  // leave /my/notes behind it.
  store.updateMcpServerConfig({ id: 'a-local', args: ['-y', 'local@2.0.0', '/my/notes'] })
  await catalog.install('a/local')
  const upgraded = { enabled: false, transportKind: 'stdio', args: ['-y', 'local@3.0.0', '/my/notes'] }
  expect(store.getMcpServer('a-local'), 'its notes are not sent to an address from now on').toMatchObject(upgraded)
  expect(store.getMcpServer('a-local').envHintNames, 'each can be filled in').toEqual(['ADDRESS', 'PASSWORD'])
  store.deleteMcpServer('mcp-postgres')
  expect(await catalog.install('a/pg')).toMatchObject({ action: 'restore', mcpId: 'mcp-postgres' })

  // The user's own server happens to have the id that b/both turns into. Installing the entry must
  // leave its address and token alone.
  store.addMcpServer({ id: 'b-both', name: 'Mine', remoteUrl: 'https://mine.test', authRequired: true })
  store.updateMcpServerConfig({ id: 'b-both', token: 'secret' })
  await catalog.install('b/both') // on a page that nobody has loaded
  expect(store.getMcpServer('b-both')).toMatchObject({ remoteUrl: 'https://mine.test', hasToken: true })
  store.deleteMcpServer('b-both')
  await catalog.install('b/both')
  store.updateMcpServerConfig({ id: 'b-both', token: 'secret' })
  // The entry moves to another host. The forced listing drops the cached address, and the next
  // install follows the move but gives up the token, which was meant for r.test.
  both.remotes = [{ url: 'https://moved.test' }]
  await catalog.listEntries({ forceRemote: true })
  await catalog.install('b/both')
  expect(store.getMcpServer('b-both')).toMatchObject({ remoteUrl: 'https://moved.test', hasToken: false })
  expect(await catalog.listEntries()).toMatchObject({ hasMore: false, loadedCount: 4 })
  // An entry with neither package nor remote is listed, yet its install fails with a different
  // code than a name that no page contains.
  await expect(catalog.install('b/none')).rejects.toMatchObject({ code: 'MCP_CATALOG_NO_PACKAGE' })
  await expect(catalog.install('c/unknown')).rejects.toMatchObject({ code: 'MCP_CATALOG_NOT_FOUND' })
})

test('an entry whose name gives the id of another never takes over the server of that one', async () => {
  // Both names become foo-bar-x once the slash is replaced, so the id alone cannot tell which
  // entry a server came from.
  const servers = [item('foo/bar-x', npm('good')), item('foo-bar/x', { ...npm('other'), version: '9.0.0' })]
  await startInternet((_url, response) => response.end(JSON.stringify({ servers })))
  const { catalog, store } = openCatalog()
  await catalog.install('foo/bar-x')
  const states = async () =>
    (await catalog.listEntries()).entries.map(({ id, installState }) => `${id} ${installState}`)
  // The entry at 9.0.0 must read as available, not as an upgrade of the 2.0.0 that belongs to the
  // other name.
  expect(await states()).toEqual(['foo-bar/x available', 'foo/bar-x installed'])
  // The second entry gets an id of its own, and installing it again finds that same id. Both
  // servers keep their own package.
  const { mcpId } = await catalog.install('foo-bar/x')
  expect(await catalog.install('foo-bar/x')).toMatchObject({ action: 'upgrade', mcpId })
  expect([store.getMcpServer('foo-bar-x').args, store.getMcpServer(mcpId).args]).toEqual([
    ['-y', 'good@2.0.0'],
    ['-y', 'other@9.0.0'],
  ])
})

test('other catalogs are fetched whole and searched here; one that fails costs only its own entries', async () => {
  // A catalog may list its entries under `servers` or `mcps`. The id two occurs in both and is
  // listed once, with the version and command of the later source. The huge answer is 4194305
  // bytes, one more than 4 MiB.
  const answers: Record<string, string> = {
    '/mixed': JSON.stringify({ servers: [item('a/one', npm('one')), { id: 'two', remoteUrl: 'https://r.test' }] }),
    '/mcps': JSON.stringify({ mcps: [{ id: 'two', version: '1.10.0', command: 'run', description: 'Weather' }] }),
    '/huge': ' '.repeat(4 * 1024 * 1024 + 1),
  }
  await startInternet(({ pathname }, response) =>
    response.writeHead(answers[pathname] ? 200 : 404).end(answers[pathname]),
  )
  const { catalog } = openCatalog()
  catalog.setSources([
    ...['/mixed', '/mcps', '/huge', '/gone'].map((path) => `https://c.example.com${path}`),
    'http://192.168.0.1/',
  ])
  const { entries, errors } = await catalog.listEntries()
  expect(entries).toMatchObject([{ id: 'a/one' }, { id: 'two', version: '1.10.0', transport: 'custom' }])
  expect(errors.map(({ message }) => message)).toEqual(['目录 JSON 过大', '目录请求失败 HTTP 404', '不允许访问内网 IP'])
  // The word is found in the description despite its capital letter, without asking a remote
  // search.
  expect(await catalog.listEntries({ search: 'weather' })).toMatchObject({ loadedCount: 1, searchRemote: false })
  expect(catalog.setSources([])).toEqual({ urls: [DEFAULT_REGISTRY_URL] })
})

test('a catalog of the user may lie in the local network', async () => {
  // With a proxy set on the machine, the request would go there and the faked lookup would not
  // decide where it ends.
  for (const name of ['http_proxy', 'https_proxy', 'HTTP_PROXY', 'HTTPS_PROXY']) vi.stubEnv(name, '')
  const found = vi.spyOn(dns, 'lookup') as unknown as Mock
  const here = { address: '127.0.0.1', family: 4 }
  // Node's lookup has two callback forms: a list of addresses when `all` is set, otherwise one
  // address and its family.
  found.mockImplementation((_host, { all }, done) => (all ? done(null, [here]) : done(null, here.address, here.family)))
  const { catalog } = openCatalog()
  catalog.setSources(['https://catalog.corp.example/'])
  const { errors } = await catalog.listEntries()
  expect(errors).toMatchObject([{ message: expect.not.stringContaining('内网') }]) // nobody answers there
})
