// Knows nothing of how worktrees are kept: it only asks whether what was there can still be found.
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { runScript } from '../../../fixtures/files/git-repo.ts'

/** By path, the name that git would give the content, and whether it is a link or may be run. */
export type Files = Record<string, { id: string; kind: string }>

export function filesIn(root: string, isLeftOut = (_name: string) => false, folder = ''): Files {
  const files: Files = {}
  for (const name of existsSync(root) ? readdirSync(join(root, folder)) : []) {
    if (name === '.git' || isLeftOut(name)) continue
    const path = join(folder, name)
    const info = lstatSync(join(root, path))
    if (info.isDirectory()) Object.assign(files, filesIn(root, isLeftOut, path))
    else {
      const bytes = info.isFile() ? readFileSync(join(root, path)) : readlinkSync(join(root, path), 'buffer')
      const id = createHash('sha1').update(`blob ${bytes.length}\0`).update(bytes).digest('hex')
      files[path] = { id, kind: info.isFile() ? (info.mode & 0o100 ? 'program' : 'file') : 'link' }
    }
  }
  return files
}

export const userFiles = (root: string) => filesIn(root, (name) => name === '.zolvar')

/** What git ignores in a copy is build output, and no work. */
export const workIn = (copy: string) => filesIn(copy, (name) => name === '.zolvar' || name.endsWith('.log'))

export const copiesOf = (root: string) =>
  runScript(root, 'ls -d .zolvar/worktrees/*/* 2> /dev/null || true')
    .split('\n')
    .filter(Boolean)
    .map((copy) => join(root, copy))

/** All of the user's that no clean-up has any business with. */
export const userState = (root: string, freeBranches = 'zolvar/agent-') => ({
  files: userFiles(root),
  git: runScript(
    root,
    `git rev-parse HEAD; git symbolic-ref -q HEAD || true; git ls-files --stage; cat .git/MERGE_HEAD 2> /dev/null || true
     git for-each-ref | grep -Ev '${freeBranches}'`,
  ),
})

function reachableObjects(root: string): string[] {
  const listing = execFileSync('git', ['rev-list', '--objects', '--all'], { cwd: root, encoding: 'utf8' })
  return listing.split('\n').map((line) => line.slice(0, 40))
}

/** Notes all work that there is now. The answer names what of it is neither in a file nor in a commit that a ref leads to. */
export function watchWork(root: string): () => string[] {
  const places = [[root, userFiles(root)] as const, ...copiesOf(root).map((copy) => [copy, workIn(copy)] as const)]
  const work = places.flatMap(([place, files]) =>
    Object.entries(files).map(([path, { id }]) => [id, join(place, path)]),
  )
  const commits = runScript(root, 'git log --all --format="%H %s"').trim().split('\n')
  work.push(...commits.map((line) => [line.slice(0, 40), line]))
  return () => {
    const found = new Set([...reachableObjects(root), ...Object.values(filesIn(root)).map(({ id }) => id)])
    return work.flatMap(([id = '', name = '']) => (found.has(id) ? [] : [name]))
  }
}
