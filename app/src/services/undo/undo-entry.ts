// What one path held at one moment, as the records of turns keep it.
import { readFileSync, statSync } from 'node:fs'
import { decodeWriteData, encodeExactly } from '../files/file-content.ts'
import { WORKTREE_SNAPSHOT_MAX_BYTES } from '../git/git-target.ts'
import { contentId } from './undo-disk.ts'

/** Never changed, so that records and checkpoints can share it. */
export interface UndoFileEntry {
  /** Null: the path did not exist, and restoring deletes it. */
  before: string | null
  encoding: 'utf8' | 'base64'
  /** On the SSH host; when absent, as the turn's workspace. */
  remote?: boolean
  /** The permissions, where known. */
  mode?: number
  /** The content is lost, so the path is left as it is. */
  contentDropped?: true
}

/** By undo key: relative to the workspace root, else the full path. Has no prototype, as a file may have any name. */
export type UndoFiles = Record<string, UndoFileEntry>

/** Null for no file. */
export const idOfEntry = ({ before, encoding }: UndoFileEntry) =>
  before === null ? null : contentId(decodeWriteData(before, encoding))

export const isSameText = (one: UndoFileEntry, other: UndoFileEntry) =>
  one.before === other.before && one.encoding === other.encoding

/** Null for what a restore could not put back; such a path is left as it is. */
export function readEntryNow(path: string): UndoFileEntry | null {
  try {
    const info = statSync(path, { throwIfNoEntry: false })
    if (!info) return { before: null, encoding: 'utf8' }
    if (!info.isFile() || info.size > WORKTREE_SNAPSHOT_MAX_BYTES) return null
    const { text, encoding } = encodeExactly(readFileSync(path))
    return { before: text, encoding, mode: info.mode }
  } catch {
    return null
  }
}
