// Starts the one daemon of a host, as a user service of systemd where there is one and detached otherwise, and stops it.
import { setTimeout as sleep } from 'node:timers/promises'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { shellQuoteSingle as quote } from '../../../foundation/workspace/remote-path.ts'
import { evaluateRemotePackPreflight, hasLine } from '../pack/pack-checks.ts'
import { workspaceIndexDbPath } from '../workspace-index-path.ts'
import { probeAgentSocket } from './agent-channel.ts'
import {
  type AgentHost,
  type AgentPaths,
  agentPathsOn,
  outputOf,
  REMOTE_UNIT_NAME,
  runLines,
  runTogether,
  type ScriptResult,
} from './agent-host.ts'
import {
  buildDetachedStartScript,
  buildKillScript,
  buildPackCheckScript,
  buildSmokeScript,
  buildStaleCoreCleanupScript,
  buildSystemdStartScript,
  type DaemonLaunch,
  findDaemonsLines,
  SYSTEMD_PROBE_SCRIPT,
} from './daemon-scripts.ts'

export interface DaemonStart {
  workspaceRoot: string
  runtime: string
  /** The files of the pack that must be there. */
  required: string[]
  /** The pack has never run on this host. */
  isNew: boolean
  signal: AbortSignal
  log(line: string): void
}

const PROBE_TIMEOUT_MS = 1500
/** A daemon usually listens within a quarter of a second; a slow host gets longer. */
const SOCKET_PAUSES_MS = [...Array<number>(10).fill(40), ...Array<number>(24).fill(250)]
/** A unit file holds its paths unquoted. */
const FITS_A_UNIT = /^[^\s"'\\%$;]+$/

const starts = new WeakMap<AgentHost, Promise<void>>()

/** Ends whatever is left of a former one first. Completes when the socket answers. */
export function startAgentDaemon(host: AgentHost, options: DaemonStart): Promise<void> {
  const started = startAfresh(host, options).finally(() => starts.delete(host))
  starts.set(host, started)
  return started
}

async function startAfresh(host: AgentHost, { workspaceRoot, runtime, required, isNew, signal, log }: DaemonStart) {
  const launch = { ...(await agentPathsOn(host)), runtime }
  const failure = async (code: string, message: string, output?: string, joint = '\n') => {
    const detail = [output, await readRemoteGatewayLog(host, launch.log)].filter(Boolean).join(joint)
    return codedError(code, message, { detail: detail.slice(0, 2000) })
  }

  async function assertModulesLoad() {
    const smoke = await runLines(host, buildSmokeScript(launch), 20_000)
    if (!hasLine(smoke.stdout, 'SMOKE_OK'))
      throw await failure('REMOTE_GATEWAY_SMOKE_FAILED', '远程 Agent 模块加载失败', outputOf(smoke))
  }

  const { pack, systemd } = await runTogether(
    host,
    {
      stop: stopLines(launch, workspaceRoot),
      pack: buildPackCheckScript(launch, required),
      systemd: [SYSTEMD_PROBE_SCRIPT],
    },
    45_000,
  )
  signal.throwIfAborted()
  assertPackOnHost(pack)
  // Loading them takes as long as the start itself, so a pack that has run before is tried only when that fails.
  if (isNew) await assertModulesLoad()

  const bySystemd = hasLine(systemd.stdout, 'SYSTEMD_OK') && (await startBySystemd(host, launch, log))
  if (!bySystemd) {
    const start = await runLines(host, buildDetachedStartScript(launch, workspaceRoot), 30_000)
    if (!hasLine(start.stdout, 'STARTED'))
      throw await failure('REMOTE_GATEWAY_START_FAILED', '远程 Agent 启动命令失败', outputOf(start), '\n---\n')
  }
  if (!(await waitAgentSocket(host, launch.socket, signal))) {
    await assertModulesLoad()
    throw await failure(
      'REMOTE_GATEWAY_SOCKET_TIMEOUT',
      '远程 Agent socket 未就绪。服务器可能禁止转发；文件和命令仍可使用',
    )
  }

  const how = bySystemd ? 'systemd' : 'setsid'
  void readAgentPid(host, launch.socket).then((pid) =>
    log(`远程 Agent 已就绪 socket=${launch.socket}${pid ? ` pid=${pid}` : ''} runtime=bundled start=${how}`),
  )
}

function assertPackOnHost({ stdout, stderr, code }: ScriptResult) {
  const { ok, missing, detail } = evaluateRemotePackPreflight(stdout, code)
  if (ok) return
  const lacking = missing.length ? `，缺少 ${missing.join(', ')}` : ''
  throw codedError('REMOTE_GATEWAY_PACK_INCOMPLETE', `远程 Agent 安装包不完整${lacking}`, {
    detail: `${detail}\n${stderr}`.trim().slice(0, 1200),
  })
}

async function startBySystemd(host: AgentHost, launch: DaemonLaunch, log: DaemonStart['log']): Promise<boolean> {
  if (!FITS_A_UNIT.test(launch.root)) return false
  try {
    const { stdout, code } = await runLines(host, buildSystemdStartScript(launch), 30_000)
    const started = hasLine(stdout, 'STARTED')
    if (!started) log(`systemd 启动未就绪（exit=${code}），回退 setsid`)
    else if (hasLine(stdout, 'LINGER_DENIED'))
      log('远端 systemd linger 未开启（loginctl 被拒）：daemon 只在该 SSH 会话期间存活')
    return started
  } catch (error) {
    log(`systemd 启动失败（${messageOf(error)}），回退 setsid`)
    return false
  }
}

async function waitAgentSocket(host: AgentHost, socketPath: string, signal: AbortSignal): Promise<boolean> {
  for (const pause of SOCKET_PAUSES_MS) {
    signal.throwIfAborted()
    if (await probeAgentSocket(host, socketPath, PROBE_TIMEOUT_MS)) return true
    host.assertConnected()
    await sleep(pause)
  }
  return false
}

/** Only for the log. */
async function readAgentPid(host: AgentHost, socketPath: string): Promise<string | undefined> {
  const found = await runLines(host, [...findDaemonsLines(socketPath), 'daemons'], 6000).catch(() => null)
  return found?.stdout.match(/^\d+$/m)?.[0]
}

/** A leading `~/` is the account's home. */
export function logTailScript(logPath: string, lines: number): string {
  const path = logPath.startsWith('~/') ? `"$HOME"/${quote(logPath.slice(2))}` : quote(logPath)
  return `test -f ${path} && tail -n ${lines} ${path} || echo "(无 agent.log)"`
}

async function readRemoteGatewayLog(host: AgentHost, logPath: string): Promise<string> {
  const tail = await host.execScript(logTailScript(logPath, 40), 8000).catch(() => null)
  return tail ? tail.stdout.trim() || '(空)' : '(无法读取 agent.log)'
}

const stopLines = ({ unit, socket }: AgentPaths, workspaceRoot: string) => [
  // systemd would start a killed one again. One that was started detached may run beside the unit's file.
  `if [ -f ${quote(unit)} ]; then timeout 20 systemctl --user stop ${REMOTE_UNIT_NAME} < /dev/null; fi`,
  ...buildKillScript(socket),
  ...buildStaleCoreCleanupScript(workspaceIndexDbPath(workspaceRoot)),
]

/** One that is just starting too. Never fails: the connection may be gone, or nothing installed. */
export async function stopAgentDaemon(host: AgentHost, workspaceRoot: string) {
  try {
    await starts.get(host)?.catch(() => {})
    await runLines(host, stopLines(await agentPathsOn(host), workspaceRoot), 30_000)
  } catch {
    // what is left of it is cleared before the next start
  }
}
