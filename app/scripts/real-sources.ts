// Real source files to measure with, taken from the installed packages.
import { cpSync, globSync, statSync } from 'node:fs'
import path from 'node:path'
import { shouldSkipDir } from '../src/foundation/workspace/source-files.ts'
import { readSourceText } from '../src/zolvar-core/index/source-text.ts'

const PACKAGES = path.resolve(import.meta.dirname, '../../node_modules')
const LARGEST_BYTES = 100_000

let found: string[] | undefined

function findSources(): string[] {
  const isSource = (file: string) => {
    const facts = statSync(file)
    return facts.isFile() && facts.size < LARGEST_BYTES && 'text' in readSourceText(file)
  }
  return globSync('**/*.{js,mjs,cjs,ts,py,c,h,cc}', { cwd: PACKAGES })
    .sort()
    .filter((file) => isSource(path.join(PACKAGES, file)))
}

/** Evenly from all packages, in folders whose names the index does not pass over. */
export function copySources(root: string, count: number): string[] {
  const all = (found ??= findSources())
  return Array.from({ length: count }, (_, i) => {
    const file = all[Math.floor((i * all.length) / count)]!
    const copy = path.join(root, ...file.split(path.sep).map((name) => (shouldSkipDir(name) ? `_${name}` : name)))
    cpSync(path.join(PACKAGES, file), copy)
    return copy
  })
}
