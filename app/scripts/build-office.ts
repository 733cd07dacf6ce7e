// Bundles the command for documents with its libraries, so that it runs wherever the program does, and offline.
import { copyFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { isUnchangedSince, rememberSources, sourcesIn } from './build-stamp.ts'

const folder = path.join(APP_ROOT, 'build/office')
const stamp = path.join(APP_ROOT, 'build/office.json')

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
    external: ['sharp', 'playwright-core'], // the program itself has them
    banner: { js: "const require = process.getBuiltinModule('node:module').createRequire(import.meta.url)" },
    minify: true,
    lineLimit: 120,
    legalComments: 'none', // the licences are shipped as files
    metafile: true,
    logLevel: 'warning',
  })
  // The reader of PDFs looks for it beside the script.
  copyFileSync(createRequire(import.meta.url).resolve('@embedpdf/pdfium/pdfium.wasm'), path.join(folder, 'pdfium.wasm'))
  rememberSources(stamp, metafile, import.meta.filename)
}
