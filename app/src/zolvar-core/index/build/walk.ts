// Finds the files of a root that an index covers: not what git ignores, nor dependencies, build output or secrets.
// Links are not followed: they may lead in a circle, or out of the workspace.
import { existsSync, lstatSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { type FolderEntry, listFolderSync } from '../../../foundation/base/list-folder.ts'
import { plainTextOrEmpty } from '../../../foundation/base/plain-file.ts'
import { type GitignoreRule, isGitIgnored, parseGitignoreLines } from '../../../foundation/workspace/path-patterns.ts'
import { isGraphSourcePath, shouldSkipDir, shouldSkipFile } from '../../../foundation/workspace/source-files.ts'
import type { IndexKind } from '../database.ts'

/** A home directory chosen as workspace must not fill the disk. */
const MAX_FILES = 100_000

/** Snippets go into prompts unasked, and to the embedding service. On a host the workspace is often the home directory. */
const SECRET_FILE =
  /^(\.env(?!.*\.(example|sample|template)$)|\.(npmrc|netrc|pypirc|pgpass|my\.cnf|git-credentials|\w+_history)$|id_(rsa|dsa|ecdsa|ed25519)$)|\.(env|pem|key|p12|pfx)$/i
const GENERATED_FILE = /(^go\.sum|-lock\.(json|yaml)|\.lock|\.(js|mjs|cjs|ts|css)\.map)$|^\.git$|^\.DS_Store$/

const COVERS: Record<IndexKind, (name: string) => boolean> = {
  codebase: (name) => !shouldSkipFile(name) && !SECRET_FILE.test(name) && !GENERATED_FILE.test(name),
  graph: isGraphSourcePath,
}

export interface Walked {
  /** By relative path. A file whose stamp stays has not changed. */
  stamps: Map<string, string>
  unreadableFolders: number
  /** Counted up to where the walk gave up. */
  beyondLimit: number
}

/** File times are coarse: a folder that changed this recently may change again and keep its time. */
const SETTLED_MS = 3000

type Listings = Map<string, { changedAt: number; entries: FolderEntry[] }>
let lastListings: Listings = new Map()

/** Takes a folder's entries from the walk before if the folder is the same, which is a third of a small build. */
function createLister() {
  const before = lastListings
  const now: Listings = new Map()
  lastListings = now
  return (folder: string): FolderEntry[] => {
    const changedAt = lstatSync(folder).ctimeMs
    const known = before.get(folder)
    const entries = known?.changedAt === changedAt ? known.entries : listFolderSync(folder)
    if (Date.now() - changedAt > SETTLED_MS) now.set(folder, { changedAt, entries })
    return entries
  }
}

/** The changed paths themselves, and the folders that lead to them. */
function withFoldersAbove(paths: readonly string[]): ReadonlySet<string> {
  return new Set(paths.flatMap((path) => path.split('/').map((_, i, parts) => parts.slice(0, i + 1).join('/'))))
}

/**
 * `dataDir` holds the user's keys and this very index. Of a root of which only some paths have changed, only these and
 * what lies below them are looked at.
 */
export function walkRoot(root: string, kind: IndexKind, dataDir: string, changed: readonly string[] | null): Walked {
  const walked: Walked = { stamps: new Map(), unreadableFolders: 0, beyondLimit: 0 }
  const realRoot = realpathSync(root)
  const ownFolder = existsSync(dataDir) ? realpathSync(dataDir) : ''
  const { prefix, rules: outerRules } = rulesFromAbove(realRoot)

  const list = changed ? listFolderSync : createLister()

  function addFile(path: string, rel: string) {
    if (walked.stamps.size === MAX_FILES) return void walked.beyondLimit++
    try {
      const { size, mtimeMs, ctimeMs } = lstatSync(path)
      const stamp = [size, mtimeMs * 1000, ctimeMs * 1000].map((value) => Math.round(value).toString(36)).join(' ')
      walked.stamps.set(rel, stamp)
    } catch {
      // gone since the listing
    }
  }

  /** Of the entries only those of `wanted`, if it is given. */
  function visit(
    folder: string,
    relFolder: string,
    inherited: readonly GitignoreRule[],
    wanted: ReadonlySet<string> | null,
  ) {
    if (folder === ownFolder || walked.beyondLimit) return
    let entries: FolderEntry[]
    try {
      entries = list(folder)
    } catch (error) {
      if (!relFolder) throw error
      return void walked.unreadableFolders++
    }
    const rules = entries.some((entry) => entry.name === '.gitignore')
      ? [...inherited, ...rulesIn(join(folder, '.gitignore'), (prefix + relFolder).slice(0, -1))]
      : inherited
    for (const entry of entries) {
      const { name } = entry
      const rel = relFolder + name
      if (wanted && !wanted.has(rel)) continue
      if (entry.isDirectory()) {
        if (!shouldSkipDir(name) && !isGitIgnored(prefix + rel, true, rules))
          visit(folder + sep + name, `${rel}/`, rules, changed?.includes(rel) ? null : wanted)
      } else if (entry.isFile() && COVERS[kind](name) && !isGitIgnored(prefix + rel, false, rules))
        addFile(folder + sep + name, rel)
    }
  }

  visit(realRoot, '', outerRules, changed && withFoldersAbove(changed))
  return walked
}

/** The rules that reach a root from its repository, and the root's path in there, to which they apply. */
function rulesFromAbove(root: string): { prefix: string; rules: GitignoreRule[] } {
  let top = root
  while (!existsSync(join(top, '.git'))) {
    if (dirname(top) === top) return { prefix: '', rules: [] }
    top = dirname(top)
  }
  const rules = [...rulesIn(userExcludesFile(), ''), ...rulesIn(join(commonGitDir(top), 'info/exclude'), '')]
  let reached = ''
  for (const name of top === root ? [] : relative(top, root).split(sep)) {
    rules.push(...rulesIn(join(top, reached, '.gitignore'), reached))
    reached = reached ? `${reached}/${name}` : name
    // Whoever opens a folder that the repository around it ignores wants that folder.
    if (isGitIgnored(reached, true, rules)) return { prefix: '', rules: [] }
  }
  return { prefix: reached && `${reached}/`, rules }
}

/** A worktree has a file in the place of `.git`, which leads to the repository. */
function commonGitDir(top: string): string {
  const linked = /^gitdir: (.+)$/m.exec(plainTextOrEmpty(join(top, '.git')))?.[1]
  return linked ? resolve(top, linked, plainTextOrEmpty(resolve(top, linked, 'commondir')).trim()) : join(top, '.git')
}

function userExcludesFile(): string {
  const named = /^\s*excludesfile\s*=\s*"?([^"\r\n]+)/im
    .exec(plainTextOrEmpty(join(homedir(), '.gitconfig')))?.[1]
    ?.trim()
  return (
    named?.replace(/^~/, homedir()) ?? join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'git/ignore')
  )
}

const rulesIn = (file: string, baseRel: string) => parseGitignoreLines(plainTextOrEmpty(file), baseRel)
