// The language servers in use: one for each root and server key, until nobody has asked for it for five minutes.
import { codedError } from '../../foundation/base/coded-error.ts'
import { getServerSpec, type ServerKey } from './language-registry.ts'
import { LspClient } from './lsp-client.ts'
import { isUnderRoot } from './paths.ts'

const IDLE_SHUTDOWN_MS = 300_000

export interface ClientPoolDeps {
  /** The folder that may hold `lsp.json` and `lsp-stubs`. */
  userDataPath: string
  mayRunPrograms?(): boolean
  log(line: string): void
}
export type ClientPool = ReturnType<typeof createClientPool>

export function createClientPool({ userDataPath, mayRunPrograms = () => true, log }: ClientPoolDeps) {
  const clients = new Map<string, { client: LspClient; idleTimer: NodeJS.Timeout }>()
  const keyOf = (root: string, serverKey: ServerKey) => `${root}::${serverKey}`

  async function shutdownClientKey(key: string) {
    const entry = clients.get(key)
    clients.delete(key)
    clearTimeout(entry?.idleTimer)
    await entry?.client.shutdown()
  }

  /** Starts nothing, and does not count as a use. */
  function findClient(root: string, serverKey: ServerKey): LspClient | undefined {
    const client = clients.get(keyOf(root, serverKey))?.client
    return client?.closed ? undefined : client
  }

  function getClient(workspaceRoot: string, serverKey: ServerKey): LspClient {
    if (!mayRunPrograms()) throw codedError('SHELL_DISABLED', 'Shell 执行未授权，不启动语言服务')
    const key = keyOf(workspaceRoot, serverKey)
    const spec = () => getServerSpec(serverKey, userDataPath, workspaceRoot)
    const client =
      findClient(workspaceRoot, serverKey) ??
      new LspClient({ spec: spec(), workspaceRoot, serverKey, userDataPath, log })
    clearTimeout(clients.get(key)?.idleTimer)
    clients.set(key, { client, idleTimer: setTimeout(() => shutdownClientKey(key), IDLE_SHUTDOWN_MS).unref() })
    return client
  }

  function noteFileChange(path: string) {
    for (const { client } of clients.values())
      if (!client.closed && isUnderRoot(path, client.workspaceRoot)) client.noteFileChange(path)
  }

  function listClients() {
    return [...clients.values()].map(({ client: { workspaceRoot, serverKey, spec, initialized } }) => ({
      workspaceRoot,
      serverKey,
      serverId: spec.id,
      initialized,
    }))
  }

  async function shutdown() {
    await Promise.all([...clients.keys()].map(shutdownClientKey))
  }

  return { getClient, findClient, noteFileChange, listClients, shutdown }
}
