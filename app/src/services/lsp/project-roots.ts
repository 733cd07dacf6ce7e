// Which tools a folder is set up for, and which project a file belongs to, both by marker files.

import { dirname, join } from 'node:path'
import { foldersUpFrom } from '../../foundation/base/folders-up-from.ts'
import { isFile } from '../../foundation/base/is-file.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { plainTextOrEmpty } from '../../foundation/base/plain-file.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import type { ScanEngine } from './checkers/findings.ts'
import type { ServerKey } from './language-registry.ts'
import { isUnderRoot } from './paths.ts'

/**
 * Looks for configuration on disk to tell which tools apply to a folder and where a file's project
 * begins. One table holds the markers of each tool: file names first, then entries inside
 * `pyproject.toml` or `package.json`. The search for a project root climbs from the file and puts
 * the same test to each folder, so both answers rest on one table.
 */
const MAX_FOLDERS = 24

/**
 * `withEndings('eslint.config', 'js mjs cjs')` gives `eslint.config.js`, `eslint.config.mjs` and
 * `eslint.config.cjs`.
 */
const withEndings = (stem: string, endings: string) => endings.split(' ').map((ending) => `${stem}.${ending}`)

const MARKERS: Record<ScanEngine, { files: string[]; also?(folder: string): boolean }> = {
  tsc: { files: ['tsconfig.json', 'jsconfig.json'] },
  pyright: { files: ['pyrightconfig.json'], also: (folder) => pyprojectHas(folder, '[tool.pyright]') },
  eslint: {
    files: [
      ...withEndings('eslint.config', 'js mjs cjs'),
      ...withEndings('.eslintrc', 'js cjs json yaml yml'),
      '.eslintrc',
    ],
    also: (folder) => manifestHas(folder, 'eslintConfig', ['eslint', '@eslint/js']),
  },
  ruff: { files: ['ruff.toml', '.ruff.toml'], also: (folder) => pyprojectHas(folder, '[tool.ruff]') },
  prettier: {
    files: [
      '.prettierrc',
      ...withEndings('.prettierrc', 'json js cjs yaml yml'),
      ...withEndings('prettier.config', 'js cjs mjs'),
    ],
    also: (folder) => manifestHas(folder, 'prettier', ['prettier']),
  },
}

function pyprojectHas(folder: string, header: string): boolean {
  // Searches the lowercased text without parsing it, so `header` has to be passed in lower case
  // and with its brackets.
  return plainTextOrEmpty(join(folder, 'pyproject.toml')).toLowerCase().includes(header)
}

function manifestHas(folder: string, field: string, packages: string[]): boolean {
  const manifest = fieldsOf(readJsonFile(join(folder, 'package.json')))
  // Both kinds of dependency count alike. Only the presence of a name matters, so it makes no
  // difference which version wins the merge.
  const needed = { ...fieldsOf(manifest.dependencies), ...fieldsOf(manifest.devDependencies) }
  return Boolean(manifest[field]) || packages.some((name) => needed[name])
}

/** Only the folder itself counts, nothing above or below it. */
export function isSetUpFor(engine: ScanEngine, folder: string): boolean {
  const { files, also } = MARKERS[engine]
  // `also` reads file contents and runs only when no marker file is there. For an engine without
  // it the call gives undefined, which the comparison turns into false.
  return files.some((name) => isFile(join(folder, name))) || also?.(folder) === true
}

/** The nearest folder with the language's configuration, between the file and the workspace root; else that root. */
export function findProjectRoot(absPath: string, workspaceRoot: string, serverKey: ServerKey): string {
  // Only these two servers have an engine with markers; for the others the workspace root is the
  // project.
  const engine = serverKey === 'typescript' ? 'tsc' : serverKey === 'python' ? 'pyright' : null
  if (!engine) return workspaceRoot
  const folders = foldersUpFrom(dirname(absPath), MAX_FOLDERS)
  // Folders above the workspace don't count, even if configured. For `/w/a/src/x.ts` with a
  // `tsconfig.json` in both `/w/a` and `/w`, the result is `/w/a`.
  return folders.find((folder) => isUnderRoot(folder, workspaceRoot) && isSetUpFor(engine, folder)) ?? workspaceRoot
}
