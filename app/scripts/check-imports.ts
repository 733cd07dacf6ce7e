// Who may import whom in app/src. Types are free in every direction.
import { globSync } from 'node:fs'
import path from 'node:path'
import { build } from 'esbuild'
import { PAGE_MODULES } from './page-modules.ts'

// Each row may import from itself and from the rows below it; below them all lies the foundation.
const ROWS = [
  ['main', 'headless'],
  ['plans', 'goals', 'peer', 'mobile', 'channels', 'alive', 'pet'],
  ['agent'],
  [
    'gateway',
    'ssh',
    'remote',
    'git',
    'worktree',
    'undo',
    'terminal',
    'index',
    'browser',
    'computer',
    'lsp',
    'mcp',
    'skills',
  ],
]
// Programs of their own: they import from themselves and from the foundation, and nobody imports from them.
const APART = ['zolvar-core', 'renderer']
const FOUNDATION_FOLDERS = ['.', 'logs', 'workspace', 'net']
// With them belong the rules that the pages run too, and all that those import.
const FOUNDATION_MODULES = [
  // What the agent shares with the services below it.
  'agent/embedding-core-config.ts',
  'agent/host-sidecar.ts',
  'agent/llm-complete.ts',
  'agent/run-cancel.ts',
  'agent/trace-display.ts',
  // How the core reads files, which the gateway does in its own process too.
  'gateway/read-limits.ts',
  'zolvar-core/fs.ts',
]

const src = path.resolve(import.meta.dirname, '../src')
const { metafile } = await build({
  absWorkingDir: src,
  entryPoints: globSync('**/*.ts', { cwd: src }).map((file) => `./${file}`),
  bundle: true,
  packages: 'external',
  platform: 'node',
  format: 'esm',
  metafile: true,
  write: false,
  outdir: 'unused',
})
const importsOf = (file: string) => metafile.inputs[file]!.imports.filter(({ external }) => !external)

const pageCode = new Set<string>(PAGE_MODULES)
for (const file of pageCode) for (const { path } of importsOf(file)) pageCode.add(path) // grows while it is walked

const FOUNDATION = 'foundation'
function placeOf(file: string) {
  const folder = file.includes('/') ? file.split('/')[0]! : '.'
  return FOUNDATION_FOLDERS.includes(folder) || FOUNDATION_MODULES.includes(file) || pageCode.has(file)
    ? FOUNDATION
    : folder
}

function mayImport(from: string, to: string) {
  if (from === to || to === FOUNDATION) return true
  const [upper, lower] = [from, to].map((place) => ROWS.findIndex((row) => row.includes(place)))
  return upper! >= 0 && upper! <= lower!
}

const faults = new Set<string>()
for (const file of Object.keys(metafile.inputs)) {
  const place = placeOf(file)
  if (![FOUNDATION, ...APART, ...ROWS.flat()].includes(place)) faults.add(`${file}: give its folder a row in the table`)
  for (const { path } of importsOf(file))
    if (!mayImport(place, placeOf(path))) faults.add(`${file} must not import ${path}`)
}

// Pages may import in a circle: none of their modules uses an import while it loads.
const finished = new Set<string>()
function findCircles(file: string, trail: string[]) {
  if (finished.has(file) || file.startsWith('renderer/')) return
  if (trail.includes(file)) {
    faults.add(`circle: ${[...trail.slice(trail.indexOf(file)), file].join(' → ')}`)
    return
  }
  for (const { path, kind } of importsOf(file)) if (kind === 'import-statement') findCircles(path, [...trail, file])
  finished.add(file)
}
for (const file of Object.keys(metafile.inputs)) findCircles(file, [])

for (const fault of faults) console.error(fault)
process.exitCode = faults.size ? 1 : 0
