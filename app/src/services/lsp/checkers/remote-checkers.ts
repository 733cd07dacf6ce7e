// The checker runs on an SSH host, and the probe that tells which checkers a project there is set up for.
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { shellQuoteSingle } from '../../../foundation/workspace/remote-path.ts'
import { PYTHON_ENVIRONMENTS } from '../language-registry.ts'
import { callChecker, checkerCall, FETCHED_CHECKERS } from './checker-calls.ts'
import {
  type CheckerFailure,
  type CheckerOutput,
  type CheckerRun,
  checkerFailure,
  checkerReport,
  type RemoteEngine,
  targetArgument,
} from './findings.ts'

/**
 * It may reject. Both callers here turn that into a failure, and the code `SSH_EXEC_TIMEOUT` marks
 * a checker's run as timed out.
 */
export type SshExec = (command: string, cwd: string, timeoutMs: number) => Promise<CheckerOutput>

export interface RemoteProject {
  sshExec: SshExec
  root: string
  timeoutMs: number
}

export type RemoteProbe = { ok: true; engines: Record<'ts' | 'eslint' | 'ruff' | 'prettier', boolean> } | CheckerFailure

export const REMOTE_ENGINES = ['tsc', 'eslint', 'ruff', 'prettier'] as const

const PROBE_TIMEOUT_MS = 15_000
const REMOTE_DEPS_MARKER = '--zolvar-deps--'
/**
 * Joined with `;` because `ls` fails as soon as one of the names is missing, and the later
 * commands must still run. The echoed marker separates the file names from the package names.
 */
const PROBE_COMMAND = [
  'ls -1d tsconfig.json jsconfig.json package.json eslint.config.js eslint.config.mjs eslint.config.cjs eslint.config.ts ' +
    '.eslintrc .eslintrc.js .eslintrc.cjs .eslintrc.json pyproject.toml ruff.toml .ruff.toml setup.cfg .prettierrc ' +
    '.prettierrc.json .prettierrc.js .prettierrc.yml .prettierrc.yaml prettier.config.js prettier.config.mjs 2>/dev/null',
  `echo '${REMOTE_DEPS_MARKER}'`,
  `grep -oE '"(eslint|prettier|typescript|@typescript-eslint/[a-z-]+|@vue/eslint-config-[a-z-]+)":' package.json 2>/dev/null | head -40`,
].join('; ')

const DID_NOT_RUN: Record<RemoteEngine, (exitCode: number) => string> = {
  tsc: (code) => `tsc 未产生任何可解析诊断但退出码 ${code}（远程可能没装 node/npx，或 tsconfig 有问题）`,
  eslint: () => 'eslint 未产生 JSON 输出（远程可能没装 node/npx，或命令失败）',
  ruff: () => 'ruff 未产生 JSON 输出（远程可能没装 ruff，或命令失败）',
  prettier: (code) => `prettier 执行失败（退出码 ${code}）`,
}

/** The shell's own codes for a command that can't be run, or isn't there. */
export const isMissingCommand = ({ exitCode }: CheckerFailure) => exitCode === 126 || exitCode === 127

/** Never fails. */
export async function probeRemoteProjectEngines({ sshExec, root, timeoutMs }: RemoteProject): Promise<RemoteProbe> {
  try {
    const output = await sshExec(PROBE_COMMAND, root, Math.min(PROBE_TIMEOUT_MS, timeoutMs))
    const [files = '', packages = ''] = output.stdout.split(REMOTE_DEPS_MARKER)
    // All three signs are needed. A project without any of these files is a valid answer, with
    // every engine false.
    if (!files.trim() && output.stderr.trim() && output.code !== 0)
      return checkerFailure(`探测命令失败（退出码 ${output.code}）`, { ...output, stdout: '' })
    const engines = {
      ts: /^[tj]sconfig\.json/m.test(files),
      eslint: /^(?:eslint\.config\.|\.eslintrc)/m.test(files) || packages.includes('eslint'),
      ruff: /^(?:pyproject\.toml|\.?ruff\.toml|setup\.cfg)/m.test(files),
      prettier: /^(?:\.prettierrc|prettier\.config\.)/m.test(files) || packages.includes('"prettier"'),
    }
    return { ok: true, engines }
  } catch (error) {
    return checkerFailure(messageOf(error))
  }
}

function programOf(engine: RemoteEngine): string {
  if (engine !== 'ruff') return [FETCHED_CHECKERS[engine].command, ...FETCHED_CHECKERS[engine].args].join(' ')
  // The environments' folders come first, so a ruff installed there wins over one on the host's
  // own path. `$PATH` is left for the remote shell to fill in.
  return `env PATH=${PYTHON_ENVIRONMENTS.map((dir) => `${dir}/bin`).join(':')}:"$PATH" ruff`
}

/** A host's answer has room for the findings, but not for the name of each file of each package. */
const withoutPackageFiles = (command: string) =>
  `output=$(${command}); code=$?; printf '%s\\n' "$output" | grep -v '^/.*/node_modules/.*[.][a-z]*$'; exit $code`

/** One command for all the files; without any, for the whole project. Never fails. */
export async function runRemoteChecker(
  engine: RemoteEngine,
  targets: string[],
  project: RemoteProject,
): Promise<CheckerRun> {
  const { sshExec, root, timeoutMs } = project
  const files = targets.map((target) => targetArgument(target, root))
  const call = checkerCall(engine, files)
  function run(args: string[]) {
    // The call's own words go in bare, and whatever else comes in is quoted: `my file.ts` becomes
    // `'my file.ts'`. The call's arguments may hold the files too, so these are tested for
    // separately.
    const words = args.map((arg) => (call.args.includes(arg) && !files.includes(arg) ? arg : shellQuoteSingle(arg)))
    // Errors join stdout, so the readers see one stream and have to cope with warnings around the
    // findings.
    const command = `${programOf(engine)} ${words.join(' ')} 2>&1`
    // Only tsc's output is filtered. The wrapper saves the exit code before the `grep`, whose own
    // code would otherwise replace it.
    return sshExec(engine === 'tsc' ? withoutPackageFiles(command) : command, root, timeoutMs)
  }
  try {
    const found = await callChecker(call, run)
    if ('failed' in found) return checkerFailure(DID_NOT_RUN[engine](found.failed.code), found.failed)
    return checkerReport(found, { projectRoot: root })
  } catch (error) {
    // Spreading `false` adds nothing, so `timedOut` appears only on a real time-out.
    return { ...checkerFailure(messageOf(error)), ...(codeOf(error) === 'SSH_EXEC_TIMEOUT' && { timedOut: true }) }
  }
}
