// What a stored server means: how it is reached, whether it has all that it needs, and what may be shown of it.
import { trimmed, trimmedString } from '../../../foundation/base/unknown-value.ts'
import type { McpSecretMeta } from './credentials-store.ts'
import {
  type EnvDeclarations,
  type EnvHintDef,
  getEnvHintDefs,
  getEnvRequirement,
  isEnvSatisfied,
} from './env-hints.ts'

export const DEFAULT_AUTH_HEADER = 'Authorization'

export interface McpServerConfig extends EnvDeclarations {
  id: string
  name: string
  description?: string
  defaultEnabled?: boolean
  transportKind?: 'remote' | 'stdio'

  remoteUrl?: string
  remoteTransport?: string
  authHeaderName?: string
  authRequired?: boolean

  command?: string
  args?: readonly string[]
  launchEnv?: Record<string, string>
  /** Its folder in the offline pack. */
  bundledServer?: string
  /** What an upgrade has chosen; it holds over the arguments. */
  packageName?: string
  packageVersion?: string
  /** When it got another version: a process from before still runs the old one. */
  upgradedAt?: string

  catalogId?: string
  /** The address that the catalog gave, whatever the user has made of it. */
  catalogUrl?: string
  registryVersion?: string
  homepage?: string
}

export type ListedMcpServer = McpServerConfig & { builtin: boolean; enabled: boolean }

/** Holds the names of secrets, never a value. */
export interface McpServerView extends ListedMcpServer {
  transportKind: 'remote' | 'stdio'
  configured: boolean
  needsConfig: boolean
  hasToken: boolean
  undecryptable: string[]
  envHintNames: string[]
  envRequirement: 'any' | 'all'
  envHints: (EnvHintDef & { saved: boolean; undecryptable: boolean })[]
  /** Why its tools are missing. Empty also while nobody has asked for them. */
  problem?: string
}

export const transportKind = (server: McpServerConfig) =>
  server.transportKind === 'remote' || server.remoteUrl ? 'remote' : 'stdio'

const originOf = (url?: string) => URL.parse(trimmed(url))?.origin

/** Many an address carries a key behind its `?`, which is for neither a log nor a model. */
export function addressWithoutKey(url?: string): string {
  const address = URL.parse(trimmed(url))
  return address ? address.origin + address.pathname : trimmed(url)
}

/** Then the saved token must not go along: it is for the host that it was saved for. */
export const movesToOtherHost = (server: McpServerConfig, newUrl?: string) =>
  Boolean(newUrl) && originOf(newUrl) !== originOf(server.remoteUrl)

/** A server inherits the program's own environment, so a value there counts too. */
const hasEnvValue = (meta: McpSecretMeta, name: string) =>
  meta.envKeys.includes(name) || trimmedString(process.env[name]) !== ''

function isMcpServerConfigured(server: McpServerConfig, meta: McpSecretMeta): boolean {
  if (transportKind(server) === 'remote')
    return trimmed(server.remoteUrl) !== '' && (meta.hasToken || !server.authRequired)
  const canStart = Boolean(server.bundledServer || trimmed(server.command))
  return canStart && isEnvSatisfied(server, (name) => hasEnvValue(meta, name))
}

export function enrichMcpServerForUi(server: ListedMcpServer, meta: McpSecretMeta): McpServerView {
  const configured = isMcpServerConfigured(server, meta)
  const envHints = getEnvHintDefs(server).map((def) => ({
    ...def,
    saved: hasEnvValue(meta, def.name),
    undecryptable: meta.undecryptable.includes(def.name),
  }))
  return {
    ...server,
    transportKind: transportKind(server),
    configured,
    needsConfig: !configured,
    hasToken: meta.hasToken,
    undecryptable: meta.undecryptable,
    envHintNames: envHints.map(({ name }) => name),
    envRequirement: getEnvRequirement(server),
    envHints,
  }
}
