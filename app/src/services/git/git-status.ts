// The one reading of a working tree's status: what git says of each path, and of the branch.
import { exactGitRelPath, findsNoRepository, type GitRunResult, type GitTarget, gitFailure } from './git-target.ts'

export interface GitBranch {
  /** "HEAD" without a branch; empty when unknown. */
  branch: string
  upstream: string
  ahead: number
  behind: number
  detached: boolean
  /** Without a commit yet. */
  unborn: boolean
}

/** Paths are relative to the target's root. */
export interface GitStatusEntry {
  /** That of an untracked folder ends with a slash. */
  path: string
  /** The old path of a rename or copy. */
  origPath: string
  /** What the index says of it, in git's letters. */
  x: string
  /** What the working tree says. */
  y: string
  untracked: boolean
}

export interface GitWorkingStatus extends GitBranch {
  ok: true
  isRepo: boolean
  entries: GitStatusEntry[]
  /** When asked for. A folder that is ignored whole is one path, which ends with a slash. */
  ignored?: string[]
  /** There are more entries. */
  truncated?: boolean
}

export interface StatusOptions {
  untrackedMode?: 'normal' | 'all'
  withIgnored?: boolean
  /** The target's root is known to be the top of its repository. */
  isTop?: boolean
}

export interface LegacyStatusItem {
  path: string
  status: string
  kind: 'untracked' | 'deleted' | 'modified'
}

/** What git writes for an unmerged path: DD, AU, UD, UA, DU, AA and UU. */
const CONFLICT_XY = /U|DD|AA/
/** "normal" lists an untracked folder as one entry. */
const UNTRACKED_MODE_ARGS = { normal: '-unormal', all: '-uall' } as const
/** The path of an untracked folder that is the root. */
export const ROOT_ITSELF = './'

const NO_PREFIX: GitRunResult = { ok: true, code: 0, stdout: '', stderr: '' }

const noBranch = (): GitBranch => ({
  branch: '',
  upstream: '',
  ahead: 0,
  behind: 0,
  detached: false,
  unborn: false,
})

/** Below the top folder of a repository, only what lies under the root counts. Throws when git can't tell. */
export async function readGitStatus(
  target: GitTarget,
  { untrackedMode = 'all', withIgnored, isTop }: StatusOptions = {},
): Promise<GitWorkingStatus> {
  const args = ['status', '--porcelain', '-z', '--branch', UNTRACKED_MODE_ARGS[untrackedMode]]
  const [result, place] = await Promise.all([
    target.run([...args, ...(withIgnored ? ['--ignored=matching'] : []), '--', '.'], { partial: true }),
    isTop ? NO_PREFIX : target.run(['rev-parse', '--show-prefix']),
  ])
  if (!place.ok && findsNoRepository(place)) return { ok: true, isRepo: false, ...noBranch(), entries: [] }
  if (!place.ok) throw new Error(gitFailure(place, 'git rev-parse 失败'))
  if (!result.ok) throw new Error(gitFailure(result, 'git status 失败'))
  const prefix = place.stdout.replace(/\r?\n$/, '')
  const output = result.truncated ? result.stdout.slice(0, result.stdout.lastIndexOf('\0')) : result.stdout
  return {
    ok: true,
    isRepo: true,
    ...parsePorcelainZ(output, prefix),
    ...(withIgnored && { ignored: parseIgnored(output, prefix) }),
    ...(result.truncated && { truncated: true }),
  }
}

/** Git's paths begin at the top of the repository; empty for one outside `prefix`. */
export function relativeTo(prefix: string, path = ''): string {
  if (path.endsWith('/') && prefix.startsWith(path)) return ROOT_ITSELF
  return path.startsWith(prefix) ? exactGitRelPath(path.slice(prefix.length)) : ''
}

const parseIgnored = (output: string, prefix: string) =>
  output
    .split('\0')
    .map((record) => (record.startsWith('!! ') ? relativeTo(prefix, record.slice(3)) : ''))
    .filter(Boolean)

/** What lies outside `prefix` is left out. */
export function parsePorcelainZ(output: string, prefix = ''): GitBranch & { entries: GitStatusEntry[] } {
  const info = noBranch()
  const entries: GitStatusEntry[] = []
  const records = output.split('\0')
  let at = 0
  if (records[0]?.startsWith('## ')) parseBranchHeader(records[at++]!.slice(3), info)
  while (at < records.length) {
    const record = records[at++]!
    if (record.length < 3 || record.startsWith('!!')) continue
    const [x, y] = record as unknown as [string, string]
    // The record of the old path goes with this one whatever its own path is worth.
    const origPath = /[RC]/.test(x + y) ? relativeTo(prefix, records[at++]) : ''
    const path = relativeTo(prefix, record.slice(3))
    if (path) entries.push({ path, origPath, x, y, untracked: x === '?' })
  }
  return { ...info, entries }
}

function parseBranchHeader(text: string, info: GitBranch): void {
  // The clone of an empty repository has an upstream all the same.
  const header = text.trim().replace(/^(?:No commits yet|Initial commit) on /, () => {
    info.unborn = true
    return ''
  })
  if (header.startsWith('HEAD (no branch)')) {
    info.branch = 'HEAD'
    info.detached = true
  } else if (header) {
    const [, names = '', counts = ''] = /^(.*?)(?:\s*\[([^\]]*)\])?$/.exec(header) ?? []
    info.ahead = Number(/ahead (\d+)/.exec(counts)?.[1] ?? 0)
    info.behind = Number(/behind (\d+)/.exec(counts)?.[1] ?? 0)
    const [branch = '', upstream = ''] = names.split('...')
    info.branch = branch.trim()
    info.upstream = upstream.trim()
  }
}

export const isConflictEntry = ({ x, y }: GitStatusEntry) => CONFLICT_XY.test(x + y)

export function toLegacyStatusItem({ path, x, y, untracked }: GitStatusEntry): LegacyStatusItem {
  const kind = untracked ? 'untracked' : x === 'D' || y === 'D' ? 'deleted' : 'modified'
  return { path, status: (x + y).trim(), kind }
}

export const parsePorcelainStatus = (output: string): LegacyStatusItem[] =>
  parsePorcelainZ(output).entries.map(toLegacyStatusItem)
