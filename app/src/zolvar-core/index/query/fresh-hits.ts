// Snippets are often older than their files, since most users leave their refresh off. No hit shows text that is gone.
import { join } from 'node:path'
import type { SearchHit } from '../../../foundation/core-client/core-protocol.ts'
import type { Database } from '../../store/database.ts'
import { cutSnippets } from '../build/snippets.ts'
import { readSourceText } from '../source-text.ts'

const linesIn = (text: string) => new Set(text.split('\n').filter((line) => /\w/.test(line)))

/** Gives a function from a stored hit to what stands in its place now, if anything does. */
export function createHitRefresher({ prepare }: Database, root: string) {
  const stored = prepare<{ hash: string }>(`SELECT hash FROM files WHERE kind = 'codebase' AND path = ?`)
  const changed = new Map<string, ReturnType<typeof cutSnippets> | null>()

  /** Null for a file that is as it was. */
  function snippetsNow(path: string) {
    const source = readSourceText(join(root, path))
    if ('skipped' in source) return []
    return source.hash === stored.get(path)?.hash ? null : cutSnippets(source.text)
  }

  return function refresh(hit: SearchHit): SearchHit | null {
    const snippets = changed.getOrInsertComputed(hit.path, snippetsNow)
    if (!snippets) return hit
    const before = linesIn(hit.snippet)
    const [likest] = snippets
      .map((snippet) => ({ ...snippet, shared: linesIn(snippet.text).intersection(before).size }))
      .sort((a, b) => b.shared - a.shared)
    return likest?.shared
      ? { ...hit, startLine: likest.startLine, endLine: likest.endLine, snippet: likest.text }
      : null
  }
}
