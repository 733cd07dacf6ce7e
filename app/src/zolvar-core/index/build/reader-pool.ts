// Shares batches of files among reading threads. A small change starts only the first, which stays warm for the next and,
// as somebody may wait for it, yields to nobody.
import { createThread, LOW_PRIORITY_THREADS } from '../../threads/thread.ts'
import type { IndexKind } from '../database.ts'
import type { FileContent, FileToRead } from './reader.ts'

/** A reader finds its next batch waiting while its last one is stored. */
const BATCHES_PER_READER = 2
const HELPER_REST_MS = 3000

export const BATCHES_AT_ONCE = LOW_PRIORITY_THREADS * BATCHES_PER_READER

export interface ReaderPool {
  read(root: string, kind: IndexKind, files: FileToRead[]): Promise<FileContent[]>
}

export function createReaderPool(): ReaderPool {
  const threads = Array.from({ length: LOW_PRIORITY_THREADS }, (_, i) =>
    createThread('reader', i ? { lowPriority: true, restMs: HELPER_REST_MS } : {}),
  )

  async function read(root: string, kind: IndexKind, files: FileToRead[]): Promise<FileContent[]> {
    const thread =
      threads.find((one) => one.openCalls() < BATCHES_PER_READER) ??
      threads.reduce((idlest, one) => (one.openCalls() < idlest.openCalls() ? one : idlest))
    return thread.call('read', root, kind, files)
  }

  return { read }
}
