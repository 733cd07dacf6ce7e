// Turns the wish to connect to an SSH host into the parameters of the connection, the same way for everybody who asks:
// the connect form, the agent's tool and the automatic reconnect.
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { SshEndpoint } from '../../foundation/workspace/target.ts'
import type { HostKeyTrust } from './host-keys.ts'
import { detectAgentSocket, hasUsualKey, type SshAuthMethod, type SshJumpHop } from './ssh-auth.ts'
import { expandHome, parseProxyJump, resolveHostConfig, type SshConfigBlock, type SshHostConfig } from './ssh-config.ts'
import type { SshCredentialsStore, SshSavedSecrets } from './ssh-logins.ts'

export interface SshConnectIntent extends HostKeyTrust {
  /** An alias of the SSH configuration, a name or an address. It stays the identity of the endpoint. */
  host?: string
  /** Dialled in place of the configured address. */
  hostname?: string
  port?: number | string
  username?: string
  /** Anything but "agent", "key" and "password" leaves the choice to the rules below. */
  authType?: string
  password?: string
  privateKeyPath?: string
  passphrase?: string
  proxyJump?: string
  /** The login is saved after connecting. */
  remember?: boolean
  /** Saved logins may be used. */
  useSaved?: boolean
}

export interface SshConnectPayload extends HostKeyTrust {
  host: string
  hostname: string
  port: number
  username: string
  /** The first of `methods`. */
  authType: SshAuthMethod
  /** Tried in this order. */
  methods: SshAuthMethod[]
  password: string
  privateKeyPath: string
  passphrase: string
  identityFiles: string[]
  /** Jump hosts use it whatever the host itself is offered. */
  agentSocket: string
  jumps: SshJumpHop[]
  remember: boolean
  config: { matched: boolean; alias: string; hostName: string; proxyJump: string }
  /** For the user, whether it connects or not. */
  warnings: string[]
}

export interface ConnectPayloadDeps {
  credentialsStore?: Pick<SshCredentialsStore, 'loadConnectSecrets' | 'findSavedProfileForHost'> | null
  sshConfigBlocks?: readonly SshConfigBlock[] | null
  /** Detected when absent; empty: there is no agent. */
  agentSocket?: string
  log?: (line: string) => void
}

/** Blanks may belong to a secret, but don't make one. */
const secretOf = (value: unknown) => (trimmed(value) ? String(value) : '')

const invalid = (message: string, code = 'INVALID_SSH') => codedError(code, message)

export function resolveConnectPayload(
  intent: SshConnectIntent | null | undefined,
  { credentialsStore, sshConfigBlocks, agentSocket, log }: ConnectPayloadDeps = {},
): SshConnectPayload {
  const wish = intent ?? {}
  const alias = trimmed(wish.host)
  if (!alias) throw invalid('主机与用户名必填')
  const blocks = sshConfigBlocks ?? []
  const config = resolveHostConfig(blocks, alias)

  const hostname = trimmed(wish.hostname) || config.hostName || alias
  const wishedPort = Number(wish.port) || 0
  // The form always sends its port field: 22 there is no choice of the user.
  const port = (wishedPort !== 22 && wishedPort) || config.port || wishedPort || 22

  let username = trimmed(wish.username) || config.user
  const identityFiles = [...config.identityFiles]
  const useSaved = Boolean(wish.remember) || wish.useSaved === true
  const found = useSaved && credentialsStore ? findSaved(credentialsStore, [alias, hostname], port, username) : null
  username ||= trimmed(found?.username)
  const typedKeyPath = expandHome(trimmed(wish.privateKeyPath))
  // A new key that is to be remembered must open the door itself, or a wrong one would take the place of what did.
  const isReplaced = wish.remember && typedKeyPath && typedKeyPath !== trimmed(found?.privateKeyPath)
  const saved = isReplaced ? null : found
  const savedKeyPath = trimmed(saved?.privateKeyPath)
  if (identityFiles.length === 0 && savedKeyPath) identityFiles.push(savedKeyPath)
  if (!username) throw invalid('用户名必填（也可以在 ~/.ssh/config 里为该主机配置 User）')

  const socket = trimmed(agentSocket ?? detectAgentSocket())
  const typedPassword = secretOf(wish.password)
  const password = typedPassword || secretOf(saved?.password)
  const privateKeyPath = typedKeyPath || savedKeyPath || trimmed(identityFiles[0])
  const passphrase = secretOf(wish.passphrase) || secretOf(saved?.passphrase)

  const methods = chooseMethods(trimmed(wish.authType), {
    hasAgent: socket !== '',
    hasKeyPath: privateKeyPath !== '',
    hasIdentityFiles: identityFiles.length > 0,
    typedPassword: typedPassword !== '',
    hasPassword: password !== '',
  })
  const [authType] = methods
  if (!authType) {
    throw invalid(
      '没有可用的认证方式：未检测到 ssh-agent、没有可用的私钥文件、也没有密码。' +
        '请启动 ssh-agent、在 ~/.ssh/config 为该主机配置 IdentityFile，或填写密码。',
      'SSH_NO_AUTH_METHOD',
    )
  }

  const jumps = resolveJumps(trimmed(wish.proxyJump) || config.proxyJump, blocks, username)
  const usesKey = methods.includes('key')
  const via = jumps.length > 0 ? ` via ${jumps.map(({ host }) => host).join(',')}` : ''
  const source = config.matched ? ' (来自 ssh config)' : ''
  log?.(`SSH 连接参数：${username}@${hostname}:${port} auth=${methods.join('>')}${source}${via}`)
  return {
    host: alias,
    hostname,
    port,
    username,
    authType,
    methods,
    password: methods.includes('password') ? password : '',
    privateKeyPath: usesKey ? privateKeyPath : '',
    passphrase: usesKey ? passphrase : '',
    identityFiles,
    agentSocket: methods.includes('agent') || jumps.length > 0 ? socket : '',
    jumps,
    remember: wish.remember === true,
    acceptNewHostKey: wish.acceptNewHostKey === true,
    unattended: wish.unattended,
    config: { matched: config.matched, alias, hostName: config.hostName, proxyJump: config.proxyJump },
    warnings: warningsOf(config),
  }
}

/** The automatic reconnect has nobody to ask. */
export function resolveReconnectPayload({ host, port, username }: SshEndpoint, deps?: ConnectPayloadDeps) {
  const intent = { host, port, username, authType: 'auto', useSaved: true, remember: true, unattended: true }
  return resolveConnectPayload(intent, deps)
}

function warningsOf({ proxyCommand, proxyJump }: SshHostConfig): string[] {
  if (!proxyCommand || /^none$/i.test(proxyCommand) || proxyJump) return []
  return ['~/.ssh/config 里的 ProxyCommand 未支持（不会执行本地命令），已忽略；请改用 ProxyJump']
}

/** A login is kept under the name that the user connected to, and the user name belongs to its key. */
function findSaved(
  store: NonNullable<ConnectPayloadDeps['credentialsStore']>,
  names: string[],
  port: number,
  username: string,
): SshSavedSecrets | null {
  for (const name of new Set(names)) {
    try {
      const row =
        store.loadConnectSecrets(name, port, username) ?? (username ? null : store.findSavedProfileForHost(name, port))
      if (row) return row
    } catch {
      // The login can still be typed.
    }
  }
  return null
}

interface Material {
  hasAgent: boolean
  hasKeyPath: boolean
  hasIdentityFiles: boolean
  typedPassword: boolean
  hasPassword: boolean
}

function chooseMethods(requested: string, has: Material): SshAuthMethod[] {
  const password: SshAuthMethod[] = has.hasPassword ? ['password'] : []
  const agent: SshAuthMethod[] = has.hasAgent ? ['agent'] : []
  switch (requested) {
    case 'agent':
      return ['agent', ...password]
    case 'key':
      if (has.hasKeyPath) return ['key', ...password]
      if (hasUsualKey()) return ['key', ...agent]
      if (has.hasAgent) return agent
      throw invalid('请选择私钥文件（或改用 ssh-agent）')
    case 'password':
      if (has.hasPassword) return password
      if (has.hasAgent) return agent
      throw invalid('密码必填')
    default: {
      // A typed password is a clear choice; the agent's keys would use up the server's tries before it.
      if (has.typedPassword) return password
      const hasKey = has.hasIdentityFiles || has.hasKeyPath || (!has.hasPassword && hasUsualKey())
      return [...agent, ...(hasKey ? (['key'] as const) : []), ...password]
    }
  }
}

function resolveJumps(proxyJump: string, blocks: readonly SshConfigBlock[], targetUser: string): SshJumpHop[] {
  return parseProxyJump(proxyJump).map(({ host, port, username }) => {
    const config = resolveHostConfig(blocks, host)
    return {
      host,
      hostname: config.hostName || host,
      port: port === 22 ? config.port || port : port,
      username: username || config.user || targetUser,
      identityFiles: config.identityFiles,
    }
  })
}
