// The folders of runs on this machine: what lies there, whose turn it is to change them, and which are in use.

import { existsSync, mkdirSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { atomicWriteFileSync } from '../../../foundation/base/atomic-file.ts'
import { readJsonFile } from '../../../foundation/base/json-file.ts'
import { createKeyedQueue } from '../../../foundation/base/keyed-queue.ts'
import { codeOf, fieldsOf } from '../../../foundation/base/unknown-value.ts'
import { WORKTREES_DIR } from '../../../foundation/workspace/own-folder.ts'
import { createGitTarget } from '../../git/git-target.ts'
import { type CopyId, copyFolderOf, runFolderOf } from '../layout.ts'

const RUN_META_FILE = '.zolvar-run-meta.json'
/** With the id of the process, for the other programs that work in the same repository. */
const RUNNING_MARK = '.zolvar-running-'

export const repoAt = (repoPath: string) => createGitTarget({ root: repoPath })
export const isGitRepo = async (repoPath: string) => existsSync(repoPath) && repoAt(repoPath).isRepo()
export const runRootOf = (repoPath: string, runId: string) => resolve(repoPath, runFolderOf(runId))

/** One folder has many names when links lead to it. */
export const realPathOf = (path: string) => (existsSync(path) ? realpathSync.native(path) : resolve(path))

function namesIn(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return [] // it holds nothing that could be worked on
  }
}

/** A repository may bring a link of that name along, and what that leads to is not ours to remove. */
function ownFoldersIn(repoPath: string, folder: string): string[] {
  const path = join(realPathOf(repoPath), folder)
  if (realPathOf(path) !== path) return []
  return namesIn(path).flatMap((entry) => (entry.isDirectory() && !entry.name.startsWith('.') ? [entry.name] : []))
}

export const listRunIds = (repoPath: string) => ownFoldersIn(repoPath, WORKTREES_DIR)
export const listRoleIds = (repoPath: string, runId: string) => ownFoldersIn(repoPath, runFolderOf(runId))

export const isRunRoot = (repoPath: string, runId: string) => listRunIds(repoPath).includes(runId)

// ---- Bases -------------------------------------------------------------------------------------------------------

const metaFileOf = (repoPath: string, runId: string) => join(runRootOf(repoPath, runId), RUN_META_FILE)
const readRunMeta = (repoPath: string, runId: string) => fieldsOf(readJsonFile(metaFileOf(repoPath, runId)))

/** The commit that each role began with. */
export function readRunBases(repoPath: string, runId: string): Record<string, string> {
  const bases = Object.entries(fieldsOf(readRunMeta(repoPath, runId).bases))
  return Object.fromEntries(bases.flatMap(([roleId, base]) => (typeof base === 'string' ? [[roleId, base]] : [])))
}

export function recordRunBase(repoPath: string, { runId, roleId }: CopyId, baseSha: string) {
  const bases = { ...readRunBases(repoPath, runId), [roleId]: baseSha }
  const updatedAt = new Date().toISOString()
  const meta = { ...readRunMeta(repoPath, runId), runId, bases, updatedAt }
  atomicWriteFileSync(metaFileOf(repoPath, runId), JSON.stringify(meta, null, 2)) // cut off, it loses every role's base
}

// ---- One change at a time ----------------------------------------------------------------------------------------

const inOrder = createKeyedQueue()
/** By repository and copy. */
const checkouts = new Map<string, Map<string, Promise<unknown>>>()
const checkoutsIn = (repoPath: string) => checkouts.getOrInsert(realPathOf(repoPath), new Map())

/** Git's locks refuse instead of waiting, and a sweep must not meet a copy that is being made. */
export function inRepoQueue<T>(repoPath: string, work: () => Promise<T>): Promise<T> {
  return inOrder(realPathOf(repoPath), () => Promise.allSettled(checkoutsIn(repoPath).values()).then(work))
}

/** Copies are registered one at a time. Their checkouts, which take long, run side by side, and all else waits for them. */
export async function makeCopyInTurn<Registered, T>(
  repoPath: string,
  id: CopyId,
  register: () => Promise<Registered>,
  checkOut: (registered: Registered) => Promise<T>,
): Promise<T> {
  const [running, key] = [checkoutsIn(repoPath), copyFolderOf(id)]
  const { checkout } = await inOrder(realPathOf(repoPath), async () => {
    await Promise.allSettled([running.get(key)])
    const checkout = checkOut(await register()).finally(() => running.delete(key))
    running.set(key, checkout)
    return { checkout }
  })
  return checkout
}

// ---- Runs in use -------------------------------------------------------------------------------------------------

const heldRuns = new Set<string>()
const holdKeyOf = (repoPath: string, runId: string) => runRootOf(realPathOf(repoPath), runId)
const ownMarkOf = (repoPath: string, runId: string) => join(runRootOf(repoPath, runId), RUNNING_MARK + process.pid)

/** Until the answer is called, neither the sweep nor the retention policy nor the user removes the run's copies. */
export function holdRun(repoPath: string, runId: string): () => void {
  const key = holdKeyOf(repoPath, runId)
  heldRuns.add(key)
  if (existsSync(key)) markIfHeld(repoPath, runId)
  return () => {
    if (heldRuns.delete(key) && existsSync(key)) rmSync(ownMarkOf(repoPath, runId), { force: true })
  }
}

export function markIfHeld(repoPath: string, runId: string) {
  if (!heldRuns.has(holdKeyOf(repoPath, runId))) return
  mkdirSync(runRootOf(repoPath, runId), { recursive: true })
  writeFileSync(ownMarkOf(repoPath, runId), '')
}

function isOtherLiveProcess(pid: number): boolean {
  try {
    return pid > 0 && pid !== process.pid && process.kill(pid, 0)
  } catch (error) {
    return codeOf(error) === 'EPERM'
  }
}

export function isRunInUse(repoPath: string, runId: string): boolean {
  if (heldRuns.has(holdKeyOf(repoPath, runId))) return true
  return namesIn(runRootOf(repoPath, runId)).some(
    ({ name }) => name.startsWith(RUNNING_MARK) && isOtherLiveProcess(Number(name.slice(RUNNING_MARK.length))),
  )
}
