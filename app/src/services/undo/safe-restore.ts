// The one place where a rollback deletes or overwrites. What it can't prove to be the turn's own is set aside first.
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { batchPaths } from '../git/git-target.ts'
import type { ToolWrite } from './turn-undo.ts'
import { differInPermissions, foldersAbove, type Identified, identify, survey, type UndoDisk } from './undo-disk.ts'

const RESTORES_AT_ONCE = 6
const OWNER_WRITES = 0o200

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

/** A step whose path is taken by something else than what is wanted. */
interface Occupied extends RestoreStep {
  found: Identified
}

/** One failure doesn't stop the others. Throws only before anything has changed. */
export async function restoreSafely(
  disk: UndoDisk,
  steps: readonly RestoreStep[],
  { proof, asideFolder, checkOut }: RestoreOptions,
): Promise<RestoreReport> {
  const surveyed = await survey(disk, pathsOf(steps))
  const found = await identify(disk, surveyed.found)
  const { done, due, leftAlone } = sortSteps(withOldestContent(steps, found, proof), found, surveyed.blockers)
  const occupied = due.flatMap((step) => (found.has(step.path) ? { ...step, found: found.get(step.path)! } : []))
  const isExpendable = judgeBy(proof, [...done, ...due], leftAlone.length === 0)
  const toRemove = occupied.filter((step) => isExpendable(step) && !staysInPlace(step, proof))
  const precious = occupied.filter((step) => !isExpendable(step))
  const ofGit = due.filter(({ wanted }) => wanted && !wanted.bytes)

  const work = createWork()
  await work.inBatches(toRemove, disk.remove)
  const setAside = await setAsideAll(disk, precious, asideFolder, work)
  if (checkOut) await work.inBatches(ofGit, checkOut)
  await work.oneByOne(due, async ({ path, wanted }) => {
    if (wanted?.bytes) await disk.write(path, wanted.bytes, wanted.mode ?? modeOf(found.get(path)))
  })
  await work.oneByOne(done, async ({ path, wanted }) => {
    const mode = modeOf(found.get(path))
    if (mode && wanted?.mode && differInPermissions(mode, wanted.mode)) await disk.setMode(path, wanted.mode)
  })

  const behindFailures = pathsOf(due).filter((path) => work.isHeldUp(path) && !work.hasFailed(path))
  const restored = pathsOf([...done, ...due]).filter((path) => !work.isHeldUp(path))
  return { restored, setAside, leftAlone: [...leftAlone, ...behindFailures], errors: work.errors }
}

const pathsOf = (steps: readonly RestoreStep[]) => steps.map(({ path }) => path)
const modeOf = (found?: Identified) => (found?.kind === 'file' ? found.mode : undefined)

// ---- Deciding ----------------------------------------------------------------------------------------------------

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
  return ({ path, found: { id } }: Occupied): boolean => {
    if (!id) return false
    const write = written.get(path)
    if (write?.id === id && (write.replaced === null || safe.has(write.replaced))) return true
    return safe.has(id) || (isAllComing && made.get(path) === id)
  }
}

/** In place a file keeps its owner and its other names; but a command may have linked another file to its path. */
function staysInPlace({ path, wanted, found }: Occupied, { written }: Proof): boolean {
  const isItself = found.names === 1 || written.get(path)?.inode === found.inode
  return Boolean(wanted?.bytes && found.kind === 'file' && found.mode & OWNER_WRITES && isItself)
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

// ---- Doing -------------------------------------------------------------------------------------------------------

/** Answers what has been moved. A folder goes whole, unless no file is left in it. */
async function setAsideAll(disk: UndoDisk, precious: readonly Occupied[], folder: string, work: Work) {
  const paths = new Set(pathsOf(precious))
  await work.oneByOne(precious, async ({ path, found }) => {
    if (found.kind === 'folder' && (await disk.removeEmptyFolder(path))) paths.delete(path)
  })
  const outermost = precious.filter(({ path }) => paths.has(path) && !foldersAbove(path).some((up) => paths.has(up)))
  // After a failure some are asked for again that have gone already.
  await work.inBatches(outermost, async (some) => disk.moveInto(folder, [...(await disk.look(some)).keys()]))
  return pathsOf(outermost).filter((path) => !work.isHeldUp(path))
}

type Work = ReturnType<typeof createWork>

/** After a failure nothing more is done at that path or below it. */
function createWork() {
  const errors: RestoreError[] = []
  const failed = new Set<string>()
  const isHeldUp = (path: string) => failed.has(path) || foldersAbove(path).some((folder) => failed.has(folder))

  /** One bad path fails its whole command, so its batch then goes one by one. */
  async function settle(paths: string[], run: (some: string[]) => Promise<unknown>) {
    for (const batch of batchPaths(paths.filter((path) => !isHeldUp(path)))) {
      try {
        await run(batch)
      } catch (error) {
        for (const path of batch) {
          if (batch.length > 1) await settle([path], run)
          else fail(path, error)
        }
      }
    }
  }

  function fail(path: string, error: unknown) {
    failed.add(path)
    errors.push({ path, error: messageOf(error) })
  }

  return {
    errors,
    isHeldUp,
    hasFailed: (path: string) => failed.has(path),
    inBatches: (steps: readonly RestoreStep[], run: (some: string[]) => Promise<unknown>) =>
      settle(pathsOf(steps), run),
    oneByOne: <Step extends RestoreStep>(steps: readonly Step[], run: (step: Step) => Promise<unknown>) =>
      mapWithConcurrency(steps, RESTORES_AT_ONCE, (step) => settle([step.path], () => run(step))),
  }
}
