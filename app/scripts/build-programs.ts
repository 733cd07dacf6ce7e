// Bundles the programs whose start somebody waits for. `run-program.ts` takes a bundle only while its sources are unchanged.
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Plugin } from 'esbuild'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { atomicWriteFileSync } from '../src/foundation/base/atomic-file.ts'
import {
  type BundleRecord,
  bundleFolderOf,
  bundleRecordOf,
  changedAt,
  currentBundleOf,
} from '../src/foundation/base/run-program.ts'

interface Program {
  entry: string
  /** The hosts come in pieces, which are loaded as they are needed; the others are small. */
  splitting?: true
  /** Runs before any piece is loaded. */
  start?: string
}

export const PROGRAMS: Program[] = [
  { entry: 'main/main-entry.ts', splitting: true },
  { entry: 'headless/launch.ts' },
  { entry: 'headless/main.ts', splitting: true, start: 'headless/commands.ts' },
  { entry: 'zolvar-core/main.ts' },
]
/** A program that is still running loads further pieces of the bundle that it was started from. */
const KEEP_REPLACED_MS = 3 * 24 * 60 * 60_000

const between = (from: string, to: string) => path.relative(from, to).replaceAll(path.sep, '/')

/**
 * An import of a built-in module loads all that the module can offer, and does so when the bundle starts. Asked for by
 * name, it loads what is named, when the module that wants it runs.
 */
function withLeanBuiltins(code: string) {
  const lean = (_: string, names: string, from: string) => {
    const values = names.replace(/\btype \w+,?/g, '').replaceAll(' as ', ': ')
    return /\w/.test(values) ? `const ${values} = process.getBuiltinModule(${from})` : ''
  }
  return code.replace(/^import (\{[^}]*\}|\w+) from ('node:[^']+')/gm, lean)
}

/** A module finds files from the place of its source, also when it runs in a bundle. */
function readSources({ entry, start }: Program, outdir: string): Plugin {
  function rewrite(file: string) {
    const place = (to: string) => JSON.stringify(`/${between(outdir, to)}`)
    const pathTo = (to: string) => `process.getBuiltinModule('node:path').join(import.meta.dirname, ${place(to)})`
    const values: Record<string, string> = {
      url: `new URL('.' + ${place(file)}, import.meta.url).href`,
      dirname: pathTo(path.dirname(file)),
      filename: pathTo(file),
      main: file === path.join(APP_ROOT, 'src', entry) ? 'import.meta.main' : 'false',
    }
    const code = readFileSync(file, 'utf8').replace(/import\.meta\.(\w+)/g, (all, name: string) => values[name] ?? all)
    return withLeanBuiltins(code)
  }
  // The bundler makes a file of each set of modules that the same pieces share. A piece that imports the start, which has
  // long run by then, shares all of it: so the start is one file to load, and not thirty.
  const startAgain = start ? `\nimport ${JSON.stringify(path.join(APP_ROOT, 'src', start))}` : ''
  return {
    name: 'read-sources',
    setup({ onResolve, onLoad }) {
      onResolve({ filter: /^\..*\.ts$/ }, ({ kind, resolveDir, path: to }) =>
        kind === 'dynamic-import' ? { path: path.join(resolveDir, to), pluginData: startAgain } : null,
      )
      onLoad({ filter: /\.ts$/ }, ({ path: file, pluginData: more = '' }) => ({
        contents: rewrite(file) + more,
        loader: 'ts',
      }))
    },
  }
}

/**
 * The bundler leaves other characters in regular expressions. A single one would double the memory of its whole text, and
 * the time to read it. In a `String.raw` they stand for one as well, or this would change what it says.
 */
const inAscii = (code: string) =>
  code.replace(/[^\0-\x7f]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`)

/** Each build has a folder that is named after its time. */
function removeReplaced(folder: string) {
  const times = readdirSync(folder).map(Number).filter(Boolean)
  const inUseSince = Math.max(...times.filter((time) => time < Date.now() - KEEP_REPLACED_MS))
  for (const time of times) if (time < inUseSince) rmSync(`${folder}/${time}`, { recursive: true, force: true })
}

async function buildProgram(program: Program) {
  const { entry, splitting } = program
  if (currentBundleOf(entry)) return
  const startedAt = Date.now()
  const outdir = path.join(bundleFolderOf(entry), String(startedAt))
  const { build } = await import('esbuild')
  const { outputFiles, metafile } = await build({
    absWorkingDir: APP_ROOT,
    entryPoints: { main: `src/${entry}` },
    outdir,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    splitting,
    format: 'esm',
    platform: 'node',
    packages: 'external',
    plugins: [readSources(program, outdir)],
    // Less to read and to compile. Names stay, and lines stay short, so that a stack still tells where it failed.
    minifyWhitespace: true,
    minifySyntax: true,
    lineLimit: 120,
    metafile: true,
    write: false,
    logLevel: 'silent',
  })
  mkdirSync(outdir, { recursive: true })
  for (const file of outputFiles) writeFileSync(file.path, inAscii(file.text))
  const files = [...Object.keys(metafile.inputs), between(APP_ROOT, import.meta.filename)]
  const sources: BundleRecord['sources'] = files.map((file) => [file, changedAt(file)])
  if (sources.some(([, time]) => time >= startedAt)) return // edited meanwhile: the bundle may hold either text
  const record: BundleRecord = { bundle: between(APP_ROOT, path.join(outdir, 'main.mjs')), sources }
  atomicWriteFileSync(bundleRecordOf(entry), JSON.stringify(record))
  removeReplaced(bundleFolderOf(entry))
}

export const buildPrograms = () => Promise.all(PROGRAMS.map(buildProgram))
