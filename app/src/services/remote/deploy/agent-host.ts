// An SSH host as the deployment sees it: where the agent keeps its things there, and whose turn it is to change them.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { createKeyedQueue } from '../../../foundation/base/keyed-queue.ts'
import type { SshExecResult, SshSessionManager } from '../../ssh/ssh-session-manager.ts'

export type AgentHost = Pick<
  SshSessionManager,
  'status' | 'assertConnected' | 'exec' | 'execScript' | 'getSftp' | 'getClient'
>

const REMOTE_HOME_DIR = '.zolvar/remote-agent'
/** Outside the folders of the versions, so that an upgrade keeps it. */
const LOG_REL = 'logs/agent.log'
export const REMOTE_UNIT_NAME = 'zolvar-agent.service'
export const REMOTE_LOG_DISPLAY_PATH = `~/${REMOTE_HOME_DIR}/${LOG_REL}`

export type AgentPaths = Awaited<ReturnType<typeof agentPathsOn>>

/** The system takes no longer path for a socket. */
const MAX_SOCKET_BYTES = 107

/** Machines may share a home folder: each runs an agent of its own, from the one pack there. */
export async function agentPathsOn(host: AgentHost) {
  const { home, machine } = await askWhere(host)
  const root = `${home}/${REMOTE_HOME_DIR}`
  const socketOf = (name: string) => `${root}/run/${name}.sock`
  const hasOwnName = /^[\w.-]+$/.test(machine) && Buffer.byteLength(socketOf(machine)) <= MAX_SOCKET_BYTES
  const name = hasOwnName ? machine : 'agent'
  return {
    root,
    /** A link to the folder of the version that was deployed last. */
    current: `${root}/current`,
    socket: socketOf(name),
    /** In a unit file, which all those machines read, systemd puts the machine's name. */
    socketInUnit: socketOf(hasOwnName ? '%H' : name),
    /** Of the pack that has failed on this machine: nobody sends it there again. */
    unfit: `${root}/unfit-${name}`,
    log: `${root}/${LOG_REL}`,
    compileCache: `${root}/compile-cache`,
    unit: `${home}/.config/systemd/user/${REMOTE_UNIT_NAME}`,
  }
}

/** Callers at the same time share one question; one that failed is asked again. */
export function oncePerHost<T>(ask: (host: AgentHost) => Promise<T>) {
  const answers = new WeakMap<AgentHost, Promise<T>>()
  const askAnew = (host: AgentHost) =>
    ask(host).catch((error) => {
      answers.delete(host)
      throw error
    })
  return (host: AgentHost) => answers.getOrInsertComputed(host, askAnew)
}

const askWhere = oncePerHost(async (host) => {
  const { stdout } = await runLines(host, ['echo $HOME', 'uname -n'], 5000)
  const [home = '', machine = ''] = stdout.split('\n').map((line) => line.trim())
  if (!home) throw codedError('REMOTE_HOME_UNKNOWN', '无法解析远程 HOME 目录')
  return { home, machine }
})

export const runLines = (host: AgentHost, lines: string[], timeoutMs: number) =>
  host.execScript(lines.join('\n'), timeoutMs)

const SCRIPT_END = 'ZOLVAR_SCRIPT_END'

export type ScriptResult = Pick<SshExecResult, 'code' | 'stdout' | 'stderr'>

/** One after another, each whatever became of the last, in one command: a command costs several round trips. */
export async function runTogether<Name extends string>(
  host: AgentHost,
  scripts: Record<Name, string[]>,
  timeoutMs: number,
) {
  const end = `printf '\\n${SCRIPT_END}=%s\\n' $?; echo ${SCRIPT_END} >&2`
  const lines = Object.values<string[]>(scripts).flatMap((script) => ['(', ...script, ') < /dev/null', end])
  const { stdout, stderr } = await runLines(host, lines, timeoutMs)
  const said = stdout.split(new RegExp(`\n${SCRIPT_END}=(\\d+)\n`))
  const complaints = stderr.split(`${SCRIPT_END}\n`)
  const resultAt = (at: number) => ({
    stdout: said[2 * at] ?? '',
    code: Number(said[2 * at + 1] ?? 1),
    stderr: complaints[at] ?? '',
  })
  return Object.fromEntries(Object.keys(scripts).map((name, at) => [name, resultAt(at)])) as Record<Name, ScriptResult>
}

/** What a failed command said, for the `detail` of its failure. */
export const outputOf = ({ stdout, stderr }: ScriptResult) => [stdout.trim(), stderr.trim()].filter(Boolean).join('\n')

const inOrder = createKeyedQueue()

/** All workspaces of one login share its pack and its daemon. */
export function withEndpointDeployLock<T>(host: AgentHost, task: () => Promise<T>): Promise<T> {
  const { host: name, port, username } = host.status()
  return inOrder(name ? `${username}@${name}:${port}` : 'default', task)
}
