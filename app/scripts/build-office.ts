// Bundles the command for documents with its libraries, so that it runs wherever the program does, and offline.
import { copyFileSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Plugin } from 'esbuild'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { isUnchangedSince, rememberSources, sourcesIn } from './build-stamp.ts'

const folder = path.join(APP_ROOT, 'build/office')
const stamp = path.join(APP_ROOT, 'build/office.json')

const engineFunctions = fileURLToPath(
  new URL('runtime/function-registry.js', import.meta.resolve('@cj-tech-master/excelts/formula')),
)

const sourceOf = (name: string) => JSON.stringify(path.join(APP_ROOT, 'src/services/office/excel', name))

/** What the engine is to do otherwise, in which of its files: a text there, and what replaces it. */
const ENGINE_CHANGES: Record<string, [text: string, replacement: string][]> = {
  // It takes no text for a time, a date or an amount, and 0.1+0.2 for more than 0.3: Excel has 15 digits. To whoever asks
  // about a table, a cell is the text that it shows: LEFT(A2,7) of a date is its month, and `3503` is found as a number.
  'runtime/values.js': [
    ['export var RVKind;', `import { readCellText } from ${sourceOf('cell-text.ts')};\n$&`],
    ['raw.trim()', 'String(readCellText(raw).value).trim()'],
    ['function toStringRV(v) {', '$& if (v.text) return v.text;'],
    [
      'function scalarEquals(a, b) {',
      '$& if (a.text && a.kind === 1 && b.kind === 2) return a.text === b.value || a.value === Number(b.value);',
    ],
    ['a.value - b.value', 'a.value.toPrecision(15) - b.value.toPrecision(15)'],
  ],
  'runtime/evaluator.js': [
    [
      'function compareScalars(left, right, op) {',
      `import { haveOrder } from ${sourceOf('functions.ts')};
      $& if (op !== '=' && op !== '<>' && !haveOrder(left, right)) return false;`,
    ],
  ],
  // Where a cell shows `8*5`, that is no pattern.
  'functions/lookup.js': [
    ['hasUnescapedWildcard(lookupStr)', '$& && !args[1].rows.flat().some(({ text }) => text === lookupStr)'],
  ],
  // Headings of a table may differ by their blanks alone.
  'syntax/tokenizer.js': [['value: result.trim()', 'value: result']],
}

const engineAsExcel: Plugin = {
  name: 'engine-as-excel',
  setup({ onLoad }) {
    for (const [file, changes] of Object.entries(ENGINE_CHANGES))
      onLoad({ filter: new RegExp(`formula/${file}$`.replaceAll('/', String.raw`[\\/]`)) }, ({ path }) => ({
        contents: changes.reduce(
          (source, [text, replacement]) => {
            if (!source.includes(text)) throw new Error(`${path} no longer has: ${text}`)
            return source.replaceAll(text, replacement)
          },
          readFileSync(path, 'utf8'),
        ),
      }))
  },
}

/** Whose licences travel along. By their folders below `node_modules`. */
export const packagesInOffice = () =>
  sourcesIn(stamp).flatMap((file) => /node_modules\/((?:.*node_modules\/)?(?:@[^/]+\/)?[^/]+)/.exec(file)?.[1] ?? [])

export async function buildOffice() {
  if (isUnchangedSince(stamp)) return
  const { build } = await import('esbuild')
  rmSync(folder, { recursive: true, force: true })
  const { metafile } = await build({
    absWorkingDir: APP_ROOT,
    entryPoints: { office: 'src/services/office/main.ts' },
    outdir: folder,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    splitting: true, // reading a table must not load what makes slides
    format: 'esm',
    platform: 'node',
    alias: { '@cj-tech-master/excelts/functions': engineFunctions },
    plugins: [engineAsExcel],
    external: ['sharp', 'playwright-core'], // the program itself has them
    banner: { js: "const require = process.getBuiltinModule('node:module').createRequire(import.meta.url)" },
    minify: true,
    lineLimit: 120,
    legalComments: 'none', // the licences are shipped as files
    metafile: true,
    logLevel: 'warning',
  })
  // PDFs are read with the one and printed with the other.
  for (const file of ['@embedpdf/pdfium/pdfium.wasm', 'temml/dist/Temml-Local.css'])
    copyFileSync(createRequire(import.meta.url).resolve(file), path.join(folder, path.basename(file)))
  rememberSources(stamp, metafile, import.meta.filename)
}
