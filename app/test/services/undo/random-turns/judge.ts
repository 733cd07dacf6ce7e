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

const linesIn = (text: string) => text.match(/<\w+-\w+>/g) ?? []
const marksIn = (text: string) => text.match(/<user-\w+>/g) ?? []

/** Git can't bring such a file back where it converts line ends. */
const hasBothLineEnds = (text = '') => text.includes('\r\n') && /[^\r]\n/.test(text)

/** One process for all of it: starting programs is what the stories spend their time on. */
const ASK_GIT = `git rev-parse --git-dir > /dev/null 2>&1 || exit 0
  git -c core.quotePath=false ls-files --stage -v; echo @@@@
  git rev-parse HEAD --symbolic-full-name HEAD; echo @@@@
  git for-each-ref --format='%(objectname) %(refname:short)' refs/heads; echo @@@@
  { git log --all -m -p --text; git diff --cached --text; } | grep -ao '<[a-z]*-[a-z0-9]*>' || true; echo @@@@
  git diff --cached --text --no-renames`

export function takeMoment(root: string) {
  const answer = execFileSync('sh', ['-ec', ASK_GIT], { cwd: root, encoding: 'utf8', maxBuffer: 2 ** 26 })
  const [index = '', head = '', branches = '', kept = '', staged = ''] = answer.split('@@@@\n')
  return {
    files: lookAtFolder(root),
    index,
    head,
    branches: branches.split('\n').filter(Boolean),
    /** The lines in commits that a branch, HEAD or the stash leads to, and in the index. */
    keptByGit: new Set(linesIn(kept)),
    /** What the user's next commit would take along, file by file. */
    staged: staged.split(/^(?=diff --git)/m),
    hasConflict: /^\w \d+ \w+ [123]\t/m.test(index),
  }
}

/** The user commits as he always does, and what a rollback has left in the index goes along. */
export function stagedUnasked(start: Moment, before: Moment, after: Moment): string[] {
  if (after.head !== before.head) return []
  const stays = new Set(after.staged.flatMap((file) => linesIn(file.replace(/^-.*/gm, ''))))
  const byRollback = after.staged.filter((file) => !before.staged.includes(file) && !start.staged.includes(file))
  return byRollback
    .flatMap((file) => marksIn(file.replace(/^\+.*/gm, '')))
    .filter((line) => !stays.has(line))
    .map((line) => `${line} would go with the user's next commit`)
}

/** Where the user is told to look for what was set aside, and what lies there. */
function lookAside({ warning, setAside = [], leftAlone = [] }: Outcome) {
  const places = [...warning.matchAll(/已移到 (\/\S+?)：/g)].map((match) => match[1]!)
  const found = places.map(lookAtFolder)
  const aside: Record<string, string> = Object.assign({}, ...found)
  const lists = [...warning.matchAll(/：([^：]+?)( 等 \d+ 个)?。/g)]
  const named = lists.flatMap((match) => match[1]!.split('、'))
  if (lists.some((match) => match[2])) named.push(...setAside, ...leftAlone)
  const isNamed = (path: string) => named.some((name) => `${path}/`.startsWith(name.replace(/\/?$/, '/')))
  const unnamed = Object.keys(aside).filter((path) => !isNamed(path))
  return {
    aside,
    texts: found.flatMap((files) => Object.values(files)),
    isNamed,
    faults: unnamed.map((path) => `${path} is set aside without a word`),
  }
}

export const linesAtPath = (moments: readonly Moment[], path: string) =>
  moments.flatMap(({ files }) => linesIn(files[path] ?? ''))

/** Perhaps. */
function takesAway(command: string, path: string): boolean {
  const [top = ''] = path.split('/')
  return (
    (/\b(rm|mv)\b|[^>]> /.test(command) && command.includes(top)) ||
    /\bgit (checkout|stash|reset|clean)\b/.test(command)
  )
}

export interface LineAt {
  line: string
  path: string
}

/**
 * Follows every line of everybody while several are at work. Who destroys a line by a command has destroyed it; what a
 * tool of a conversation writes over has to be there again once that conversation is taken back.
 */
export function followLines(root: string) {
  const look = (): LineAt[] =>
    Object.entries(lookAtFolder(root)).flatMap(([path, text]) => linesIn(text).map((line) => ({ line, path })))
  const owed = new Map<string, Set<string>>()
  /** A command has deleted them just before a tool wrote them again: from then on they are that tool's own text. */
  const revived = new Set<string>()
  /** Gone from the files while somebody else than the turn wrote or deleted: no copy in the turn's commits is owed to them. */
  const goneByOthers = new Set<string>()
  let present = look()

  return {
    /** `writes` are those of the tools, `commands` those that may destroy; `added` are the lines that were surely written. */
    goOn(writes: { who: string; path: string }[], commands: string[], added: LineAt[], isTurnAlone: boolean) {
      const now = look()
      const isThere = new Set(now.map(({ line }) => line))
      if (!isTurnAlone) for (const { line } of present) if (!isThere.has(line)) goneByOthers.add(line)
      const gone = commands.length ? [] : [...present, ...added].filter(({ line }) => !isThere.has(line))
      for (const { who, path } of writes) {
        if (commands.some((command) => takesAway(command, path)))
          for (const one of now) if (one.path === path) revived.add(one.line)
        const lines = gone.filter((one) => one.path === path).map(({ line }) => line)
        owed.set(who, (owed.get(who) ?? new Set()).union(new Set(lines)))
      }
      present = now
    },
    judge({ start, before, after, outcomes, forgiven, added, othersCommit }: JointCase): string[] {
      const told = outcomes.map(({ outcome }) => lookAside(outcome))
      const aside = told.flatMap(({ texts }) => texts.flatMap(linesIn))
      const there = new Set([...Object.values(after.files).flatMap(linesIn), ...after.keptByGit, ...aside])
      const expected = new Set([
        ...Object.values(before.files).flatMap(linesIn),
        ...[...before.keptByGit].filter((line) => othersCommit || start.keptByGit.has(line) || !goneByOthers.has(line)),
        ...outcomes.flatMap(({ who }) => [...(owed.get(who) ?? [])]),
        ...added.map(({ line }) => line),
      ])
      const isTakenBack = (line: string) => outcomes.some(({ who }) => line.startsWith(`<${who}-`))
      return [
        ...outcomes.filter(({ outcome }) => !outcome.ok).map(({ who }) => `the rollback of ${who} failed`),
        ...told.flatMap(({ faults }) => faults),
        ...[...expected]
          .filter((line) => !there.has(line) && !forgiven.includes(line) && !revived.has(line) && !isTakenBack(line))
          .map((line) => `${line} is lost`),
      ]
    },
  }
}

interface JointCase {
  start: Moment
  before: Moment
  after: Moment
  outcomes: { who: string; outcome: Outcome }[]
  /** Written over while the turn was taken back, by a conversation that goes on. */
  forgiven: string[]
  /** Surely written meanwhile. */
  added: LineAt[]
  othersCommit: boolean
}

type Files = Moment['files']

/**
 * Each text is written once, so files that hold the same are one under several names. A turn is known by the names that it
 * has used: whoever is told of one has been told, and what the user has since cut off from it or linked to it follows him.
 */
function followLinks([start, end, later, after]: readonly [Files, Files, Files, Files]) {
  const ofTurn = Object.keys(start).filter((path) => start[path] !== end[path])
  const changesWithTurn = (path: string) =>
    ofTurn.some((other) => other !== path && later[other] === later[path] && after[other] === after[path])
  const isSettled = (path: string, isNamed: (path: string) => boolean) =>
    isNamed(path) ||
    ofTurn
      .filter((other) => start[other] === start[path] && end[other] === end[path])
      .some((other) => isNamed(other) || later[other] !== later[path])
  return { ofTurn, changesWithTurn, isSettled }
}

export interface WayBack {
  /** The files before the step, after the turn, before the way back and after it. */
  files: [Files, Files, Files, Files]
  /** What git has kept all the time. */
  keptByGit: ReadonlySet<string>
  outcome: Outcome
  isTurnAlone: boolean
  hasCommands: boolean
}

/** What is wrong with going back to before one step of a turn. */
export function judgeWayBack({ files, keptByGit, outcome, isTurnAlone, hasCommands }: WayBack): string[] {
  const [, , before, after] = files
  const { texts, isNamed, faults } = lookAside(outcome)
  if (!outcome.ok) faults.push('the way back failed')
  const { ofTurn: stepsFiles, changesWithTurn, isSettled } = followLinks(files)
  const linesOf = (found: Files) => Object.values(found).flatMap(linesIn)
  const there = new Set([...linesOf(after), ...texts.flatMap(linesIn), ...keptByGit])
  for (const line of linesOf(before)) if (!line.startsWith('<turn-') && !there.has(line)) faults.push(`${line} is lost`)
  for (const path of new Set(files.flatMap((found) => Object.keys(found)))) {
    const [was, left, found, is] = files.map((some) => some[path])
    if (!isTurnAlone) continue
    // The user has made a folder of a file that goes back.
    const isInTheWay = isNamed(path) && stepsFiles.some((other) => path.startsWith(`${other}/`))
    const isThereAgain = found === undefined && is === was // the user had deleted it
    if (was === left && is !== found && !isThereAgain && !isInTheWay && !changesWithTurn(path))
      faults.push(`${path} is not of these steps, and was changed`)
    const canBeDone = !hasCommands && left === found
    if (canBeDone && is !== was && !isSettled(path, isNamed)) faults.push(`${path} is not as it was before the step`)
  }
  return faults.map((fault) => `on the way back, ${fault}`)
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
  const { aside, texts, isNamed, faults } = lookAside(outcome)
  if (!outcome.ok) faults.push('the rollback failed')

  const stillThere = new Set([...Object.values(after.files), ...texts].flatMap(marksIn))
  const ofUser = [...later.keptByGit].flatMap(marksIn)
  const beforeRollback = new Set([...Object.values(later.files).flatMap(marksIn), ...ofUser])
  for (const mark of beforeRollback)
    if (!stillThere.has(mark) && !after.keptByGit.has(mark) && !isOnlyOfTurnCommits(mark))
      faults.push(`${mark} is lost`)
  /** The turn itself has destroyed the file, and a commit of the turn happens to hold a copy. */
  function isOnlyOfTurnCommits(mark: string) {
    const isInFile = Object.values(later.files).some((state) => state.includes(mark))
    return !isInFile && !start.keptByGit.has(mark) && end.keptByGit.has(mark)
  }

  const { changesWithTurn, isSettled } = followLinks([start.files, end.files, later.files, after.files])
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
      if (!isSame && !isAside && !wasWritten && !changesWithTurn(path))
        faults.push(`${path} is not the turn's, and was changed`)
    } else if (is !== was) {
      const onlyModeChanged = was?.slice(4) === left?.slice(4)
      if (onlyModeChanged && is?.slice(0, 3) === was?.slice(0, 3)) continue // it is back, and the user's later text stays
      if (!isSettled(path, isNamed) && !(admitsCommands && byCommands.has(path)))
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
    for (const entry of start.index.match(/^S .*/gm) ?? [])
      if (!after.index.includes(entry) && !(entry.split('\t')[1]! in after.files))
        faults.push(`${entry} was left out, and passes for deleted`)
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
