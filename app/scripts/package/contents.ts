// What a package holds, as a table that is put together first and written out once.
import * as fs from 'node:fs'
import { dirname, join, relative } from 'node:path'

export type Item = { from: string } | { data: string | Uint8Array; executable?: boolean }

/** By the path inside the package. */
export type Contents = Map<string, Item>

/** What every kind of package is built to. */
export interface Order {
  out: string
  scratch: string
  quick: boolean
}

export const moved = (folder: string, contents: Contents): Contents =>
  new Map([...contents].map(([path, item]) => [join(folder, path), item]))

/** Links are left out. */
export function filesIn(folder: string, leaveOut?: RegExp): Contents {
  const files = fs.readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const paths = files.map(({ parentPath, name }) => relative(folder, join(parentPath, name))).sort()
  return new Map(paths.filter((path) => !leaveOut?.test(path)).map((path) => [path, { from: join(folder, path) }]))
}

const sizeOf = (item: Item) => ('from' in item ? fs.statSync(item.from).size : Buffer.byteLength(item.data))

export const bytesIn = (contents: Iterable<[string, Item]>) =>
  [...contents].reduce((sum, [, item]) => sum + sizeOf(item), 0)

export function writeContents(root: string, contents: Contents) {
  for (const [path, item] of contents) {
    const file = join(root, path)
    fs.mkdirSync(dirname(file), { recursive: true })
    if ('from' in item) fs.copyFileSync(item.from, file)
    else fs.writeFileSync(file, item.data)
    const executable = 'from' in item ? fs.statSync(item.from).mode & 0o100 : item.executable
    fs.chmodSync(file, executable ? 0o755 : 0o644)
  }
}
