// The folder and those above it, the nearest first.
import { dirname } from 'node:path'

export function foldersUpFrom(folder: string, most = Infinity): string[] {
  const parent = dirname(folder)
  return most <= 1 || parent === folder ? [folder] : [folder, ...foldersUpFrom(parent, most - 1)]
}
