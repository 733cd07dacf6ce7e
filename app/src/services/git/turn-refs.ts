// Where HEAD and the branches stood when a turn began and when it ended, and the way back between the two.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { UndoDisk } from '../undo/undo-disk.ts'
import { type CommittedTurnReport, HEADS, listWorktrees, undoCommittedTurn } from './committed-turn-undo.ts'
import { type GitTarget, readHead } from './git-target.ts'

export interface BranchTip {
  name: string
  commit: string
}

export interface TurnRefs {
  /** Empty without a commit. */
  head: string
  /** Empty when HEAD is detached. */
  branch: string
  branches: BranchTip[]
  hasStash: boolean
}

/** A merge or the like that has stopped halfway. */
export interface OperationUnderWay {
  command: string
  /** By the disk's clock. */
  since: number
}

export interface RefsRollback {
  committed: CommittedTurnReport | null
  /** HEAD is still not where the turn began. */
  headMoved: boolean
  /** The user has committed, changed the branch or begun a merge since: then no ref is touched. */
  hasLaterWork: boolean
  /** Somebody else did so during the turn, which comes to the same. */
  hasForeignCommits: boolean
  /** Branches that the turn made, moved or deleted, and that stay so; `commit` is where they stood, if anywhere. */
  branchesLeft: BranchTip[]
}

const STASH = 'refs/stash'
const OPERATION_FILES = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
] as const

export async function readRefs(target: GitTarget): Promise<TurnRefs> {
  const list = await target.textOrThrow(['for-each-ref', '--format=%(objectname) %(refname) %(HEAD)', HEADS, STASH])
  const refs = list.split('\n').map((line) => line.split(' '))
  const asTip = ([commit = '', ref = '']: string[]) => ({ name: ref.slice(HEADS.length), commit })
  const current = asTip(refs.find(([, , mark]) => mark === '*') ?? [])
  return {
    head: current.commit || (await readHead(target)),
    branch: current.name,
    branches: refs.filter(([, ref]) => ref?.startsWith(HEADS)).map(asTip),
    hasStash: refs.some(([, ref]) => ref === STASH),
  }
}

/** Where HEAD stands and through which branch, as one text. */
export const headAndBranchOf = ({ head, branch }: TurnRefs) => `${head} ${branch && HEADS + branch}`.trim()

/** The same at the cost of one quick command. */
export async function readHeadAndBranch(target: GitTarget): Promise<string> {
  const [head = '', ref = ''] = (await target.textOrThrow(['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD'])).split(
    '\n',
  )
  return ref === 'HEAD' ? head : `${head} ${ref}`
}

/** `stashChangedAt` is endless when the last entry has gone. */
export async function lookIntoGitFolder(target: GitTarget, disk: UndoDisk) {
  const names = [`logs/${STASH}`, ...OPERATION_FILES.map(([name]) => name)]
  const places = await target.textOrThrow(['rev-parse', ...names.flatMap((name) => ['--git-path', name])])
  const [stashLog = '', ...files] = places.split('\n')
  const found = await disk.look([stashLog, ...files])
  const underWay = OPERATION_FILES.flatMap(([, command], i): OperationUnderWay[] => {
    const file = found.get(files[i] ?? '')
    return file ? [{ command, since: file.changedAt }] : []
  })
  return { underWay, stashChangedAt: found.get(stashLog)?.changedAt ?? Number.POSITIVE_INFINITY }
}

export interface RefsOfTurn {
  start: TurnRefs
  end: TurnRefs
  startedAt: number
  hasForeignCommits: boolean
  /** What the turn has begun and not finished. */
  begun: OperationUnderWay[]
  message: string
}

const tipOf = ({ branches }: TurnRefs, name: string) => branches.find((branch) => branch.name === name)?.commit ?? ''

/** Touches neither files nor index. Only the branch on which the turn began is ever moved back. */
export async function takeBackRefs(target: GitTarget, disk: UndoDisk, turn: RefsOfTurn): Promise<RefsRollback> {
  const { start, end, startedAt, hasForeignCommits, begun, message } = turn
  const [before, { underWay }] = await Promise.all([readRefs(target), lookIntoGitFolder(target, disk)])
  const isOfTurn = ({ command, since }: OperationUnderWay) =>
    begun.some((other) => other.command === command && other.since === since)
  const hasLaterWork = hasMovedSince(turn, before) || underWay.some((one) => one.since >= startedAt && !isOfTurn(one))

  let committed: CommittedTurnReport | null = null
  if (!hasLaterWork && !hasForeignCommits) {
    for (const { command } of underWay.filter(isOfTurn)) await target.run([command, '--quit'])
    const older = { commits: start.branches.map(({ commit }) => commit), until: startedAt }
    if (before.branch === start.branch || (await switchBack(target, start, before)))
      committed = await undoCommittedTurn(target, { headAtStart: start.head, message, older }).catch((error) =>
        failedReport(start.head, error),
      )
  }

  const now = await readRefs(target)
  const names = new Set([...start.branches, ...end.branches].map(({ name }) => name))
  names.delete(now.branch === start.branch ? start.branch : '') // `headMoved` speaks of that one
  const moved = [...names].filter((name) => [end, now].every((refs) => tipOf(refs, name) !== tipOf(start, name)))
  // In other checkouts others are at work.
  const elsewhere = moved.length ? (await listWorktrees(target)).filter(({ branch }) => branch !== now.branch) : []
  return {
    committed,
    headMoved: now.head !== start.head || now.branch !== start.branch,
    hasLaterWork,
    hasForeignCommits,
    branchesLeft: moved
      .filter((name) => !elsewhere.some(({ branch }) => branch === name))
      .map((name) => ({ name, commit: tipOf(start, name) })),
  }
}

/** What an earlier attempt to take the turn back has done is not the user's. */
function hasMovedSince({ start, end }: RefsOfTurn, now: TurnRefs): boolean {
  const firstBranchAtEnd = tipOf(end, start.branch)
  if (now.branch === end.branch && now.head === end.head) return tipOf(now, start.branch) !== firstBranchAtEnd
  return now.branch !== start.branch || ![start.head, firstBranchAtEnd].includes(now.head)
}

/** False when the branch is gone, or checked out elsewhere by now. */
async function switchBack(target: GitTarget, { branch, head }: TurnRefs, now: TurnRefs): Promise<boolean> {
  if (!branch) return (await target.run(['update-ref', '--no-deref', 'HEAD', head])).ok
  if (!tipOf(now, branch) || (await listWorktrees(target)).some((worktree) => worktree.branch === branch)) return false
  return (await target.run(['symbolic-ref', 'HEAD', HEADS + branch])).ok
}

/** The files come back all the same, and that is to be told. */
const failedReport = (headAtStart: string, error: unknown): CommittedTurnReport => ({
  reset: false,
  headAtStart,
  headNow: '',
  branch: '',
  commits: [],
  integrations: [],
  skippedBranches: [],
  pushedTo: [],
  error: messageOf(error),
})
