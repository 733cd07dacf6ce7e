// The callers of a symbol on an SSH host, by a text search there for its name in the place of a call.
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { CallerSite, CodeSymbol } from '../../foundation/core-client/core-protocol.ts'
import { escapeRegex } from '../../foundation/workspace/path-patterns.ts'
import { shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import { isGraphSourcePath } from '../../foundation/workspace/source-files.ts'
import { asWholeName } from '../../services/files/symbol-text.ts'
import { isChannelDownError } from '../../services/remote/remote-agent-client.ts'
import type { CallDeps } from '../call-deps.ts'
import type { FoundCallers } from './caller-enrichment.ts'
import type { RemoteCodebaseContext } from './index-context.ts'

const DEFAULT_TIMEOUT_MS = 30_000
/**
 * Lets the agent's own timeout come first: with the default, the command gets 30 s and the call to
 * the agent 35 s, so the agent can still report how the command ended.
 */
const CALL_MARGIN_MS = 5000
const MAX_SITES = 200
const TEXT_CONFIDENCE = 0.95
const LEFT_OUT = ['node_modules', 'vendor', 'dist', 'build', 'target', 'coverage']

interface Finished {
  code: number
  stdout: string
  stderr: string
}
type Failed = Extract<FoundCallers, { ok: false }>

/** Ends with 0 also when nothing was found, so that any other status is a search that did not run. */
function searchScript(name: string): string {
  // Quoted, so that `!` and `*` reach rg as written and the remote shell does not expand them.
  const globs = [...LEFT_OUT.map((folder) => `!${folder}/**`), '!*.min.js'].map(
    (glob) => `-g ${shellQuoteSingle(glob)}`,
  )
  // The name must be followed by an opening bracket, with or without spaces: `load(` and `load (`
  // fit, a bare `load` in an import does not.
  const pattern = shellQuoteSingle(`${asWholeName(name, escapeRegex(name))}\\s*\\(`)
  const excludes = ['.git', ...LEFT_OUT].map((folder) => `--exclude-dir=${folder}`)
  // Without rg, grep looks for the bare name as literal text, so its rows also include mentions
  // that are no calls. `$?` has to be read straight after `fi`. A status of 1, no match, then ends
  // as 0, while 2 is passed on as 2.
  return [
    'if command -v rg >/dev/null 2>&1',
    `then rg -n --column --no-heading --color never -S ${globs.join(' ')} -e ${pattern} .`,
    `else grep -RInF ${excludes.join(' ')} -e ${shellQuoteSingle(name)} .`,
    'fi',
    'ended=$?',
    '[ "$ended" -le 1 ] || exit "$ended"',
  ].join('\n')
}

async function execRemoteGrepForCallers(
  { ctx, getRemoteAgentInfo, isSshConnectedForCall, requireSshForCall }: CallDeps,
  cwd: string,
  command: string,
  timeoutMs: number,
): Promise<(Finished & { mode: string }) | Failed> {
  const info = getRemoteAgentInfo()
  // The agent is tried first. If its channel is down, or the error carries no code, control leaves
  // this block and the same command goes over SSH.
  if (info) {
    const mode = 'remote_agent_exec'
    try {
      const params = { command, cwd, timeoutMs }
      return {
        ...((await ctx.getRemoteAgentClient(info).call('host.exec', params, timeoutMs + CALL_MARGIN_MS)) as Finished),
        mode,
      }
    } catch (error) {
      // A command that has failed would fail the same way over SSH.
      if (codeOf(error) && !isChannelDownError(error))
        return { ok: false, error: messageOf(error), code: codeOf(error), mode }
    }
  }
  const mode = 'ssh_rg'
  if (!isSshConnectedForCall()) return { ok: false, error: 'remote_exec_unavailable', mode }
  if (!ctx.getPermissions().shellExec) return { ok: false, error: 'shell_exec_disabled', mode }
  try {
    return {
      ...(await requireSshForCall().exec(command, cwd, timeoutMs)),
      mode,
    }
  } catch (error) {
    // Failures are returned, not thrown, and `mode` tells which of the two ways was taken.
    return { ok: false, error: messageOf(error), code: codeOf(error) || 'SSH_EXEC_FAILED', mode }
  }
}

export async function resolveRemoteGraphCallers(
  deps: CallDeps,
  { remotePath }: RemoteCodebaseContext,
  { name, path, startLine }: CodeSymbol,
  timeoutMs?: number,
): Promise<FoundCallers> {
  const run = await execRemoteGrepForCallers(deps, remotePath, searchScript(name), timeoutMs || DEFAULT_TIMEOUT_MS)
  // A finished command has no `ok` field, so its presence marks a failure, which already has the
  // shape of the result.
  if ('ok' in run) return run
  const { code, stdout, stderr, mode } = run
  if (code !== 0)
    return { ok: false, error: stderr.trim() || `remote_rg_exit_${code}`, code: `REMOTE_RG_EXIT_${code}`, mode }
  // Keyed by line and path, so two calls on one line make one site.
  const sites = new Map<string, CallerSite>()
  for (const place of stdout.split(/\r?\n/).map(parseRemoteGrepLine)) {
    // The row where the symbol itself begins is its definition, not a call. Rows that could not be
    // parsed, or lie outside the source files, are null.
    if (!place || (place.callerPath === path && place.line === startLine)) continue
    sites.set(`${place.line}:${place.callerPath}`, {
      ...place,
      callerSymbol: '',
      calleeName: name,
      confidence: TEXT_CONFIDENCE,
    })
  }
  // The cut comes after the duplicates are gone, so up to 200 distinct sites remain.
  return { ok: true, mode, server: 'remote-rg', language: 'mixed', sites: [...sites.values()].slice(0, MAX_SITES) }
}

function parseRemoteGrepLine(row: string) {
  // Takes the path up to the first number between colons, which suits rg's rows with a column and
  // grep's without: `./src/a.ts:12:7:load(x)` and `./src/a.ts:12:load(x)` both give `src/a.ts` and
  // 12.
  const [, written = '', line] = /^(.*?):(\d+):/.exec(row) ?? []
  const callerPath = written.replaceAll('\\', '/').replace(/^\.\//, '')
  return callerPath.startsWith('../') || !isGraphSourcePath(callerPath) ? null : { callerPath, line: Number(line) || 1 }
}
