// Installs a Debian package with administrator rights, and starts the program again. A process with NoNewPrivs can't
// gain rights, and hands that on to all that it starts; so both steps are units of the user's systemd where there is one.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { oneLine } from '../../foundation/base/unknown-value.ts'
import { shellQuoteSingle as quote } from '../../foundation/workspace/remote-path.ts'
import type { DownloadedUpdate } from './auto-updater.ts'
import { runCommand } from './run-command.ts'

const PKEXEC = '/usr/bin/pkexec'
const BASH = '/bin/bash'
const SYSTEMD_RUN_CANDIDATES = ['/usr/bin/systemd-run', '/bin/systemd-run', '/usr/local/bin/systemd-run']
const PROC_SELF_STATUS = '/proc/self/status'
/** The password question waits for a person. */
const INSTALL_LIMIT_MS = 5 * 60_000
const STOP_LIMIT_MS = 15_000
const RELAUNCH_LIMIT_MS = 20_000
const RELAUNCH_DELAY_SEC = 3
const REASON_MAX_CHARS = 2000

export const EXIT_FILE_CHANGED = 65
export const EXIT_OLDER = 66

export type DebPackage = Pick<DownloadedUpdate, 'path' | 'size' | 'sha512'>

export interface InstallResult {
  exitCode: number | null
  /** Why it failed, unless the exit code is 0. */
  reason: string
}

export interface RelaunchResult {
  ok: boolean
  /** For the user to run. */
  command: string
}

/**
 * What root runs, with the package's path, size and digest. While the password is asked, any program of the user can
 * replace the file: so root takes a copy of its own, and checks and installs that.
 */
const ROOT_SCRIPT = `set -e
dir=$(mktemp -d); trap 'rm -rf "$dir"' EXIT; deb=$dir/update.deb
head -c "$2" -- "$1" > "$deb"
echo "$3  $deb" | sha512sum --check --status || exit ${EXIT_FILE_CHANGED}
name=$(dpkg-deb --field "$deb" Package)
present=$(dpkg-query --show "$name" 2>/dev/null | cut -f2)
dpkg --compare-versions "$(dpkg-deb --field "$deb" Version)" ge "$present" || exit ${EXIT_OLDER}
dpkg -i "$deb" || { apt-get install -f -y --no-remove && dpkg -i "$deb"; }`

/** One elevation for all of it: a question that is cancelled is not followed by a second. */
export function buildDebInstallCommand({ path, size, sha512 }: DebPackage, pkexec = PKEXEC): string {
  const words = [ROOT_SCRIPT, 'zolvaragent-update', path, size, sha512].map(quote).join(' ')
  // pkexec asks in the name of its parent and ends with it, so the shell must not make way for it.
  return `${pkexec} --disable-internal-agent ${BASH} -c ${words}; exit`
}

export const manualInstallCommand = (debPath: string) => `sudo dpkg -i ${quote(debPath)}`

export function readNoNewPrivs(statusText: string): number | null {
  const digits = /^NoNewPrivs:[ \t]*(\d+)[ \t]*$/m.exec(statusText)?.[1]
  return digits ? Number(digits) : null
}

export function getSelfNoNewPrivs(): number | null {
  try {
    return readNoNewPrivs(readFileSync(PROC_SELF_STATUS, 'utf8'))
  } catch {
    return null // there is no such file on other systems
  }
}

export function resolveSystemdRun(): string | null {
  const runtimeDir = process.env['XDG_RUNTIME_DIR']?.trim()
  if (!runtimeDir || !existsSync(`${runtimeDir}/systemd/private`)) return null
  return SYSTEMD_RUN_CANDIDATES.find(existsSync) ?? null
}

/** A name is taken while its unit lives, and the last relaunch lives on as this program. */
const defaultUnitName = (prefix: string) => `${prefix}-${process.pid}-${Date.now()}`

/** systemd puts its own variables into a command's words; a doubled dollar sign stands for one. */
const unitArgs = (unit: string, script: string) => [
  '--collect',
  `--unit=${unit}`,
  '--',
  BASH,
  '-c',
  script.replaceAll('$', () => '$$'),
]

async function runInstall(program: string, args: string[], timeoutMs: number) {
  const { status, output, error } = await runCommand(program, args, { timeoutMs })
  const reason = oneLine(output).slice(-REASON_MAX_CHARS) || error || `退出码 ${status}`
  return { exitCode: status, reason, isCutShort: !!error }
}

export async function installDebInCleanTree(
  systemdRun: string,
  deb: DebPackage,
  timeoutMs = INSTALL_LIMIT_MS,
): Promise<InstallResult> {
  const unit = defaultUnitName('zolvaragent-deb-install')
  const args = ['--user', '--wait', '--pipe', ...unitArgs(unit, buildDebInstallCommand(deb))]
  const { isCutShort, ...result } = await runInstall(systemdRun, args, timeoutMs)
  // A unit outlives the systemd-run that was killed, and with it the question on the user's desktop.
  if (isCutShort) await runCommand('systemctl', ['--user', 'stop', unit], { timeoutMs: STOP_LIMIT_MS })
  return result
}

export const installDebInOwnTree = (deb: DebPackage): Promise<InstallResult> =>
  runInstall(BASH, ['-c', buildDebInstallCommand(deb)], INSTALL_LIMIT_MS)

/** Once this instance has ended. */
const relaunchScript = (exePath: string) =>
  `sleep ${RELAUNCH_DELAY_SEC}; while kill -0 ${process.pid} 2>/dev/null; do sleep 1; done; exec ${quote(exePath)}`

/** systemd's own environment may have no display, and lacks what the login has put on the path. */
const TAKE_ENVIRONMENT = `while IFS= read -r -d '' pair; do export "$pair"; done </proc/${process.pid}/environ; unset ZOLVAR_NOHUP`

export async function relaunchInCleanTree(systemdRun: string, exePath: string): Promise<RelaunchResult> {
  const script = `${TAKE_ENVIRONMENT}; ${relaunchScript(exePath)}`
  const unit = unitArgs(defaultUnitName('zolvaragent-relaunch'), script)
  // Else all that the program leaves running, an application that the user opened from it or a job, ends with it.
  const args = ['--user', '--property=KillMode=process', ...unit]
  const { status } = await runCommand(systemdRun, args, { timeoutMs: RELAUNCH_LIMIT_MS })
  return { ok: status === 0, command: [systemdRun, ...args.slice(0, -1), quote(args.at(-1))].join(' ') }
}

export async function relaunchInOwnTree(exePath: string): Promise<RelaunchResult> {
  const child = spawn(BASH, ['-c', relaunchScript(exePath)], { detached: true, stdio: 'ignore' })
  child.unref()
  const started = await once(child, 'spawn').catch(() => null)
  return { ok: started !== null, command: quote(exePath) }
}
