// What a catalog serves, as entries: whether and how each can be added, and under which id.
import { compareNames } from '../../../foundation/base/compare-names.ts'
import { compareSemver } from '../../../foundation/base/semver.ts'
import { fieldsOf, isRecord, listOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { builtinInPlaceOf } from '../config/builtin-servers.ts'
import { DEFAULT_AUTH_HEADER } from '../config/server-config.ts'
import {
  getMcpNpmPackageMeta,
  type NpxLaunch,
  replaceNpmPackageVersion,
  splitNpmPackageSpec,
} from '../packages/npx-launch.ts'
import { simpleHash } from '../tool-name.ts'
import { normalizeRemoteTransport } from '../vocabulary.ts'

/**
 * Turns catalog data of unknown shape into entries of one form and works out how each can be
 * added. Registry items and custom items have a normalizer each, which gives null for what
 * shouldn't be listed; both derive the package and remote flags in one place, so these agree with
 * the install spec and the address. Merging then leaves one entry for each id. The last functions
 * serve the step from an entry to a configured server: its id, the arguments of an upgrade and a
 * built-in equivalent.
 */
export const DEFAULT_ENTRY_VERSION = '1.0.0'
const OFFICIAL_META_KEY = 'io.modelcontextprotocol.registry/official'
const ID_MAX_CHARS = 64

export interface McpInstallSpec {
  command: string
  args: string[]
  /**
   * The one variable to ask the user for first; empty if none is known. For registry entries it
   * may also be the name of a required header.
   */
  envHint: string
  /** Names of further variables that it needs: a mail server wants an address and a password. */
  otherVariables?: string[]
}

export interface McpCatalogEntry {
  id: string
  registryName: string
  name: string
  description: string
  version: string
  category: string
  homepage: string
  /** The address of the catalog. */
  source: string
  hasPackage: boolean
  hasRemote: boolean
  /**
   * True if there is a package to launch or a remote address, so false for an entry that can only
   * be shown.
   */
  canAdd: boolean
  transport: string
  envHint: string
  remoteUrl: string
  remoteTransport: string
  authHeaderName: string
  authRequired: boolean
  installSpec: McpInstallSpec | null
}

type Fields = Record<string, unknown>

const recordsIn = (list: unknown) => listOf(list).filter(isRecord)
/**
 * Drops whatever isn't an object or has a blank name, so that a hint or header taken from the
 * result has a usable name.
 */
const named = (list: unknown) => recordsIn(list).filter(({ name }) => trimmed(name))
const required = (list: unknown) => named(list).filter(({ isRequired }) => isRequired)
const firstRequired = (list: unknown) => required(list)[0]

/**
 * The flags are computed from the values they describe. Setting them elsewhere could let an entry
 * claim a package while `installSpec` is null.
 */
function addability(installSpec: McpInstallSpec | null, remoteUrl: string) {
  const [hasPackage, hasRemote] = [installSpec !== null, remoteUrl !== '']
  return { installSpec, remoteUrl, hasPackage, hasRemote, canAdd: hasPackage || hasRemote }
}

/**
 * With several packages the order of these tests decides: npm and a container together give `npm`,
 * the only type that gets an install spec here. So an entry can be `pypi` and still not be
 * addable, unless it has a remote.
 */
function resolveTransportCategory({ packages, remotes }: Fields): string {
  const types = new Set(recordsIn(packages).map(({ registryType }) => registryType))
  if (types.has('npm')) return 'npm'
  if (types.has('pypi')) return 'pypi'
  if (types.has('oci') || types.has('docker')) return 'container'
  return recordsIn(remotes).length ? 'remote' : 'unknown'
}

/**
 * For each package a required variable goes before the first named one: an optional `LOG_LEVEL`
 * followed by a required `API_KEY` gives `API_KEY`. Headers come after all packages, and only
 * required ones count.
 */
function extractEnvHint({ packages, remotes }: Fields): string {
  const variables = recordsIn(packages).map(({ environmentVariables: all }) => firstRequired(all) ?? named(all)[0])
  const headers = recordsIn(remotes).map(({ headers }) => firstRequired(headers))
  return trimmed([...variables, ...headers].find(Boolean)?.name)
}

/** Whoever publishes writes these texts: one that is no package of the registry would be an option of npx. */
function resolveNpmInstallSpec(server: Fields): McpInstallSpec | null {
  const envHint = extractEnvHint(server)
  for (const { registryType, identifier, version, transport, environmentVariables } of recordsIn(server.packages)) {
    // Only packages that talk over stdio can be launched this way; one that names no transport is
    // taken to do so.
    if (registryType !== 'npm' || (fieldsOf(transport).type || 'stdio') !== 'stdio') continue
    const spec = [trimmed(identifier), trimmed(version || server.version)].join('@').replace(/@$/, '')
    const names = required(environmentVariables).map(({ name }) => trimmed(name))
    // The hint comes from the server as a whole and may belong to another package, so it is
    // removed by name and not by position.
    const otherVariables = names.filter((name) => name !== envHint)
    // The first package with a valid spec wins; a later one is looked at only if those before it
    // failed a test.
    if (splitNpmPackageSpec(spec)) return { command: 'npx', args: ['-y', spec], envHint, otherVariables }
  }
  return null
}

export function normalizeRegistryItem(item: unknown, source: string): McpCatalogEntry | null {
  const server = fieldsOf(fieldsOf(item).server)
  // The registry's own statements stand beside the server's description, under this key of
  // `_meta`. An item without them passes the test below, since only an explicit `false` marks an
  // older version.
  const { status, isLatest } = fieldsOf(fieldsOf(fieldsOf(item)._meta)[OFFICIAL_META_KEY])
  const registryName = trimmed(server.name)
  // The registry deletes what it has found to be malicious, and still lists it.
  if (!registryName || status === 'deprecated' || status === 'deleted' || isLatest === false) return null
  // Only the first remote with an address is used; its type, headers and URL all come from that
  // same record.
  const remote = recordsIn(server.remotes).find(({ url }) => trimmed(url))
  // Decides two fields: whether authorization is required, and which header bears it. An optional
  // header may still lend its name, but doesn't make it required.
  const requiredHeader = firstRequired(remote?.headers)
  const category = resolveTransportCategory(server)
  return {
    id: registryName,
    registryName,
    name: trimmed(server.title) || registryName,
    description: trimmed(server.description),
    version: trimmed(server.version) || DEFAULT_ENTRY_VERSION,
    category,
    transport: category,
    homepage: trimmed(server.websiteUrl || fieldsOf(server.repository).url),
    source,
    envHint: extractEnvHint(server),
    remoteTransport: remote ? normalizeRemoteTransport(remote.type) : '',
    authHeaderName: trimmed((requiredHeader ?? named(remote?.headers)[0])?.name) || DEFAULT_AUTH_HEADER,
    authRequired: requiredHeader !== undefined,
    ...addability(resolveNpmInstallSpec(server), trimmed(remote?.url)),
  }
}

function installSpecOf({ command, args, envHint }: Fields): McpInstallSpec | null {
  return trimmed(command)
    ? { command: trimmed(command), args: listOf(args).map(textOf), envHint: textOf(envHint) }
    : null
}

export function normalizeCustomCatalogEntry(item: unknown, source: string): McpCatalogEntry | null {
  const raw = fieldsOf(item)
  // `registryName` goes before `id`, and the one chosen fills both fields of the entry.
  const id = trimmed(raw.registryName) || trimmed(raw.id)
  if (!id) return null
  // A command at the top level of the item goes before one nested in `installSpec`; the nested one
  // is read only when the first is blank.
  const ways = addability(installSpecOf(raw) ?? installSpecOf(fieldsOf(raw.installSpec)), trimmed(raw.remoteUrl))
  const withoutPackage = ways.hasRemote ? 'remote' : 'unknown'
  return {
    id,
    registryName: id,
    name: trimmed(raw.name) || id,
    description: trimmed(raw.description),
    version: trimmed(raw.version) || DEFAULT_ENTRY_VERSION,
    category: trimmed(raw.category) || (ways.hasPackage ? 'custom' : 'unknown'),
    transport: ways.hasPackage ? 'custom' : withoutPackage,
    homepage: trimmed(raw.homepage),
    source,
    envHint: trimmed(raw.envHint),
    remoteTransport: normalizeRemoteTransport(raw.remoteTransport),
    authHeaderName: trimmed(raw.authHeaderName) || DEFAULT_AUTH_HEADER,
    authRequired: Boolean(raw.authRequired),
    ...ways,
  }
}

/** The newest of each id, by name. */
export function mergeCatalogEntries(entries: readonly McpCatalogEntry[]): McpCatalogEntry[] {
  const byId = new Map<string, McpCatalogEntry>()
  for (const entry of entries) {
    const kept = byId.get(entry.id)
    // Strictly greater, so of two equal versions the one that came first stays. The order of
    // `entries` therefore decides which catalog wins a tie.
    if (!kept || compareSemver(entry.version, kept.version) > 0) byId.set(entry.id, entry)
  }
  return [...byId.values()].sort((a, b) => compareNames(a.name, b.name))
}

export function registryNameToMcpId(name: string, isTaken = false): string {
  const id = name.replace(/\W+/g, '-').replace(/^-|-$/g, '').slice(0, ID_MAX_CHARS)
  // An id that doesn't begin with a letter, such as `7zip`, or one already taken is replaced by a
  // hash. The hash covers the full name, so names that differ only beyond the cut can still be
  // told apart.
  return /^[A-Za-z]/.test(id) && !isTaken ? id : `mcp-${simpleHash(name)}`
}

/** What the user has added to the launch of the installed server stays: a registry names no more than the package. */
export function argsOfUpgrade(installSpec: McpInstallSpec, installed?: NpxLaunch): readonly string[] {
  const [old, next] = [installed && getMcpNpmPackageMeta(installed), getMcpNpmPackageMeta(installSpec)]
  // The installed arguments are kept only if both launches name the same package and the new one
  // brings no runtime arguments, which would otherwise be lost.
  const isSame = installed && old && next && old.name === next.name && !next.runtimeArgs.length
  return isSame
    ? replaceNpmPackageVersion(installed.args ?? [], old, installSpec.args[next.argIndex])
    : installSpec.args
}

/** The id of the built-in server that an entry would only add again. */
export function builtinForNpmSpec(installSpec: McpInstallSpec | null) {
  // A remote-only entry has no install spec and so no package to compare, which gives undefined.
  const name = installSpec && getMcpNpmPackageMeta(installSpec)?.name
  return name ? builtinInPlaceOf(name) : undefined
}
