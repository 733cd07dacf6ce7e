// The only road to zolvar-core: starts it as a child process, matches answers to calls, passes its events on and
// answers what it asks of the host.

import { codedError } from '../base/coded-error.ts'
import { createLineSplitter } from '../base/line-splitter.ts'
import { startTimeLimit, type TimeLimit } from '../base/time-limit.ts'
import { codeOf, messageOf, trimmedString } from '../base/unknown-value.ts'
import { type CoreChild, type CoreProcessOptions, spawnCoreProcess } from './core-process.ts'
import type {
  CoreCall,
  CoreCalls,
  CoreConfig,
  CoreErrorData,
  CoreEvent,
  CoreInvoke,
  CoreReply,
} from './core-protocol.ts'
import { resolveCoreRpcTimeoutMs, SLOW_RPC_LOG_MS } from './core-rpc-timeouts.ts'

/** The core winds down blocking work for up to this long before it is killed. */
const STOP_GRACE_MS = 5000

const DEFAULT_PING_TIMEOUT_MS = 15_000
const CONFIGURE_TIMEOUT_MS = 30_000
const STDERR_TAIL_CHARS = 8192
const STDERR_TAIL_LINES = 12
const INVALID_LINE_CHARS = 200
// What the core wrote last may still be in its pipes when it exits. A grandchild can hold them open, so don't wait long.
const EXIT_DRAIN_MS = 250

const NOT_STARTED = 'zolvar-core 未启动'
const EXITED = 'zolvar-core 已退出'

export interface CoreBridgeOptions extends CoreProcessOptions {
  binaryPath: string
  /** A child that somebody has started ahead, in the same way: the first `start` takes it. */
  child?: CoreChild | null
  pingTimeoutMs?: number
  log?: (line: string) => void
}

export interface AbortPendingOptions {
  runId?: string
  ids?: number[]
  reason?: string
  methods?: string[]
}

export type CoreBridge = ReturnType<typeof createCoreBridge>

type CoreCallHandler = (params: object) => unknown

interface PendingCall {
  resolve: (result: unknown) => void
  reject: (error: unknown) => void
  limit: TimeLimit
  method: string
  runId: string | null
  sentAt: number
}

interface CoreProcess {
  child: CoreChild
  stderrTail: string
  /** Settles what its exit leaves open; harmless when called twice. */
  finishExit: () => void
}

function runIdOf(params: unknown): string | null {
  if (!params || typeof params !== 'object') return null
  const { runId, run_id } = params as { runId?: unknown; run_id?: unknown }
  return trimmedString(runId) || trimmedString(run_id) || null
}

export function createCoreBridge(options: CoreBridgeOptions) {
  const { binaryPath, args, env, pingTimeoutMs, log = console.warn } = options
  let startedAhead = options.child
  let current: CoreProcess | null = null
  let ready = false
  // Never reset: late answers of an earlier child must not match a call to the next one.
  let lastId = 0
  const pending = new Map<number, PendingCall>()
  const listeners = new Set<(event: CoreEvent) => void>()
  const exitListeners = new Set<(message: string) => void>()
  const callHandlers = new Map<string, CoreCallHandler>()

  const isAlive = ({ child }: CoreProcess) => !child.killed && child.exitCode === null && child.signalCode === null
  const canWrite = (core: CoreProcess) => isAlive(core) && core.child.stdin.writable

  function coreDiedMessage({ child, stderrTail }: CoreProcess, prefix = EXITED): string {
    const lines = [prefix]
    if (child.exitCode !== null || child.signalCode !== null)
      lines.push(`code=${child.exitCode ?? ''} signal=${child.signalCode ?? ''}`)
    const tail = stderrTail.trim()
    if (tail) lines.push(...tail.split('\n').slice(-STDERR_TAIL_LINES))
    return lines.join('\n').replaceAll('`', "'")
  }

  function takePending(id: number): PendingCall | undefined {
    const call = pending.get(id)
    if (!call) return undefined
    call.limit.end()
    pending.delete(id)
    return call
  }

  function failAll(error: unknown): void {
    for (const id of [...pending.keys()]) takePending(id)?.reject(error)
  }

  function sendAndForget(method: string, params: object = {}): void {
    if (!current || !canWrite(current)) return
    current.child.stdin.write(`${JSON.stringify({ id: ++lastId, method, params })}\n`)
  }

  function bestEffortCancelForMethod(method: string, runId: string | null): void {
    if (!runId) return
    if (method.startsWith('planner.run.')) sendAndForget('planner.run.cancel', { runId })
    else if (method.startsWith('agent.run.')) sendAndForget('agent.run.cancel', { runId })
  }

  // ---- What the core sends ----

  function reply({ child }: CoreProcess, message: CoreReply): void {
    if (!child.killed && child.stdin.writable) child.stdin.write(`${JSON.stringify(message)}\n`)
  }

  async function answerCall(core: CoreProcess, id: unknown, method: string, params: object): Promise<void> {
    const handler = callHandlers.get(method)
    if (!handler) {
      const error = { code: 'HOST_CALL_UNSUPPORTED', message: `宿主未实现 ${method}` }
      return reply(core, { type: 'reply', id, error })
    }
    try {
      reply(core, { type: 'reply', id, result: (await handler(params)) ?? null })
    } catch (error) {
      reply(core, { type: 'reply', id, error: { code: 'HOST_CALL_FAILED', message: messageOf(error) } })
    }
  }

  /** A slow model may write at one answer for longer than a run's call may take without a word. */
  function waitOnFor(runId: string): void {
    for (const call of pending.values())
      if (call.runId === runId && call.method.startsWith('agent.run.')) call.limit.startAnew()
  }

  function publish(event: CoreEvent): void {
    if (event.type === 'agent.delta') waitOnFor(event.runId)
    for (const listener of [...listeners]) {
      try {
        listener(event)
      } catch (error) {
        log(`core event listener 抛错: ${messageOf(error)}`)
      }
    }
  }

  function settle(id: number, result: unknown, error: Partial<CoreErrorData> | null | undefined): void {
    const call = takePending(id)
    if (!call) return // timed out, aborted, or nobody waits for it
    const elapsed = Date.now() - call.sentAt
    if (elapsed >= SLOW_RPC_LOG_MS) log(`[zolvar:core] RPC_SLOW ${call.method} ${elapsed}ms (id=${id})`)
    if (!error) {
      call.resolve(result)
      return
    }
    const message = error.message || 'core error'
    // Where this process read the answer says nothing about a failure in the other one.
    call.reject(codedError(error.code || 'RUST_CORE_ERROR', message, { stack: message }))
  }

  function receiveLine(core: CoreProcess, rawLine: string): void {
    const line = rawLine.trim()
    if (!line) return
    let message: { type?: unknown; id?: unknown; method?: unknown; params?: object; event?: CoreEvent } | null
    try {
      message = JSON.parse(line)
    } catch {
      log(`zolvar-core 无效 JSON: ${line.slice(0, INVALID_LINE_CHARS)}`)
      return
    }
    if (!message || typeof message !== 'object') return
    if (message.type === 'call') {
      void answerCall(core, message.id, String(message.method ?? ''), message.params ?? {})
    } else if (message.type === 'event') {
      publish(message.event ?? ({} as CoreEvent))
    } else {
      const { result, error } = message as { result?: unknown; error?: Partial<CoreErrorData> | null }
      settle(Number(message.id), result, error)
    }
  }

  // ---- The child ----

  function spawnCore(): CoreProcess {
    const isUp = startedAhead?.exitCode === null && startedAhead.signalCode === null
    const child = isUp ? startedAhead! : spawnCoreProcess(binaryPath, { args, env })
    startedAhead = null
    const core: CoreProcess = { child, stderrTail: '', finishExit }
    let finished = false
    let drainTimer: NodeJS.Timeout | undefined

    function finishExit() {
      if (finished) return
      finished = true
      clearTimeout(drainTimer)
      log(`zolvar-core 退出 code=${child.exitCode ?? ''} signal=${child.signalCode ?? ''}`)
      child.stdin.destroy()
      if (current !== core) return
      const wasReady = ready
      ready = false
      current = null
      const message = coreDiedMessage(core)
      failAll(new Error(message))
      if (wasReady) for (const listener of exitListeners) listener(message)
    }

    child.stdout.setEncoding('utf8').on(
      'data',
      createLineSplitter((line) => receiveLine(core, line)),
    )
    const splitStderr = createLineSplitter((line) => {
      if (line.trim()) log(`zolvar-core: ${line.trim()}`)
    })
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      core.stderrTail = (core.stderrTail + text).slice(-STDERR_TAIL_CHARS)
      splitStderr(text)
    })
    for (const pipe of ['stdin', 'stdout', 'stderr'] as const)
      child[pipe].on('error', (error) =>
        log(
          codeOf(error) === 'EPIPE'
            ? `zolvar-core ${pipe} 已关闭 (EPIPE)`
            : `zolvar-core ${pipe} 错误: ${messageOf(error)}`,
        ),
      )
    child.on('error', (error) => {
      log(`zolvar-core 进程错误: ${messageOf(error)}`)
      if (current !== core) return
      ready = false
      failAll(error)
    })
    child.on('exit', () => {
      drainTimer = setTimeout(finishExit, EXIT_DRAIN_MS)
    })
    child.on('close', finishExit)
    return core
  }

  async function start(): Promise<void> {
    // A child that has just exited may still be draining its pipes; it must not pass for a running one.
    if (current && !isAlive(current) && !current.child.killed) current.finishExit()
    if (current) return
    const core = spawnCore()
    current = core
    try {
      const timeout = Number(pingTimeoutMs) > 0 ? pingTimeoutMs : DEFAULT_PING_TIMEOUT_MS
      await invoke('core.ping', {}, timeout)
      if (current === core) ready = true
    } catch (failure) {
      const [firstLine] = messageOf(failure).split('\n')
      const error = codedError(
        codeOf(failure) || 'CORE_START_FAILED',
        coreDiedMessage(core, firstLine || 'zolvar-core 启动失败'),
      )
      if (current === core) {
        ready = false
        current = null
        failAll(error)
      }
      if (!core.child.killed) core.child.kill('SIGTERM')
      throw error
    }
  }

  async function stop(): Promise<void> {
    ready = false
    const core = current
    current = null // a following start spawns a new child
    failAll(new Error('zolvar-core 已停止'))
    if (!core || core.child.exitCode !== null || core.child.signalCode !== null || !core.child.pid) return
    const { child } = core
    const exited = Promise.withResolvers<void>()
    const timer = setTimeout(() => {
      log(`zolvar-core 未响应 SIGTERM（${STOP_GRACE_MS}ms），强制 SIGKILL`)
      child.kill('SIGKILL')
      exited.resolve()
    }, STOP_GRACE_MS)
    child.once('exit', () => exited.resolve())
    // The core ends in order with its input. On Windows a signal would end it on the spot.
    child.stdin.end()
    if (process.platform !== 'win32') child.kill('SIGTERM')
    await exited.promise
    clearTimeout(timer)
  }

  // ---- Calls ----

  function send(method: string, params: object, timeoutMs?: number): Promise<unknown> {
    const core = current
    if (!core || !canWrite(core)) return Promise.reject(new Error(NOT_STARTED))
    const id = ++lastId
    const timeout = resolveCoreRpcTimeoutMs(method, timeoutMs)
    const runId = runIdOf(params)
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const line = `${JSON.stringify({ id, method, params })}\n`
    const limit = startTimeLimit(timeout, () => {
      if (!takePending(id)) return
      log(`[zolvar:core] RPC_TIMEOUT ${method} id=${id} timeoutMs=${timeout}`)
      bestEffortCancelForMethod(method, runId)
      reject(codedError('CORE_RPC_TIMEOUT', `zolvar-core 超时: ${method}`))
    })
    pending.set(id, { resolve, reject, limit, method, runId, sentAt: Date.now() })
    core.child.stdin.write(line, (error) => {
      // An exit explains a broken pipe better than the pipe does, and it settles the call with the core's last words.
      if (error && codeOf(error) !== 'EPIPE') takePending(id)?.reject(error)
      else if (error) setTimeout(() => takePending(id)?.reject(new Error(coreDiedMessage(core))), EXIT_DRAIN_MS)
    })
    return promise
  }

  /** Completes with the answer's result, or fails with an error that carries the core's code. */
  const invoke = (async (method, params, timeoutMs) => send(method, params ?? {}, timeoutMs)) as CoreInvoke

  async function configure(params: CoreConfig = {}): Promise<{ ok: boolean; reason?: string }> {
    if (!current || !isAlive(current)) return { ok: false, reason: 'not_running' }
    return invoke('core.configure', params, CONFIGURE_TIMEOUT_MS)
  }

  /** Ends the waiting at once; the core learns of it by messages that nobody waits for. */
  function abortPending({ runId: givenRunId, ids, reason = '已停止', methods }: AbortPendingOptions = {}) {
    const runId = trimmedString(givenRunId) || null
    const idSet = ids?.length ? new Set(ids.filter(Number.isFinite)) : null
    const methodSet = methods?.length ? new Set(methods) : null
    const abortedIds: number[] = []
    const runIds = new Set<string>()
    if (!runId && !idSet) return { abortedIds, runId: null, runIds: [] }

    for (const [id, call] of [...pending]) {
      if (!idSet?.has(id) && !(runId && call.runId === runId)) continue
      if (methodSet && !methodSet.has(call.method)) continue
      takePending(id)
      abortedIds.push(id)
      if (call.runId) runIds.add(call.runId)
      call.reject(codedError('CORE_RPC_CANCELLED', reason, { name: 'AbortError' }))
      if (!methodSet) bestEffortCancelForMethod(call.method, call.runId ?? runId)
    }
    if (runId && !methodSet) {
      sendAndForget('rpc.cancel', { runId, ids: abortedIds })
      sendAndForget('agent.run.cancel', { runId })
      sendAndForget('planner.run.cancel', { runId })
      runIds.add(runId)
    } else if (abortedIds.length) {
      sendAndForget('rpc.cancel', { ids: abortedIds })
    }
    return { abortedIds, runId, runIds: [...runIds] }
  }

  const isReady = () => ready && current !== null && isAlive(current)

  /** Every event of the core reaches every listener: filter by `runId`, and return quickly. */
  function onCoreEvent(listener: (event: CoreEvent) => void): () => void {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  /** A core that was running has ended without `stop`. The message holds its last words. */
  function onExit(listener: (message: string) => void): void {
    exitListeners.add(listener)
  }

  /** One handler a method: a later one replaces the earlier. */
  function onCoreCall<C extends CoreCall>(
    method: C,
    handler: (params: Parameters<CoreCalls[C]>[0]) => ReturnType<CoreCalls[C]> | Promise<ReturnType<CoreCalls[C]>>,
  ): () => void {
    callHandlers.set(method, handler as CoreCallHandler)
    return () => void callHandlers.delete(method)
  }

  return { start, stop, configure, invoke, abortPending, isReady, onCoreEvent, onExit, onCoreCall }
}
