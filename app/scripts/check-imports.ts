// Who may import whom in app/src. The path is the rule: a layer imports itself and the layers below it.
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { type Import, readImports } from './read-imports.ts'

// From the top down. Folders of one row stand side by side and know nothing of each other.
const LAYERS = [['main', 'headless'], ['entrances'], ['bridge'], ['agent'], ['gateway'], ['services'], ['foundation']]
/** They run by themselves, on what all layers stand on. */
const PROGRAMS = ['zolvar-core', 'mcp-postgres']
const rankOf = (layer: string) => LAYERS.findIndex((row) => row.includes(layer))
const layerOf = (file: string) => file.split('/')[0]!

const src = path.resolve(import.meta.dirname, '../src')
const importsOf = new Map<string, Import[]>()
for (const found of globSync('**/*.ts', { cwd: src })) {
  const file = found.replaceAll(path.sep, '/')
  importsOf.set(file, readImports(file, readFileSync(path.join(src, file), 'utf8')))
}

function mayImport(file: string, { target, kind }: Import) {
  const [from, to] = [layerOf(file), layerOf(target)]
  if (file.startsWith('foundation/base/')) return target.startsWith('foundation/base/')
  if (from === to) return true
  if (PROGRAMS.includes(from)) return to === 'foundation'
  if (from === 'renderer') return rankOf(to) > 0
  // The table of channels describes what the layers answer, and is loaded into every page: it takes only their types.
  if (from === 'bridge' && to !== 'foundation') return kind === 'type' && rankOf(to) > 0
  return rankOf(from) < rankOf(to)
}

const faults = new Set<string>()
for (const [file, imports] of importsOf) {
  if (!['renderer', ...PROGRAMS, ...LAYERS.flat()].includes(layerOf(file))) faults.add(`${file} lies in no layer`)
  for (const entry of imports)
    if (!entry.isPackage && !mayImport(file, entry)) faults.add(`${file} must not import ${entry.target}`)
}

// What a page loads, directly or not, must run without Node.js. The map grows while it is walked.
const pageFiles = [...importsOf.keys()].filter((file) => /^(renderer|bridge)\/|\.page\.ts$/.test(file))
const loadedBy = new Map(pageFiles.map((file) => [file, file]))
for (const [file, page] of loadedBy)
  for (const { target, isPackage, kind } of importsOf.get(file) ?? []) {
    if (kind === 'type') continue
    if (target.startsWith('node:')) faults.add(`${page} is page code and loads ${target} through ${file}`)
    if (!isPackage && !loadedBy.has(target)) loadedBy.set(target, page)
  }

// Pages may import in a circle: none of their modules uses an import while it loads.
const finished = new Set<string>()
function findCircles(file: string, trail: string[]) {
  if (finished.has(file) || layerOf(file) === 'renderer') return
  if (trail.includes(file)) {
    faults.add(`circle: ${[...trail.slice(trail.indexOf(file)), file].join(' → ')}`)
    return
  }
  for (const { target, kind } of importsOf.get(file) ?? []) if (kind === 'static') findCircles(target, [...trail, file])
  finished.add(file)
}
for (const file of importsOf.keys()) findCircles(file, [])

for (const fault of faults) console.error(fault)
process.exitCode = faults.size ? 1 : 0
