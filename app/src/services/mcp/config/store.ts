// Which servers exist and which are switched on. It only writes: the manager puts a change into effect.
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import { MCP_SERVERS_FILE } from '../../../foundation/home/user-data-dir.ts'
import { isRemoteTransport, normalizeRemoteTransport } from '../vocabulary.ts'
import { couldPassForBuiltin, listBuiltinMcpServers } from './builtin-servers.ts'
import type { McpCredentialsStore } from './credentials-store.ts'
import { getEnvHintNames } from './env-hints.ts'
import {
  DEFAULT_AUTH_HEADER,
  enrichMcpServerForUi,
  type ListedMcpServer,
  type McpServerConfig,
  type McpServerView,
  movesToOtherHost,
  transportKind,
} from './server-config.ts'
import { loadMcpStore, type McpServerOverride, type McpStoreDocument, saveMcpStore } from './store-file.ts'

/**
 * One letter, then up to 63 letters, digits, underscores or hyphens, so 64 characters at most. It
 * is tested on the trimmed id.
 */
const ID_RE = /^[A-Za-z][\w-]{0,63}$/
const NO_SUCH_SERVER = 'MCP 服务不存在'
const ID_TAKEN = '该 id 已存在'

const REMOTE_FIELDS = ['remoteUrl', 'remoteTransport', 'authHeaderName', 'authRequired'] as const
const PACKAGE_FIELDS = ['packageName', 'packageVersion'] as const

export type McpServerInput = Pick<McpServerConfig, 'id'> &
  Partial<Pick<McpServerConfig, 'name' | 'description' | 'transportKind' | 'command' | 'args'>> &
  Pick<McpServerConfig, (typeof REMOTE_FIELDS)[number]>

/**
 * The two shapes are told apart by the key `restoreBuiltinId` alone, so a record to install must
 * not carry it.
 */
export type McpUpsert =
  | (McpServerInput &
      Pick<McpServerConfig, 'catalogId' | 'catalogUrl' | 'registryVersion' | 'envHint' | 'envHints' | 'homepage'>)
  | { restoreBuiltinId: string }

/** What is left out stays as it is. An empty token or value is removed. */
export interface McpServerUpdate extends McpServerInput {
  token?: string
  envValues?: Record<string, string>
}

export interface McpUpsertResult {
  list: McpServerView[]
  action: 'install' | 'upgrade' | 'restore'
  mcpId: string
}

export type McpStore = ReturnType<typeof createMcpStore>

export function createMcpStore(userDataPath: string, credentials: McpCredentialsStore) {
  // Each change works on a document of its own, loaded at its start. Nothing is kept between
  // calls, and a change that throws before `save` leaves the file as it was.
  const load = () => loadMcpStore(userDataPath)
  const viewOf = (server: ListedMcpServer) => enrichMcpServerForUi(server, credentials.getSecretMeta(server.id))
  const listMcpServersForUi = () => serversOf(load()).map(viewOf)
  const getMcpServer = (id: string) => viewOf(findServer(load(), id))

  // The list it returns is loaded anew, not taken from the document in hand, so callers get what
  // the next load gives.
  function save(document: McpStoreDocument) {
    saveMcpStore(userDataPath, document)
    return listMcpServersForUi()
  }

  function addMcpServer(input: McpServerInput) {
    // The id is trimmed here because `recordOf` trims it too. Without this check the upsert would
    // take the same id for an upgrade and write over the record.
    if (load().custom.some(({ id }) => id === input.id.trim())) throw new Error(ID_TAKEN)
    return upsertMcpFromCatalog(input).list
  }

  function upsertMcpFromCatalog(input: McpUpsert): McpUpsertResult {
    if ('restoreBuiltinId' in input) return restoreBuiltin(requireId(input.restoreBuiltinId))
    const entry = recordOf(input)
    const document = load()
    // The same id wins over the same catalog entry. The test for an empty `catalogId` matters: two
    // records without one would otherwise count as equal, and an install would overwrite a
    // stranger.
    const existing =
      document.custom.find(({ id }) => id === entry.id) ??
      document.custom.find(({ catalogId }) => catalogId && catalogId === entry.catalogId)
    // Holds for new records and for those found by `catalogId` under another id. A custom server
    // that already has the id may still be upgraded.
    if (existing?.id !== entry.id && couldPassForBuiltin(entry.id)) throw new Error('该 id 已被预装 MCP 占用')
    if (existing) {
      // Must come before `overlay`, which puts the new URL into `existing` and leaves no old host
      // to compare with. The old token is removed so that it does not go to the new host.
      if (movesToOtherHost(existing, entry.remoteUrl)) credentials.saveSecrets(existing.id, { token: '' })
      overlay(existing, entry)
    } else document.custom.push(entry)
    return { list: save(document), action: existing ? 'upgrade' : 'install', mcpId: entry.id }
  }

  function restoreBuiltin(mcpId: string): McpUpsertResult {
    const document = load()
    // `delete` is true only if the built-in server had been removed, so restoring one that is
    // still listed is no error. The throw comes before `save`, and the removal stays on file.
    if (document.removed.delete(mcpId) && document.custom.some(({ id }) => id === mcpId)) throw new Error(ID_TAKEN)
    return { list: save(document), action: 'restore', mcpId }
  }

  function deleteMcpServer(serverId: string) {
    const document = load()
    const { id, builtin } = findServer(document, serverId)
    // A built-in server comes from the program and would reappear at the next load, so its id is
    // noted as removed. Its override stays in the document and applies again after a restore.
    if (builtin) document.removed.add(id)
    else document.custom = document.custom.filter((server) => server.id !== id)
    // Without this, a later server with the same id would inherit the old switch instead of its
    // default.
    document.enabled.delete(id)
    credentials.clearSecrets(id)
    return save(document)
  }

  function setMcpServerEnabled({ id, enabled = true }: { id: string; enabled?: boolean }) {
    const document = load()
    const server = viewOf(findServer(document, id))
    // Switching off is allowed without a complete configuration. `configured` comes from the view,
    // since it takes the stored secrets into account.
    if (enabled && !server.configured) throw new Error('请先完成配置（URL / Token / 环境变量）')
    document.enabled.set(server.id, enabled)
    return save(document)
  }

  function updateMcpServerConfig(update: McpServerUpdate) {
    const document = load()
    const server = findServer(document, update.id)
    // Throws for an undeclared name before any secret or setting is written.
    const env = declaredValues(server, update.envValues ?? {})
    const { token, name, description } = update
    // A blank name is dropped and the old one stays, while an empty description is kept and clears
    // the old text. Launch fields given for a built-in server are ignored.
    const changes = {
      ...filled({ name }),
      ...(description !== undefined && { description: description.trim() }),
      ...(!server.builtin && launchChanges(server, update)),
    }
    // The secrets first: they can be refused, and then nothing has changed.
    if (token !== undefined || Object.keys(env).length) credentials.saveSecrets(server.id, { token, env })
    // With secrets alone to change, the server file is not written. `amend` loads the document
    // again.
    return Object.keys(changes).length ? amend(server.id, changes) : listMcpServersForUi()
  }

  /** A built-in server keeps its definition and gets an override. */
  function amend(serverId: string, changes: McpServerOverride) {
    const document = load()
    const { id, builtin } = findServer(document, serverId)
    // New changes are laid over earlier ones: after a new name, a new description keeps that name.
    if (builtin) document.overrides.set(id, { ...document.overrides.get(id), ...changes })
    else overlay(document.custom.find((server) => server.id === id)!, changes)
    return save(document)
  }

  return {
    credentials,
    configPath: join(userDataPath, MCP_SERVERS_FILE),
    listMcpServersForUi,
    getMcpServer,
    addMcpServer,
    upsertMcpFromCatalog,
    deleteMcpServer,
    setMcpServerEnabled,
    updateMcpServerConfig,
    amend,
  }
}

function serversOf({ enabled, custom, removed, overrides }: McpStoreDocument): ListedMcpServer[] {
  // The id is set last, so an override cannot rename a built-in server and cut it off from its
  // switch and secrets.
  const builtins = listBuiltinMcpServers()
    .filter(({ id }) => !removed.has(id))
    .map((server) => ({ ...server, ...overrides.get(server.id), id: server.id }))
  // An explicit switch wins, even `false`; then `defaultEnabled`; with neither, built-in servers
  // are off and custom ones on. A record from `recordOf` has `defaultEnabled: false`, so it stays
  // off until switched on.
  const listed = (server: McpServerConfig, builtin: boolean) => ({
    ...server,
    builtin,
    enabled: enabled.get(server.id) ?? server.defaultEnabled ?? !builtin,
  })
  return [...builtins.map((server) => listed(server, true)), ...custom.map((server) => listed(server, false))]
}

function requireId(id: string) {
  if (!id.trim()) throw new Error('MCP id 必填')
  return id.trim()
}

/**
 * Searches the merged list, so a removed built-in server is not found until it is restored.
 */
function findServer(document: McpStoreDocument, serverId: string) {
  const id = requireId(serverId)
  const server = serversOf(document).find((candidate) => candidate.id === id)
  if (!server) throw new Error(NO_SUCH_SERVER)
  return server
}

/** The texts that are not blank, trimmed. */
function filled<Key extends string>(texts: Record<Key, string | undefined>) {
  const entries = Object.entries(texts).map(([key, text]) => [key, trimmed(text)])
  return Object.fromEntries(entries.filter(([, text]) => text)) as Partial<Record<Key, string>>
}

/**
 * Only a field left out falls back to the old value. A given `false` for `authRequired` replaces
 * `true`, and a blank header name becomes the default header.
 */
function remoteFields(given: McpServerInput, old: Partial<McpServerConfig> = {}) {
  return {
    transportKind: 'remote' as const,
    remoteUrl: trimmed(given.remoteUrl ?? old.remoteUrl),
    remoteTransport: normalizeRemoteTransport(given.remoteTransport ?? old.remoteTransport),
    authHeaderName: trimmed(given.authHeaderName ?? old.authHeaderName) || DEFAULT_AUTH_HEADER,
    authRequired: Boolean(given.authRequired ?? old.authRequired),
  }
}

function stdioFields(given: McpServerInput, old: Partial<McpServerConfig> = {}) {
  // Blank arguments vanish: `[' a ', '']` becomes `['a']`. An empty array removes all arguments;
  // leaving them out keeps the old ones.
  const args = given.args?.map(trimmed).filter(Boolean) ?? old.args ?? []
  return { transportKind: 'stdio' as const, command: trimmed(given.command ?? old.command), args }
}

/**
 * A remote server stays remote here, whatever command is given, while a stdio server can become
 * remote. The empty result means that the launch is untouched.
 */
function launchChanges(server: McpServerConfig, update: McpServerUpdate) {
  if (transportKind(server) === 'remote' || isRemoteTransport(update.transportKind, update.remoteUrl))
    return remoteFields(update, server)
  return update.command === undefined && !update.args ? {} : stdioFields(update, server)
}

function recordOf(input: Exclude<McpUpsert, { restoreBuiltinId: string }>): McpServerConfig {
  const { catalogId, catalogUrl, registryVersion, homepage, envHint, envHints } = input
  const id = requireId(input.id)
  if (!ID_RE.test(id)) throw new Error('id 须以字母开头，仅允许字母、数字、下划线、连字符')
  const isRemote = isRemoteTransport(input.transportKind, input.remoteUrl)
  if (isRemote && !trimmed(input.remoteUrl)) throw new Error('远程 URL 必填')
  if (!isRemote && !trimmed(input.command)) throw new Error('启动命令必填')
  if (!trimmed(input.name)) throw new Error('名称必填')
  return {
    id,
    name: trimmed(input.name),
    description: trimmed(input.description),
    defaultEnabled: false,
    ...(isRemote ? remoteFields(input) : { ...stdioFields(input), ...filled({ envHint }) }),
    ...(!isRemote && envHints?.length && { envHints }),
    ...filled({ catalogId, catalogUrl, registryVersion, homepage }),
  }
}

/** An old URL would hold over a new command, and an old upgrade over new arguments: both go. */
function overlay(record: McpServerConfig, changes: McpServerOverride) {
  if (changes.transportKind === 'stdio') for (const field of REMOTE_FIELDS) delete record[field]
  // Compared by content, because the arguments are rebuilt on each update and would never be the
  // same array.
  if (changes.args && !isDeepStrictEqual(changes.args, record.args))
    for (const field of PACKAGE_FIELDS) delete record[field]
  // After the deletions, so that package fields which come with the new arguments survive.
  Object.assign(record, changes)
}

/** Callers choose values, never which variables reach a server's process. */
function declaredValues(server: McpServerConfig, values: Record<string, string>) {
  const declared = getEnvHintNames(server)
  // Names are trimmed and blank ones skipped. Empty values pass, since they ask for removal.
  const given = Object.entries(values).flatMap(([name, value]) => (name.trim() ? [[name.trim(), value] as const] : []))
  for (const [name] of given) if (!declared.includes(name)) throw new Error(`该服务未声明环境变量 ${name}`)
  return Object.fromEntries(given)
}
