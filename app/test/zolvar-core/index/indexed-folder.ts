// A folder and the real core that indexes it.
import { onTestFinished } from 'vitest'
import type { CoreEmbeddingConfig, CoreParams, IndexMethod } from '../../../src/foundation/core-client/core-protocol.ts'
import { startRealCore } from '../../fixtures/agent/real-core.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { waitUntil } from '../../fixtures/waiting.ts'

export async function startIndexCore(
  root: string,
  config: { data_dir?: string; embedding?: CoreEmbeddingConfig } = {},
) {
  const core = await startRealCore()
  // The spread comes last, so a data_dir in config wins over the core's own, and several cores can
  // then share one index.
  await core.bridge.configure({ data_dir: core.dataDir, ...config })
  // The root is set after params, so that no question can go to another folder.
  const ask = <M extends IndexMethod>(method: M, params?: Omit<CoreParams<M>, 'workspaceRoot'>) =>
    core.bridge.invoke(method, { ...params, workspaceRoot: root } as CoreParams<M>)
  return {
    ...core,
    root,
    ask,
    buildBoth: () => Promise.all([ask('codebase.index'), ask('graph.index')]),
    found: async (query: string) => (await ask('codebase.search', { query })).results.map(({ path }) => path),
    // It waits until indexing is false, so the build has to be started before.
    idle: (method: 'codebase.status' | 'graph.status') => waitUntil(async () => !(await ask(method)).indexing),
  }
}

export async function indexFolder(files: Record<string, string | Buffer>, embedding?: CoreEmbeddingConfig) {
  const root = tempDir()
  writeFiles(root, files)
  const core = await startIndexCore(root, { embedding })
  // onTestFinished works only inside a running test; a beforeAll hook has to call startIndexCore
  // and stop the core itself.
  onTestFinished(core.stop)
  return core
}
