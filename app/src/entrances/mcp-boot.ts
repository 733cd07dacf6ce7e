// Joins the parts of MCP. Nothing is read or connected here: a server starts when its tools are first asked for.
import { join } from 'node:path'
import { validateMcpInputArgs } from '../agent/catalog/tool-args.ts'
import type { SecretEncryptor } from '../foundation/home/secret-store.ts'
import type { Log } from '../foundation/logs/log.ts'
import { createMcpCredentialsStore } from '../services/mcp/config/credentials-store.ts'
import { createMcpStore } from '../services/mcp/config/store.ts'
import { createMcpManager } from '../services/mcp/manage.ts'
import type { McpPackageUpkeep } from '../services/mcp/packages/package-upkeep.ts'
import { createMcpRuntimeManager } from '../services/mcp/runtime.ts'

/**
 * Builds the credentials store, then the server store on top of it, then the runtime and the
 * manager, each handed what came before. All of them work on the one store, so a change made
 * through it is what the runtime next reads. The caller gets the parts back together with a
 * listing that adds each server's problem, and a stop for the whole.
 */
const LACKS_CREDENTIALS = '凭据没有填写，或在这台电脑上读不出来'

export interface McpBootOptions {
  userData: string
  log: Pick<Log, 'warn'>
  secretStorage: SecretEncryptor
  getWorkspacePath(): string
}

export function bootMcp({ userData, log, secretStorage, getWorkspacePath }: McpBootOptions) {
  const credentials = createMcpCredentialsStore({ userDataPath: userData, encryptor: secretStorage, warn: log.warn })
  const store = createMcpStore(userData, credentials)
  let upkeep: Promise<McpPackageUpkeep> | undefined
  // Keeps the promise, not its result, so calls that overlap share one import and one upkeep.
  const loadUpkeep = () =>
    (upkeep ??= import('../services/mcp/packages/package-upkeep.ts').then(({ createMcpPackageUpkeep }) =>
      createMcpPackageUpkeep(userData, store),
    ))
  const runtime = createMcpRuntimeManager({
    // Read anew at each call: a server that is switched on later counts without a new runtime.
    getEnabledServers: () => store.listMcpServersForUi().filter(({ enabled, configured }) => enabled && configured),
    getServerSecrets: credentials.loadSecrets,
    getWorkspacePath,
    ensureLocalPackage: async (server) => (await loadUpkeep()).ensureLocalPackage(server),
    validateArgs: validateMcpInputArgs,
    catalogPath: join(userData, 'mcp-tools-catalog.json'),
    log: log.warn,
  })
  const manager = createMcpManager({ mcpStore: store, loadUpkeep, runtime })

  /** One that is on and lacks its credentials, as on a new computer, is never started: no session knows why. */
  const listServers = () =>
    store.listMcpServersForUi().map((server) => ({
      ...server,
      problem: server.enabled && server.needsConfig ? LACKS_CREDENTIALS : runtime.problemOf(server.id),
    }))

  // Where no upkeep was ever loaded this waits for the runtime alone, and imports nothing just to
  // stop it.
  const stop = () => Promise.all([runtime.shutdown(), upkeep?.then((packages) => packages.stop())])

  return { store, loadUpkeep, runtime, manager, listServers, stop }
}
