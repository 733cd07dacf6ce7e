// The language servers in use: one for each root and server key, until nobody has asked for it for five minutes.
import { extname } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { watchTree } from '../files/tree-watch.ts'
import { getServerSpec, languageOfPath, type ServerKey } from './language-registry.ts'
import { LspClient } from './lsp-client.ts'
import { isUnderRoot } from './paths.ts'

const IDLE_SHUTDOWN_MS = 300_000

/** They leave it to their client to watch the folder. */
const UNWATCHING_SERVERS: readonly ServerKey[] = ['python', 'go']

export const WATCH_IGNORE_DIRS: ReadonlySet<string> = new Set(
  '.git node_modules dist build .next coverage .venv venv __pycache__ .zolvar'.split(' '),
)

export interface ClientPoolDeps {
  /** The folder that may hold `lsp.json` and `lsp-stubs`. */
  userDataPath: string
  /**
   * Asked at each `getClient`, so once it says no, even a running server is no longer handed out.
   */
  mayRunPrograms?(): boolean
  log(line: string): void
}
export type ClientPool = ReturnType<typeof createClientPool>

export function createClientPool({ userDataPath, mayRunPrograms = () => true, log }: ClientPoolDeps) {
  const clients = new Map<string, { client: LspClient; idleTimer: NodeJS.Timeout; stopWatching(): void }>()
  const keyOf = (root: string, serverKey: ServerKey) => `${root}::${serverKey}`

  // The entry leaves the map before the wait, so a request made during a slow shutdown starts a
  // new server and doesn't get the dying one. An unknown key does nothing.
  async function shutdownClientKey(key: string) {
    const entry = clients.get(key)
    clients.delete(key)
    clearTimeout(entry?.idleTimer)
    entry?.stopWatching()
    await entry?.client.shutdown()
  }

  /** Starts nothing, and does not count as a use. */
  function findClient(root: string, serverKey: ServerKey): LspClient | undefined {
    // A server that has closed by itself stays in the map until the next `getClient` or its idle
    // timer, so it has to be left out here.
    const client = clients.get(keyOf(root, serverKey))?.client
    return client?.closed ? undefined : client
  }

  function getClient(workspaceRoot: string, serverKey: ServerKey): LspClient {
    if (!mayRunPrograms()) throw codedError('SHELL_DISABLED', 'Shell 执行未授权，不启动语言服务')
    const key = keyOf(workspaceRoot, serverKey)
    const known = clients.get(key)
    clearTimeout(known?.idleTimer)
    // Each use starts the five minutes again. `unref` keeps the timer from holding the process
    // open.
    const idleTimer = setTimeout(() => shutdownClientKey(key), IDLE_SHUTDOWN_MS).unref()
    if (known && !known.client.closed) {
      known.idleTimer = idleTimer
      return known.client
    }
    // The closed client's watcher would otherwise go on reporting to it, next to the new one.
    known?.stopWatching()
    const spec = getServerSpec(serverKey, userDataPath, workspaceRoot)
    const client = new LspClient({ spec, workspaceRoot, serverKey, userDataPath, log })
    clients.set(key, { client, idleTimer, stopWatching: watchFor(client) })
    return client
  }

  function watchFor(client: LspClient): () => void {
    const { workspaceRoot, serverKey } = client
    // An empty function spares the callers a test.
    if (!UNWATCHING_SERVERS.includes(serverKey)) return () => {}
    const onFile = (path: string) => {
      // Changes in other languages are dropped: a `.ts` file means nothing to the Go server.
      if (languageOfPath(path)?.serverKey === serverKey) client.noteFileChange(path)
    }
    // A folder went with all that was in it.
    const onRemoved = (path: string) => (extname(path) ? onFile(path) : client.noteFileChange(path))
    const onError = (error: unknown) => log(`[lsp] watch error ${workspaceRoot}: ${messageOf(error)}`)
    try {
      return watchTree(workspaceRoot, { ignoredDirs: WATCH_IGNORE_DIRS, onFile, onRemoved, onError }).close
    } catch (error) {
      // Failing to watch is not fatal. The server still works, but hears of changes only through
      // the pool's `noteFileChange`.
      onError(error)
      return () => {}
    }
  }

  function noteFileChange(path: string) {
    // Unlike the watcher, this doesn't look at the language. With nested roots, the servers of
    // both are told.
    for (const { client } of clients.values())
      if (!client.closed && isUnderRoot(path, client.workspaceRoot)) client.noteFileChange(path)
  }

  function listClients() {
    // Servers that have closed but were not yet removed are listed too.
    return [...clients.values()].map(({ client: { workspaceRoot, serverKey, spec, initialized } }) => ({
      workspaceRoot,
      serverKey,
      serverId: spec.id,
      initialized,
    }))
  }

  async function shutdown() {
    // The keys are copied first, because each shutdown deletes from the map. All of them start at
    // once, so a failing one doesn't keep the others from being told.
    await Promise.all([...clients.keys()].map(shutdownClientKey))
  }

  return { getClient, findClient, noteFileChange, listClients, shutdown }
}
