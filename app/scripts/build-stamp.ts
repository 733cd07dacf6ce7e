// Whether a bundle is still that of its sources: the time of each one's last change stands in a file beside the bundle.
import { existsSync } from 'node:fs'
import path from 'node:path'
import type { Metafile } from 'esbuild'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { readJsonFile, writeJsonFile } from '../src/foundation/base/json-file.ts'
import { changedAt } from '../src/foundation/base/run-program.ts'
import { fieldsOf } from '../src/foundation/base/unknown-value.ts'

export function isUnchangedSince(stamp: string) {
  const sources = Object.entries(fieldsOf(readJsonFile(stamp)))
  const isUnchanged = ([file, time]: [string, unknown]) =>
    existsSync(path.join(APP_ROOT, file)) && changedAt(file) === time
  return sources.length > 0 && sources.every(isUnchanged)
}

export const sourcesIn = (stamp: string) => Object.keys(fieldsOf(readJsonFile(stamp)))

export function rememberSources(stamp: string, { inputs }: Metafile, script: string) {
  const files = [...Object.keys(inputs), path.relative(APP_ROOT, script)]
  writeJsonFile(stamp, Object.fromEntries(files.map((file) => [file, changedAt(file)])))
}
