// The one place where a rollback deletes or overwrites. What it can't prove to be the turn's own is set aside first.
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { batchPaths } from '../git/git-target.ts'
import { isNothing } from '../git/tree-changes.ts'
import { isOwnText, type ToolWrite } from './turn-undo.ts'
import {
  differInPermissions,
  foldersAbove,
  type Identified,
  identify,
  type Swap,
  survey,
  type UndoDisk,
} from './undo-disk.ts'

const RESTORES_AT_ONCE = 6
/** Of a file whose permissions nobody knows. */
const USUAL_MODE = 0o644
/** A program that goes on writing a file keeps it. */
const ATTEMPTS = 3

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
  /** Somebody else has committed this content, or that there is none, and it stays. */
  committedId?: string
}

/** Everything that shows bytes to be the turn's own work, or to be safe elsewhere. That they are new is no proof. */
export interface Proof {
  written: ReadonlyMap<string, ToolWrite>
  /** The ids of contents that a commit or the record keeps. */
  kept: ReadonlySet<string>
}

export interface RestoreOptions {
  proof: Proof
  asideFolder: string
  /** Puts what git has of these paths somewhere on the same disk, and answers where each lies. */
  checkOut?: (paths: string[]) => Promise<Map<string, string>>
  /** Keeps the tools of other conversations away from the files meanwhile. */
  inOrder<T>(paths: readonly string[], change: () => Promise<T>): Promise<T>
}

export interface SetAside {
  folder: string
  paths: string[]
  /** The folder is on the SSH host. */
  remote: boolean
}

export interface RestoreReport {
  restored: string[]
  setAside: SetAside[]
  leftAlone: string[]
  /** Put back, though the tools' own version had left its place: wherever that is now, it is as it was. */
  missed: string[]
  errors: RestoreError[]
  /** The contents that were found, all of which are safe now. */
  safeIds: string[]
}

export function addTo(report: RestoreReport, more: Partial<RestoreReport>) {
  for (const [key, entries] of Object.entries(more)) (report[key as keyof RestoreReport] as unknown[]).push(...entries)
}

/** A step whose path is taken by something else than what is wanted. */
interface Occupied extends RestoreStep {
  found: Identified
}

/** One failure doesn't stop the others. Throws only before anything has changed. */
export async function restoreSafely(
  disk: UndoDisk,
  asked: readonly RestoreStep[],
  options: RestoreOptions,
  attempt = 1,
): Promise<RestoreReport> {
  const { proof, checkOut, inOrder } = options
  const folder = `${options.asideFolder}/files${attempt > 1 ? `-${attempt}` : ''}`
  const { found: seen, blockers } = await survey(disk, pathsOf(asked))
  const found = await identify(disk, seen)
  const steps = withOldestContent(asked, found, proof)
  const { done, due, leftAlone } = sortSteps(steps, found, blockers)
  const occupied = due.flatMap((step) => (found.has(step.path) ? { ...step, found: found.get(step.path)! } : []))
  const work = createWork()
  const setAside: string[] = []
  /** Somebody has written them meanwhile. */
  const changed = new Set<string>()
  const isOpen = (path: string) => !work.isHeldUp(path) && ![...foldersAbove(path), path].some((at) => changed.has(at))

  const isExpendable = judgeBy(proof, [...done, ...due])
  const isInTheWay = ({ wanted, found: { kind } }: Occupied) => !wanted || kind === 'folder' || kind === 'other'
  const standing = new Map(occupied.filter((step) => !isInTheWay(step)).map((step) => [step.path, step]))

  /** Answers what the disk has refused. */
  async function swap(swaps: readonly Swap[]): Promise<RestoreError[]> {
    const open = swaps.filter(({ path }) => isOpen(path))
    if (!open.length) return []
    const result = await inOrder(pathsOf(open), () => disk.swap(open))
    for (const path of result.changed) changed.add(path)
    const undone = new Set([...result.changed, ...pathsOf(result.errors)])
    for (const { path, keptIn } of open) if (keptIn && !undone.has(path)) setAside.push(path)
    return result.errors
  }
  function failAll(errors: RestoreError[]) {
    for (const { path, error } of errors) work.fail(path, error)
  }

  const toClear = occupied.filter(isInTheWay)
  failAll(await swap(toClear.filter(isExpendable).map(({ path, found }) => ({ path, found }))))
  const precious = toClear.filter((step) => !isExpendable(step))
  const toMove = await withoutEmptyFolders(disk, precious, work)
  failAll(await swap(toMove.map(({ path, found }) => ({ path, found, keptIn: folder }))))

  function arrivalOf({ path, wanted }: RestoreStep, from: string): Swap {
    const there = standing.get(path)
    const keptIn = there && !isExpendable(there) ? folder : undefined
    const mode = wanted?.mode ?? modeOf(found.get(path)) ?? (wanted?.bytes && USUAL_MODE)
    return { path, from, mode, found: there?.found, keptIn, keepsNames: there && hasOwnNames(there) }
  }
  /** It then keeps them. But a command may have linked another file to its path, or this one to that of another. */
  function hasOwnNames({ path, wanted, found: { kind, names, inode } }: Occupied) {
    if (kind !== 'file' || names === 1 || proof.written.get(path)?.inode !== inode) return false
    return steps.every((step) => found.get(step.path)?.inode !== inode || step.wanted?.id === wanted?.id)
  }
  const arrivals = due.filter(({ path, wanted }) => wanted && isOpen(path))
  await work.oneByOne(
    arrivals.filter(({ wanted }) => wanted?.bytes),
    async (step) => {
      const { path, wanted } = step
      const from = await disk.writeBeside(path, wanted!.bytes!).catch((error) => {
        if (standing.get(path)?.found.kind !== 'file') throw error
        return disk.writeInto(`${options.asideFolder}/coming`, path, wanted!.bytes!) // the folder is protected
      })
      failAll(await swap([arrivalOf(step, from)]))
      if (!isOpen(path)) await disk.discard(from)
    },
  )
  if (checkOut)
    await work.inBatches(
      arrivals.filter(({ wanted }) => !wanted?.bytes),
      async (some) => {
        const waiting = await checkOut(some)
        failAll(
          await swap(
            arrivals.flatMap((step) => (waiting.get(step.path) ? [arrivalOf(step, waiting.get(step.path)!)] : [])),
          ),
        )
      },
    )
  await work.oneByOne(done, setModeBack)

  async function setModeBack({ path, wanted }: RestoreStep) {
    const mode = modeOf(found.get(path))
    if (mode && wanted?.mode && differInPermissions(mode, wanted.mode)) await disk.setMode(path, wanted.mode)
  }

  const again = steps.filter(({ path }) => !work.isHeldUp(path) && !isOpen(path))
  const behindFailures = pathsOf(due).filter((path) => work.isHeldUp(path) && !work.hasFailed(path))
  const report: RestoreReport = {
    restored: pathsOf([...done, ...due]).filter(isOpen),
    setAside: setAside.length ? [{ folder, paths: setAside, remote: disk.isRemote }] : [],
    leftAlone: [...leftAlone, ...behindFailures],
    missed: pathsOf(
      due.filter(({ path, wanted }) => wanted && proof.written.has(path) && !found.has(path) && isOpen(path)),
    ),
    errors: work.errors,
    safeIds: [...found.values()].map(({ id }) => id),
  }
  if (!again.length) return report
  const isLast = attempt === ATTEMPTS
  addTo(report, isLast ? { leftAlone: pathsOf(again) } : await restoreSafely(disk, again, options, attempt + 1))
  return report
}

/** Texts that the turn's tools have written over. Each version of a path gets a folder of its own. */
export async function setTextsAside(
  disk: UndoDisk,
  texts: readonly { path: string; bytes: Buffer }[],
  folder: string,
): Promise<SetAside[]> {
  const places: SetAside[] = []
  for (const { path, bytes } of texts) {
    const isFree = (other: string) => !`${path}/`.startsWith(`${other}/`) && !other.startsWith(`${path}/`)
    let place = places.find(({ paths }) => paths.every(isFree))
    if (!place) {
      place = { folder: `${folder}/overwritten-${places.length + 1}`, paths: [], remote: disk.isRemote }
      places.push(place)
    }
    await disk.writeInto(place.folder, path, bytes)
    place.paths.push(path)
  }
  return places
}

const pathsOf = (steps: readonly { path: string }[]) => steps.map(({ path }) => path)
const modeOf = (found?: Identified) => (found?.kind === 'file' ? found.mode : undefined)

// ---- Deciding ----------------------------------------------------------------------------------------------------

function sortSteps(
  steps: readonly RestoreStep[],
  found: ReadonlyMap<string, Identified>,
  blockers: ReadonlyMap<string, string>,
) {
  function isDone({ path, wanted, isBack, isFolder }: RestoreStep): boolean {
    const it = found.get(path)
    if (!it) return !wanted
    if (isBack) return isBack(it)
    return wanted ? it.kind === 'file' && it.id === wanted.id : it.kind === 'folder' && !isFolder
  }
  const open = steps.filter((step) => !isDone(step))
  const isAsCommitted = (id: string, it?: Identified) => (it ? it.id === id : isNothing(id))
  const stays = ({ path, isUnsure, committedId }: RestoreStep) =>
    isUnsure || (committedId !== undefined && isAsCommitted(committedId, found.get(path)))
  const toRemove = new Set(pathsOf(open.filter((step) => !step.wanted && !stays(step))))
  const canBeDone = (step: RestoreStep) => {
    const blocker = blockers.get(step.path)
    return !stays(step) && (blocker === undefined || toRemove.has(blocker))
  }
  return {
    done: steps.filter((step) => isDone(step) && !step.isUnsure),
    due: open.filter(canBeDone),
    leftAlone: pathsOf(open.filter((step) => !canBeDone(step))),
  }
}

function judgeBy({ written, kept }: Proof, coming: readonly RestoreStep[]) {
  const safe = new Set([...kept, ...coming.flatMap(({ wanted }) => wanted?.id ?? [])])
  return ({ path, found: { kind, size, id } }: Occupied): boolean => {
    if (kind === 'file' && size === 0) return true // nobody loses anything
    return Boolean(id) && (isOwnText(written.get(path), id) || safe.has(id))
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

// ---- Doing -------------------------------------------------------------------------------------------------------

/** What is left of them to be set aside. A folder goes whole, unless no file is left in it. */
async function withoutEmptyFolders(disk: UndoDisk, steps: readonly Occupied[], work: Work): Promise<Occupied[]> {
  const paths = new Set(pathsOf(steps))
  await work.oneByOne(steps, async ({ path, found }) => {
    if (found.kind === 'folder' && (await disk.removeEmptyFolder(path))) paths.delete(path)
  })
  const outermost = steps.filter(({ path }) => paths.has(path) && !foldersAbove(path).some((up) => paths.has(up)))
  // A folder shows another time once something in it has gone.
  const now = await disk.look(pathsOf(outermost.filter(({ found }) => found.kind === 'folder')))
  return outermost.map((step) => ({ ...step, found: { ...step.found, ...now.get(step.path) } }))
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
    fail,
    isHeldUp,
    hasFailed: (path: string) => failed.has(path),
    inBatches: (steps: readonly RestoreStep[], run: (some: string[]) => Promise<unknown>) =>
      settle(pathsOf(steps), run),
    oneByOne: <Step extends RestoreStep>(steps: readonly Step[], run: (step: Step) => Promise<unknown>) =>
      mapWithConcurrency(steps, RESTORES_AT_ONCE, (step) => settle([step.path], () => run(step))),
  }
}
