// The threads that read, hash, cut and parse files for a build.
import { join } from 'node:path'
import type { SkipReason } from '../../../foundation/core-client/core-protocol.ts'
import { languageOf } from '../../../foundation/workspace/source-files.ts'
import type { IndexKind } from '../database.ts'
import { readSourceText } from '../source-text.ts'
import type { Outline } from './outline.ts'
import { cutSnippets, type Snippet } from './snippets.ts'

export interface FileToRead {
  path: string
  stamp: string
  /** Of the content that the index holds. */
  knownHash: string
}

export type FileContent =
  | { type: 'same' }
  | { type: 'skipped'; reason: SkipReason }
  | { type: 'snippets'; hash: string; snippets: Snippet[] }
  | { type: 'outline'; hash: string; outline: Outline }

export function createReader() {
  let parsing: Promise<typeof import('./outline.ts')> | undefined

  async function readFile(root: string, kind: IndexKind, { path, knownHash }: FileToRead): Promise<FileContent> {
    const source = readSourceText(join(root, path))
    if ('skipped' in source) return { type: 'skipped', reason: source.skipped }
    const { text, hash } = source
    if (hash === knownHash) return { type: 'same' }
    if (kind === 'codebase') return { type: 'snippets', hash, snippets: cutSnippets(text) }
    parsing ??= import('./outline.ts')
    const outline = await (await parsing).readOutline(text, languageOf(path)!)
    return outline ? { type: 'outline', hash, outline } : { type: 'skipped', reason: 'unparsed' }
  }

  return {
    async read(root: string, kind: IndexKind, files: FileToRead[]): Promise<FileContent[]> {
      const contents: FileContent[] = []
      for (const file of files) contents.push(await readFile(root, kind, file))
      return contents
    },
  }
}
