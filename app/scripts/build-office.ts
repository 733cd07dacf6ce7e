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

/**
 * The engine takes no text for a time, a date or an amount, and 0.1+0.2 for more than 0.3: Excel compares 15 digits. To
 * whoever asks about a table, a cell is the text that it shows: LEFT(A2,7) of a date is its month.
 */
const valuesAsInExcel: Plugin = {
  name: 'values-as-in-excel',
  setup({ onLoad }) {
    const reader = JSON.stringify(path.join(APP_ROOT, 'src/services/office/excel/cell-text.ts'))
    onLoad({ filter: /formula[\\/]runtime[\\/]values\.js$/ }, ({ path: file }) => ({
      contents: `import { readCellText } from ${reader}
        ${readFileSync(file, 'utf8')
          .replace('raw.trim()', 'String(readCellText(raw).value).trim()')
          .replace('function toStringRV(v) {', '$& if (v.text) return v.text;')
          .replace('a.value - b.value', 'a.value.toPrecision(15) - b.value.toPrecision(15)')}`,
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
    plugins: [valuesAsInExcel],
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
