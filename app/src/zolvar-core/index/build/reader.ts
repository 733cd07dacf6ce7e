// The threads that read, hash, cut and parse files for a build.
import { join } from 'node:path'
import type { SkipReason } from '../../../foundation/core-client/core-protocol.ts'
import { languageOf } from '../../../foundation/workspace/source-files.ts'
import { distinctTerms } from '../../store/terms.ts'
import type { IndexKind } from '../database.ts'
import { keyOfName, packCalls, packRows, packSymbols, termsOfNames } from '../outlines.ts'
import { readSourceText } from '../source-text.ts'
import type { Outline } from './outline.ts'
import { cutSnippets, hashOfText, termsOfSnippet } from './snippets.ts'

/**
 * Turns a batch of files into what the database stores. Each file is read and its hash compared
 * with the known one; only changed content goes further, to be cut into snippets for a "codebase"
 * build or parsed into a packed outline for a "graph" build. The reader's one piece of state is
 * the promise of the parser module.
 */
export interface FileToRead {
  path: string
  stamp: string
  /** Of the content that the index holds. */
  knownHash: string
}

/** As the database takes it. */
export type FileContent =
  | { type: 'same' }
  | { type: 'skipped'; reason: SkipReason }
  | { type: 'snippets'; hash: string; snippets: ReturnType<typeof readSnippets> }
  | { type: 'outline'; hash: string; outline: ReturnType<typeof pack> }

/**
 * The path's terms are the same for each snippet, so they are made once. `textHash` covers the cut
 * text alone, so equal snippets of two files share one hash.
 */
function readSnippets(text: string, path: string) {
  const pathTerms = distinctTerms(path)
  return cutSnippets(text).map(({ startLine, endLine, text }) => ({
    startLine,
    endLine,
    textHash: hashOfText(text),
    terms: termsOfSnippet(text, pathTerms),
  }))
}

/**
 * Defined names pass through `keyOfName` before they become terms, called names do not. `packRows`
 * takes rows, so each import becomes a row of one column.
 */
const pack = ({ symbols, calls, imports }: Outline) => ({
  symbolCount: symbols.length,
  callCount: calls.length,
  symbols: packSymbols(symbols),
  calls: packCalls(calls),
  imports: packRows(imports.map((specifier) => [specifier])),
  definedNames: termsOfNames(symbols.map(({ name }) => keyOfName(name))),
  calledNames: termsOfNames(calls.map(({ name }) => name)),
})

export function createReader() {
  let parsing: Promise<typeof import('./outline.ts')> | undefined

  async function readFile(root: string, kind: IndexKind, { path, knownHash }: FileToRead): Promise<FileContent> {
    const source = readSourceText(join(root, path))
    if ('skipped' in source) return { type: 'skipped', reason: source.skipped }
    const { text, hash } = source
    // A file that was only touched has a new stamp but the old hash, and costs no cutting or
    // parsing.
    if (hash === knownHash) return { type: 'same' }
    if (kind === 'codebase') return { type: 'snippets', hash, snippets: readSnippets(text, path) }
    // The promise is kept, not the module, so the parser is loaded once, and only when a graph
    // build meets changed content.
    parsing ??= import('./outline.ts')
    const outline = await (await parsing).readOutline(text, languageOf(path)!)
    // A file without an outline is a result and not an error, so the rest of its batch goes on.
    return outline ? { type: 'outline', hash, outline: pack(outline) } : { type: 'skipped', reason: 'unparsed' }
  }

  return {
    async read(root: string, kind: IndexKind, files: FileToRead[]): Promise<FileContent[]> {
      const contents: FileContent[] = []
      // One after the other, so that `contents[i]` belongs to `files[i]`.
      for (const file of files) contents.push(await readFile(root, kind, file))
      return contents
    },
  }
}
