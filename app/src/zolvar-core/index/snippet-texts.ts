// The texts of snippets, read from their files. Most indexes are older than their files, since most users leave the
// refresh off: a file that has changed since is cut anew, so that nobody gets a text that is gone.
import { join } from 'node:path'
import type { Database } from '../store/database.ts'
import { cutSnippets, hashOfText, linesOf, type Snippet, snippetAt } from './build/snippets.ts'
import { readSourceText } from './source-text.ts'

export type SnippetText = Snippet & { path: string }

interface StoredSnippet {
  path: string
  fileHash: string
  startLine: number
  endLine: number
  textHash: number
}

/** Its lines, or if it is no longer as it was stored, the snippets that it has now. */
type FileNow = { lines: string[] } | { snippets: Snippet[] }

export type SnippetTexts = ReturnType<typeof createSnippetTexts>

export function createSnippetTexts({ prepare }: Database, root: string) {
  const stored = prepare<StoredSnippet>(`
    SELECT path, hash AS fileHash, startLine, endLine, textHash FROM snippets s JOIN files f
    ON f.id = (SELECT id FROM files WHERE kind = 'codebase' AND lastItemId >= s.id ORDER BY lastItemId LIMIT 1)
    WHERE s.id = ?`)
  let last: { path: string; now: FileNow } | undefined

  function readFile(path: string, storedHash: string): FileNow {
    const source = readSourceText(join(root, path))
    if ('skipped' in source) return { snippets: [] }
    return source.hash === storedHash ? { lines: linesOf(source.text) } : { snippets: cutSnippets(source.text) }
  }

  function find(id: number) {
    const row = stored.get(id)
    if (!row) return null // whoever asks may know it from before the last build
    const { path, fileHash, ...snippet } = row
    if (last?.path !== path) last = { path, now: readFile(path, fileHash) }
    return { path, snippet, now: last.now }
  }

  // Only one file is kept, so both are quick in the order of the ids.
  return {
    /** The text that was stored, if it still stands anywhere in its file. */
    same(id: number): SnippetText | null {
      const found = find(id)
      if (!found) return null
      const { path, snippet, now } = found
      const same =
        'lines' in now
          ? snippetAt(now.lines, snippet.startLine, snippet.endLine)
          : now.snippets.find(({ text }) => hashOfText(text) === snippet.textHash)
      return same ? { ...same, path } : null
    },

    /** What stands there now, which is all of a file that has changed. */
    present(ids: readonly number[]): SnippetText[] {
      const whole = new Set<string>()
      return ids.flatMap((id) => {
        const found = find(id)
        if (!found || whole.has(found.path)) return []
        const { path, snippet, now } = found
        if ('lines' in now) return { ...snippetAt(now.lines, snippet.startLine, snippet.endLine), path }
        whole.add(path)
        return now.snippets.map((one) => ({ ...one, path }))
      })
    },
  }
}
