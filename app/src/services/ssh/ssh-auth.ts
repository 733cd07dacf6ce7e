// How a connection to an SSH host proves who it is: which methods are offered, in which order and with which material.
// Agent and keys go first: a server counts its authentication tries, and a password would use them up.

import { existsSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AuthenticationType, BaseAgent, AnyAuthMethod as LibraryMethod, ParsedKey, Prompt } from 'ssh2'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { sshLibrary } from './ssh-library.ts'

export type SshAuthMethod = 'agent' | 'key' | 'password'

export interface SshJumpHop {
  host: string
  /** `host` when empty. */
  hostname: string
  port: number
  username: string
  identityFiles: string[]
  privateKeyPath?: string
  passphrase?: string
}

/** What one connection needs, be it to the target or to a jump host. */
export interface EndpointSettings {
  hostname: string
  port: number
  username: string
  methods: readonly SshAuthMethod[]
  password: string
  privateKeyPath: string
  passphrase: string
  identityFiles: readonly string[]
  /** Detected when empty. */
  agentSocket: string
}

export interface PrivateKey {
  data: Buffer
  passphrase: string
  path: string
}

export type AuthPlanEntry =
  | { type: 'agent'; socket: string; offers: (publicKey: string) => boolean }
  | { type: 'publickey'; key: PrivateKey }
  | { type: 'keyboard-interactive'; password: string }
  | { type: 'password'; password: string }

/** What one connection learned while it proved itself. */
export interface AuthState {
  /** For the user: why the files of some keys could not be opened. */
  lockedKeys: readonly string[]
  /** The question that the password has answered. */
  answeredPrompt: string
  /** The questions of the last round that nobody here could answer. */
  unanswerablePrompts: string[]
  /** What the server wants in the end, if nothing at hand is of that kind. */
  missingMethods: readonly string[]
  agentFailed: boolean
  /** How often the password was sent. Each time may count towards the lock of the account. */
  passwordTries: number
  /** It checks an answer and a password alike. Others may keep passwords of their own, of which the questions know nothing. */
  isOpenSsh: boolean
}

export const WINDOWS_OPENSSH_AGENT_PIPE = '\\\\.\\pipe\\openssh-ssh-agent'

const USUAL_KEYS = ['id_rsa', 'id_ecdsa', 'id_ed25519']
const MAX_KEY_FILE_BYTES = 1024 * 1024
const AGENT_ANSWER_MS = 3000
const AGENT_UNAVAILABLE =
  '未检测到 ssh-agent（SSH_AUTH_SOCK / Windows OpenSSH 命名管道）。请先启动 ssh-agent 并 ssh-add，或改用私钥 / 密码登录。'

// ---- Material ---------------------------------------------------------------------------------------------------

/** Empty when there is none: an agent that can't be reached would cost one of the server's tries. */
export function detectAgentSocket(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  exists: (path: string) => boolean = existsSync,
): string {
  const socket = env['SSH_AUTH_SOCK']?.trim()
  if (socket) return socket
  try {
    return platform === 'win32' && exists(WINDOWS_OPENSSH_AGENT_PIPE) ? WINDOWS_OPENSSH_AGENT_PIPE : ''
  } catch {
    return '' // it can't be used either
  }
}

const usualKeys = () => USUAL_KEYS.map((name) => join(homedir(), '.ssh', name))
export const hasUsualKey = () => usualKeys().some(existsSync)

/** Several keys mean several tries, one after another. A file that can't be read is skipped. */
async function readPrivateKeys(paths: string[], passphrase: string) {
  const keys: PrivateKey[] = []
  const lockedKeys: string[] = []
  let failure: unknown
  for (const path of paths) {
    try {
      const data = await readKeyFile(path)
      const parsed = sshLibrary().utils.parseKey(data, passphrase || undefined)
      if (parsed instanceof Error) lockedKeys.push(`打不开私钥文件 ${path}：${parsed.message}`)
      else keys.push({ data, passphrase, path })
    } catch (error) {
      failure = error
    }
  }
  return { keys, lockedKeys, failure }
}

/**
 * The public keys of the files that are meant for this host, or else of the usual ones. What can't be read, such as an
 * encrypted key without its public file, is left out.
 */
async function readOwnPublicKeys(paths: string[], passphrase: string) {
  const found = new Set<string>()
  for (const file of paths.flatMap((path) => [`${path}.pub`, path])) {
    const data = await readKeyFile(file).catch(() => null)
    const key = data && sshLibrary().utils.parseKey(data, passphrase || undefined)
    if (key && !(key instanceof Error)) found.add(publicTextOf(key))
  }
  return found
}

const publicTextOf = (key: ParsedKey) => key.getPublicSSH().toString('base64')

/** None when the agent can't be asked. */
export async function listAgentKeys(socket: string): Promise<string[]> {
  if (!socket) return []
  const listed = new Promise<string[]>((resolve, reject) => {
    sshLibrary()
      .createAgent(socket)
      .getIdentities((error, keys = []) => (error ? reject(error) : resolve((keys as ParsedKey[]).map(publicTextOf))))
  })
  return (await withTimeout(listed, AGENT_ANSWER_MS, { mode: 'null' })) ?? []
}

/** As they are: opening an encrypted one takes the processor a while. */
export async function readKeyFiles({ methods, privateKeyPath, identityFiles }: EndpointSettings): Promise<string[]> {
  const paths = methods.includes('key') ? [privateKeyPath, ...identityFiles, ...usualKeys()] : []
  return Promise.all(paths.map((path) => readKeyFile(path).then(String, String)))
}

/** A pipe or a device has no end, and the path may come from anywhere. */
async function readKeyFile(path: string): Promise<Buffer> {
  const info = await stat(path)
  if (!info.isFile() || info.size > MAX_KEY_FILE_BYTES) throw new Error(`不是私钥文件：${path}`)
  return readFile(path)
}

/** A hop uses the agent of the target's connection, or its own keys; never a password. */
export function hopSpec(hop: SshJumpHop, agentSocket: string): EndpointSettings {
  const hostname = hop.hostname || hop.host
  const privateKeyPath = hop.privateKeyPath ?? ''
  const methods: SshAuthMethod[] = []
  if (agentSocket) methods.push('agent')
  if (privateKeyPath || hop.identityFiles.length > 0 || hasUsualKey()) methods.push('key')
  if (methods.length === 0) {
    throw codedError(
      'SSH_JUMP_NO_AUTH',
      `跳板机 ${hostname} 没有可用认证：请在 ~/.ssh/config 为它配置 IdentityFile，或先启动 ssh-agent（不支持用密码登录跳板机）`,
    )
  }
  return {
    hostname,
    port: Number(hop.port) || 22,
    username: hop.username,
    methods,
    password: '',
    privateKeyPath,
    passphrase: hop.passphrase ?? '',
    identityFiles: hop.identityFiles,
    agentSocket,
  }
}

// ---- Plan -------------------------------------------------------------------------------------------------------

/**
 * A server hangs up after a few keys: those named for it go before whatever else the agent holds, and the usual ones, which
 * may be for any host, after.
 */
function buildAuthPlan(
  agentSocket: string,
  ownKeys: ReadonlySet<string>,
  keys: readonly PrivateKey[],
  areNamed: boolean,
  password: string,
): AuthPlanEntry[] {
  const isOwn = (publicKey: string) => ownKeys.has(publicKey)
  const agent = (offers: (publicKey: string) => boolean): AuthPlanEntry[] =>
    agentSocket ? [{ type: 'agent', socket: agentSocket, offers }] : []
  const files = keys.map((key): AuthPlanEntry => ({ type: 'publickey', key }))
  const others = agent((publicKey) => !isOwn(publicKey))
  return [
    ...(ownKeys.size > 0 ? agent(isOwn) : []),
    ...(areNamed ? [...files, ...others] : [...others, ...files]),
    ...(password ? (['keyboard-interactive', 'password'] as const).map((type) => ({ type, password })) : []),
  ]
}

/** Fails before anything is sent when there is nothing to offer. */
export async function prepareAuth(spec: EndpointSettings) {
  const { methods, hostname, passphrase } = spec
  const named = [...new Set([spec.privateKeyPath, ...spec.identityFiles].map((path) => path.trim()).filter(Boolean))]
  const paths = named.length > 0 ? named : usualKeys()
  const { keys, lockedKeys, failure } = await readPrivateKeys(methods.includes('key') ? paths : [], passphrase)
  if (methods.includes('key') && keys.length + lockedKeys.length === 0) {
    const reason = (failure as Error | undefined)?.message || '无法读取'
    throw codedError('INVALID_SSH', `无法读取私钥文件（${hostname}）：${named.length > 0 ? reason : '未指定私钥文件'}`)
  }
  const agentSocket = methods.includes('agent') ? spec.agentSocket || detectAgentSocket() : ''
  if (methods.includes('agent') && !agentSocket) throw codedError('SSH_AGENT_UNAVAILABLE', AGENT_UNAVAILABLE)
  const ownKeys = agentSocket ? await readOwnPublicKeys(paths, passphrase) : new Set<string>()
  const password = methods.includes('password') ? spec.password : ''
  const plan = buildAuthPlan(agentSocket, ownKeys, keys, named.length > 0, password)
  if (plan.length === 0 && lockedKeys.length > 0) throw codedError('INVALID_SSH', lockedKeys.join('；'))
  if (plan.length === 0) throw codedError('SSH_NO_AUTH_METHOD', '没有可用的认证方式：agent / 私钥 / 密码 都为空')
  const state: AuthState = {
    lockedKeys,
    answeredPrompt: '',
    unanswerablePrompts: [],
    missingMethods: [],
    agentFailed: false,
    passwordTries: 0,
    isOpenSsh: false,
  }
  return { plan, state }
}

/** The server's name for what an entry does. */
function serverMethodOf(type: AuthPlanEntry['type']): AuthenticationType {
  return type === 'agent' ? 'publickey' : type
}

/** Answers the library's question for the next method; false: there is none. */
export function createOrderedAuthHandler(username: string, plan: readonly AuthPlanEntry[], state: AuthState) {
  const tried = new Set<AuthPlanEntry>()
  const maxCalls = plan.length + 3
  let calls = 0
  let last: AuthPlanEntry | null = null
  let agentKeyAccepted = false

  function answer(entry: AuthPlanEntry): LibraryMethod {
    last = entry
    switch (entry.type) {
      case 'agent':
        return { type: 'agent', username, agent: agentFor(entry, () => (agentKeyAccepted = true)) }
      case 'publickey': {
        const { data, passphrase } = entry.key
        return { type: 'publickey', username, key: data, passphrase: passphrase || undefined }
      }
      case 'keyboard-interactive':
        return { type: entry.type, username, prompt: createKeyboardInteractivePrompt(entry.password, state) }
      case 'password':
        state.passwordTries++
        return { type: entry.type, username, password: entry.password }
    }
  }

  return (methodsLeft: readonly AuthenticationType[] | null, partialSuccess: boolean | null): LibraryMethod | false => {
    if (++calls > maxCalls) return false
    // The first call makes the server tell what it allows. It must tell again when it has accepted a key of the agent
    // and wants something more: the library doesn't pass that answer on.
    if (!methodsLeft || agentKeyAccepted) {
      agentKeyAccepted = false
      last = null
      return { type: 'none', username }
    }
    // A server that is sent a password answers each of its questions with it, also the one for a code or whatever else
    // follows the password. And to OpenSSH a wrong answer is a wrong password too: each counts, until the account is locked.
    const isAnswered = state.answeredPrompt !== ''
    const isAnswerRefused = isAnswered && !partialSuccess && last?.type === 'keyboard-interactive' && state.isOpenSsh
    const isPasswordVain =
      isAnswerRefused || state.unanswerablePrompts.some((prompt) => isAnswered || asksForCode(prompt))
    const fits = ({ type }: AuthPlanEntry) => methodsLeft.includes(serverMethodOf(type))
    const allowed = (entry: AuthPlanEntry) => fits(entry) && !(entry.type === 'password' && isPasswordVain)
    if (partialSuccess && last) {
      tried.clear() // what was refused before may be the next step
      tried.add(last)
      if (allowed(last)) return answer(last)
    }
    const next = plan.find((entry) => !tried.has(entry) && allowed(entry))
    if (!next) {
      if (!plan.some(fits)) state.missingMethods = methodsLeft
      return false
    }
    tried.add(next)
    return answer(next)
  }
}

/** The agent signs only for a key that the server knows. */
function agentFor({ socket, offers }: Extract<AuthPlanEntry, { type: 'agent' }>, onSign: () => void): BaseAgent {
  const agent = sshLibrary().createAgent(socket)
  const getIdentities = agent.getIdentities.bind(agent)
  agent.getIdentities = (callback) =>
    getIdentities((error, keys) => {
      const offered = keys?.filter((key) => offers(publicTextOf(key as ParsedKey)))
      callback(error, offered)
    })
  const sign = agent.sign.bind(agent) as (...args: unknown[]) => void
  agent.sign = (...args: unknown[]) => {
    onSign()
    sign(...args)
  }
  return agent
}

/** The prompt may name the account and the host. */
const asksForCode = (prompt: string) =>
  /code|token|otp|mfa|2fa|one-?time|yubikey|验证码|校验码|动态|令牌/i.test(prompt.replace(/\S+@\S+/g, ''))

/** Only a hidden single question is one for the password; a code, a second or several questions need a person. */
function createKeyboardInteractivePrompt(password: string, state: AuthState) {
  const isForPassword = ({ prompt, echo }: Prompt) =>
    !echo && !asksForCode(prompt) && ['', prompt].includes(state.answeredPrompt)
  return (
    name: string,
    _instructions: string,
    _language: string,
    prompts: Prompt[],
    finish: (answers: string[]) => void,
  ) => {
    if (password && prompts.length === 1 && isForPassword(prompts[0]!)) {
      state.answeredPrompt = prompts[0]!.prompt
      state.passwordTries++
      return finish([password])
    }
    const texts = prompts.map(({ prompt }) => prompt.trim().replace(/\s+/g, ' ')).filter(Boolean)
    state.unanswerablePrompts = texts.length > 0 ? texts : [name || 'keyboard-interactive']
    // One answer each, although empty: OpenSSH hangs up on any other number, and the next method would never be tried.
    finish(prompts.map(() => ''))
  }
}

/** Says what an authentication failure is really about. */
export function withAuthHint(error: Error, state: AuthState, plan: readonly AuthPlanEntry[]): Error {
  const { lockedKeys, unanswerablePrompts: prompts, missingMethods, agentFailed, passwordTries, isOpenSsh } = state
  // Some servers refuse a wrong answer by hanging up. OpenSSH does so to a right one, while the host is still starting.
  const isAnswered = passwordTries > 0 || prompts.length > 0
  const isHungUp = isAnswered && !isOpenSsh && /^(SSH_CONNECT_CLOSED|ECONNRESET|EPIPE)$/.test(codeOf(error))
  if (!isHungUp && !/authentication/i.test(error.message)) return error
  if (prompts.length > 0) {
    return codedError(
      'SSH_NEEDS_INTERACTIVE_PROMPT',
      `服务器要求交互式认证（${prompts.join(' / ')}）。本客户端无法代答验证码或多次提问，请改用 ssh-agent 或公钥免密登录。`,
      { prompts, cause: error },
    )
  }
  const onlyAgent = plan.every(({ type }) => type === 'agent')
  if (agentFailed && onlyAgent) return codedError('SSH_AGENT_UNAVAILABLE', AGENT_UNAVAILABLE, { cause: error })
  const refusal =
    missingMethods.length > 0
      ? `服务器要求以 ${missingMethods.join(' / ')} 方式登录，但没有适用的密钥或密码。本客户端无法代答验证码`
      : 'SSH 登录被服务器拒绝，请检查用户名、密码或私钥，然后手动连接'
  // An agent may sign the next time, when somebody is there to confirm it. A password stays wrong.
  const code = agentFailed && passwordTries === 0 ? 'SSH_AGENT_UNAVAILABLE' : 'SSH_LOGIN_REFUSED'
  return codedError(code, [refusal, ...lockedKeys].join('。'), { passwordTries, cause: error })
}

/** The server has seen the login, and would give the same answer again. */
export const isRefusal = (error: unknown) =>
  ['SSH_LOGIN_REFUSED', 'SSH_NEEDS_INTERACTIVE_PROMPT'].includes(codeOf(error))
