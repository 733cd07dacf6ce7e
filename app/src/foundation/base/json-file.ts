// JSON files that can be rebuilt: caches and configuration. What must not be lost goes through atomic-file.ts.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

/** The parsed value, or `fallback` for a file that is missing, unreadable or damaged. */
export function readJsonFile(
  filePath: string,
  fallback: unknown = null,
  parse: (text: string) => unknown = JSON.parse,
): unknown {
  try {
    return parse(readFileSync(filePath, 'utf8').replace(/^\uFEFF/, ''))
  } catch {
    return fallback
  }
}

export function writeJsonFile(filePath: string, data: unknown) {
  mkdirSync(dirname(filePath), { recursive: true })
  writeFileSync(filePath, JSON.stringify(data, null, 2))
}
