// Writes and removes the rows of single files. The caller holds a transaction, so a file is in the index whole or not.
import type { SkippedFiles, SkipReason } from '../../../foundation/core-client/core-protocol.ts'
import type { Database } from '../../store/database.ts'
import { terms } from '../../store/terms.ts'
import { type IndexKind, keyOfName } from '../database.ts'
import type { Outline } from './outline.ts'
import type { FileContent, FileToRead } from './reader.ts'
import type { Snippet } from './snippets.ts'

export interface StoredFile {
  id: number
  path: string
  stamp: string
  hash: string
}

const CLEARING: Record<IndexKind, string[]> = {
  codebase: [
    'DELETE FROM snippetTerms WHERE rowid IN (SELECT id FROM snippets WHERE fileId = ?)',
    'DELETE FROM snippets WHERE fileId = ?',
  ],
  graph: [
    'DELETE FROM provenCalls WHERE fileId = ?1 OR calleeId IN (SELECT id FROM symbols WHERE fileId = ?1)',
    'DELETE FROM symbols WHERE fileId = ?',
    'DELETE FROM calls WHERE fileId = ?',
    'DELETE FROM imports WHERE fileId = ?',
  ],
}

export function createFileRows({ prepare, prepareWrite }: Database, kind: IndexKind) {
  const stored = prepare<StoredFile>('SELECT id, path, stamp, hash FROM files WHERE +kind = ?')
  // A folder's files have its path, a slash and more, and "0" follows on the slash.
  const storedAt = prepare<StoredFile>(`
    SELECT id, path, stamp, hash FROM files WHERE kind = :kind AND path = :path
    UNION ALL SELECT id, path, stamp, hash FROM files WHERE kind = :kind AND path > :path || '/' AND path < :path || '0'`)
  const importsOf = prepare<{ specifiers: string }>('SELECT specifiers FROM imports WHERE fileId = ?')
  const totals = prepare<{ skipped: SkipReason | ''; files: number; items: number; calls: number }>(`
    SELECT skipped, count(*) AS files, sum(itemCount) AS items, sum(callCount) AS calls
    FROM files WHERE +kind = ? GROUP BY skipped`)
  const putFile = prepareWrite('INSERT OR REPLACE INTO files VALUES (?, ?, ?, ?, ?, ?, ?, ?)')
  const setStamp = prepareWrite('UPDATE files SET stamp = ? WHERE id = ?')
  const forgetStamps = prepareWrite(`UPDATE files SET stamp = '', hash = '' WHERE kind = ?`)
  const deleteFile = prepareWrite('DELETE FROM files WHERE id = ?')
  const clearing = CLEARING[kind].map(prepareWrite)
  const addSnippet = prepareWrite('INSERT INTO snippets VALUES (NULL, ?, ?, ?, ?, ?, ?)')
  const addTerms = prepareWrite('INSERT INTO snippetTerms (rowid, names, path, body) VALUES (?, ?, ?, ?)')
  const addSymbol = prepareWrite('INSERT INTO symbols VALUES (NULL, ?, ?, ?, ?, ?, ?, ?)')
  const addCalls = prepareWrite('INSERT INTO calls VALUES (?, ?, ?)')
  const addImports = prepareWrite('INSERT INTO imports VALUES (?, ?)')

  function clear(fileId: number) {
    for (const statement of clearing) statement.run(fileId)
  }

  function addSnippets(fileId: number, path: string, snippets: Snippet[]) {
    const pathTerms = terms(path)
    for (const { startLine, endLine, textHash, names, text, nameTerms, bodyTerms } of snippets) {
      const { lastInsertRowid } = addSnippet.run(fileId, startLine, endLine, textHash, names, text)
      addTerms.run(lastInsertRowid, nameTerms, pathTerms, bodyTerms)
    }
  }

  function addOutline(fileId: number, { symbols, calls, imports }: Outline) {
    for (const { name, qualifiedName, kind, startLine, endLine } of symbols)
      addSymbol.run(fileId, keyOfName(name), name, qualifiedName, kind, startLine, endLine)
    for (const [name, places] of calls) addCalls.run(fileId, name, places)
    if (imports.length) addImports.run(fileId, JSON.stringify(imports))
  }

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
        setStamp.run(stamp, id)
        return false
      }
      const importsBefore = id && importsOf.get(id)?.specifiers
      if (id) clear(id)
      const addFile = (...row: [stamp: string, hash: string, skipped: string, items: number, calls: number]) =>
        putFile.run(id ?? null, kind, path, ...row).lastInsertRowid
      if (content.type === 'snippets')
        addSnippets(addFile(stamp, content.hash, '', content.snippets.length, 0), path, content.snippets)
      else if (content.type === 'outline') {
        const { outline } = content
        addOutline(addFile(stamp, content.hash, '', outline.symbols.length, outline.callCount), outline)
      } else addFile(content.reason === 'unreadable' ? '' : stamp, '', content.reason, 0, 0) // no stamp: try again
      const imports = content.type === 'outline' && content.outline.imports.length ? content.outline.imports : null
      return importsBefore !== (imports ? JSON.stringify(imports) : undefined)
    },

    remove(id: number) {
      clear(id)
      deleteFile.run(id)
    },

    count() {
      const counts = { fileCount: 0, itemCount: 0, callCount: 0 }
      const skipped: SkippedFiles = {}
      for (const { skipped: reason, files, items, calls } of totals.all(kind)) {
        if (reason) skipped[reason] = files
        else Object.assign(counts, { fileCount: files, itemCount: items, callCount: calls })
      }
      return { ...counts, skipped }
    },
  }
}
