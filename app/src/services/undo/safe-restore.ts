// The one place where a rollback deletes or overwrites. What it can't prove to be the turn's own is set aside first.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { batchPaths } from '../git/git-target.ts'
import type { ToolWrite } from './turn-undo.ts'
import { foldersAbove, type Identified, identify, PERMISSION_BITS, survey, type UndoDisk } from './undo-disk.ts'

export interface RestoreError {
  /** Empty for what belongs to no path. */
  path: string
  error: string
}

export interface RestoreStep {
  path: string
  /** Null: there was no file. Without `bytes`, git has them. */
  wanted: { id: string; mode?: number; bytes?: Buffer } | null
  /** The content is as wanted, although its id may be another. */
  isBack?: (found: Identified) => boolean
  /** The path is a repository that the turn has made. */
  isFolder?: boolean
  /** Nobody knows whether the turn has changed it. */
  isUnsure?: boolean
}

/** Everything that shows bytes to be the turn's own work, or to be safe elsewhere. */
export interface Proof {
  written: ReadonlyMap<string, ToolWrite>
  /** What the turn left, where it was written in the turn and not moved there. */
  made: ReadonlyMap<string, string>
  /** The ids of contents that a commit or the record keeps. */
  kept: ReadonlySet<string>
}

export interface RestoreOptions {
  proof: Proof
  asideFolder: string
  /** Brings back what git has. Never overwrites. */
  checkOut?: (paths: string[]) => Promise<void>
}

export interface RestoreReport {
  restored: string[]
  setAside: string[]
  leftAlone: string[]
  errors: RestoreError[]
}

/** One failure doesn't stop the others. Throws only before anything has changed. */
export async function restoreSafely(
  disk: UndoDisk,
  allSteps: readonly RestoreStep[],
  { proof, asideFolder, checkOut }: RestoreOptions,
): Promise<RestoreReport> {
  const surveyed = await survey(disk, pathsOf(allSteps))
  const found = await identify(disk, surveyed.found)
  const { done, due, leftAlone } = sortSteps(withOldestContent(allSteps, found, proof), found, surveyed.blockers)
  const errors: RestoreError[] = []
  const isHeldUp = (path: string) => errors.some((error) => error.path === path || path.startsWith(`${error.path}/`))
  const each = (steps: readonly RestoreStep[], run: (paths: string[]) => Promise<unknown>) =>
    settle(pathsOf(steps).filter((path) => !isHeldUp(path)), errors, run)
  const oneByOne = async (steps: readonly RestoreStep[], run: (step: RestoreStep) => Promise<unknown>) => {
    for (const step of steps) await each([step], () => run(step))
  }

  const isExpendable = judgeBy(proof, [...done, ...due], leftAlone.length === 0)
  const occupied = due.flatMap((step) => (found.has(step.path) ? [{ ...step, found: found.get(step.path)! }] : []))
  const expendable = occupied.filter((step) => isExpendable(step.path, step.found))
  const precious = new Map(occupied.map((step) => [step.path, step]))
  for (const { path } of expendable) precious.delete(path)

  // In place a file keeps its owner and its other names; but a command may have given it the name of another file.
  const staysInPlace = ({ path, wanted, found }: (typeof occupied)[number]) =>
    wanted?.bytes && found.kind === 'file' && found.mode & OWNER_WRITES && (found.names === 1 || proof.written.get(path)?.inode === found.inode)
  await each(expendable.filter((step) => !staysInPlace(step)), disk.remove)
  await oneByOne(occupied.filter(({ found }) => found.kind === 'folder'), async ({ path }) => {
    if (await disk.removeEmptyFolder(path)) precious.delete(path)
  })
  const outermost = [...precious.values()].filter(({ path }) => !foldersAbove(path).some((above) => precious.has(above)))
  const setAside: string[] = []
  await each(outermost, async (paths) => {
    try {
      await disk.moveInto(asideFolder, paths)
      setAside.push(...paths)
    } catch (error) {
      // Some may have gone before the failure.
      const stayed = await disk.look(paths)
      for (const path of paths) stayed.has(path) ? errors.push({ path, error: messageOf(error) }) : setAside.push(path)
    }
  })

  if (checkOut) await each(due.filter(({ wanted }) => wanted && !wanted.bytes), checkOut)
  await oneByOne(due, async ({ path, wanted }) => {
    const had = found.get(path)
    if (wanted?.bytes) await disk.write(path, wanted.bytes, wanted.mode ?? (had?.kind === 'file' ? had.mode : undefined))
  })
  await oneByOne(done, async ({ path, wanted }) => {
    const had = found.get(path)
    if (had?.kind === 'file' && wanted?.mode !== undefined && (had.mode ^ wanted.mode) & PERMISSION_BITS)
      await disk.setMode(path, wanted.mode)
  })

  const failed = pathsOf(due).filter(isHeldUp)
  const restored = pathsOf([...done, ...due]).filter((path) => !isHeldUp(path))
  const untouched = failed.filter((path) => !errors.some((error) => error.path === path))
  return { restored, setAside, leftAlone: [...leftAlone, ...untouched], errors }
}

const OWNER_WRITES = 0o200

const pathsOf = (steps: readonly RestoreStep[]) => steps.map(({ path }) => path)

function sortSteps(
  steps: readonly RestoreStep[],
  found: ReadonlyMap<string, Identified>,
  blockers: ReadonlyMap<string, string>,
) {
  function isDone({ path, wanted, isBack, isFolder }: RestoreStep): boolean {
    const it = found.get(path)
    if (!wanted) return !it || (it.kind === 'folder' && !isFolder)
    return it !== undefined && (isBack ? isBack(it) : it.kind === 'file' && it.id === wanted.id)
  }
  const open = steps.filter((step) => !isDone(step))
  const toRemove = new Set(pathsOf(open.filter(({ wanted, isUnsure }) => !wanted && !isUnsure)))
  const canBeDone = ({ path, isUnsure }: RestoreStep) => {
    const blocker = blockers.get(path)
    return !isUnsure && (blocker === undefined || toRemove.has(blocker))
  }
  return {
    done: steps.filter((step) => isDone(step) && !step.isUnsure),
    due: open.filter(canBeDone),
    leftAlone: pathsOf(open.filter((step) => !canBeDone(step))),
  }
}

/** While something of the turn's start does not come back, whatever a command wrote may be its only copy. */
function judgeBy({ written, made, kept }: Proof, coming: readonly RestoreStep[], isAllComing: boolean) {
  const safe = new Set([...kept, ...coming.flatMap(({ wanted }) => wanted?.id ?? [])])
  return (path: string, { id }: Identified): boolean => {
    if (!id) return false
    const write = written.get(path)
    if (write?.id === id && (write.replaced === null || safe.has(write.replaced))) return true
    return safe.has(id) || (isAllComing && made.get(path) === id)
  }
}

/** A file that the tools wrote under several names gets one content, the first and so the oldest. */
function withOldestContent(steps: readonly RestoreStep[], found: ReadonlyMap<string, Identified>, { written }: Proof) {
  const oldest = new Map<string, RestoreStep['wanted']>()
  return steps.map((step) => {
    const it = found.get(step.path)
    if (!it || !step.wanted?.bytes || written.get(step.path)?.inode !== it.inode) return step
    if (!oldest.has(it.inode)) oldest.set(it.inode, step.wanted)
    return { ...step, wanted: oldest.get(it.inode) ?? null }
  })
}

/** One bad path fails its whole command, so its batch then goes one by one. */
async function settle(paths: string[], errors: RestoreError[], run: (some: string[]) => Promise<unknown>) {
  for (const batch of batchPaths(paths)) {
    try {
      await run(batch)
    } catch (error) {
      if (batch.length > 1) for (const path of batch) await settle([path], errors, run)
      else errors.push({ path: batch[0]!, error: messageOf(error) })
    }
  }
}
