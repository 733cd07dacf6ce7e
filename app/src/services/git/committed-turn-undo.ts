// Takes back the commits of a turn: reverted where they were merged, and removed from the turn's own branch.
import {
  AGENT_IDENTITY,
  GIT_ROLLBACK_TIMEOUT_MS,
  type GitRunResult,
  type GitTarget,
  gitFailure,
  readHead,
} from './git-target.ts'

export interface BranchRevertResult {
  branch: string
  /** The checkout. */
  path: string
  ok: boolean
  /** The revert commit; empty when none was made. */
  commit: string
  /** There was nothing to do. */
  noop?: boolean
  error?: string
}

export interface CommittedTurnReport {
  /** The branch is back at the commit where the turn began. */
  reset: boolean
  headAtStart: string
  /** HEAD before this undo. */
  headNow: string
  branch: string
  /** Without merges, newest first. */
  commits: string[]
  integrations: BranchRevertResult[]
  /** Branches with the turn's commits that are checked out nowhere, and stay as they are. */
  skippedBranches: string[]
  /** Branches of other repositories that have got them, such as "origin/main": no undo reaches those. */
  pushedTo: string[]
  /**
   * Nothing was done for `not-ancestor` (the history was rewritten) and `only-here` (the turn has brought in older commits
   * that no other ref leads to).
   */
  skipped?: 'not-ancestor' | 'only-here' | 'merge-only'
  error?: string
}

export interface WorktreeEntry {
  path: string
  /** Empty for a detached worktree. */
  branch: string
}

export interface CommittedTurnOptions {
  headAtStart?: string | null
  message?: string
  /** No work of the turn: what these commits lead to, and what was committed before that time. */
  older?: { commits: string[]; until: number }
}

/** As many as a command line holds; the time tells the rest. */
const OLDER_COMMITS_NAMED = 500
const COMMIT_TIMEOUT_MS = 60_000
const REVERTS_SEARCHED = 200
export const HEADS = 'refs/heads/'
const OPERATIONS_UNDER_WAY = ['MERGE_HEAD', 'REVERT_HEAD', 'CHERRY_PICK_HEAD']

/** Null when the turn made no commits. */
export async function undoCommittedTurn(
  target: GitTarget,
  { headAtStart: start, message, older }: CommittedTurnOptions,
): Promise<CommittedTurnReport | null> {
  const headAtStart = start?.trim()
  const headNow = headAtStart && (await readHead(target))
  if (!headAtStart || !headNow || headNow === headAtStart) return null
  const report: CommittedTurnReport = {
    reset: false,
    headAtStart,
    headNow,
    branch: '',
    commits: [],
    integrations: [],
    skippedBranches: [],
    pushedTo: [],
  }
  const isAncestor = await target.run(['merge-base', '--is-ancestor', headAtStart, headNow])
  if (!isAncestor.ok) return { ...report, skipped: 'not-ancestor' }

  const ref = await target.textOrEmpty(['symbolic-ref', '-q', 'HEAD'])
  report.branch = ref ? shortName(ref) : 'HEAD'
  // Failing to read these must not pass for a turn without commits.
  const list = async (...limits: string[]) =>
    linesOf(await target.textOrThrow(['rev-list', `${headAtStart}..${headNow}`, ...limits, '--']))
  const ofTurn = older
    ? [`--max-age=${Math.floor(older.until / 1000)}`, '--not', ...older.commits.slice(0, OLDER_COMMITS_NAMED)]
    : []
  const own = new Set(await list(...ofTurn))
  const onlyHere = await list('--not', `--exclude=${report.branch}`, '--branches', '--remotes', '--tags')
  if (onlyHere.some((commit) => !own.has(commit))) return { ...report, skipped: 'only-here' }

  report.commits = await list('--no-merges', ...ofTurn)
  if (report.commits.length) await revertElsewhere(target, report, message)
  else if (own.size) report.skipped = 'merge-only'
  // The branch moves last: as long as it stands, another attempt finds the same commits.
  if (report.integrations.some(({ ok }) => !ok)) return report

  const oldest = report.commits.at(-1)
  if (oldest) report.pushedTo = await listRemoteBranches(target, oldest)

  // As a soft reset, which would refuse an index with conflicts.
  const reset = await target.run(
    ['update-ref', '-m', `reset: moving to ${headAtStart}`, 'HEAD', headAtStart, headNow],
    { timeoutMs: COMMIT_TIMEOUT_MS },
  )
  return reset.ok ? { ...report, reset: true } : { ...report, error: gitFailure(reset, 'reset 失败') }
}

async function revertElsewhere(target: GitTarget, report: CommittedTurnReport, message?: string) {
  const { headNow, branch: own, commits, integrations, skippedBranches } = report
  const worktrees = await listWorktrees(target)
  for (const branch of await listLocalBranches(target, { contains: headNow })) {
    if (branch === own) continue
    const worktree = worktrees.find((entry) => entry.branch === branch)
    if (worktree) {
      const text = message || `revert: 撤回本轮改动（${branch}）`
      integrations.push(await revertTurnCommitsInBranch(target, worktree, commits, text))
    } else skippedBranches.push(branch)
  }
}

/** With one new commit: the branch may hold the work of others by now. `commits` are newest first. */
async function revertTurnCommitsInBranch(
  target: GitTarget,
  { path, branch }: WorktreeEntry,
  commits: string[],
  message: string,
): Promise<BranchRevertResult> {
  const nothingToDo = { branch, path, ok: true, commit: '', noop: true }
  const failed = (error: string) => ({ branch, path, ok: false, commit: '', error })
  const newest = commits[0]
  if (!newest) return nothingToDo
  const checkout = target.atRoot(path)

  const staged = await checkout.run(['diff', '--cached', '--quiet'])
  if (!staged.ok) return failed(gitFailure(staged, '该分支的索引里有已暂存改动，未自动撤回'))
  // The revert would end what the user has begun there.
  const begun = await checkout.textOrEmpty(['rev-list', '--no-walk', '--ignore-missing', ...OPERATIONS_UNDER_WAY, '--'])
  if (begun) return failed('该分支上有未完成的合并、还原或拣选，未自动撤回')

  // An earlier attempt may have come this far; what is older than the turn's commits can't have reverted them.
  const search = ['rev-list', '-n', String(REVERTS_SEARCHED), '--fixed-strings', `--grep=${message}`]
  if (await checkout.textOrEmpty([...search, `${newest}..HEAD`, '--'])) return nothingToDo

  const head = await checkout.textOrThrow(['rev-parse', 'HEAD'])
  /** Local changes that the revert didn't touch stay. */
  async function giveUp(failure: GitRunResult, fallback: string) {
    await checkout.run(['reset', '--merge', head], { timeoutMs: COMMIT_TIMEOUT_MS })
    await checkout.run(['revert', '--quit'])
    return failed(gitFailure(failure, fallback))
  }

  const revert = await checkout.run(['revert', '--no-commit', ...commits], { timeoutMs: GIT_ROLLBACK_TIMEOUT_MS })
  if (!revert.ok) return giveUp(revert, 'git revert 失败')
  if ((await checkout.run(['diff', '--cached', '--quiet'])).ok) {
    await checkout.run(['revert', '--quit'])
    return nothingToDo
  }
  const commit = await checkout.run(
    [...AGENT_IDENTITY, '-c', 'commit.gpgSign=false', 'commit', '-q', '--no-verify', '-m', message],
    { timeoutMs: COMMIT_TIMEOUT_MS },
  )
  if (!commit.ok) return giveUp(commit, '提交撤回失败')
  return { branch, path, ok: true, commit: await checkout.textOrEmpty(['rev-parse', 'HEAD']) }
}

/** The checkouts of the repository whose folders exist. */
export async function listWorktrees(target: GitTarget): Promise<WorktreeEntry[]> {
  const blocks = (await target.textOrEmpty(['worktree', 'list', '--porcelain'])).split(/\n\n+/)
  return blocks
    .filter((block) => !/^prunable\b/m.test(block))
    .map((block) => ({
      path: /^worktree (.+)$/m.exec(block)?.[1]?.trim() ?? '',
      branch: /^branch refs\/heads\/(.+)$/m.exec(block)?.[1]?.trim() ?? '',
    }))
    .filter(({ path }) => path)
}

async function listLocalBranches(target: GitTarget, { contains }: { contains?: string } = {}): Promise<string[]> {
  // Git's own short names differ when a tag has the same name.
  const args = ['for-each-ref', '--format=%(refname)', ...(contains ? [`--contains=${contains}`] : []), HEADS]
  return linesOf(await target.textOrEmpty(args)).map(shortName)
}

async function listRemoteBranches(target: GitTarget, contains: string): Promise<string[]> {
  const args = ['for-each-ref', '--format=%(refname:lstrip=2)', `--contains=${contains}`, 'refs/remotes']
  return linesOf(await target.textOrEmpty(args)).filter((name) => !name.endsWith('/HEAD'))
}

const shortName = (ref: string) => ref.slice(HEADS.length)

const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
