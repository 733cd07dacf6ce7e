// Runs one tool call: checks before it, attempts with waits between them, a watch for calls that never return, checks after
// it. Keeps what the calls of one run share.

import { constants } from 'node:os'
import { codedError } from '../../foundation/base/coded-error.ts'
import { MINUTE_MS } from '../../foundation/base/durations.ts'
import { messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { parseHttpStatus, sleepMs } from '../../foundation/llm/llm-reconnect-retry.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { mayHaveActed } from '../catalog/tool-sets.ts'
import { subagentActivityAt } from './subagent-activity.ts'
import {
  callContext,
  createToolCall,
  isToolCall,
  type ToolCall,
  type ToolCallContext,
  type ToolFailure,
  wrapStructuredError,
} from './tool-call.ts'
import { runToolGateStage } from './tool-gate.ts'

export type InvokeTool = (name: string, args: ToolArgs) => unknown

let harnessCount = 0

export class ToolHarnessSession {
  /** Of the latest call. */
  ctx: ToolCallContext
  /** What the repeat guard compares, newest last. */
  readonly fingerprints: string[] = []
  spillSeq = 0
  /**
   * Names the folder of the run's spilled output. A sub-agent shares its parent's run id and a session its id with all
   * its runs, so the name ends in something of this harness alone: none may overwrite the files of another.
   */
  readonly runKey: string

  constructor(ctx: ToolCallContext = {}) {
    this.ctx = ctx
    const own = `${Date.now().toString(36)}${(harnessCount++).toString(36)}`
    this.runKey = `${ctx.runId || ctx.sessionId || 'run'}-${own}`
  }

  execute(call: ToolCall, invoke: InvokeTool): Promise<unknown>
  execute(name: string, args: unknown, invoke: InvokeTool): Promise<unknown>
  async execute(callOrName: ToolCall | string, argsOrInvoke: unknown, lastInvoke?: InvokeTool): Promise<unknown> {
    const isBuilt = isToolCall(callOrName)
    const call = isBuilt ? callOrName : createToolCall({ name: callOrName, args: argsOrInvoke })
    const invoke = isBuilt ? (argsOrInvoke as InvokeTool) : lastInvoke
    if (typeof invoke !== 'function') throw new Error('ToolHarnessSession.execute 需要 invoke 函数')
    call.harness = this
    call.startedAt ||= Date.now()

    const block = await runToolGateStage('before', call)
    if (block) return block

    const { userDataPath, contextTierId } = callContext(call)
    const limits = getAgentLimits(userDataPath, contextTierId)
    const stallMs = resolveToolStallMs(call.name, limits)
    const { isLong } = factsOf(call.name)
    /** A call that has not begun is not stuck: it must not run after the model was told so. */
    const activityProbe = () => Math.max(call.begunAt ?? Date.now(), isLong ? subagentActivityAt() : 0)
    for (let attempt = 0; attempt <= limits.transientMaxRetries; attempt++) {
      call.attempt = attempt
      try {
        const invocation = Promise.try(invoke, call.name, call.args)
        call.result = await raceToolStall(invocation, call, stallMs, activityProbe)
        call.failure = classifyFailure(call.result)
      } catch (error) {
        call.failure = classifyThrown(error)
      }
      if (call.failure?.isGuess && mayHaveActed(call.name))
        Object.assign(call.failure, { retryable: false, suggestedFix: UNKNOWN_OUTCOME_ADVICE })
      if (!call.failure?.retryable || attempt >= limits.transientMaxRetries) break
      await sleepMs(limits.retryBaseMs * (attempt + 1))
    }
    await finish(call)
    return call.failure ? wrapStructuredError(call.failure, { attempts: call.attempt + 1 }) : call.result
  }
}

const UNKNOWN_OUTCOME_ADVICE = '结果未知，不代表没执行：先确认实际状态，再决定要不要重做。'

/** The tool has run: a check that fails afterwards must neither run it again nor hide what it did. */
async function finish(call: ToolCall) {
  try {
    await runToolGateStage('after', call)
  } catch (error) {
    console.warn(`[zolvar:agent] ${call.name}: a check after the call failed:`, error)
  }
}

// ---- One harness for each session and run ---------------------------------------------------------------------------

const sessions = new Map<string, ToolHarnessSession>()

const harnessSessionKey = ({ sessionId, harnessRunKey, runId }: ToolCallContext) =>
  `${sessionId || 's'}::${harnessRunKey || runId || 'r'}`

export function getToolHarnessSession(ctx: ToolCallContext = {}): ToolHarnessSession {
  const key = harnessSessionKey(ctx)
  let harness = sessions.get(key)
  if (harness) harness.ctx = { ...harness.ctx, ...ctx }
  else sessions.set(key, (harness = new ToolHarnessSession(ctx)))
  return harness
}

export function clearToolHarnessSession(ctx: ToolCallContext = {}) {
  sessions.delete(harnessSessionKey(ctx))
}

/** Whoever runs agent turns calls this at the end of a run. */
export function clearToolHarnessSessionsForSession(sessionId: string | null | undefined) {
  if (!sessionId) return
  for (const key of sessions.keys()) if (key.startsWith(`${sessionId}::`)) sessions.delete(key)
}

// ---- Calls that don't return ----------------------------------------------------------------------------------------

const STALL_ADVICE =
  '不要原样重跑同一条调用。① 长驻/守护型脚本（打印 READY 后不退出）必须用 detached=true；' +
  '② 长任务给 waitMs 让它到点转后台，再用 host_proc action=output 续读；' +
  '③ 交互式命令（如 timeout /t、等待 stdin 的工具）在无控制台环境下会一直挂住，改用轮询式检查。'
const SUBAGENT_STALL_ADVICE =
  '这个子 Agent 没有新进展：它可能卡在排队或某个工具上。缩小问题范围后重派一次，不要原样重跑；它的卡片里能看到已经跑到哪一步。'

export function resolveToolStallMs(
  name: string,
  { toolStallMs, toolStallMsLong }: { toolStallMs?: unknown; toolStallMsLong?: unknown },
): number {
  const long = factsOf(name).isLong ? Number(toolStallMsLong) || 0 : 0
  return long || Number(toolStallMs) || 0
}

/** Only stops waiting: the call runs on, and ending it belongs to the run's cancellation. */
export async function raceToolStall<T>(
  promise: Promise<T>,
  call: Pick<ToolCall, 'name'> | null,
  stallMs: unknown,
  activityProbe?: () => number,
): Promise<T> {
  const windowMs = Number(stallMs)
  if (!(windowMs > 0)) return promise
  let timer: NodeJS.Timeout | undefined
  let lastActivity = activityProbe?.() || 0
  const stalled = new Promise<never>((_, reject) => {
    const watch = () => {
      const activity = activityProbe?.() || 0
      if (activity <= lastActivity) return reject(stallError(call?.name ?? '', windowMs))
      lastActivity = activity
      timer = setTimeout(watch, windowMs).unref()
    }
    timer = setTimeout(watch, windowMs).unref()
  })
  try {
    return await Promise.race([promise, stalled]) // a later failure of the loser counts as handled
  } finally {
    clearTimeout(timer)
  }
}

function stallError(name: string, windowMs: number) {
  const minutes = Math.max(1, Math.round(windowMs / MINUTE_MS))
  return codedError(
    'TOOL_STALLED',
    `${name || '工具'} 超过 ${minutes} 分钟没有返回，已判定卡住（原调用仍在后台运行，未被终止）。`,
    {
      retryable: false,
      stalled: true,
      suggestedFix: factsOf(name).isLong ? SUBAGENT_STALL_ADVICE : STALL_ADVICE,
    },
  )
}

// ---- Failures -------------------------------------------------------------------------------------------------------

const TRANSIENT_ERROR_RE =
  /timeout|ECONNRESET|ETIMEDOUT|ENOTFOUND|socket hang up|display surface not available|not available for capture|^(?:fetch failed|terminated|Connection closed)$/i
const TRANSIENT_RESULT_RE = /超时|timeout|ECONN|暂时|not ready|display surface|not available for capture/i
const POLICY_RESULT_RE = /安全策略|BLOCKED|重复|缺少|无效|未知工具|validation|拒绝/i

const TRANSIENT_STATUS = new Set([429, 502, 503, 504])
const STATUS_NUMBER_RE = /(?<!\d)\d{3}(?!\d)/g
// A number alone may count lines or matches. It is a status by what stands before it, or by its name after it.
const STATUS_LEAD_RE =
  /(?:^|[(（：]|\bHTTP(?:\/[\d.]+)?|\b(?:status|error|code|returned|responded(?: with)?)|状态码?|错误|返回)[\s:：=]*$/i
const STATUS_NAME_RE = /^ (?:Too Many|Bad Gateway|Service)/i
const COUNTED_THING_RE = /^\s*(?:[行条个]|(?:line|row|match|result|item)(?:e?s)?\b)/i
const STATUS_LEAD_MAX_CHARS = 40

function namesTransientStatus(text: string): boolean {
  return text.matchAll(STATUS_NUMBER_RE).some(({ 0: number, index }) => {
    if (!TRANSIENT_STATUS.has(Number(number))) return false
    const before = text.slice(Math.max(0, index - STATUS_LEAD_MAX_CHARS), index)
    const after = text.slice(index + number.length)
    return STATUS_NAME_RE.test(after) || (STATUS_LEAD_RE.test(before) && !COUNTED_THING_RE.test(after))
  })
}

/** Words with a slash or an inner dot: `error-503.html` is no HTTP status and `timeout.ts` no time-out. */
const withoutFileNames = (message: string) =>
  message.replace(/[\w~%@+=&?#:./\\-]+/g, (word) =>
    /[./\\]\w/.test(word) && !/^HTTP\/[\d.]+$/i.test(word) ? ' ' : word,
  )

function looksTransient(message: string, words: RegExp): boolean {
  const text = withoutFileNames(message)
  return words.test(text) || namesTransientStatus(text)
}

function isTransientError(code: unknown, message: string, error: unknown): boolean {
  // The system's own codes say what happened; the message beside them only repeats a path.
  if (typeof code === 'string' && Object.hasOwn(constants.errno, code))
    return code === 'ECONNRESET' || code === 'ETIMEDOUT'
  return TRANSIENT_STATUS.has(parseHttpStatus(error)) || looksTransient(message, TRANSIENT_ERROR_RE)
}

interface FailureFields {
  ok?: unknown
  error?: unknown
  errorCode?: unknown
  code?: unknown
  retryable?: unknown
  suggestedFix?: unknown
  diagnostics?: unknown
}

const detailsOf = ({ suggestedFix, diagnostics }: FailureFields) => ({
  ...(suggestedFix ? { suggestedFix: textOf(suggestedFix) } : {}),
  ...(diagnostics ? { diagnostics } : {}),
})

/** What went wrong with a call, or null. What the tool declares wins over what its message looks like. */
export function classifyFailure(result?: unknown, thrown?: unknown): ToolFailure | null {
  if (thrown !== undefined) return classifyThrown(thrown)
  if (typeof result !== 'object' || result === null) return null
  const fields = result as FailureFields
  const errorCode = textOf(fields.errorCode)
  if (fields.ok === false && errorCode)
    return {
      retryable: Boolean(fields.retryable),
      errorCode,
      error: textOf(fields.error) || '工具失败',
      ...detailsOf(fields),
    }
  if (!fields.error) return null
  const error = textOf(fields.error)
  const failure = (code: string, retryable = false): ToolFailure => ({
    retryable,
    errorCode: code,
    error,
    ...detailsOf({ diagnostics: fields.diagnostics }),
  })
  if (fields.retryable === true) return failure(errorCode || 'TRANSIENT', true)
  if (errorCode) return failure(errorCode)
  if (looksTransient(error, TRANSIENT_RESULT_RE)) return { ...failure('TRANSIENT', true), isGuess: true }
  return failure(POLICY_RESULT_RE.test(error) ? 'POLICY' : 'TOOL_ERROR')
}

function classifyThrown(thrown: unknown): ToolFailure {
  const fields: FailureFields = typeof thrown === 'object' && thrown !== null ? thrown : {}
  const error = messageOf(thrown) || '工具失败'
  const code = fields.errorCode || fields.code
  const isDeclared = typeof fields.retryable === 'boolean'
  const retryable = isDeclared ? fields.retryable === true : isTransientError(code, error, thrown)
  return {
    retryable,
    isGuess: retryable && !isDeclared,
    errorCode: textOf(code) || (retryable ? 'TRANSIENT' : 'EXCEPTION'),
    error,
    ...detailsOf(fields),
  }
}
