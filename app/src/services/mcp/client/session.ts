// All that we have with one server: it connects when it is needed, and again after the server has gone.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf, messageOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { raceAbortable } from '../../../foundation/llm/llm-reconnect-retry.ts'
import { programMissing } from '../../commands/exec-file-text.ts'
import type { McpSecrets } from '../config/credentials-store.ts'
import { getEnvHintNames } from '../config/env-hints.ts'
import { addressWithoutKey, type McpServerConfig, transportKind } from '../config/server-config.ts'
import { simpleHash } from '../tool-name.ts'
import { formatMcpCallResult, type McpCallResult } from './call-result.ts'
import type { Connection, Endpoint, ServerTool } from './connection.ts'
import { createFailureStreak, type FailureStreak } from './failure-streak.ts'
import { createSecretMask, type SecretMask, secretsAmong } from './secret-mask.ts'

const CONNECT_TIMEOUT_MS = 60_000
const CALL_TIMEOUT_MS = 120_000
const STDERR_TAIL_LIMIT = 4000
const LAST_WORDS_MAX = 400
/** Far more than a model can choose from. Each costs time at every turn. */
const TOOLS_MAX = 5000
/** A mail may have been sent by a server that is slow to say so. */
const UNANSWERED = { suggestedFix: '没有等到回答，不代表没执行：先确认实际状态，再决定要不要重做。' }
const WORKSPACE_MARK_RE = /\{\{workspace\}\}|\$\{workspace\}|\$WORKSPACE/g

/** Then it serves one folder alone. */
export const namesWorkspace = ({ args = [] }: McpServerConfig) => args.some((arg) => arg.search(WORKSPACE_MARK_RE) >= 0)

export interface McpSessionOptions {
  getWorkspacePath(): string
  /** The server as it is to be started. */
  ensureLocalPackage(server: McpServerConfig): Promise<McpServerConfig>
  /** A server may gain and lose tools while it runs. */
  onToolsChanged(): void
  log(line: string): void
}

interface Attempt {
  startedAt: number
  stop: AbortController
  done: Promise<void>
}

const secretFingerprint = (secret: string) => (secret ? `h${simpleHash(secret)}` : '0')

/** What a session must be replaced for when it changes. */
export function serverSignature(server: McpServerConfig, { token, env }: McpSecrets): string {
  const { remoteUrl, remoteTransport, authHeaderName, command, args, packageVersion, upgradedAt } = server
  const values = Object.entries(env).map(([name, value]) => [name, secretFingerprint(value)])
  return JSON.stringify(
    transportKind(server) === 'remote'
      ? { kind: 'remote', remoteUrl, remoteTransport, authHeaderName, token: secretFingerprint(token) }
      : { kind: 'stdio', command, args, packageVersion, upgradedAt, env: values },
  )
}

/** The work goes on; the wait ends with the signal's own reason. */
const untilAborted = <T>(work: Promise<T>, signal: AbortSignal) =>
  raceAbortable(work, signal).catch((error) => Promise.reject(signal.aborted ? signal.reason : error))

function abortAfter(stop: AbortController, ms: number, what: string, fields: { suggestedFix?: string } = {}) {
  return setTimeout(() => stop.abort(Object.assign(new Error(`${what} 超时（${ms / 1000}s）`), fields)), ms)
}

export class McpSession {
  readonly server: McpServerConfig
  readonly signature: string
  /** Empty while there is no connection. */
  tools: ServerTool[] = []
  /** In which it was started last. */
  workspacePath = ''

  readonly #secrets: McpSecrets
  readonly #options: McpSessionOptions
  readonly #mask: SecretMask
  readonly #failures: FailureStreak
  #connection: Connection | undefined
  #attempt: Attempt | undefined
  #hungLastTime = false
  #isOver = false
  #stderrTail = ''
  #failure = ''

  constructor(server: McpServerConfig, secrets: McpSecrets, options: McpSessionOptions) {
    this.server = server
    this.signature = serverSignature(server, secrets)
    this.#secrets = secrets
    this.#options = options
    const inherited = Object.fromEntries(getEnvHintNames(server).map((name) => [name, textOf(process.env[name])]))
    // Our own server repeats no secret; and a password such as "postgres" stands in many a table.
    this.#mask = createSecretMask(
      server.bundledServer ? [] : [secrets.token, ...secretsAmong(secrets.env), ...secretsAmong(inherited)],
    )
    this.#failures = createFailureStreak((line) => this.#log(line))
  }

  /** For how long the server has kept us waiting. One that let its last attempt run out has had all its time. */
  get waitedMs(): number {
    if (!this.#attempt) return 0
    return this.#hungLastTime ? Number.POSITIVE_INFINITY : Date.now() - this.#attempt.startedAt
  }

  /** Without `force`, a server that has just failed is left alone: MCP_BACKOFF. */
  async connect({ force = false } = {}): Promise<void> {
    if (this.#isOver) throw staleError()
    if (this.#connection !== undefined) return
    if (!this.#attempt) {
      if (!force) this.#failures.throwIfBackingOff()
      const stop = new AbortController()
      this.#attempt = { startedAt: Date.now(), stop, done: this.#runAttempt(stop) }
    }
    return this.#attempt.done
  }

  async callTool(name: string, args: Record<string, unknown>, signal?: AbortSignal | null): Promise<McpCallResult> {
    const stop = new AbortController()
    const ending = signal ? AbortSignal.any([signal, stop.signal]) : stop.signal
    for (let isRepeated = false; ; isRepeated = true) {
      const connection = await this.#connected(ending)
      const timer = abortAfter(stop, CALL_TIMEOUT_MS, `MCP 工具「${name}」`, UNANSWERED)
      try {
        return formatMcpCallResult(await connection.callTool(name, args, ending), this.#mask)
      } catch (error) {
        ending.throwIfAborted()
        if (isRepeated || !connection.hasForgottenUs(error)) throw this.#masked(error)
        await connection.close()
      } finally {
        clearTimeout(timer)
      }
    }
  }

  /** For good. When it completes, no process of this session is left. */
  async disconnect(): Promise<void> {
    const [connection, attempt] = [this.#connection, this.#attempt]
    this.#isOver = true
    this.#forgetConnection()
    attempt?.stop.abort(staleError())
    await Promise.allSettled([connection?.close(), attempt?.done])
  }

  /** Why its tools are missing. Empty when they are not, or when nobody has asked for them yet. */
  get problem(): string {
    return this.#attempt ? '正在启动，工具还没有列出' : this.#failure
  }

  get #isRemote() {
    return transportKind(this.server) === 'remote'
  }

  async #runAttempt(stop: AbortController) {
    const timer = abortAfter(stop, CONNECT_TIMEOUT_MS, `MCP「${this.server.id}」连接`)
    try {
      await this.#connectInner(stop.signal)
      this.#failures.noteConnectSuccess()
      this.#failure = ''
    } catch (cause) {
      const error = this.#masked(stop.signal.aborted ? cause : this.#explained(cause))
      this.#failure = messageOf(error)
      if (!this.#isOver && this.#failures.noteConnectFailure(messageOf(error))) this.#logStderrTail('连接失败')
      throw error
    } finally {
      clearTimeout(timer)
      this.#hungLastTime = stop.signal.aborted
      this.#attempt = undefined
    }
  }

  async #connectInner(signal: AbortSignal) {
    this.#stderrTail = ''
    const preparing = Promise.all([import('./connection.ts'), this.#endpoint()])
    const [{ createConnection }, endpoint] = await untilAborted(preparing, signal)
    const connection = createConnection(endpoint, {
      onClose: () => this.#onClosed(connection),
      onToolsChanged: () => void this.#listAnew(connection).catch(() => {}), // those that are known stay
    })
    try {
      const tools = await untilAborted(connection.open(), signal)
      signal.throwIfAborted()
      this.#setTools(tools)
      this.#connection = connection
    } catch (error) {
      await connection.close()
      throw error
    }
  }

  async #connected(signal: AbortSignal): Promise<Connection> {
    if (!this.#connection) await untilAborted(this.connect({ force: true }), signal)
    if (!this.#connection) throw new Error(`MCP 服务未连接：${this.server.id}`)
    return this.#connection
  }

  async #listAnew(connection: Connection) {
    const tools = await connection.listTools()
    if (connection !== this.#connection) return
    this.#setTools(tools)
    this.#options.onToolsChanged()
  }

  #setTools(listed: ServerTool[]) {
    if (listed.length > TOOLS_MAX) this.#log(`列出了 ${listed.length} 个工具，只取前 ${TOOLS_MAX} 个`)
    const tools = listed.slice(0, TOOLS_MAX)
    this.tools = this.#mask.inJson(tools).map((tool, at) => ({ ...tool, name: tools[at]!.name }))
  }

  async #endpoint(): Promise<Endpoint> {
    if (this.#isRemote) return { server: this.server, token: this.#secrets.token }
    const { command, args = [], launchEnv } = await this.#options.ensureLocalPackage(this.server)
    this.workspacePath = this.#options.getWorkspacePath()
    const workspace = this.workspacePath || process.cwd()
    const launch = {
      command: trimmed(command),
      args: args.map((arg) => arg.replace(WORKSPACE_MARK_RE, () => workspace)),
      env: { ...process.env, ...launchEnv, ...this.#secrets.env },
      onStderr: (text: string) => {
        // More than is shown: a secret that the cut goes through would not be recognised.
        this.#stderrTail = (this.#stderrTail + text).slice(-STDERR_TAIL_LIMIT - this.#mask.longest)
      },
    }
    return { launch }
  }

  #onClosed(connection: Connection) {
    if (connection !== this.#connection) return
    this.#forgetConnection()
    this.#log('会话已断开，下次调用将重新连接')
    this.#logStderrTail('断开时')
  }

  #forgetConnection() {
    this.#connection = undefined
    this.tools = []
  }

  /** A bare failure of the network names neither address nor cause, and a program that ends says why only on its stderr. */
  #explained(cause: unknown): unknown {
    const reason = messageOf(cause)
    if (reason.includes('无法连接')) return cause
    const lastWords = this.#mask.inText(this.#stderrTail).trim().slice(-LAST_WORDS_MAX)
    const message = this.#isRemote
      ? `${addressWithoutKey(this.server.remoteUrl)} 无法连接（${reason}）`
      : codeOf(cause) === 'ENOENT'
        ? programMissing(trimmed(this.server.command))
        : [reason, lastWords].filter(Boolean).join('：')
    return Object.assign(new Error(message, { cause }), { code: fieldsOf(cause).code })
  }

  #masked(error: unknown): unknown {
    const message = this.#mask.inText(messageOf(error))
    return message === messageOf(error) ? error : codedError(codeOf(error), message)
  }

  #log(line: string) {
    this.#options.log(`MCP「${this.server.id}」${line}`)
  }

  #logStderrTail(reason: string) {
    const spare = Math.max(0, this.#stderrTail.length - STDERR_TAIL_LIMIT)
    const tail = this.#mask.inText(this.#stderrTail).slice(spare).trim()
    if (tail) this.#log(`${reason}，子进程 stderr 尾部：\n${tail}`)
  }
}

const staleError = () => codedError('MCP_SESSION_STALE', 'MCP 会话已重建，丢弃过期的连接')
