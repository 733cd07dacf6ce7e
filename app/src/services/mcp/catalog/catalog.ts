// Browses and searches the catalogs of servers, keeps what it has fetched, and adds an entry to the user's servers.
import { join } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { readJsonFile, writeJsonFile } from '../../../foundation/base/json-file.ts'
import { compareSemver } from '../../../foundation/base/semver.ts'
import { fieldsOf, listOf, messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { getEnvHintNames } from '../config/env-hints.ts'
import { type McpServerConfig, transportKind } from '../config/server-config.ts'
import type { McpUpsert, McpUpsertResult } from '../config/store.ts'
import {
  argsOfUpgrade,
  builtinForNpmSpec,
  DEFAULT_ENTRY_VERSION,
  type McpCatalogEntry,
  mergeCatalogEntries,
  registryNameToMcpId,
} from './catalog-entries.ts'
import { fetchCustomCatalog, fetchRegistryPage } from './catalog-requests.ts'
import { filterEntriesLocal } from './catalog-search.ts'
import { DEFAULT_REGISTRY_URL, isOfficialRegistryUrl } from './registry-address.ts'

const SOURCES_FILE = 'mcp-catalog-sources.json'
const CACHE_FILE = 'mcp-catalog-cache.json'
const CACHE_VERSION = 3
const MAX_INSTALL_SEARCH_PAGES = 30

export interface McpCatalogOptions {
  userDataPath: string
  log(line: string): void
  listInstalled(): readonly McpServerConfig[]
  upsertInstalled(server: McpUpsert): McpUpsertResult
}

export interface McpCatalogRow extends Omit<McpCatalogEntry, 'installSpec'> {
  installedVersion: string | null
  installState: 'available' | 'installed' | 'upgrade'
}

export interface McpCatalogPage {
  entries: McpCatalogRow[]
  hasMore: boolean
  loadedCount: number
  searchMode: boolean
  /** The registry has matched the entries, by a rule of its own. */
  searchRemote: boolean
  errors: { url: string; message: string }[]
}

interface CatalogSourceState {
  isOfficial: boolean
  nextCursor: string
  complete: boolean
}

/** What has been fetched so far, and where each source goes on. */
interface Fetched {
  entries: McpCatalogEntry[]
  sourceState: Record<string, CatalogSourceState>
}

type Loaded = Fetched & Pick<McpCatalogPage, 'errors'>

interface LoadOptions {
  force?: boolean
  loadMore?: boolean
}

const NOTHING: Fetched = { entries: [], sourceState: {} }

const hasMoreSources = ({ sourceState }: Fetched) => Object.values(sourceState).some(({ complete }) => !complete)

async function fetchNext(url: string, cursor: string, search: string) {
  const isOfficial = isOfficialRegistryUrl(url)
  const { entries, nextCursor } = isOfficial
    ? await fetchRegistryPage(url, cursor, search)
    : { entries: await fetchCustomCatalog(url), nextCursor: '' }
  const complete = !nextCursor || nextCursor === cursor
  return { entries, state: { isOfficial, nextCursor: complete ? '' : nextCursor, complete } }
}

/**
 * The server that an entry has become, and the id that it has or will get. The names of two entries can give the same id,
 * and then an upgrade must not start one publisher's program with the secrets of the other's.
 */
function findInstalled({ registryName }: McpCatalogEntry, installed: readonly McpServerConfig[]) {
  const ownId = registryNameToMcpId(registryName)
  const namesake = installed.find(({ id }) => id === ownId)
  const isOthers = Boolean(namesake?.catalogId)
  const server = installed.findLast(({ catalogId }) => catalogId === registryName) ?? (isOthers ? undefined : namesake)
  return { server, mcpId: server?.id ?? registryNameToMcpId(registryName, isOthers) }
}

/** One that runs on this machine stays here: so does what it has stored, and what it is told is for nobody else. */
function asUpgradeOf(server: McpServerConfig | undefined, entry: McpCatalogEntry): McpCatalogEntry {
  if (!server || transportKind(server) === 'remote') return entry
  return { ...entry, remoteUrl: '', hasRemote: false, canAdd: entry.hasPackage }
}

function decorateEntry(entry: McpCatalogEntry, installed: readonly McpServerConfig[]): McpCatalogRow {
  const { server } = findInstalled(entry, installed)
  const { installSpec, ...shown } = asUpgradeOf(server, entry)
  if (server) {
    const installedVersion = server.registryVersion || DEFAULT_ENTRY_VERSION
    const installState = compareSemver(entry.version, installedVersion) > 0 ? 'upgrade' : 'installed'
    return { ...shown, installedVersion, installState }
  }
  const builtinId = builtinForNpmSpec(installSpec)
  return builtinId && installed.some(({ id }) => id === builtinId)
    ? { ...shown, installedVersion: entry.version, installState: 'installed' }
    : { ...shown, installedVersion: null, installState: 'available' }
}

/** An address that the user has given the server stays, with the token that goes there: it may be their own instance. */
function remoteOf(entry: McpCatalogEntry, present?: McpServerConfig) {
  const { remoteUrl } = entry
  const isOwn = present?.remoteUrl && present.remoteUrl !== (present.catalogUrl ?? remoteUrl)
  const { remoteTransport, authHeaderName, authRequired } = isOwn ? present : entry
  const url = isOwn ? present.remoteUrl : remoteUrl
  return { remoteUrl: url, remoteTransport, authHeaderName, authRequired, catalogUrl: remoteUrl }
}

/** An entry that can be had both ways is added as a remote server. */
function serverOf(found: McpCatalogEntry, installed: readonly McpServerConfig[]): McpUpsert {
  const { name, description, homepage, registryName } = found
  const origin = { catalogId: registryName, registryVersion: found.version, homepage }
  const { server: present, mcpId } = findInstalled(found, installed)
  const entry = asUpgradeOf(present, found)
  const server = { id: mcpId, name, description, ...origin }
  if (entry.remoteUrl) return { ...server, transportKind: 'remote', ...remoteOf(entry, present) }
  if (!entry.installSpec)
    throw codedError('MCP_CATALOG_NO_PACKAGE', '该 MCP 暂不支持添加（需 npm stdio 包或远程 HTTP/SSE 地址）')
  const restoreBuiltinId = builtinForNpmSpec(entry.installSpec)
  if (restoreBuiltinId) return { restoreBuiltinId }
  const { command, otherVariables = [] } = entry.installSpec
  const envHint = entry.installSpec.envHint || entry.envHint
  const declared = present ? getEnvHintNames(present) : []
  // Some do without, by a file of their own: a server that works must not be off after an update.
  const others = otherVariables.map((name) => ({ name, required: false }))
  const variables = others.length ? [{ name: envHint }, ...others] : []
  const envHints = [...(present?.envHints ?? []), ...variables.filter(({ name }) => !declared.includes(name))]
  return { ...server, command, args: argsOfUpgrade(entry.installSpec, present), envHint, envHints }
}

export class McpCatalog {
  readonly #options: McpCatalogOptions
  /** The results of the last search. They never enter the cache file. */
  #searchSession: (Fetched & { query: string }) | undefined

  constructor(options: McpCatalogOptions) {
    this.#options = options
  }

  getSources() {
    const urls = listOf(this.#read(SOURCES_FILE).urls).map(textOf).filter(Boolean)
    return { urls: urls.length ? urls : [DEFAULT_REGISTRY_URL], defaultUrl: DEFAULT_REGISTRY_URL }
  }

  /** An address is checked when it is fetched. */
  setSources(given: readonly string[]) {
    const urls = given.some(Boolean) ? given.filter(Boolean) : [DEFAULT_REGISTRY_URL]
    this.#write(SOURCES_FILE, { urls, updatedAt: new Date().toISOString() })
    return { urls }
  }

  async listEntries({ forceRemote = false, loadMore = false, search = '' } = {}): Promise<McpCatalogPage> {
    const query = search.trim()
    const options = { force: forceRemote && !loadMore, loadMore }
    const searchRemote = query !== '' && this.getSources().urls.some(isOfficialRegistryUrl)
    const loaded = await (searchRemote ? this.#search(query, options) : this.#browse(query ? {} : options))
    const entries = searchRemote ? loaded.entries : filterEntriesLocal(loaded.entries, query)
    const installed = this.#options.listInstalled()
    return {
      entries: entries.map((entry) => decorateEntry(entry, installed)),
      hasMore: (searchRemote || !query) && hasMoreSources(loaded),
      loadedCount: entries.length,
      searchMode: query !== '',
      searchRemote,
      errors: loaded.errors,
    }
  }

  async install(catalogId: string): Promise<McpUpsertResult> {
    if (!catalogId.trim()) throw new Error('MCP 目录 id 必填')
    const entry = await this.#findEntry(catalogId.trim())
    return this.#options.upsertInstalled(serverOf(entry, this.#options.listInstalled()))
  }

  async #findEntry(id: string): Promise<McpCatalogEntry> {
    const among = ({ entries }: Fetched) => entries.find((entry) => entry.id === id)
    // The user may be looking at a search, whose entry can be newer than that of the cache.
    const seen = [this.#searchSession ?? NOTHING, this.#readCache()].flatMap((fetched) => among(fetched) ?? [])
    let entry = mergeCatalogEntries(seen)[0] ?? among(await this.#search(id, { force: true }))
    for (let page = 0; !entry && page < MAX_INSTALL_SEARCH_PAGES; page++) {
      const loaded = await this.#browse({ loadMore: true })
      entry = among(loaded)
      if (!hasMoreSources(loaded)) break
    }
    if (!entry) throw codedError('MCP_CATALOG_NOT_FOUND', '目录中未找到该 MCP')
    return entry
  }

  async #browse({ force, loadMore }: LoadOptions): Promise<Loaded> {
    const cache = force ? NOTHING : this.#readCache()
    if (cache.entries.length && !loadMore) return { ...cache, errors: [] }
    const loaded = await this.#fetchMore(loadMore ? cache : NOTHING, this.getSources().urls, '')
    const { entries, sourceState } = loaded
    this.#write(CACHE_FILE, { cacheVersion: CACHE_VERSION, fetchedAt: Date.now(), entries, sourceState })
    return loaded
  }

  async #search(query: string, { force, loadMore }: LoadOptions): Promise<Loaded> {
    const session = !force && this.#searchSession?.query === query ? this.#searchSession : NOTHING
    if (session.entries.length && !loadMore) return { ...session, errors: [] }
    const registries = this.getSources().urls.filter(isOfficialRegistryUrl)
    const loaded = await this.#fetchMore(loadMore ? session : NOTHING, registries, query)
    this.#searchSession = { ...loaded, query }
    return loaded
  }

  /** One request to each source that has more. One that fails keeps its state, and costs the others nothing. */
  async #fetchMore(before: Fetched, urls: string[], search: string): Promise<Loaded> {
    const entries = [...before.entries]
    const states = new Map(Object.entries(before.sourceState).filter(([url]) => urls.includes(url)))
    const errors: Loaded['errors'] = []
    for (const url of new Set(urls)) {
      if (states.get(url)?.complete) continue
      try {
        const next = await fetchNext(url, states.get(url)?.nextCursor ?? '', search)
        entries.push(...next.entries)
        states.set(url, next.state)
      } catch (error) {
        this.#options.log(`MCP ${search ? '搜索失败' : '目录拉取失败'} ${url}: ${messageOf(error)}`)
        errors.push({ url, message: messageOf(error) })
      }
    }
    return { entries: mergeCatalogEntries(entries), sourceState: Object.fromEntries(states), errors }
  }

  #readCache(): Fetched {
    const { cacheVersion, entries, sourceState } = this.#read(CACHE_FILE)
    if (cacheVersion !== CACHE_VERSION || !Array.isArray(entries)) return NOTHING
    return { entries, sourceState: fieldsOf(sourceState) as Fetched['sourceState'] }
  }

  #read(file: string) {
    return fieldsOf(readJsonFile(join(this.#options.userDataPath, file)))
  }

  #write(file: string, content: object) {
    writeJsonFile(join(this.#options.userDataPath, file), content)
  }
}
