// The one intake for tasks from outside the window: it settles their session, hands them to whoever runs turns in this
// program, and tells its listeners how they go. It also answers the phone's reads, so that the phone never holds a key.

import { EventEmitter } from 'node:events'
import { isKnownWorkspace } from '../agent/tool-calls/workspace-consent.ts'
import type {
  AgentServiceTask,
  AgentServiceTaskCancel,
  AgentServiceTaskCompletion,
  AgentServiceTaskProgress,
  AgentServiceTaskRejection,
  AgentServiceTaskReport,
} from '../agent/turn/agent-service-task.ts'
import { askerOf, claimSessionTurn, isSessionIdle, stopSessionTurn } from '../agent/turn/session-turns.ts'
import { codedError } from '../foundation/base/coded-error.ts'
import { randomSuffix } from '../foundation/base/random-suffix.ts'
import { oneLine, trimmed } from '../foundation/base/unknown-value.ts'
import type { RunState } from '../foundation/core-client/core-protocol.ts'
import { zolvarDefaultWorkspaceDir } from '../foundation/home/agent-home.ts'
import { unpackMessageMeta } from '../foundation/messages/message-meta.ts'
import {
  type AgentRunEvent,
  agentRunEventFromServicePayload,
  type TraceEntry,
} from '../foundation/messages/run-events.ts'
import { requestOptionsFrom } from '../foundation/settings/model-api-config.ts'
import { resolveSpeechApiConfig, resolveTtsApiConfig } from '../foundation/settings/model-request-config.ts'
import { loadModelSettings } from '../foundation/settings/model-settings.ts'
import type { LocalGateway } from '../gateway/local-gateway.ts'
import { bindSessionWorkspace } from '../gateway/session-workspace-bind.ts'
import { type AskingPeer, peerWordsIn } from '../services/peer/letters.ts'

const PREVIEW_MAX_CHARS = 120
const REMEMBERED_SUBMISSIONS = 200
const NO_EXECUTOR = '任务执行器未连接'
const TASK_PAUSED = '（模型连接中断，任务已暂停：可以在电脑上点「继续」，或者先停止它，再发送「继续」。）'

export interface AgentServiceDeps {
  gateway: Pick<LocalGateway, 'invokeRpc' | 'getWorkspace'>
  userDataPath: string
}

export interface AgentServiceTaskInput {
  text?: string
  sessionId?: string
  workspacePath?: string
  title?: string
  source?: string
  /** Of a peer's letter. */
  peer?: AskingPeer
  /** The sender's own. A submission that comes again, because its answer was lost on the way, starts no second task. */
  submissionId?: string
}

export interface SubmittedTask {
  ok: true
  requestId: string
  sessionId: string
}

export interface AgentServiceRequest extends AgentServiceTask {
  status: 'queued' | 'running' | 'stopping'
  preview: string
  streamContent: string
  trace: TraceEntry[]
  submissionId: string
  /** Its place among the turns of the session. */
  place?: Disposable
  isHandedOver?: boolean
  hasBegun?: boolean
}

type MirroredTurn = Omit<AgentServiceTask, 'text' | 'source'> &
  Pick<AgentServiceRequest, 'streamContent' | 'trace'> & {
    source?: undefined
    place?: undefined
    ended: AbortController
  }

export interface AgentServiceEvent {
  at: number
  type: `task.${'queued' | 'started' | 'progress' | 'completed' | 'failed' | 'stopped' | 'stopping'}`
  requestId: string
  sessionId: string | null
  preview?: string
  trace?: TraceEntry[]
  streamContent?: string
  runId?: string | null
  summary?: string
  error?: string
  /** The task has failed without a turn. */
  refused?: boolean
  /** The turn has ended, at its budget say, and its task has not. */
  unfinished?: boolean
  /** The next turn of its goal begins by itself. */
  goesOn?: boolean
  /** Its changes wait at the window for the user. */
  unapplied?: boolean
  /** In a conversation with that machine. */
  ofPeer?: boolean
  runEvent: AgentRunEvent
}

export interface StopRequest {
  requestId?: string
  sessionId?: string
  reason?: string
  /**
   * From a phone that shows a turn of the window's own: the time of the last event that has reached it. A turn that began
   * later is the next one, which nobody means to stop.
   */
  heardAt?: number
}

export interface TraceQuery {
  requestId?: string
  sessionId?: string
  runId?: string
  messageId?: number
}

/** No address: the answer of any machine that this one reaches would go back to whoever asks. */
export type TranscriptionInput = Partial<Record<'audioBase64' | 'mimeType' | 'filename' | 'model' | 'language', string>>

const limitOf = (given: unknown, byDefault: number, max: number) =>
  typeof given === 'number' && Number.isFinite(given) ? Math.min(max, Math.max(1, Math.floor(given))) : byDefault

/** Local paths ignore case and the kind of slash; remote ones keep their case. */
function workspaceKey(path: string | null): string {
  const key = trimmed(path).replaceAll('\\', '/').replace(/\/+$/, '')
  return /^ssh:/i.test(key) ? key : key.toLowerCase()
}

export class AgentService extends EventEmitter<{ event: [AgentServiceEvent] }> {
  readonly #gateway: AgentServiceDeps['gateway']
  readonly #userDataPath: string
  /** In the order of their submission. */
  readonly #active = new Map<string, AgentServiceRequest>()
  readonly #submissions = new Map<string, Promise<SubmittedTask>>()
  /** The window's own turns that phones follow, by their sessions. */
  readonly #mirrored = new Map<string, MirroredTurn>()
  #executor: ((task: AgentServiceTask) => void) | null = null
  #canceller: ((cancel: AgentServiceTaskCancel) => void) | null = null

  /** Empty unless what the user writes in that session at his desk goes to another machine. */
  peerNameIn: (sessionId: string) => string = () => ''

  constructor({ gateway, userDataPath }: AgentServiceDeps) {
    super()
    this.#gateway = gateway
    this.#userDataPath = userDataPath
  }

  /** It returns at once, and reports everything later, failures too. */
  setExecutor(executor: ((task: AgentServiceTask) => void) | null) {
    this.#executor = executor
  }

  setCanceller(canceller: ((cancel: AgentServiceTaskCancel) => void) | null) {
    this.#canceller = canceller
  }

  // ---- Tasks ---------------------------------------------------------------------------------------------------

  async submitTask(input: AgentServiceTaskInput): Promise<SubmittedTask> {
    const id = trimmed(input.submissionId)
    const submissions = this.#submissions
    const task = submissions.get(id) ?? this.#submitNew(input)
    if (!id) return task
    submissions.set(id, task)
    if (submissions.size > REMEMBERED_SUBMISSIONS) submissions.delete(submissions.keys().next().value!)
    task.catch(() => submissions.delete(id))
    return task
  }

  async #submitNew(input: AgentServiceTaskInput): Promise<SubmittedTask> {
    const { peer } = input
    const text = trimmed(input.text)
    if (!text) throw codedError('INVALID_TEXT', '任务内容不能为空')
    const execute = this.#executor
    if (!execute) throw codedError('EXECUTOR_UNAVAILABLE', NO_EXECUTOR)
    const sessionId = await this.#settleSession(input)

    const createdAt = Date.now()
    const requestId = `mobile-${createdAt.toString(36)}-${randomSuffix()}`
    const task = { requestId, sessionId, text, source: input.source || 'mobile', createdAt }
    const preview = oneLine(text).slice(0, PREVIEW_MAX_CHARS)
    const submissionId = trimmed(input.submissionId)
    const request: AgentServiceRequest = {
      ...task,
      submissionId,
      status: 'queued',
      preview,
      streamContent: '',
      trace: [],
    }
    this.#active.set(requestId, request)
    this.#emitEvent('task.queued', task, { preview })
    request.place = claimSessionTurn(sessionId, {
      asker: task.source === 'peer' ? { kind: 'peer', name: peer?.name, sender: peer?.id } : { kind: 'phone' },
      group: requestId,
      start() {
        request.isHandedOver = true
        execute(task)
      },
    })
    if (!this.#active.has(requestId)) request.place[Symbol.dispose]() // it was refused at once
    return { ok: true, requestId, sessionId }
  }

  /** The workspace is pinned now: a session does not follow the desktop when that shows another folder later. */
  async #settleSession(input: AgentServiceTaskInput): Promise<string> {
    const gateway = this.#gateway
    const declared = trimmed(input.workspacePath)
    const shown = gateway.getWorkspace().workspacePath
    const workspacePath = declared || shown || null
    // The agent may write in a workspace unasked, and nobody at this machine sees which one is meant.
    if (declared && declared !== shown && !(await isKnownWorkspace(gateway, declared)))
      throw codedError('WORKSPACE_UNKNOWN', `这个目录还没有在电脑上用过，请先在电脑端打开它：${declared}`)
    const sessionId = trimmed(input.sessionId)
    if (!sessionId) {
      const created = await gateway.invokeRpc('memory.session_create', { title: input.title, workspacePath })
      if (!created?.id) throw codedError('SESSION_CREATE_FAILED', '创建会话失败')
      return created.id
    }
    const row = await gateway.invokeRpc('memory.session_get', { sessionId })
    if (!row) throw codedError('SESSION_NOT_FOUND', '会话不存在或已删除')
    const moves = declared
      ? workspaceKey(declared) !== workspaceKey(row.workspacePath)
      : shown && !row.workspacePath && !(await this.#hasWorkOfUser(sessionId))
    if (moves) await bindSessionWorkspace(gateway, sessionId, workspacePath)
    // Whoever writes on in it must find it in the list again.
    if (row.archived) await gateway.invokeRpc('memory.session_archive', { sessionId, archived: false })
    return sessionId
  }

  /**
   * He has asked the agent for something there. What it made lies in the default folder: in another one, 'delete the notes
   * again' would mean other notes.
   */
  async #hasWorkOfUser(sessionId: string) {
    const messages = await this.#gateway.invokeRpc('memory.messages_recent', { sessionId, limit: 200 })
    const isOfPeer = this.peerNameIn(sessionId) !== ''
    return messages.some(({ role, content: stored }, index) => {
      const { content, meta } = unpackMessageMeta(stored)
      if (role !== 'user' || meta?.trigger || peerWordsIn(content) !== null) return false
      return !isOfPeer || messages[index + 1]?.role === 'assistant' // else it was said to the other machine
    })
  }

  /** The request stays active until its executor completes it. */
  stopTask({ requestId, sessionId = '', reason, heardAt }: StopRequest) {
    if (!requestId && heardAt !== undefined) {
      const shown = this.#mirrored.get(sessionId)
      return this.#stopOtherTurn(shown && shown.createdAt <= heardAt ? sessionId : '')
    }
    const request = requestId ? this.#active.get(requestId) : this.#toStopIn(sessionId)
    if (!request) return this.#stopOtherTurn(requestId ? '' : sessionId)
    if (!request.isHandedOver) {
      this.completeTask({ requestId: request.requestId, status: 'stopped' })
      return { ok: true }
    }
    if (!this.#canceller) return { ok: false, error: NO_EXECUTOR }
    this.#canceller({ requestId: request.requestId, sessionId: request.sessionId, reason: reason || '手机端停止' })
    request.status = 'stopping'
    this.#emitEvent('task.stopping', request)
    return { ok: true }
  }

  /** One that was begun in the window, say. Whoever is away from it may have all the more reason. */
  #stopOtherTurn(sessionId = '') {
    if (stopSessionTurn(sessionId)) return { ok: true }
    return { ok: false, error: askerOf(sessionId) ? '这一轮只能在发起它的页面上停止' : '任务未运行' }
  }

  /** What runs there, and only else one that still waits. */
  #toStopIn(sessionId = '') {
    const tasks = [...this.#active.values()].filter((task) => task.sessionId === sessionId)
    return tasks.find(({ isHandedOver }) => isHandedOver) ?? (askerOf(sessionId) ? undefined : tasks[0])
  }

  #firstOf(sessionId?: string) {
    return this.#active.values().find((request) => request.sessionId === sessionId)
  }

  // ---- Reports: also those about no active request are passed on -------------------------------------------------

  acceptTask(report: AgentServiceTaskReport) {
    const request = this.#active.get(report.requestId)
    if (request) Object.assign(request, { status: 'running', hasBegun: true })
    this.#emitEvent('task.started', report)
  }

  rejectTask(report: AgentServiceTaskRejection) {
    this.#emitEvent('task.failed', report, { error: report.error || '任务被拒绝', refused: true })
    const request = this.#active.get(report.requestId)
    if (request) request.hasBegun = false
    this.#forget(report.requestId)
  }

  /** Whoever carried the task out has gone, and will not report its end. */
  abandonTask(requestId: string) {
    const status = this.#active.get(requestId)?.status
    if (status === 'queued') this.rejectTask({ requestId, error: NO_EXECUTOR })
    else if (status) this.completeTask({ requestId, status: 'failed', error: NO_EXECUTOR })
  }

  /** Progress without text or without a trace keeps the last one in view. Only the page would report the end. */
  progressTask(report: AgentServiceTaskProgress, pageGone?: AbortSignal) {
    const request = this.#active.get(report.requestId) ?? this.#mirroredTurnOf(report, pageGone)
    const text = report.streamContent || request?.streamContent || ''
    const isTold = report.isPaused && request?.source !== 'peer' // a peer is sent this text in the end, as the answer
    const streamContent = isTold ? [text.trim(), TASK_PAUSED].filter(Boolean).join('\n\n') : text
    const progress = { trace: report.trace ?? request?.trace ?? [], streamContent }
    if (request) Object.assign(request, progress)
    if (report.isPaused) request?.place?.[Symbol.dispose]()
    this.#emitEvent('task.progress', report, progress)
  }

  /** Its page reports the end, unless it is gone before. */
  #mirroredTurnOf({ requestId, sessionId }: AgentServiceTaskReport, pageGone?: AbortSignal) {
    if (requestId || !sessionId || !pageGone) return undefined
    return this.#mirrored.getOrInsertComputed(sessionId, (): MirroredTurn => {
      const ended = new AbortController()
      const end = () => this.completeTask({ requestId, sessionId, status: 'stopped' })
      pageGone.addEventListener('abort', end, { signal: ended.signal })
      return { requestId, sessionId, createdAt: Date.now(), trace: [], streamContent: '', ended }
    })
  }

  completeTask(report: AgentServiceTaskCompletion) {
    const { requestId, sessionId, status, runId, summary = '', error = '', goesOn } = report
    if (!requestId && sessionId) {
      this.#mirrored.get(sessionId)?.ended.abort()
      this.#mirrored.delete(sessionId)
    }
    const trace = report.trace ?? this.#active.get(requestId)?.trace ?? []
    const type = status === 'failed' || status === 'stopped' ? (`task.${status}` as const) : 'task.completed'
    const unfinished = status === 'awaiting_user' || status === 'blocked' || undefined
    const unapplied = status === 'pending_apply' || undefined
    this.#emitEvent(type, report, { runId: runId || null, summary, error, trace, unfinished, goesOn, unapplied })
    this.#forget(requestId)
  }

  #forget(requestId: string) {
    const request = this.#active.get(requestId)
    request?.place?.[Symbol.dispose]()
    this.#active.delete(requestId)
    if (request && !request.hasBegun) this.#submissions.delete(request.submissionId) // sent again, it is to be done
  }

  #emitEvent(type: AgentServiceEvent['type'], about: AgentServiceTaskReport, fields?: Partial<AgentServiceEvent>) {
    const { requestId } = about
    const request = this.#active.get(requestId)
    const sessionId = about.sessionId || request?.sessionId || null
    const ofPeer = request?.source === 'peer' || undefined
    const event = { at: Date.now(), type, requestId, sessionId, ofPeer, ...fields }
    this.emit('event', { ...event, runEvent: agentRunEventFromServicePayload(event) })
  }

  // ---- Reads ---------------------------------------------------------------------------------------------------

  info() {
    const active = [...this.#active.values()].map(
      ({ requestId, submissionId, sessionId, status, preview, createdAt, source }) => ({
        requestId,
        submissionId,
        sessionId,
        status,
        preview,
        createdAt,
        ofPeer: source === 'peer' || undefined,
      }),
    )
    return { ok: true, mode: 'lan', defaultWorkspace: zolvarDefaultWorkspaceDir(), active }
  }

  listSessions(limit?: unknown) {
    return this.#gateway.invokeRpc('memory.sessions_list', { limit: limitOf(limit, 50, 100) })
  }

  async getMessages(sessionId?: string, limit?: unknown) {
    if (!sessionId) throw new Error('sessionId 必填')
    return this.#gateway.invokeRpc('memory.messages_recent', { sessionId, limit: limitOf(limit, 200, 500) })
  }

  /** That of a running task when it has shown anything, else the stored one. */
  async getTrace({ requestId = '', sessionId, runId, messageId }: TraceQuery) {
    const mirrored = this.#mirrored.get(sessionId ?? '')
    const running = [this.#active.get(requestId), this.#firstOf(sessionId), mirrored].find(
      (request) => request?.trace.length || request?.streamContent,
    )
    if (running) {
      const { requestId, sessionId, trace, streamContent, createdAt } = running
      return { runId: null, requestId, sessionId, trace, streamContent, live: true, createdAt }
    }
    if (!sessionId || runId || messageId) return this.#gateway.invokeRpc('agent.trace_get', { runId, messageId })
    const state = await this.#gateway.invokeRpc('agent.state_get', { sessionId })
    if (await this.#isCutOff(sessionId, state)) return { trace: [], isCutOff: true }
    return state && this.#gateway.invokeRpc('agent.trace_get', { runId: state.runId })
  }

  /** The program has ended during the turn. Its page closes it only when somebody opens the session there. */
  async #isCutOff(sessionId: string, state: RunState | null) {
    if (!isSessionIdle(sessionId)) return false
    const [last] = await this.#gateway.invokeRpc('memory.messages_recent', { sessionId, limit: 1 })
    // What was written to another machine, or came from it, is no task of this one.
    const isQuestion = last?.role === 'user' && !this.peerNameIn(sessionId) && peerWordsIn(last.content) === null
    // The turn of a goal has no question, and follows an answer.
    const isOpen = isQuestion || (state?.status === 'running' && state.updatedAt > (last?.createdAt ?? 0))
    return isOpen && isSessionIdle(sessionId) // a turn may have begun meanwhile
  }

  // ---- Speech --------------------------------------------------------------------------------------------------

  getSpeechSettings() {
    const settings = loadModelSettings(this.#userDataPath)
    const { model, language } = resolveSpeechApiConfig(settings)
    const tts = resolveTtsApiConfig(settings)
    return {
      model,
      language,
      ttsReady: tts !== null,
      ttsModel: tts?.model ?? '',
      ttsAutoRead: settings.ttsAutoRead === true,
    }
  }

  async synthesizeSpeech(input: { text?: string }) {
    const text = trimmed(input.text)
    if (!text) throw codedError('EMPTY_TEXT', 'text 必填')
    const config = resolveTtsApiConfig(loadModelSettings(this.#userDataPath))
    if (!config)
      throw codedError(
        'MISSING_TTS_MODEL',
        '未配置朗读模型（请在电脑端「设置 → 定义模型」里添加一个「语音合成」类型的模型）',
      )
    return this.#gateway.invokeRpc('speech.synthesize', { text, ...config })
  }

  async transcribeSpeech(input: TranscriptionInput) {
    const audioBase64 = trimmed(input.audioBase64)
    if (!audioBase64) throw codedError('MISSING_AUDIO', 'audioBase64 必填')
    const config = resolveSpeechApiConfig(loadModelSettings(this.#userDataPath))
    if (!config.baseUrl) throw codedError('MISSING_BASE_URL', '未配置 API Base URL（请在电脑端模型设置中填写）')
    return this.#gateway.invokeRpc('speech.transcribe', {
      ...requestOptionsFrom(config),
      audioBase64,
      mimeType: input.mimeType,
      filename: input.filename,
      baseUrl: config.baseUrl,
      apiKey: config.apiKey,
      model: trimmed(input.model) || config.model,
      language: trimmed(input.language ?? config.language),
    })
  }
}
