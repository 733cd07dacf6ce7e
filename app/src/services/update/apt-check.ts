// Whether apt knows a newer package of the headless program. It only reads, by the index of the last `apt update`:
// upgrading is the administrator's.
import { APP_VERSION } from '../../foundation/base/app-version.ts'
import { compareSemver } from '../../foundation/base/semver.ts'
import type { Log } from '../../foundation/logs/log.ts'
import { type CommandOutcome, runCommand } from './run-command.ts'

const DEB_PACKAGE = 'zolvar-headless'
const SIMULATION = ['-s', '-o', 'Debug::NoLocking=1', 'install', '--only-upgrade', DEB_PACKAGE]
const SIMULATION_LIMIT_MS = 20_000
const POLICY_LIMIT_MS = 15_000
const DETAIL_MAX_CHARS = 160

export interface SimulationVerdict {
  /** False for output that is not understood, which is never taken for "already the newest". */
  ok: boolean
  upgradable: boolean
  currentVersion: string
  nextVersion: string
  reason?: 'NO_PACKAGE' | 'NOT_INSTALLED'
}

export interface PackageCheck extends Omit<SimulationVerdict, 'reason'> {
  /** Empty on a failure. */
  message: string
  error?: string
}

const NO_VERDICT = { ok: false, upgradable: false, currentVersion: '', nextVersion: '' }

/** apt's verdicts are sentences, which other locales translate. */
const runApt = (program: string, args: string[], timeoutMs: number) =>
  runCommand(program, args, { timeoutMs, env: { ...process.env, LC_ALL: 'C', LANG: 'C', LANGUAGE: 'C' } })

export function parseAptUpgradeSimulation(output: string, pkg: string): SimulationVerdict {
  const name = RegExp.escape(pkg)
  const [, current, offered] = new RegExp(`^Inst +${name} +\\[([^\\]]+)\\] +\\(([^\\s)]+)`, 'm').exec(output) ?? []
  if (current && offered) {
    // apt also realigns a package that was installed by hand with the archive's one of the same version.
    const upgradable = compareSemver(offered, current) > 0
    return { ok: true, upgradable, currentVersion: current, nextVersion: upgradable ? offered : '' }
  }
  const newest = new RegExp(`${name} is already the newest version \\(([^)]+)\\)`).exec(output)?.[1]
  if (newest) return { ...NO_VERDICT, ok: true, currentVersion: newest }
  if (/Unable to locate package/i.test(output)) return { ...NO_VERDICT, reason: 'NO_PACKAGE' }
  if (new RegExp(`${name},? (it )?is not installed`, 'i').test(output))
    return { ...NO_VERDICT, reason: 'NOT_INSTALLED' }
  return NO_VERDICT
}

function parseAptPolicy(stdout: string) {
  const installed = /^ *Installed: *(\S+)/m.exec(stdout)?.[1] ?? ''
  const candidate = /^ *Candidate: *(\S+)/m.exec(stdout)?.[1] ?? ''
  const table = stdout.split('Version table:')[1] ?? ''
  // A line of a version ends with its priority, and that of an origin begins with it.
  const origins = [...table.matchAll(/^ +-?\d+ +(?!-?\d+$)(\S+)/gm)].map(([, origin = '']) => origin)
  const fromRepo = origins.some((origin) => !origin.endsWith('/var/lib/dpkg/status'))
  return { installed, candidate, fromRepo, known: !!(installed || candidate) }
}

function successText({ upgradable, currentVersion, nextVersion }: SimulationVerdict, hasNoSource: boolean): string {
  const upgrade = `sudo apt install ${DEB_PACKAGE}`
  const byFile = `sudo apt install ./${DEB_PACKAGE}_<ver>_amd64.deb`
  if (upgradable) return `发现新版本 ${nextVersion}（当前 ${currentVersion}）；服务器版升级：${upgrade}`
  if (hasNoSource)
    return `当前 ${currentVersion}；但本机没有配置 zolvar 的 apt 源（索引里只有已安装记录），所以查不到任何新版本 —— 先在服务器上配源（docs/HEADLESS.md §8.1），或直接装包：${byFile}`
  return `已是最新版本（${currentVersion}，按上次 apt update 的索引）`
}

function failureText({ reason }: SimulationVerdict, { stdout, stderr }: CommandOutcome): string {
  if (reason === 'NO_PACKAGE')
    return `apt 找不到 ${DEB_PACKAGE} 这个包（索引里没有）：先确认 apt 源已配置并 sudo apt update`
  if (reason === 'NOT_INSTALLED') return `${DEB_PACKAGE} 在本机不是用 dpkg 安装的，apt 没有可升级的对象`
  const lastLine = (stderr.trim() || stdout.trim()).split('\n').at(-1) ?? ''
  const detail = lastLine.trim().slice(0, DETAIL_MAX_CHARS)
  return `无法从 apt 结论判定（原话：${detail || 'apt-get 没有给出可解析的结果'}）；先 sudo apt update 再试`
}

function failedCheck(currentVersion: string, error: string): PackageCheck {
  return { ...NO_VERDICT, currentVersion, message: '', error }
}

/** Never rejects. */
export async function checkUpdateFromBrowser(log: Pick<Log, 'info'>): Promise<PackageCheck> {
  const simulation = await runApt('apt-get', SIMULATION, SIMULATION_LIMIT_MS)
  if (simulation.error) return failedCheck(APP_VERSION, simulation.error)
  // That it knows no such package, apt says on its standard error.
  const read = parseAptUpgradeSimulation(`${simulation.stdout}\n${simulation.stderr}`, DEB_PACKAGE)
  const query = await runApt('apt-cache', ['policy', DEB_PACKAGE], POLICY_LIMIT_MS)
  const policy = parseAptPolicy(query.error ? '' : query.stdout)
  const currentVersion = read.currentVersion || policy.installed.replace('(none)', '') || APP_VERSION
  if (!read.ok) {
    const check = failedCheck(currentVersion, failureText(read, simulation))
    log.info(`浏览器版检查更新失败：${check.error}`)
    return check
  }
  const message = successText(read, policy.known && !policy.fromRepo)
  log.info(`浏览器版检查更新：${message}`)
  return { ...read, message }
}
