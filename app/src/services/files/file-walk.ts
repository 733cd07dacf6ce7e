// Lists the files below a folder without ripgrep, as far as a small walker can choose them like it.
import { access, readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { listFolder } from '../../foundation/base/list-folder.ts'
import {
  expandBraces,
  foldersNamedIn,
  type GitignoreRule,
  globToRegExp,
  isGitIgnored,
  parseGitignoreLines,
  withPlacesNamed,
} from '../../foundation/workspace/path-patterns.ts'
import { IGNORED_DIRS, shouldSkipDir } from '../../foundation/workspace/source-files.ts'

interface WalkFrame {
  dir: string
  rel: string
  rules: readonly GitignoreRule[]
}

/** The order of all search results. One fixed collation, so that no machine's language changes an answer. */
export const comparePaths = (a: string, b: string) => (collate ??= new Intl.Collator('en').compare)(a, b)
let collate: Intl.Collator['compare'] | undefined // the first one of a process takes 10 ms to make

export async function isInRepository(root: string): Promise<boolean> {
  const folders = [root]
  for (let at = root; dirname(at) !== at; ) folders.push((at = dirname(at)))
  const found = await Promise.all(
    folders.map((folder) =>
      access(join(folder, '.git')).then(
        () => true,
        () => false,
      ),
    ),
  )
  return found.includes(true)
}

/**
 * Names with wildcards. In a repository a hidden folder that git doesn't ignore is the project's own, as `.github` with
 * its workflows. Elsewhere, and in a home folder whose settings are under version control, most of them are caches.
 */
export async function hiddenFoldersLeftOut(root: string): Promise<string[]> {
  const isProject = resolve(root) !== homedir() && (await isInRepository(root))
  return isProject ? [...IGNORED_DIRS].filter((name) => name.startsWith('.')) : ['.*']
}

/**
 * Paths are relative to `root`, with `/`, and sorted. `limit` caps the files listed, `maxWalk` those counted. With a
 * `scope` (a relative path) only that file or folder is listed: the caller named it, so it is entered even if the walk
 * would leave such a folder out.
 */
export async function walkFiles(
  root: string,
  given: string,
  limit: number,
  maxWalk: number,
  useGitignore = false,
  scope = '',
): Promise<{ files: string[]; truncated: boolean }> {
  const glob = withPlacesNamed(given)
  // `!dist/**` leaves out what a `.gitignore` of that line would.
  const [, leftOut] = /^\s*!(.*)/s.exec(glob) ?? []
  const ownRules = leftOut === undefined ? [] : parseGitignoreLines(expandBraces(leftOut).join('\n'), '')
  const globRe = leftOut !== undefined || matchesEveryPath(glob) ? null : globToRegExp(glob)
  const hidden = new Set(await hiddenFoldersLeftOut(root))
  const isLeftOut = (name: string) =>
    name.startsWith('.') ? hidden.has('.*') || hidden.has(name) : shouldSkipDir(name)
  const called = foldersNamedIn(glob).map(globToRegExp)
  const files: string[] = []
  let counted = 0
  const stack: WalkFrame[] = [{ dir: root, rel: '', rules: ownRules }]

  function visit(name: string, isDirectory: boolean, { dir, rel: parent, rules }: WalkFrame) {
    const rel = parent ? `${parent}/${name}` : name
    const named = scope !== '' && `${scope}/`.startsWith(`${rel}/`)
    if (!named && scope && !rel.startsWith(`${scope}/`)) return
    if (isDirectory) {
      if (named || called.some((folder) => folder.test(name)) || !(isLeftOut(name) || isGitIgnored(rel, true, rules)))
        stack.push({ dir: `${dir}/${name}`, rel, rules })
    } else if (++counted <= maxWalk) {
      if (named || (globRe ? globRe.test(rel) : !isGitIgnored(rel, false, rules))) files.push(rel)
    }
  }

  for (let frame = stack.pop(); frame && counted < maxWalk && files.length < limit; frame = stack.pop()) {
    const entries = await listFolder(frame.dir).catch(() => []) // not readable: nothing to list
    let { rules } = frame
    if (useGitignore && entries.some((entry) => entry.name === '.gitignore' && entry.isFile())) {
      const text = await readFile(`${frame.dir}/.gitignore`, 'utf8').catch(() => '')
      rules = [...rules, ...parseGitignoreLines(text, frame.rel)]
    }
    const here = { ...frame, rules }
    for (const entry of entries) {
      const isDirectory = entry.isDirectory()
      if (isDirectory || entry.isFile()) visit(entry.name, isDirectory, here)
      if (counted > maxWalk || files.length >= limit) break
    }
  }
  return { files: files.sort(comparePaths), truncated: counted >= maxWalk || files.length >= limit }
}

export function matchesEveryPath(glob: string): boolean {
  return ['', '*', '**', '**/*'].includes(glob.trim())
}
