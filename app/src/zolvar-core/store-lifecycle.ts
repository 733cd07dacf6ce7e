// When the session ledger is open: from the first configuration on, moved with its folder, closed at the end.
import { join } from 'node:path'
import { codedError } from '../foundation/base/coded-error.ts'
import { isSqliteDamage } from '../foundation/base/file-lock.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import { LEDGER_ADVICE, LEDGER_FILE } from '../foundation/home/user-data-dir.ts'
import type { MethodTable, OpenRequest } from './dispatch.ts'
import type { StoreMethodsDeps } from './store/methods.ts'
import type { Store } from './store/open.ts'

/** How long calls wait for the host to name the data folder. */
const HOLD_MS = 10_000
/** By then the program has started, and a single turn from the command line has ended. */
const LEISURE_AFTER_MS = 60_000

export type StoreLifecycleDeps = Omit<StoreMethodsDeps, 'getStore'>

export function createStoreLifecycle({ embed, embeddingModel, log }: StoreLifecycleDeps) {
  let store: Store | null = null
  let methods: MethodTable | null = null
  let dataDir = ''
  /** Its ledger could not be opened: on a full disk, say. Each call tries again, or nothing would be stored until a restart. */
  let unopenedDir = ''
  let opening: Promise<void> = Promise.resolve()
  const named = Promise.withResolvers<void>()

  function getStore(): Store {
    if (!store) throw codedError('STORE_NOT_OPEN', '会话库没有打开')
    return store
  }

  async function open(folder: string): Promise<void> {
    const [{ openStore }, { createStoreMethods }] = await Promise.all([
      import('./store/open.ts'),
      import('./store/methods.ts'),
    ])
    const next = openStore(folder)
    try {
      next.forgetDeleted()
    } catch {
      // another core works in it, and a later start does this
    }
    store?.close()
    store = next
    setTimeout(() => void prepareSearches(next), LEISURE_AFTER_MS).unref()
    methods ??= createStoreMethods({ getStore, embed, embeddingModel, log }) as MethodTable
  }

  async function prepareSearches({ messages, archives }: Store) {
    try {
      await messages.prepareSearch()
      await archives.prepareSearch()
    } catch {
      // the ledger was closed, or is busy: the first search does the rest
    }
  }

  /** Completes when the store of this folder is open; does nothing for the folder that is in use. */
  function useDataDir(folder: string): Promise<void> {
    if (folder === dataDir) return opening
    dataDir = folder
    const opened = opening
      .catch(() => {}) // that failure belonged to another attempt
      .then(() => new Promise(setImmediate)) // the host names the folder with its first ping, and waits for that answer
      .then(() => open(folder))
      .catch((error) => {
        if (dataDir === folder) {
          dataDir = ''
          unopenedDir = folder
        }
        throw error
      })
    opening = opened
    named.resolve()
    return opened
  }

  async function waitUntilNamed(): Promise<void> {
    const { promise: expired, reject } = Promise.withResolvers<void>()
    const timer = setTimeout(() => reject(codedError('STORE_NOT_CONFIGURED', '会话库还没有数据目录')), HOLD_MS)
    await Promise.race([named.promise, expired]).finally(() => clearTimeout(timer))
  }

  async function call(method: string, params: object, request: OpenRequest): Promise<unknown> {
    const given = unopenedDir || process.env.ZOLVAR_DATA_DIR
    if (!dataDir && !store && given) void useDataDir(given).catch(() => {}) // the wait below meets the failure
    if (!dataDir && !store) await waitUntilNamed()
    if (!methods || !store) await opening
    const handler = methods && Object.hasOwn(methods, method) ? methods[method] : undefined
    if (!handler) throw codedError('UNKNOWN_METHOD', `unknown method: ${method}`)
    store?.assertInPlace()
    try {
      return await handler(params as never, request)
    } catch (error) {
      throw isSqliteDamage(error) ? damageFound(error) : error
    }
  }

  /** The file opens as long as its beginning is whole. */
  function damageFound(cause: unknown) {
    const message = `会话账本的一部分已损坏（${join(dataDir, LEDGER_FILE)}）：${messageOf(cause)}。${LEDGER_ADVICE}`
    return codedError('LEDGER_DAMAGED', message, { cause })
  }

  return {
    useDataDir,
    call,
    close() {
      store?.close()
      store = null
    },
  }
}
