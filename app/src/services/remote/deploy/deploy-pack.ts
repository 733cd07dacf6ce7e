// Puts the agent pack on an SSH host. It is unpacked and checked beside its place and then renamed into it, so that a cut
// connection, a full disk or another desktop at the same moment leaves the former pack or the new one, never half of one.
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../../foundation/base/random-suffix.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { shellQuoteSingle as quote } from '../../../foundation/workspace/remote-path.ts'
import { buildPackTarGz } from '../pack/pack-archive.ts'
import {
  evaluateRemotePackPreflight,
  formatRemotePackMarker,
  hasLine,
  type PackMarker,
  parseRemotePackMarker,
  REMOTE_PACK_MARKER_REL,
  requiredFileCheckLines,
} from '../pack/pack-checks.ts'
import {
  assertRemotePackReady,
  computePackContentHash,
  type PackManifest,
  REMOTE_PACK_STARTER_REL,
  RUNTIME_NAME,
} from '../pack/pack-layout.ts'
import {
  type AgentHost,
  type AgentPaths,
  agentPathsOn,
  oncePerHost,
  outputOf,
  runLines,
  runTogether,
  type ScriptResult,
} from './agent-host.ts'

export interface RemoteDeployProgress {
  phase: 'prepare' | 'upload' | 'verify' | 'extract' | 'link' | 'runtime' | 'start' | 'done' | 'error'
  percent: number
  message: string
  /** While bytes are sent. */
  file?: string
  current?: number
  total?: number
  hidden?: true
}

/** What every deployment is given. */
export interface PackContext {
  packRoot: string
  /** Names the pack's folder on the host. */
  appVersion: string
  onProgress(progress: RemoteDeployProgress): void
}

export interface DeployOptions extends PackContext {
  log(line: string): void
  /** Uploads although the host has this content. */
  force?: boolean
}

interface Deployment extends DeployOptions {
  host: AgentHost
  manifest: PackManifest
  marker: PackMarker
  root: string
  versionDir: string
  /** Nobody else works in it. */
  staging: string
}

/** As `uname` names what the runtime is made for. */
const PACK_SYSTEM = 'Linux x86_64'
const ARCHIVE = 'pack.tar.gz'
const STAGING_PREFIX = '.staging-'
/** A staging folder in which nothing has changed for so long belongs to a deployment that has died. */
const ABANDONED_MINUTES = 10
/** Each update of the desktop leaves its former version on every host, 160 MB. A desktop that still has it sends it again. */
const OLD_VERSION_DAYS = 30
const RUNTIME_CHECK_TIMEOUT_MS = 20_000

/** The same for each try, so that the next one clears what a cut connection has left. */
const stagingNameOf = oncePerHost(async () => STAGING_PREFIX + randomSuffix(12))

const mib = (bytes: number) => (bytes / 1024 / 1024).toFixed(1)
const shortHash = (hash: string) => hash.slice(0, 8)

/** The caller holds the endpoint's deploy lock. `uploaded`: the host has new content now. */
export async function deployPack(host: AgentHost, options: DeployOptions) {
  const { packRoot, onProgress, force } = options
  const manifest = assertRemotePackReady(packRoot)
  const [contentHash, paths] = await Promise.all([computePackContentHash(packRoot), agentPathsOn(host)])
  const { root, current } = paths
  const marker = { version: options.appVersion || 'dev', contentHash }
  const places = { root, versionDir: `${root}/${marker.version}`, staging: `${root}/${await stagingNameOf(host)}` }
  const deployment = { ...options, ...places, host, manifest, marker }

  const found = force ? null : await lookAtInstalled(deployment, paths)
  if (found?.unfit.stdout.trim() === contentHash)
    throw runtimeFailure(`这台主机运行不了这个版本，已不再上传。修好主机后删除 ${paths.unfit} 再试`)
  const isThere = found && !needsUpload(deployment, parseRemotePackMarker(found.marker.stdout))
  const uploaded = !isThere && (await install(deployment))
  if (isThere) onProgress({ phase: 'upload', percent: 82, message: '已存在，跳过上传' })

  onProgress({ phase: 'link', percent: 86, message: '创建链接…' })
  if (isThere && !found.link.code) return { uploaded, manifest, runtimeCheck: found.runtime }
  await link(deployment, current)
  return { uploaded, manifest, runtimeCheck: null }
}

function needsUpload({ marker, manifest, log }: Deployment, found: PackMarker): boolean {
  const reason = reasonToUpload(found, marker)
  if (reason) log(`远程 Agent 需重新注入（${reason}，整包约含 ${RUNTIME_NAME} ${manifest.runtimeVersion || '?'}）`)
  else log(`远程 Agent ${marker.version} 已就绪（内容 ${shortHash(marker.contentHash)}）`)
  return reason !== null
}

function reasonToUpload(found: PackMarker, wanted: PackMarker): string | null {
  if (!found.version) return '首次注入'
  if (found.contentHash !== wanted.contentHash)
    return `内容已变化 ${shortHash(found.contentHash) || '(空)'}→${shortHash(wanted.contentHash)}`
  return found.version === wanted.version ? null : `版本 ${found.version}≠${wanted.version}`
}

/** All that a host which has the pack already needs to be asked. */
async function lookAtInstalled({ host, versionDir }: Deployment, { current, unfit }: AgentPaths) {
  const scripts = {
    marker: [`cat ${quote(`${versionDir}/${REMOTE_PACK_MARKER_REL}`)}`],
    link: [`[ -L ${quote(current)} ] && [ ${quote(current)} -ef ${quote(versionDir)} ]`],
    runtime: runtimeCheckLines(versionDir),
    unfit: [`cat ${quote(unfit)}`],
  }
  try {
    return await runTogether(host, scripts, RUNTIME_CHECK_TIMEOUT_MS)
  } catch (cause) {
    const message =
      `无法读取远端 Agent 就绪标记（${messageOf(cause)}）：` +
      '为避免把已安装的目录误判成「首次注入」而重传整包，这里直接失败。请确认 SSH 连接正常后重试。'
    throw codedError('REMOTE_GATEWAY_MARKER_UNREADABLE', message, { retryable: true, cause })
  }
}

/** False when another desktop has put the same content there meanwhile. */
async function install(deployment: Deployment): Promise<boolean> {
  const { host, staging, log } = deployment
  await assertDeployable(host)
  await prepareStaging(deployment)
  try {
    await verify(deployment, await sendArchive(deployment))
    await extract(deployment)
    const isNew = await putInPlace(deployment)
    log('远程 Agent 整包上传并解压完成')
    return isNew
  } finally {
    await host.execScript(`rm -rf ${quote(staging)}`, 20_000).catch(() => {}) // a later deployment clears it
  }
}

async function assertDeployable(host: AgentHost) {
  const tools = ['tar', 'sha256sum']
  const lines = tools.map((tool) => `command -v ${tool} >/dev/null && echo HAS=${tool}`)
  const { stdout } = await runLines(host, ['uname -sm', ...lines], 8000)
  const [system = ''] = stdout.split('\n')
  if (system !== PACK_SYSTEM) throw runtimeFailure(system)
  const missing = tools.filter((tool) => !hasLine(stdout, `HAS=${tool}`))
  if (missing.length) throw hostLacks(missing)
}

const hostLacks = (missing: string[]) =>
  codedError('REMOTE_GATEWAY_TOOLS_MISSING', `远程服务器缺少 ${missing.join('、')}，无法注入远程 Agent`, {
    detail: missing.join(', '),
  })

async function prepareStaging({ host, root, staging }: Deployment) {
  const isRunning = `ls -l /proc/[0-9]*/cwd 2>/dev/null | grep -qF " -> $(cd "$v" && pwd -P)"`
  const lines = [
    `for v in ${quote(root)}/*/; do`,
    `  [ "$v" -ef ${quote(`${root}/current`)} ] || ${isRunning} ||`,
    `    [ -z "$(find "$v"${REMOTE_PACK_MARKER_REL} -mtime +${OLD_VERSION_DAYS} 2>/dev/null)" ] || rm -rf "$v"`,
    'done',
    `for d in ${quote(root)}/${STAGING_PREFIX}*; do`,
    `  RECENT=$(find "$d" -cmin -${ABANDONED_MINUTES} 2>/dev/null) && [ -z "$RECENT" ] && rm -rf "$d"`,
    'done',
    'set -e',
    `rm -rf ${quote(staging)}`,
    `mkdir -p ${quote(root)}`,
    `mkdir -m 700 ${quote(staging)} ${quote(`${staging}/pack`)}`,
  ]
  const result = await runLines(host, lines, 20_000)
  if (result.code)
    throw codedError('REMOTE_GATEWAY_CLEANUP_FAILED', '远程 Agent 安装目录清理失败（~/.zolvar/remote-agent/<版本>）', {
      detail: outputOf(result).slice(0, 500),
    })
}

/** Answers the archive's digest. */
async function sendArchive(deployment: Deployment): Promise<string> {
  const { packRoot, marker, manifest, onProgress, log } = deployment
  const folder = await mkdtemp(join(tmpdir(), 'zolvar-agent-pack-')) // private, and nobody can guess its name
  try {
    const archive = join(folder, ARCHIVE)
    onProgress({ phase: 'prepare', percent: 2, message: '正在打包…' })
    const { sha256, sizeBytes } = await buildPackTarGz(packRoot, archive, (fed, total) => {
      const percent = 2 + Math.round((fed / total) * 2)
      onProgress({ phase: 'prepare', percent, message: `正在打包 ${mib(fed)}/${mib(total)} MB` })
    })
    const runtime = `${RUNTIME_NAME} ${manifest.runtimeVersion}`
    log(`正在注入远程 Agent ${marker.version}（含 ${runtime}，压缩后 ${mib(sizeBytes)}MB）…`)
    await upload(deployment, archive, sizeBytes)
    return sha256
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {}) // the system clears its temporary files
  }
}

/** Few pieces at a time: a command on a slow line waits behind them. */
const PIECES_ON_THE_WAY = 4

async function upload({ host, staging, onProgress }: Deployment, archive: string, total: number) {
  let shown = ''
  function report(current: number) {
    const message = `${current && mib(current)}/${mib(total)} MB`
    if (message === shown) return
    shown = message
    const percent = 5 + Math.round((current / total) * 75)
    onProgress({ phase: 'upload', percent, message, file: ARCHIVE, current, total })
  }

  const sftp = host.getSftp()
  const sent = Promise.withResolvers<void>()
  const onCut = () => sent.reject(new Error('SSH 连接已关闭'))
  sftp.once('close', onCut)
  report(0)
  try {
    const options = { concurrency: PIECES_ON_THE_WAY, step: report }
    sftp.fastPut(archive, `${staging}/${ARCHIVE}`, options, (error) => (error ? sent.reject(error) : sent.resolve()))
    await sent.promise
  } catch (cause) {
    throw codedError('REMOTE_GATEWAY_UPLOAD_FAILED', `远程 Agent 上传失败 (${ARCHIVE}): ${messageOf(cause)}`, {
      cause,
      detail: await describeDisk(host, staging),
    })
  } finally {
    sftp.off('close', onCut)
  }
}

/** SFTP has no word for a full disk: it only says "Failure". */
async function describeDisk(host: AgentHost, path: string): Promise<string> {
  return host.execScript(`df -h ${quote(path)}`, 8000).then(outputOf, () => '')
}

async function verify({ host, staging, onProgress }: Deployment, sha256: string) {
  onProgress({ phase: 'verify', percent: 82, message: '校验 sha256…' })
  const script = `set -- $(sha256sum < ${quote(`${staging}/${ARCHIVE}`)} 2>/dev/null); echo "HASH=$1"`
  const found = /^HASH=([0-9a-f]{64})$/m.exec((await host.execScript(script, 20_000)).stdout)?.[1]
  if (found !== sha256)
    throw codedError(
      'REMOTE_GATEWAY_DEPLOY_VERIFY_FAILED',
      `远程 Agent 上传后校验失败（sha256 ${found ?? '(空)'}≠${sha256}）`,
    )
}

async function extract({ host, staging, manifest, onProgress }: Deployment) {
  onProgress({ phase: 'extract', percent: 84, message: '解压…' })
  const archive = quote(`${staging}/${ARCHIVE}`)
  const lines = [
    'set -e',
    `DIR=${quote(`${staging}/pack`)}`,
    `tar -xzpf ${archive} -C "$DIR"`,
    `rm -f ${archive}`,
    ...requiredFileCheckLines(manifest.required),
    '[ -z "$MISSING" ] || exit 1',
    'echo PACK_OK',
  ]
  const result = await runLines(host, lines, 120_000)
  const { ok, missing } = evaluateRemotePackPreflight(result.stdout, result.code)
  if (!ok)
    throw codedError(
      'REMOTE_GATEWAY_PACK_INCOMPLETE',
      `远程 Agent 解压后缺项${missing.length ? `：${missing.join(', ')}` : ''}`,
      { detail: outputOf(result).slice(0, 800) },
    )
}

async function putInPlace({ host, root, staging, versionDir, marker, force }: Deployment): Promise<boolean> {
  const lines = [
    'set -e',
    `NEW=${quote(`${staging}/pack`)} OLD=${quote(`${staging}/old`)} DIR=${quote(versionDir)}`,
    `printf %s ${quote(formatRemotePackMarker(marker))} > "$NEW/${REMOTE_PACK_MARKER_REL}"`,
    `exec 9> ${quote(`${root}/.lock`)}`,
    'flock -w 5 9 2>/dev/null || true',
    `THERE=$(cat "$DIR/${REMOTE_PACK_MARKER_REL}" 2>/dev/null) || true`,
    ...(force ? [] : [`if [ "$THERE" = "$(cat "$NEW/${REMOTE_PACK_MARKER_REL}")" ]; then echo PACK_KEPT; exit; fi`]),
    'if [ -e "$DIR" ]; then mv -T "$DIR" "$OLD"; fi',
    'mv -T "$NEW" "$DIR" || { mv -T "$OLD" "$DIR"; exit 1; }',
  ]
  const result = await runLines(host, lines, 20_000)
  if (result.code)
    throw codedError('REMOTE_GATEWAY_MARKER_WRITE_FAILED', '远程 Agent 就绪标记写入失败（.pack-ok）', {
      detail: outputOf(result).slice(0, 500),
    })
  return !hasLine(result.stdout, 'PACK_KEPT')
}

/** By a rename: another desktop may be starting the daemon through the link. */
async function link({ host, versionDir }: Deployment, current: string) {
  const lines = [
    'set -e',
    `LINK=${quote(current)} DIR=${quote(versionDir)}`,
    'if [ ! -L "$LINK" ]; then rm -rf "$LINK"; elif [ "$LINK" -ef "$DIR" ]; then exit; fi',
    'ln -sfn "$DIR" "$LINK.$$"',
    'mv -T "$LINK.$$" "$LINK"',
  ]
  const result = await runLines(host, lines, 15_000)
  if (result.code)
    throw codedError('REMOTE_GATEWAY_LINK_FAILED', '远程 Agent 安装目录链接失败（~/.zolvar/remote-agent/current）', {
      detail: outputOf(result).slice(0, 500),
    })
}

const runtimeCheckLines = (packDir: string) => [
  `chmod +x ${quote(`${packDir}/bin`)}/* 2>/dev/null`,
  `${quote(`${packDir}/${REMOTE_PACK_STARTER_REL}`)} -v`,
]
/** As the system's loader says it, in the same words in every language. */
const MISSING_LIBRARY = /loading shared libraries: ((\S+)\.so\.(\d+)):/
/** Of a library that is there, on a system that is too old. */
const MISSING_VERSIONS = /version `(\S+)' not found/g

/** The absolute path of what starts the deployed runtime, once that has shown that it runs there. */
export async function resolveAgentRuntime(
  host: AgentHost,
  earlierCheck: ScriptResult | null,
  log: (line: string) => void,
): Promise<string> {
  const { current } = await agentPathsOn(host)
  const result = earlierCheck ?? (await runLines(host, runtimeCheckLines(current), RUNTIME_CHECK_TIMEOUT_MS))
  const [, library, name, major] = MISSING_LIBRARY.exec(result.stderr) ?? []
  if (library) throw hostLacks([`${library} (apt: ${name}${major}, dnf: ${name})`])
  const versions = new Set([...result.stderr.matchAll(MISSING_VERSIONS)].map(([, version = '']) => version))
  if (versions.size) throw hostLacks([...versions])
  const version = result.stdout.trim()
  if (!/^v\d/i.test(version)) throw runtimeFailure(outputOf(result).slice(0, 800))
  log(`使用注入的 ${RUNTIME_NAME} 运行时 ${version}`)
  return `${current}/${REMOTE_PACK_STARTER_REL}`
}

const runtimeFailure = (detail: string) =>
  codedError(
    'REMOTE_RUNTIME_FAILED',
    `内置 ${RUNTIME_NAME} 未就绪（将自动注入到 ~/.zolvar/remote-agent/）。若仍失败，请确认服务器为 linux-x64 且磁盘与内存充足。`,
    { detail },
  )

/**
 * Takes the pack away from a host that can't run it. One that had to be sent again stays: it was there already, and may run
 * on another machine with this home. Whoever has mended the host removes the note.
 */
export async function giveUpPack(host: AgentHost, { packRoot, appVersion, force }: PackContext & { force?: boolean }) {
  const [contentHash, { root, unfit }] = await Promise.all([computePackContentHash(packRoot), agentPathsOn(host)])
  const note = `printf %s ${contentHash} > ${quote(unfit)}`
  const removal = `rm -rf ${quote(`${root}/${appVersion || 'dev'}`)}`
  await runLines(host, force ? [note] : [note, removal], 20_000)
}
