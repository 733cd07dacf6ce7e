// Judges a rollback by what is on disk and by what the user is told. It knows nothing of how the program works.
import { execFileSync } from 'node:child_process'
import { lookAtFolder } from '../../../fixtures/files/look-at-folder.ts'

export type Moment = ReturnType<typeof takeMoment>

export interface Outcome {
  ok: boolean
  warning: string
  /** Whole lists, where the warning has only room for their beginning. */
  setAside?: string[]
  leftAlone?: string[]
}

const marksIn = (text: string) => text.match(/<user-\w+>/g) ?? []

/** Git can't bring such a file back where it converts line ends. */
const hasBothLineEnds = (text = '') => text.includes('\r\n') && /[^\r]\n/.test(text)

/** One process for all of it: starting programs is what the stories spend their time on. */
const ASK_GIT = `[ -e .git ] || exit 0
  git -c core.quotePath=false ls-files --stage -v; echo @@@@
  git rev-parse HEAD --symbolic-full-name HEAD; echo @@@@
  git for-each-ref --format='%(objectname) %(refname:short)' refs/heads; echo @@@@
  { git log --all -m -p --text; git diff --cached --text; } | grep -ao '<user-[a-z0-9]*>' || true`

export function takeMoment(root: string) {
  const answer = execFileSync('sh', ['-ec', ASK_GIT], { cwd: root, encoding: 'utf8' })
  const [index = '', head = '', branches = '', kept = ''] = answer.split('@@@@\n')
  return {
    files: lookAtFolder(root),
    index,
    head,
    branches: branches.split('\n').filter(Boolean),
    /** The user's lines in commits that a branch, HEAD or the stash leads to, and in the index. */
    keptByGit: new Set(marksIn(kept)),
    hasConflict: /^\w \d+ \w+ [123]\t/m.test(index),
  }
}

export interface Case {
  /** Before the turn, after it, after the user's later work, and after the rollback. */
  moments: [Moment, Moment, Moment, Moment]
  outcome: Outcome
  /** Paths that a command has changed. */
  byCommands: Set<string>
  isKilled: boolean
  hasLaterWork: boolean
}

/** What is wrong with it, in words. */
export function judge({ moments, outcome, byCommands, isKilled, hasLaterWork }: Case): string[] {
  const [start, end, later, after] = moments
  const { warning } = outcome
  const faults = outcome.ok ? [] : ['the rollback failed']

  const places = [...warning.matchAll(/已移到 (\/\S+?)：/g)].map((match) => match[1]!)
  const aside: Record<string, string> = Object.assign({}, ...places.map(lookAtFolder))
  const lists = [...warning.matchAll(/：([^：]+?)( 等 \d+ 个)?。/g)]
  const named = lists.flatMap((match) => match[1]!.split('、'))
  if (lists.some((match) => match[2])) named.push(...(outcome.setAside ?? []), ...(outcome.leftAlone ?? []))
  const isNamed = (path: string) => named.some((name) => `${path}/`.startsWith(name.replace(/\/?$/, '/')))
  for (const path of Object.keys(aside)) if (!isNamed(path)) faults.push(`${path} is set aside without a word`)

  const stillThere = new Set([...Object.values(after.files), ...Object.values(aside)].flatMap(marksIn))
  const beforeRollback = new Set([...Object.values(later.files).flatMap(marksIn), ...later.keptByGit])
  for (const mark of beforeRollback)
    if (!stillThere.has(mark) && !after.keptByGit.has(mark) && !isOnlyOfTurnCommits(mark))
      faults.push(`${mark} is lost`)
  /** The turn itself has destroyed the file, and a commit of the turn happens to hold a copy. */
  function isOnlyOfTurnCommits(mark: string) {
    const isInFile = Object.values(later.files).some((state) => state.includes(mark))
    return !isInFile && !start.keptByGit.has(mark) && end.keptByGit.has(mark)
  }

  const knowsCommands = Boolean(start.head) && !start.hasConflict
  const admitsCommands = !knowsCommands && warning.includes('这些改动没有还原')
  const tracked = new Set([...start.index.matchAll(/^H 100\d+ (?!e69de29)\w+ 0\t(.*)$/gm)].map((match) => match[1]))
  for (const path of new Set(moments.flatMap(({ files }) => Object.keys(files)))) {
    const [was, left, found, is] = moments.map(({ files }) => files[path])
    if (was === left) {
      const isAside = found !== undefined && aside[path] === found
      const isCopy = marksIn(found ?? '').every((mark) => stillThere.has(mark))
      const wasWritten = byCommands.has(path) && is === was && (isAside || isCopy) // changed, and changed back
      // A second name of a file shares the permissions that come back.
      const isSecondName = Object.values(later.files).filter((state) => state === found).length > 1
      const isSame = isSecondName ? is?.slice(4) === found?.slice(4) : is === found
      if (!isSame && !isAside && !wasWritten) faults.push(`${path} is not the turn's, and was changed`)
    } else if (is !== was) {
      if (!isNamed(path) && !(admitsCommands && byCommands.has(path)))
        faults.push(`${path} is not undone, and not named`)
      // Naming is for what can't be done.
      const canBeDone = !byCommands.size || (knowsCommands && tracked.has(path) && !hasBothLineEnds(was))
      if (canBeDone && !isKilled && !hasLaterWork) faults.push(`${path} could have been undone`)
    }
  }

  for (const branch of start.branches) {
    const name = branch.split(' ')[1]!
    const isOwn = start.head.includes(`/${name}\n`)
    if (!isOwn && later.branches.includes(branch) && !after.branches.includes(branch)) faults.push(`${name} has moved`)
  }
  if (knowsCommands && !hasLaterWork && !isKilled) {
    if (after.head !== start.head && !warning.includes('HEAD')) faults.push('HEAD is not back, and nothing is said')
    const withoutFlags = (index: string) => index.replace(/^\w /gm, '')
    if (after.head === start.head && withoutFlags(after.index) !== withoutFlags(start.index))
      faults.push('the index is not back')
    for (const branch of [...start.branches, ...after.branches]) {
      const name = branch.split(' ')[1]!
      const isBack = start.branches.includes(branch) && after.branches.includes(branch)
      if (!isBack && !warning.includes(name) && !warning.includes('HEAD'))
        faults.push(`${name} is not back, and not named`)
    }
  }
  if (later.head !== end.head && after.head !== later.head && later.head !== start.head)
    faults.push("the user's HEAD has moved")
  return faults
}
