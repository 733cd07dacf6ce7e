// Writes and removes the rows of single files. The caller holds a transaction, so a file is in the index whole or not.
import type { SkipReason } from '../../../foundation/core-client/core-protocol.ts'
import type { Database } from '../../store/database.ts'
import type { BuildState, IndexKind } from '../database.ts'
import type { FileContent, FileToRead } from './reader.ts'

/**
 * One row of the files table. `stamp` decides whether a file is read again, `hash` is handed to
 * the reader as the known content, and `itemCount` counts snippets in a codebase index but symbols
 * in a graph.
 */
export interface StoredFile {
  id: number
  path: string
  stamp: string
  hash: string
  skipped: SkipReason | ''
  itemCount: number
  callCount: number
}

export type FileCounts = Pick<BuildState, 'fileCount' | 'skipped' | 'itemCount' | 'callCount'>

/** What is there with the files, or without them. */
export function withFiles(before: FileCounts, files: Iterable<StoredFile>, sign: 1 | -1 = 1): FileCounts {
  // A skipped file counts under its reason and not in fileCount. When a file of ten turns
  // unreadable, updateFiles first takes its old row off with sign -1, which leaves 9, then adds
  // the new row, which raises skipped.unreadable by 1. A reason can end at 0 here; the caller
  // filters such entries out.
  let { fileCount, itemCount, callCount } = before
  // A copy, because `before` may be the live state of the build record, which must not change
  // until it is saved.
  const skipped = { ...before.skipped }
  for (const file of files) {
    if (file.skipped) skipped[file.skipped] = (skipped[file.skipped] ?? 0) + sign
    else fileCount += sign
    itemCount += sign * file.itemCount
    callCount += sign * file.callCount
  }
  return { fileCount, itemCount, callCount, skipped }
}

const COLUMNS = 'id, path, stamp, hash, skipped, itemCount, callCount'

/**
 * Named parameters are filled from the row that `itemsOf` returns, so its column aliases must keep
 * these names. Proven calls go in both directions: those made from this file, and those made to
 * symbols whose ids are about to vanish.
 */
const CLEARING: Record<IndexKind, string[]> = {
  codebase: [
    'DELETE FROM snippetTerms WHERE rowid BETWEEN :firstItemId AND :lastItemId',
    'DELETE FROM snippets WHERE id BETWEEN :firstItemId AND :lastItemId',
  ],
  graph: [
    'DELETE FROM provenCalls WHERE fileId = :fileId OR calleeId BETWEEN :firstItemId AND :lastItemId',
    'DELETE FROM definedNames WHERE rowid = :fileId',
    'DELETE FROM calledNames WHERE rowid = :fileId',
    'DELETE FROM outlines WHERE fileId = :fileId',
  ],
}

export function createFileRows({ prepare, prepareWrite }: Database, kind: IndexKind) {
  // The unary plus keeps SQLite from using an index on `kind` for this condition.
  const stored = prepare<StoredFile>(`SELECT ${COLUMNS} FROM files WHERE +kind = ?`)
  // A folder's files have its path, a slash and more, and "0" follows on the slash.
  const storedAt = prepare<StoredFile>(`
    SELECT ${COLUMNS} FROM files WHERE kind = :kind AND path = :path
    UNION ALL SELECT ${COLUMNS} FROM files WHERE kind = :kind AND path > :path || '/' AND path < :path || '0'`)
  const importsOf = prepare<{ imports: Uint8Array }>('SELECT imports FROM outlines WHERE fileId = ?')
  // The ids of one file's items are consecutive, so the last id and the count give the range: 3
  // items ending at 12 are 10 to 12. A file without items has 0 and 0, hence BETWEEN 1 AND 0,
  // which matches nothing.
  const itemsOf = prepare<object>(`
    SELECT id AS fileId, lastItemId - itemCount + 1 AS firstItemId, lastItemId FROM files WHERE id = ?`)
  // One counter for each kind. Removing a file does not lower it, so ids once given out are not
  // given to other items later.
  const lastItemIdOf = prepare<{ last: number }>('SELECT last FROM itemIds WHERE kind = ?')
  const beginItemIds = prepareWrite('INSERT INTO itemIds VALUES (?, ?)')
  const keepLastItemId = prepareWrite('UPDATE itemIds SET last = ? WHERE kind = ?')
  // Never "INSERT OR REPLACE": its savepoint makes the full-text tables write out what they have gathered, for each file.
  const addFile = prepareWrite(`
    INSERT INTO files (kind, path, stamp, hash, skipped, itemCount, callCount, lastItemId) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`)
  const changeFile = prepareWrite(`
    UPDATE files SET stamp = ?, hash = ?, skipped = ?, itemCount = ?, callCount = ?, lastItemId = ? WHERE id = ?`)
  const setStamp = prepareWrite('UPDATE files SET stamp = ? WHERE id = ?')
  const forgetStamps = prepareWrite(`UPDATE files SET stamp = '', hash = '' WHERE kind = ?`)
  const deleteFile = prepareWrite('DELETE FROM files WHERE id = ?')
  const clearing = CLEARING[kind].map(prepareWrite)
  const addSnippet = prepareWrite('INSERT INTO snippets VALUES (?, ?, ?, ?)')
  const addTerms = prepareWrite('INSERT INTO snippetTerms (rowid, terms) VALUES (?, ?)')
  const addOutline = prepareWrite('INSERT INTO outlines VALUES (?, ?, ?, ?)')
  const addDefinedNames = prepareWrite('INSERT INTO definedNames (rowid, names) VALUES (?, ?)')
  const addCalledNames = prepareWrite('INSERT INTO calledNames (rowid, names) VALUES (?, ?)')

  // Has to run while the files row still holds the old counts, since the range is computed from
  // it: before `changeFile` in `put`, and before `deleteFile` in `remove`.
  function clear(fileId: number) {
    const items = itemsOf.get(fileId)!
    for (const statement of clearing) statement.run(items)
  }

  // Overlapping paths, such as a folder and a file in it, can yield the same row twice; the map
  // keeps one, so the counts stay right.
  const byPath = (files: StoredFile[]) => new Map(files.map((file) => [file.path, file]))

  return {
    all: () => byPath(stored.all(kind)),
    /** Those at the paths, and below them. */
    at: (paths: readonly string[]) => byPath(paths.flatMap((path) => storedAt.all({ kind, path }))),

    /** Every file counts as changed, yet is found by its old content until its turn has come. */
    distrustAll: () => void forgetStamps.run(kind),

    /** A file that has a row keeps its `id`. Answers whether it now imports something else. */
    put(id: number | undefined, { path, stamp }: FileToRead, content: FileContent): boolean {
      if (content.type === 'same') {
        // The content is what the index already holds, so the new stamp alone is stored, which
        // spares the next build from reading the file.
        setStamp.run(stamp, id)
        return false
      }
      // Read before `clear`, which deletes the outline that holds them.
      const importsBefore = id && importsOf.get(id)?.imports
      if (id) clear(id)
      const keepFile = (content: { stamp: string; hash: string; skipped?: string }, items = 0, calls = 0) => {
        // With 40 as the last id given out, 3 items get 41 to 43. Without items the counter is
        // left alone and 0 is stored.
        const lastItemId = items && (lastItemIdOf.get(kind)?.last ?? 0) + items
        // An update that changes no row means that this kind has no counter yet.
        if (items && !keepLastItemId.run(lastItemId, kind).changes) beginItemIds.run(kind, lastItemId)
        const { stamp, hash, skipped = '' } = content
        // In the column order that `addFile` and `changeFile` share; one wants kind and path
        // before them, the other the id after them.
        const values = [stamp, hash, skipped, items, calls, lastItemId]
        // The row is updated in place because edges from other files point to this id, and
        // linkFiles does not rewrite those when just this file has changed.
        if (id) changeFile.run(...values, id)
        return { fileId: id ?? addFile.run(kind, path, ...values).lastInsertRowid, firstItemId: lastItemId - items + 1 }
      }
      if (content.type === 'skipped') {
        // without a stamp it is tried again
        keepFile({ stamp: content.reason === 'unreadable' ? '' : stamp, hash: '', skipped: content.reason })
        // A file that had an outline has lost its imports, so its old edges must be cleared by
        // linking it again.
        return !!importsBefore
      }
      const { hash } = content
      if (content.type === 'snippets') {
        const { snippets } = content
        const { firstItemId } = keepFile({ stamp, hash }, snippets.length)
        for (const [i, { startLine, endLine, textHash, terms }] of snippets.entries()) {
          // The snippet and its search terms share one id; `clear` deletes both by the same range.
          addSnippet.run(firstItemId + i, startLine, endLine, textHash)
          addTerms.run(firstItemId + i, terms)
        }
        return false
      }
      const { symbolCount, callCount, symbols, calls, imports, definedNames, calledNames } = content.outline
      // An id is reserved for each symbol, although all symbols of the file are packed into one
      // outline row.
      const { fileId } = keepFile({ stamp, hash }, symbolCount, callCount)
      addOutline.run(fileId, symbols, calls, imports)
      addDefinedNames.run(fileId, definedNames)
      addCalledNames.run(fileId, calledNames)
      // Compares the packed bytes, so a mere reordering of the imports counts as a change too. A
      // file without an earlier outline counts as changed.
      return !importsBefore || Buffer.compare(importsBefore, imports) !== 0
    },

    remove(id: number) {
      // Edges are left in place here; updateFiles links all files anew whenever one has gone.
      clear(id)
      deleteFile.run(id)
    },
  }
}
