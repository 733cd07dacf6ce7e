// The commands that work with the booted services: one turn, a chat in the terminal, a service that stays up, a self-test.

import { resolve } from 'node:path'
import type { LoopPhaseListener } from '../agent/run/loop-runner.ts'
import { type MainTurnContext, runMainTurn } from '../agent/turn/main-turn.ts'
import { resolveTurnModel } from '../agent/turn/turn-model.ts'
import { codedError } from '../foundation/base/coded-error.ts'
import { onEndingSignal } from '../foundation/base/ending-signals.ts'
import { fieldsOf } from '../foundation/base/unknown-value.ts'
import { parseHttpStatus } from '../foundation/llm/llm-reconnect-retry.ts'
import type { GatewayCaller } from '../gateway/methods.ts'
import { type BootOptions, bootHeadless, type HeadlessBoot } from './boot.ts'
import type { CliOptions } from './cli-args.ts'
import type { HeadlessLogger } from './log.ts'
import { adviceToCheck, explainModelFailure } from './model-advice.ts'
import { logStream, replyStream, reportFailure, stdout } from './output.ts'

export const EXIT_OK = 0
export const EXIT_FAILED = 2
/** The surroundings or the settings are incomplete. */
export const EXIT_CONFIG = 3

const SESSION_TITLE = '无界面终端'
const RUN_TITLE_CHARS = 40
const PROMPT = '› '
/** Their text reaches the output as increments. */
const DELTA_PHASES: ReadonlySet<string> = new Set(['llm_delta', 'synthesis_delta'])

// ---- What the commands share -----------------------------------------------------------------------------------------

export async function ensureSession(
  gateway: GatewayCaller,
  { sessionId, workspacePath, title }: { sessionId?: string; workspacePath?: string; title?: string },
): Promise<string> {
  const wanted = sessionId?.trim()
  if (wanted) {
    const row = await gateway.invokeRpc('memory.session_get', { sessionId: wanted })
    if (!row?.id) throw codedError('SESSION_NOT_FOUND', `会话不存在：${wanted}`)
    return row.id
  }
  const fields = { title: title || SESSION_TITLE, workspacePath: workspacePath || null }
  const created = await gateway.invokeRpc('memory.session_create', fields)
  if (!created?.id) throw new Error('创建会话失败')
  return created.id
}

/** A conversation of the window has its own folder: in the program's default one, "remove the notes again" removes others. */
async function requireFolderOf({ gateway, workspacePath }: HeadlessBoot, { sessionId, workspace }: CliOptions) {
  if (!sessionId.trim() || workspace) return
  const own = (await gateway.invokeRpc('memory.session_get', { sessionId: sessionId.trim() }))?.workspacePath
  if (!own || resolve(own) === workspacePath) return
  throw codedError('WORKSPACE_REQUIRED', `这个会话在 ${own} 里工作，请用 --workspace 指明这次的文件夹`, {
    userSafe: true,
  })
}

/** Turns the text so far of each model round into increments. */
export function createTerminalSink(
  stream?: { write(text: string): unknown } | null,
  onDelta?: ((text: string) => void) | null,
) {
  let last = ''
  return {
    push(value: unknown) {
      const text = String(value ?? '')
      if (!text) return
      const increment = text.startsWith(last) ? text.slice(last.length) : `\n${text}`
      last = text
      if (!increment) return
      onDelta?.(increment)
      stream?.write(increment)
    },
    reset() {
      last = ''
    },
    /**
     * Shows what no increment has brought of the final text, which may be put together after the last round. It may also
     * begin with the text of an earlier round, which has been shown.
     */
    complete(text: string) {
      if (!last.trim() || !text.trim().endsWith(last.trim())) this.push(text)
    },
  }
}

const PHASE_FIELDS = ['runId', 'round', 'model', 'name', 'ok', 'error', 'errorCode', 'status'] as const

/** Some phases carry the whole prompt or all messages; a script needs none of that. */
function leanPhaseData(data: unknown): Record<string, unknown> {
  if (typeof data !== 'object' || data === null) return {}
  const { toolCalls, tools, ...fields } = data as Record<string, unknown>
  const lean: Record<string, unknown> = {}
  for (const field of PHASE_FIELDS) if (fields[field] !== undefined) lean[field] = fields[field]
  if (Array.isArray(toolCalls)) lean['toolCalls'] = toolCalls.length
  else if (typeof toolCalls === 'number') lean['toolCalls'] = toolCalls
  if (Array.isArray(tools)) lean['toolCount'] = tools.length
  return lean
}

type CommandOptions = CliOptions & Pick<BootOptions, 'coreChild'>
type Body = (boot: HeadlessBoot, signal: AbortSignal) => Promise<number>

/**
 * Boots, runs the body and stops, whatever happens. A signal first ends the turn and its commands, which the system would
 * leave running, and then the process in the system's usual way.
 */
async function withServices(opts: CommandOptions, log: HeadlessLogger, body: Body): Promise<number> {
  const boot = await bootHeadless({ ...opts, log, isBrief: true })
  const ending = new AbortController()
  const stopListening = onEndingSignal((signal) => ending.abort(signal))
  try {
    return await body(boot, ending.signal)
  } finally {
    await boot.stop()
    stopListening()
    if (ending.signal.aborted) process.kill(process.pid, ending.signal.reason)
  }
}

type TerminalTurn = Pick<MainTurnContext, 'sessionId' | 'signal' | 'sink' | 'onPhase' | 'postTool' | 'abortedNote'> & {
  text: string
}

/** Where the settings may be at fault, it says which and where they are: at once, for the retries go on for long. */
async function playTurn(boot: HeadlessBoot, { model, route }: CliOptions, { text, ...turn }: TerminalTurn) {
  const { userData, workspacePath } = boot
  let hasAnswered = false
  const onPhase: LoopPhaseListener = (...event) => {
    turn.onPhase?.(...event)
    const [phase, data] = event
    hasAnswered ||= DELTA_PHASES.has(phase) || phase === 'llm_response'
    if (phase !== 'llm_reconnect_wait' || data.attempt !== 1) return
    const advice = hasAnswered || parseHttpStatus(data.error) ? '' : `${adviceToCheck(userData, 'baseUrl')}。`
    logStream.write(`${data.error}。${advice}正在自动重试…\n`)
  }
  try {
    return await runMainTurn({
      ...boot.turnContext(),
      ...turn,
      workspacePath,
      userText: text,
      runSource: 'headless',
      model,
      route,
      onPhase,
    })
  } catch (error) {
    replyStream.end()
    throw explainModelFailure(error, userData, route, hasAnswered)
  }
}

/** Reads settings only, so that an incomplete configuration costs no session. */
function requireModel({ userData }: HeadlessBoot, { route, model }: CliOptions) {
  try {
    resolveTurnModel({ userData, route, model })
  } catch (error) {
    throw explainModelFailure(error, userData, route)
  }
}

const writeEvent = (event: object) => void stdout.write(`${JSON.stringify(event)}\n`)

// ---- run -------------------------------------------------------------------------------------------------------------

/** The program ends with its only turn, and with it what the turn has left running. */
async function tellEndOfCommand(_name: string, _args: object, result: unknown) {
  const { stillRunning, handle, ...fields } = fieldsOf(result)
  if (stillRunning !== true) return null
  const hint =
    '命令还在运行，会随本轮结束而终止：用 host_proc action=output 等它跑完再答复；要一直留着的，先 kill，再用 detached=true 启动。'
  return { ...fields, stillRunning, handle, hint }
}

function run(opts: CommandOptions, log: HeadlessLogger): Promise<number> {
  const { text, json, sessionId: wanted } = opts
  return withServices(opts, log, async (boot, signal) => {
    requireModel(boot, opts)
    await requireFolderOf(boot, opts)
    const title = text.slice(0, RUN_TITLE_CHARS)
    const sessionId = await ensureSession(boot.gateway, { sessionId: wanted, workspacePath: boot.workspacePath, title })
    const sink = json
      ? createTerminalSink(null, (delta) => writeEvent({ type: 'delta', text: delta }))
      : createTerminalSink(replyStream)
    const { runId, aborted, content, stopReason, isShort } = await playTurn(boot, opts, {
      sessionId,
      text,
      signal,
      sink,
      postTool: tellEndOfCommand,
      ...(json && {
        onPhase(phase, data) {
          if (!DELTA_PHASES.has(phase)) writeEvent({ type: 'phase', phase, data: leanPhaseData(data) })
        },
      }),
    })
    if (json) writeEvent({ type: 'done', sessionId, runId, aborted, content })
    else {
      if (!aborted) sink.complete(content)
      replyStream.write('\n')
    }
    return aborted || stopReason || isShort ? EXIT_FAILED : EXIT_OK // half an answer in a file reads like a whole one
  })
}

// ---- repl ------------------------------------------------------------------------------------------------------------

function repl(opts: CommandOptions, log: HeadlessLogger): Promise<number> {
  return withServices(opts, log, async (boot, signal) => {
    const { gateway, workspacePath } = boot
    const { createLineReader, textOfLine } = await import('./terminal-input.ts')
    const reader = createLineReader(PROMPT)
    const lines = reader[Symbol.asyncIterator]() // made now, or the lines that come before the loop are lost
    let turn: AbortController | null = null
    let leaving = false
    let atEnd = false
    reader.on('close', () => {
      atEnd = true
    })

    function leave() {
      leaving = true
      reader.close()
    }

    function ask() {
      replyStream.write('\n') // the reader would wipe the line that the cursor is in
      if (atEnd)
        stdout.write(PROMPT) // the end of a piped input is read before its last lines are played
      else {
        Object.assign(reader, { prevRows: 0 }) // else a long line that was begun during the answer wipes the end of it
        reader.prompt(true)
      }
    }

    // The reader owns the terminal: an interrupt that nobody handles here would only pause the input.
    reader.on('SIGINT', () => {
      if (!turn || turn.signal.aborted) return leave()
      turn.abort()
      process.stderr.write('\n（正在中止本轮…再按一次 Ctrl-C 直接退出）\n')
    })
    signal.addEventListener('abort', () => {
      turn?.abort()
      leave()
    })

    async function play(sessionId: string, text: string) {
      turn = new AbortController()
      const sink = createTerminalSink(replyStream)
      try {
        const { aborted, content } = await playTurn(boot, opts, {
          sessionId,
          text,
          signal: turn.signal,
          abortedNote: '（任务已由用户中止）',
          sink,
        })
        if (!aborted) sink.complete(content)
      } catch (error) {
        if (!reportFailure(error, log)) logStream.write('执行失败，请查看日志\n')
      } finally {
        turn = null
      }
    }

    try {
      requireModel(boot, opts)
      await requireFolderOf(boot, opts)
      let sessionId = await ensureSession(gateway, { sessionId: opts.sessionId, workspacePath })
      log.info(`会话：${sessionId}（/exit 退出；跑动中 Ctrl-C 中止本轮，空闲时 Ctrl-C 退出）`)
      ask()
      for await (const line of lines) {
        const text = textOfLine(line)
        if (leaving || text === '/exit' || text === '/quit') break
        if (text === '/new') {
          sessionId = await ensureSession(gateway, { workspacePath })
          log.info(`新会话：${sessionId}`)
        } else if (text) await play(sessionId, text)
        if (leaving) break
        ask()
      }
      if (atEnd && reader.terminal) stdout.write('\n') // no key that ends the input moves on to a new line
      return EXIT_OK
    } finally {
      reader.close()
    }
  })
}

// ---- serve -----------------------------------------------------------------------------------------------------------

async function serve(opts: CommandOptions, log: HeadlessLogger): Promise<number> {
  // Heard from the start: the socket answers before all has started, and whoever reaches it may end the service.
  const told = Promise.withResolvers<unknown>()
  onEndingSignal(told.resolve)
  const boot = await bootHeadless({ ...opts, log })
  log.info(`headless 已就绪（pid ${process.pid}）`)
  if (!opts.web && !opts.plans)
    log.info('当前只提供本地 Gateway 与工具面；要交互请加 --web（浏览器）或 --plans（定时任务）')
  await told.promise
  log.info('收到退出信号，正在关闭…')
  await boot.stop()
  return EXIT_OK
}

// ---- self-test -------------------------------------------------------------------------------------------------------

function selfTest(opts: CommandOptions, log: HeadlessLogger): Promise<number> {
  return withServices(opts, log, async (boot) => {
    const { gateway, workspacePath } = boot
    const sessionId = await ensureSession(gateway, { workspacePath, title: 'self-test' })
    const messages = await gateway.invokeRpc('memory.messages_recent', { sessionId, limit: 5 })
    if (!Array.isArray(messages)) throw new Error('memory.messages_recent 返回异常')

    const call = { workspacePath, sessionId, model: '' }
    const listed = await boot.createToolBridge().executeAgentTool('fs_list_dir', { dirPath: workspacePath }, call)
    const { ok, error, message } = (listed ?? { ok: false }) as { ok?: boolean; error?: string; message?: string }
    if (ok === false) throw new Error(`fs_list_dir 失败：${error || message || '未知原因'}`)

    const { sandboxMode } = gateway.getPermissions()
    const core = boot.coreBridge?.isReady() ? 'ready' : 'missing'
    const facts = [`core=${core}`, `workspace=${workspacePath}`, `sandbox=${sandboxMode}`, `session=${sessionId}`]
    stdout.write(`self-test: OK\n${facts.map((fact) => `  ${fact}\n`).join('')}`)
    return EXIT_OK
  })
}

export const SERVICE_COMMANDS = { run, repl, serve, 'self-test': selfTest }
