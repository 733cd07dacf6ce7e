// The commit history page by page, with the lanes that its graph is drawn in, and what one commit changed.
import { exactGitRelPath, type GitTarget, gitFailure, PATCH_ARGS } from './git-target.ts'
import {
  compareSides,
  type LineCounts,
  readGitBlob,
  readNumstat,
  readPatch,
  type ScmFailure,
  type ScmFileDiff,
  scmStatusLabel,
} from './scm.ts'

const DEFAULT_LOG_PAGE = 50
const MAX_LOG_PAGE = 200
const MAX_RESUME_LINES = 64
const SHA_RE = /^[0-9a-f]{4,40}$/i
/** Two bytes that no message, name or ref holds separate fields and commits. */
const LOG_FORMAT = '%H%x1f%h%x1f%P%x1f%an%x1f%at%x1f%s%x1f%D%x1e'

export interface CommitRefs {
  /** The branch that HEAD points to. */
  head: string
  branches: string[]
  remotes: string[]
  tags: string[]
}

export interface LogCommit {
  sha: string
  shortSha: string
  parents: string[]
  author: string
  /** Seconds since 1970. */
  time: number
  subject: string
  refs: CommitRefs
}

/** A line from a commit's node to the column of a parent's line in the row below. */
export interface LaneEdge {
  from: number
  to: number
}

export interface ScmLogCommit extends LogCommit {
  /** The column of the node. */
  lane: number
  /** No line comes down to the node. */
  appears: boolean
  /** Its column goes on to its first parent. Otherwise the lines to its right move up one column below the row. */
  continues: boolean
  /** The columns with a line through the row. */
  inRails: number[]
  edges: LaneEdge[]
  /** How many the row needs. */
  columns: number
}

export interface ScmCommitFile extends LineCounts {
  path: string
  origPath: string
  status: string
  statusLabel: string
}

export interface ScmLogPage {
  ok: true
  commits: ScmLogCommit[]
  /** The commits that lines still lead to; the next page begins with them. */
  active: string[]
  done: boolean
  total: number
}

// ---- The log -----------------------------------------------------------------------------------------------------

const clampLogLimit = (limit: unknown) => {
  const size = Number(limit)
  return size > 0 ? Math.min(Math.max(1, Math.floor(size)), MAX_LOG_PAGE) : DEFAULT_LOG_PAGE
}

export async function getScmLog(
  target: GitTarget,
  params: { limit?: number; skip?: number; resume?: string[] },
): Promise<ScmLogPage | ScmFailure> {
  const limit = clampLogLimit(params.limit)
  const skip = Math.max(0, Math.floor(Number(params.skip) || 0))
  const given = Array.isArray(params.resume) ? params.resume : []
  const resume = given.filter((sha) => SHA_RE.test(sha)).slice(0, MAX_RESUME_LINES)

  // Remote branches nearly always repeat a local one, and would only crowd the graph.
  const range = ['--branches', 'HEAD', '--']
  const [remotes, log] = await Promise.all([
    target.textOrEmpty(['remote']),
    target.run([
      'log',
      '--date-order',
      `--max-count=${limit}`,
      `--skip=${skip}`,
      `--pretty=tformat:${LOG_FORMAT}`,
      ...range,
    ]),
  ])
  if (!log.ok) return { ok: false, error: gitFailure(log, '无法读取提交历史') }
  const names = new Set(remotes.split('\n').map((name) => name.trim()))
  const { commits, active } = layoutCommitLanes(parseGitLog(log.stdout, names), resume)
  return { ok: true, commits, active, done: commits.length < limit, total: skip + commits.length }
}

function parseGitLog(output: string, remotes: ReadonlySet<string>): LogCommit[] {
  const commits: LogCommit[] = []
  for (const record of output.split('\x1e')) {
    const [sha, shortSha, parents, author, time, subject, refs] = record.trim().split('\x1f')
    if (!sha || refs === undefined) continue
    commits.push({
      sha,
      shortSha: shortSha || sha.slice(0, 7),
      parents: parents!.split(/\s+/).filter(Boolean),
      author: author!,
      time: Number(time) || 0,
      subject: subject!,
      refs: parseLogDecorations(refs, remotes),
    })
  }
  return commits
}

export function parseLogDecorations(text: string, remotes: ReadonlySet<string>): CommitRefs {
  const refs: CommitRefs = { head: '', branches: [], remotes: [], tags: [] }
  for (const part of text.split(', ').map((name) => name.trim())) {
    if (!part || part.startsWith('refs/')) continue
    if (part.startsWith('HEAD -> ')) refs.branches.push((refs.head = part.slice('HEAD -> '.length)))
    else if (part.startsWith('tag: ')) refs.tags.push(part.slice('tag: '.length))
    // A local branch may have slashes in its name too.
    else if (part.includes('/') && remotes.has(part.slice(0, part.indexOf('/')))) refs.remotes.push(part)
    else refs.branches.push(part)
  }
  return refs
}

/** One pass: git lists each commit before its parents. `resume` are the lines that an earlier page left open. */
export function layoutCommitLanes(
  commits: readonly LogCommit[],
  resume: readonly string[] = [],
): { commits: ScmLogCommit[]; active: string[] } {
  /** Each line waits for the commit it leads to. */
  const open = [...new Set(resume)]
  const rows = commits.map((commit): ScmLogCommit => {
    const found = open.indexOf(commit.sha)
    const appears = found < 0
    const lane = appears ? open.push(commit.sha) - 1 : found
    const inRails = [...open.keys()]
    open.splice(lane, 1)
    const [firstParent] = commit.parents
    const continues = firstParent !== undefined && !open.includes(firstParent)
    const edges = commit.parents.map((parent, nth): LaneEdge => {
      const to = open.indexOf(parent)
      if (to >= 0) return { from: lane, to }
      if (nth > 0) return { from: lane, to: open.push(parent) - 1 }
      open.splice(lane, 0, parent)
      return { from: lane, to: lane }
    })
    const columns = Math.max(open.length, lane + 1, ...edges.map(({ to }) => to + 1))
    return { ...commit, lane, appears, continues, inRails, edges, columns }
  })
  return { commits: rows, active: open }
}

// ---- One commit --------------------------------------------------------------------------------------------------

/** A merge is compared with its first parent, as its diffs are. */
const SHOW = ['show', '--format=', '-m', '--first-parent'] as const

const readSha = (sha: unknown) => {
  const text = String(sha ?? '').trim()
  return SHA_RE.test(text) ? text : ''
}

interface FileChange {
  path: string
  origPath: string
  status: string
}

async function readCommitChanges(target: GitTarget, sha: string): Promise<FileChange[]> {
  const { ok, stdout } = await target.run([...SHOW, '--name-status', '-z', sha, '--'], { partial: true })
  const records = ok ? stdout.split('\0') : []
  const changes: FileChange[] = []
  for (let at = 0; at + 1 < records.length; ) {
    const status = records[at++]!.trim().charAt(0).toUpperCase()
    const isRename = status === 'R' || status === 'C'
    const origPath = isRename ? exactGitRelPath(records[at++]) : ''
    const path = exactGitRelPath(records[at++]) || origPath
    if (path) changes.push({ path, origPath, status })
  }
  return changes
}

export async function getScmCommitFiles(
  target: GitTarget,
  params: { sha?: string },
): Promise<{ ok: true; sha: string; files: ScmCommitFile[] } | ScmFailure> {
  const sha = readSha(params.sha)
  if (!sha) return { ok: false, error: '无效的提交' }
  const [changes, counts] = await Promise.all([
    readCommitChanges(target, sha),
    readNumstat(target, [...SHOW, '--numstat', '-z', sha, '--']),
  ])
  if (!changes.length && !counts.size) return { ok: false, error: '无法读取提交内容' }
  const files = changes.map((change) => ({
    ...change,
    statusLabel: scmStatusLabel(change.status),
    ...(counts.get(change.path) ?? { added: 0, removed: 0 }),
  }))
  return { ok: true, sha, files }
}

export async function getScmCommitDiff(
  target: GitTarget,
  params: { sha?: string; path?: string },
): Promise<ScmFileDiff | ScmFailure> {
  const sha = readSha(params.sha)
  if (!sha) return { ok: false, error: '无效的提交' }
  const path = exactGitRelPath(params.path)
  if (!path) return { ok: false, error: '缺少有效的文件路径' }
  const origPath = (await readCommitChanges(target, sha)).find((change) => change.path === path)?.origPath ?? ''
  // Without its old path a renamed file would read as a new one.
  const paths = origPath ? [origPath, path] : [path]
  const [patch, counts, before, after] = await Promise.all([
    readPatch(target, [...SHOW, ...PATCH_ARGS, sha, '--', ...paths]),
    readNumstat(target, [...SHOW, '--numstat', '-z', sha, '--', ...paths]),
    readGitBlob(target, `${sha}^:${origPath || path}`),
    readGitBlob(target, `${sha}:${path}`),
  ])
  const status = origPath ? 'R' : statusOf(before.text, after.text)
  return {
    ok: true,
    sha,
    path,
    origPath,
    group: 'commit',
    status,
    statusLabel: scmStatusLabel(status),
    ...(counts.get(path) ?? { added: 0, removed: 0 }),
    ...compareSides(before, after, patch),
  }
}

function statusOf(before: string, after: string): string {
  if (!before && after) return 'A'
  return before && !after ? 'D' : 'M'
}
