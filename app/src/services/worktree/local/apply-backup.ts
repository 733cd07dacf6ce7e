// What an apply has replaced in the main checkout, and the way back to it.

import { randomBytes } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { cp } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { atomicWriteFileSync } from '../../../foundation/base/atomic-file.ts'
import { fileStamp } from '../../../foundation/base/file-stamp.ts'
import { fieldsOf, listOf, messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { UNDO_DIR } from '../../../foundation/home/user-data-dir.ts'
import { BACKUP_DIR } from '../../../foundation/workspace/own-folder.ts'
import { mountedAmong } from '../../files/compose-mounts.ts'
import { OWNER_ONLY } from '../../undo/undo-disk.ts'
import { type CheckoutFile, copyFile, isFile, removeFile, sha256Of } from './checkout-files.ts'
import { realPathOf } from './run-folders.ts'

const MANIFEST_FILE = 'manifest.json'
/** A project may have a manifest.json of its own. */
const COPIES_DIR = 'files'

export interface ApplyBackupEntry {
  repoPath: string
  /** False: the way back deletes the file. */
  existed: boolean
  sha256: string | null
  /** Of what the apply put there. */
  written?: string | null
}

const copyIn = (backupDir: string, repoPath: string): CheckoutFile => ({ root: join(backupDir, COPIES_DIR), repoPath })

/** An apply that nobody has taken back, with the files that are still as it has left them. */
interface StandingApply {
  dir: string
  entries: ApplyBackupEntry[]
}

const stands = (root: string, { repoPath, sha256, written = null }: ApplyBackupEntry) =>
  written !== sha256 && sha256Of({ root, repoPath }) === written

/** The newest of the run. After a kill in the middle of one, nothing else tells how far it came. */
export function findStandingApply(root: string, runId: string): StandingApply | null {
  const folder = join(root, BACKUP_DIR, runId)
  const names = existsSync(folder) ? readdirSync(folder).sort().reverse() : []
  for (const dir of names.map((name) => join(folder, name)))
    try {
      const { canTakeBack, entries } = readManifest(dir)
      if (!canTakeBack) continue
      const standing = entries.filter((entry) => stands(root, entry))
      return standing.length ? { dir, entries: standing } : null
    } catch {
      // it was cut before it had written anything
    }
  return null
}

/**
 * Nothing is on disk until the first file is saved or the manifest is written. The backup of an apply that goes on where
 * another one ended leads back to what that one found.
 */
export function openBackup(root: string, runId: string, { canTakeBack = false } = {}) {
  const stamp = fileStamp()
  const dir = join(root, BACKUP_DIR, runId, `${stamp}-${randomBytes(3).toString('hex')}`)
  const earlier = canTakeBack ? findStandingApply(root, runId) : null

  function takeOver(entry: ApplyBackupEntry): ApplyBackupEntry | null {
    const { repoPath, existed } = entry
    const saved = copyIn(earlier!.dir, repoPath)
    const copy = copyIn(dir, repoPath)
    if (existed && !isFile(saved)) return null
    if (existed && !isFile(copy)) {
      makeFolder()
      copyFile(saved, copy)
    }
    return { ...entry }
  }

  function makeFolder() {
    if (existsSync(dir)) return
    mkdirSync(dirname(dir), { recursive: true })
    mkdirSync(dir, { mode: OWNER_ONLY })
    const ignoreFile = join(root, BACKUP_DIR, '.gitignore')
    if (!lstatSync(ignoreFile, { throwIfNoEntry: false })) writeFileSync(ignoreFile, '*\n')
  }

  return {
    dir,
    save(repoPath: string): ApplyBackupEntry {
      const known = earlier?.entries.find((entry) => entry.repoPath === repoPath)
      const taken = known && stands(root, known) && takeOver(known)
      if (taken) return taken
      const sha256 = sha256Of({ root, repoPath })
      if (sha256) {
        makeFolder()
        copyFile({ root, repoPath }, copyIn(dir, repoPath))
      }
      return { repoPath, existed: sha256 !== null, sha256 }
    },
    writeManifest(entries: readonly ApplyBackupEntry[]) {
      makeFolder()
      const paths = new Set(entries.map(({ repoPath }) => repoPath))
      const others = earlier?.entries.filter(({ repoPath }) => !paths.has(repoPath)) ?? []
      const all = [...entries, ...others.flatMap((entry) => takeOver(entry) ?? [])]
      writeManifestFile(dir, { runId, createdAt: new Date().toISOString(), canTakeBack, entries: all })
    },
    drop() {
      try {
        rmSync(dir, { recursive: true, force: true })
      } catch {
        // it holds only copies of files that are still in their places
      }
    },
  }
}

export interface RestoredBackup {
  ok: boolean
  restored: { repoPath: string; action: 'restored' | 'removed' }[]
  errors: { repoPath: string; error: string }[]
  error?: string
  backupDir?: string
  /** Files that had been changed again since the apply, and the backup that holds them as they were found. */
  setAside?: { paths: string[]; backupDir: string }
}

function readManifest(backupDir: string) {
  const manifest = fieldsOf(JSON.parse(readFileSync(join(backupDir, MANIFEST_FILE), 'utf8')))
  const entries = listOf(manifest.entries)
    .map(fieldsOf)
    .map(({ repoPath, existed, sha256, written }) => ({
      repoPath: textOf(repoPath),
      existed: existed !== false,
      sha256: textOf(sha256) || null,
      written: textOf(written) || null,
    }))
  return { ...manifest, canTakeBack: manifest.canTakeBack === true, entries }
}

const writeManifestFile = (backupDir: string, manifest: object) =>
  atomicWriteFileSync(join(backupDir, MANIFEST_FILE), JSON.stringify(manifest, null, 2))

const refused = (error: string): RestoredBackup => ({ ok: false, error, restored: [], errors: [] })

/** Under the data directory it has the path that it has in the project. */
const secondCopyOf = (userDataPath: string, path: string) =>
  join(userDataPath, UNDO_DIR, 'applies', resolve(path).replace(':', ''))

/** Out of reach of an agent's `git clean -fdx`, which deletes the first one. Never fails. */
export async function keepSecondCopy(userDataPath: string, backupDir: string) {
  const copy = secondCopyOf(userDataPath, backupDir)
  await cp(backupDir, copy, { recursive: true, verbatimSymlinks: true }).catch(console.warn)
}

/** May be repeated. What the user has written since the apply goes into a backup of its own first. */
export async function restoreApplyBackup(
  root: string,
  givenDir?: string | null,
  userDataPath = '',
): Promise<RestoredBackup> {
  const given = givenDir?.trim() ?? ''
  const placeOf = (path: string) => (existsSync(given) ? path : secondCopyOf(userDataPath, path))
  const backupDir = placeOf(given)
  if (!existsSync(backupDir)) return refused('备份目录不存在')
  const runFolder = dirname(realPathOf(backupDir))
  if (dirname(runFolder) !== realPathOf(placeOf(join(root, BACKUP_DIR)))) return refused('不是这个工作空间的备份目录')
  let manifest: ReturnType<typeof readManifest>
  try {
    manifest = readManifest(backupDir)
  } catch (error) {
    return refused(`备份清单不可读: ${messageOf(error)}`)
  }

  const mounted = await mountedAmong(
    root,
    manifest.entries.map(({ repoPath }) => repoPath),
  )
  const aside = openBackup(root, basename(runFolder))
  const later: ApplyBackupEntry[] = []

  function undo({ repoPath, existed, sha256, written }: ApplyBackupEntry) {
    const [file, saved] = [{ root, repoPath }, copyIn(backupDir, repoPath)]
    if (existed && !isFile(saved)) throw new Error('备份副本缺失')
    const now = sha256Of(file)
    if (now && now !== written && now !== sha256) {
      later.push({ ...aside.save(repoPath), written: sha256 })
      aside.writeManifest(later)
    }
    if (existed) copyFile(saved, file, { isMounted: mounted.has(repoPath) })
    else removeFile(file)
  }

  const { restored, errors } = refused('')
  // New files go first: one of them may stand where a folder has to come back.
  for (const entry of manifest.entries.toSorted((a, b) => Number(a.existed) - Number(b.existed)))
    try {
      undo(entry)
      restored.push({ repoPath: entry.repoPath, action: entry.existed ? 'restored' : 'removed' })
    } catch (error) {
      errors.push({ repoPath: entry.repoPath, error: messageOf(error) })
    }
  if (!errors.length && manifest.canTakeBack) writeManifestFile(backupDir, { ...manifest, canTakeBack: false })
  const setAside = { paths: later.map(({ repoPath }) => repoPath), backupDir: aside.dir }
  return { ok: !errors.length, restored, errors, backupDir, ...(later.length > 0 && { setAside }) }
}
