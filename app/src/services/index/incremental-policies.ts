// When a change refreshes the snippet index, and when the graph. Neither ever builds the first one.
import { existsSync } from 'node:fs'
import { extname } from 'node:path'
import { isCodebaseSourcePath, isGraphSourcePath } from '../../foundation/workspace/source-files.ts'
import { createIncrementalScheduler, type IncrementalVerdict, type SchedulerDeps } from './incremental-scheduler.ts'

const CODEBASE_STATUS_TIMEOUT_MS = 15_000
const GRAPH_STATUS_TIMEOUT_MS = 30_000
const CODEBASE_BUSY_RETRY_MS = 5000
const RETRY_DELAY_MS = 2000

const usually = (why: string): IncrementalVerdict => ({ action: 'skip', why, isUsual: true })

export function createCodebaseIncrementalScheduler(deps: SchedulerDeps) {
  async function decide(workspaceRoot: string): Promise<IncrementalVerdict> {
    const status = await deps.invokeCore('codebase.status', { workspaceRoot }, CODEBASE_STATUS_TIMEOUT_MS)
    if (!status) return { action: 'skip', why: 'skipped: status unavailable', isUsual: false }
    if (!status.indexed)
      return usually(
        `idle: 尚未建立初始索引，增量不代建（${workspaceRoot}）——恢复方式是先在「代码索引」面板建立一次（或在「设置 → 权限」打开自动增量）`,
      )
    if (!status.vectorCount)
      return usually(
        `idle: 该工作区没有向量，先不维护新鲜度（${workspaceRoot}）——需要语义检索时在面板建一次向量，之后增量才会接管`,
      )
    if (status.indexing) return usually(`skipped: 索引正在运行，本次保存不排队（${workspaceRoot}）`)
    // The new snippets of a changed file need vectors, or the share that has them would shrink with every save.
    return { action: 'run', method: 'codebase.index.start', vectors: status.embeddingEnabled }
  }

  return createIncrementalScheduler(
    {
      tag: 'codebase',
      isAutoEnabled: (settings) => settings.codebaseAutoIncremental,
      isSourcePath: isCodebaseSourcePath,
      decide,
    },
    deps,
  )
}

export function createGraphIncrementalScheduler(deps: SchedulerDeps) {
  async function decide(workspaceRoot: string): Promise<IncrementalVerdict> {
    const snippets = await deps.invokeCore('codebase.status', { workspaceRoot }, CODEBASE_STATUS_TIMEOUT_MS)
    if (snippets?.indexing) return { action: 'retry', delayMs: CODEBASE_BUSY_RETRY_MS }
    const status = await deps.invokeCore('graph.status', { workspaceRoot }, GRAPH_STATUS_TIMEOUT_MS)
    // Also during the first build, which may have passed the file already.
    if (status?.indexing) return { action: 'retry', delayMs: RETRY_DELAY_MS }
    if (!status?.indexed) return usually(`idle: 尚未建立结构索引，增量不代建（${workspaceRoot}）`)
    return { action: 'run', method: 'graph.index.start' }
  }

  /** Of a folder that is moved away, only the folder is reported. */
  const isSourcePath = (path: string) => isGraphSourcePath(path) || (!extname(path) && !existsSync(path))

  return createIncrementalScheduler(
    { tag: 'graph', isAutoEnabled: (settings) => settings.graphAutoIncremental, isSourcePath, decide },
    deps,
  )
}
