// A ledger in a folder of its own, called as the host calls it.
import { onTestFinished } from 'vitest'
import type { CoreParams, CoreResult } from '../../../src/foundation/core-client/core-protocol.ts'
import { createStoreMethods, type StoreMethods, type StoreMethodsDeps } from '../../../src/zolvar-core/store/methods.ts'
import { openStore } from '../../../src/zolvar-core/store/open.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * Used as `embed` unless a test passes its own, so by default memories are stored without a
 * vector.
 */
async function withoutEmbedding(): Promise<never> {
  throw Object.assign(new Error('未配置向量通道'), { code: 'EMBEDDING_DISABLED' })
}

/**
 * Opens a store in a fresh folder and builds the methods on it. `deps` is spread last, so a test
 * can replace any default, even `getStore`.
 */
export async function openLedger(deps: Partial<StoreMethodsDeps> = {}) {
  const store = openStore(tempDir())
  onTestFinished(() => store.close())
  const logged: string[] = []
  const methods = createStoreMethods({
    getStore: () => store,
    embed: withoutEmbedding,
    embeddingModel: () => 'model@2',
    log: (line) => void logged.push(line),
    ...deps,
  })
  // Being async, this turns a method's synchronous throw into a rejection too.
  const call = async <M extends keyof StoreMethods>(method: M, params: CoreParams<M>): Promise<CoreResult<M>> =>
    methods[method](params)
  // One session already exists when a test starts.
  return { call, logged, session: await call('memory.session_create', { workspacePath: '/srv/app' }) }
}
