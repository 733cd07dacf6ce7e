// The zolvar-core that builds and queries the indexes of one workspace root on an SSH host.
import { spawnSync } from 'node:child_process'
import { statSync } from 'node:fs'
import { chmod, mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { createKeyedQueue } from '../../../foundation/base/keyed-queue.ts'
import { codeOf, fieldsOf, messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { type CoreBridge, createCoreBridge } from '../../../foundation/core-client/core-bridge.ts'
import { REMOTE_PACK_CORE_REL } from '../../../foundation/core-client/core-bridge-path.ts'
import type { CoreConfig, CoreEmbeddingConfig } from '../../../foundation/core-client/core-protocol.ts'
import { readFile } from '../../../foundation/core-client/fs.ts'
import { requireWorkspaceFolder } from '../../../foundation/workspace/workspace-folder.ts'
import { resolveIndexRoot } from '../index-root.ts'
import { PACK_COMMAND, REMOTE_PACK_RUNTIME_REL } from '../pack/pack-layout.ts'
import { workspaceIndexDbPath } from '../workspace-index-path.ts'
import { killStaleIndexHolders } from './stale-holders.ts'

/** They run beside the queue, so that they answer during a long build, and are tried again after a time-out. */
const STATUS_FAST_METHODS = ['codebase.status', 'graph.status', 'codebase.index.start', 'graph.index.start'] as const
/**
 * Each name here becomes a member of IndexMethod and a handler in createRemoteIndexCoreHandlers,
 * so a new entry can be called from outside at once. One that is not in STATUS_FAST_METHODS waits
 * its turn in the queue.
 */
const INDEX_RPC_METHODS = [
  ...STATUS_FAST_METHODS,
  'codebase.index',
  'codebase.search',
  'graph.index',
  'graph.module_deps',
  'graph.repo_map',
  'graph.symbol_search',
  'graph.callers',
  'graph.callees',
  'graph.impact',
  'graph.ingest_lsp_callers',
] as const

export type IndexMethod = (typeof INDEX_RPC_METHODS)[number]
export type IndexParams = { workspaceRoot?: string; [field: string]: unknown }

const START_PING_TIMEOUT_MS = 30_000
const STATUS_RETRY_BACKOFF_MS = 300
/** Each conversation has a core of its own, which takes 60 MB and more. */
const IDLE_MS = 10 * 60_000
/**
 * Applies to the runtime, not to the launcher: a runtime of 512,000 bytes or fewer counts as
 * missing.
 */
const MIN_BINARY_BYTES = 500 * 1024
/**
 * Failures of the bridge are told apart by the words of their messages. One that matches neither
 * this nor TIMED_OUT goes to the caller without a second try.
 */
const CORE_IS_DEAD = /已停止|已退出|not running|未启动/i
const TIMED_OUT = /超时|timeout/i

const isFast = (method: IndexMethod) => STATUS_FAST_METHODS.some((fast) => fast === method)

/**
 * Starts the core with the first call that needs it and stops it after idleMs without one. A call
 * passes whileInUse, which holds off the idle stop, then the queue unless its method is a fast
 * one, then invokeWithRetry. Calls overlap, so a check of the shared fields must stay directly
 * beside the step it guards, with no await between.
 */
export class RemoteIndexCoreHost {
  private readonly workspaceRoot: string
  private readonly indexDbPath: string
  /** A launcher, which starts the core on the pack's one runtime. */
  private readonly binaryPath: string
  private readonly runtimePath: string
  /** The core's own databases never lie in the project. */
  private readonly runtimeDataDir = join(homedir(), '.zolvaragent')
  private readonly log: (line: string) => void
  private readonly bridge: CoreBridge
  private readonly inOrder = createKeyedQueue()
  /** Outlives every restart of the core. */
  private embedding: CoreEmbeddingConfig = { disabled: true }
  private starting: Promise<void> | null = null
  /**
   * Counted up once a start has passed its first checks; invokeWithRetry compares it to learn
   * whether the core it talked to has been replaced since.
   */
  private starts = 0
  private lastStartError = ''
  private readonly idleMs: number
  private idleTimer: NodeJS.Timeout | undefined
  private runningCalls = 0
  /** Set while the core is away because nobody needed it. */
  private resting: Promise<void> | null = null

  constructor(options: { root: string; packRoot: string; log: (line: string) => void; idleMs?: number }) {
    const { root, packRoot, log, idleMs = IDLE_MS } = options
    this.idleMs = idleMs
    this.workspaceRoot = root
    this.indexDbPath = workspaceIndexDbPath(root)
    this.binaryPath = join(packRoot, REMOTE_PACK_CORE_REL)
    this.runtimePath = join(packRoot, REMOTE_PACK_RUNTIME_REL)
    this.log = log
    this.bridge = createCoreBridge({
      binaryPath: this.binaryPath,
      env: { ZOLVAR_DATA_DIR: this.runtimeDataDir },
      pingTimeoutMs: START_PING_TIMEOUT_MS,
      log,
    })
  }

  isReady() {
    // A start in progress counts as not ready even if the bridge already is, since the core has
    // yet to get its configuration.
    return !this.starting && this.bridge.isReady()
  }

  /** It runs, or is going to with the next call. */
  isInUse() {
    return this.isReady() || this.resting !== null
  }

  /** At once, whatever the queue still holds. */
  stop() {
    clearTimeout(this.idleTimer)
    void this.bridge.stop()
  }

  private async whileInUse<T>(task: () => Promise<T>): Promise<T> {
    clearTimeout(this.idleTimer)
    this.runningCalls++
    try {
      return await task()
    } finally {
      // Of two overlapping calls the first to end takes the count from 2 to 1 and sets no timer;
      // the second takes it to 0 and does, even if its task failed.
      if (!--this.runningCalls) this.restLater()
    }
  }

  private restLater() {
    clearTimeout(this.idleTimer)
    this.idleTimer = setTimeout(() => this.rest(), this.idleMs).unref()
  }

  /**
   * Asks through the bridge and not through invoke, which would count as use and could start the
   * core. A status call that fails counts as no build.
   */
  private async rest() {
    const isBuilding = (method: 'codebase.status' | 'graph.status') =>
      this.bridge.invoke(method, { workspaceRoot: this.workspaceRoot }).then(
        (status) => fieldsOf(status).indexing === true,
        () => false,
      )
    const builds = await Promise.all([isBuilding('codebase.status'), isBuilding('graph.status')])
    // A call may have come in while the two answers were awaited; its own end sets the timer
    // again.
    if (this.runningCalls || !this.isReady()) return
    // A build can outlast the call that began it, so runningCalls alone does not show it. The core
    // gets another full idle period.
    if (builds.includes(true)) return this.restLater()
    // The promise is kept even once it has settled: it marks the core as resting until start() has
    // waited for it and clears it.
    this.resting = this.bridge.stop()
    this.log('remote index: 空闲，已停止，下次使用时再启动')
  }

  /** Never starts the core. */
  async ping() {
    await this.starting?.catch(() => {}) // its failure is in the answer
    return {
      ok: true,
      hasCore: this.isInUse(),
      hasBinary: this.hasBinary(),
      ...(this.lastStartError && { lastError: this.lastStartError }),
      indexDbPath: this.indexDbPath,
      workspaceRoot: this.workspaceRoot,
    }
  }

  applyConfigure({ embedding }: { embedding?: CoreEmbeddingConfig }) {
    const configure = async () => {
      // Stored before the early returns, so that a later start uses the settings even when nothing
      // can be sent now. Without an embedding the former one stays.
      this.embedding = embedding ?? this.embedding
      if (!this.hasBinary()) return { ok: false, reason: 'binary_missing' }
      if (this.resting !== null) return { ok: true } // the call that wakes it brings these settings
      await this.ensureStarted()
      return this.bridge.configure(this.buildCoreConfigurePayload())
    }
    return this.whileInUse(() => this.exclusively(configure))
  }

  invoke(method: IndexMethod, params: IndexParams): Promise<unknown> {
    const run = () => this.invokeWithRetry(method, params)
    return this.whileInUse(() => (isFast(method) ? run() : this.exclusively(run)))
  }

  private exclusively<T>(task: () => Promise<T>) {
    return this.inOrder(this.workspaceRoot, task)
  }

  private hasBinary() {
    return sizeOfFile(this.binaryPath) > 0 && sizeOfFile(this.runtimePath) > MIN_BINARY_BYTES
  }

  /** Two tries of a status call stay within the time that the desktop waits for one. */
  private async invokeWithRetry(method: IndexMethod, params: IndexParams) {
    const { root } = resolveIndexRoot({
      explicitRoot: params.workspaceRoot,
      scopeRoot: this.workspaceRoot,
      label: method,
      scopeLabel: '本进程负责的工作区根',
    })
    const send = () => this.bridge.invoke(method as never, { ...params, workspaceRoot: root } as never)
    const isSlowStatus = (error: unknown) => isFast(method) && TIMED_OUT.test(messageOf(error))

    await this.ensureStarted()
    // Read after ensureStarted, or this call's own start would look like another's.
    const startsBefore = this.starts
    try {
      return await send()
    } catch (error) {
      if (CORE_IS_DEAD.test(messageOf(error))) {
        this.log(`remote index: ${method} 检测到 core 已死，重启后重试（第 1/1 次）`)
        // Say two calls both read 1 and the core dies. The first to fail still sees 1, stops the
        // bridge and brings about start number 2 below; the other, failing later, finds 2 and
        // leaves the new core alone.
        if (this.starts === startsBefore) await this.bridge.stop() // else another call has started a new one
      } else if (isSlowStatus(error)) {
        // The core goes on: it may be in the middle of a build.
        this.log(`remote index: ${method} 超时，第 1/1 次重试`)
        await sleep(STATUS_RETRY_BACKOFF_MS)
      } else throw error
    }
    await this.ensureStarted()
    return send().catch((error) => {
      if (isSlowStatus(error)) this.log(`remote index: ${method} 连续失败 2 次，放弃重试并上报`)
      throw error
    })
  }

  private async ensureStarted() {
    if (this.isReady()) return
    // Calls that come together share one start and its failure. The field is cleared either way,
    // so the next call after a failure tries afresh.
    this.starting ??= this.start().finally(() => (this.starting = null))
    await this.starting
  }

  private async start() {
    if (!this.hasBinary()) {
      this.lastStartError = '远程 zolvar-core 二进制缺失'
      throw codedError('REMOTE_INDEX_CORE_MISSING', this.lastStartError)
    }
    // On a host that was installed anew, the index alone would stand in the way of whoever clones the project again.
    await requireWorkspaceFolder(this.workspaceRoot)
    this.starts++
    // The old core must be gone first, or two would have the same database open.
    await this.resting
    this.resting = null
    await mkdir(dirname(this.indexDbPath), { recursive: true })
    try {
      // Has to come before bridge.start(), so that the new core cannot be among the holders that
      // are looked at.
      await killStaleIndexHolders(this.indexDbPath, this.log)
      await chmod(this.binaryPath, 0o755).catch(() => {}) // the start tells whether it matters
      await this.bridge.start()
      await this.bridge.configure(this.buildCoreConfigurePayload())
    } catch (error) {
      // A core that started but failed to take its configuration could otherwise pass for ready.
      await this.bridge.stop()
      const hints = await diagnoseBinary(this.runtimePath)
      this.lastStartError = [...hints, messageOf(error)].join('\n').replaceAll('`', "'")
      this.log(`remote index start failed: ${this.lastStartError}`)
      throw codedError(codeOf(error) || 'REMOTE_INDEX_START_FAILED', this.lastStartError)
    }
    this.lastStartError = ''
    this.log(`remote index: 已启动 index=${this.indexDbPath}`)
  }

  /**
   * Fills the gaps in the settings: a dimensions of 0 or undefined becomes 1024, while 768 stays;
   * an absent disabled becomes false.
   */
  private buildCoreConfigurePayload(): CoreConfig {
    const { disabled, provider, baseUrl, apiKey, model, dimensions, headers, authMode } = this.embedding
    const { localModelDir, localRuntimeLib } = this.embedding
    return {
      data_dir: this.runtimeDataDir,
      index_db_path: this.indexDbPath,
      workspace_roots: [this.workspaceRoot],
      embedding: {
        disabled: !!disabled,
        provider,
        baseUrl: baseUrl ?? '',
        apiKey: apiKey ?? '',
        model: model ?? '',
        dimensions: Number(dimensions) || 1024,
        headers: headers ?? {},
        authMode: trimmed(authMode),
        localModelDir,
        localRuntimeLib,
      },
    }
  }
}

export function createRemoteIndexCoreHandlers(core: RemoteIndexCoreHost) {
  return {
    'index.ping': () => core.ping(),
    'index.configure': (options: { embedding?: CoreEmbeddingConfig }) => core.applyConfigure(options),
    ...Object.fromEntries(
      INDEX_RPC_METHODS.map((method) => [method, (params: IndexParams) => core.invoke(method, params)]),
    ),
  }
}

function sizeOfFile(path: string): number {
  // Missing, unreadable and not a regular file all give 0, so hasBinary needs no error handling of
  // its own.
  try {
    const info = statSync(path)
    return info.isFile() ? info.size : 0
  } catch {
    return 0
  }
}

/** The desktop stops waiting for the core when it reads some of these words. */
async function diagnoseBinary(path: string): Promise<string[]> {
  const hints: string[] = []
  try {
    const { data } = await readFile({ filePath: path, maxBytes: 4 })
    // Linux programs begin with these four bytes; a script or a program built for macOS does not.
    if (!data.startsWith('\x7fELF'))
      hints.push(`bin/zolvar-core 不是 Linux ELF。请在本机运行 ${PACK_COMMAND} 后重新连接 SSH`)
  } catch (error) {
    hints.push(`无法读取 ${path}: ${messageOf(error)}`)
  }
  const { stdout, stderr } = spawnSync('ldd', [path], { encoding: 'utf8', timeout: 4000 })
  // On a host without ldd both streams are null, which leaves an empty text and adds no hint.
  const libraries = `${stdout ?? ''}${stderr ?? ''}`.trim()
  if (/not found|No such file/i.test(libraries)) hints.push(`动态库缺失:\n${libraries.slice(0, 800)}`)
  return hints
}
