// Bundles the code editor and its workers for the page's origin: once for each version, since it takes seconds.
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '../src/foundation/base/atomic-file.ts'
import { PAGE_DIR } from '../src/services/shell/page-files.ts'

const PACKAGE_DIR = path.resolve(import.meta.dirname, '../../node_modules/monaco-editor')
const OUT_DIR = path.join(PAGE_DIR, 'vendor/editor')
const STAMP = path.join(OUT_DIR, 'stamp.txt')

const SCRIPTS = {
  editor: 'index.js',
  'zh-cn': 'nls/lang/zh-cn.js',
  'editor.worker': 'editor/editor.worker.js',
  'ts.worker': 'languages/features/typescript/ts.worker.js',
  'json.worker': 'languages/features/json/json.worker.js',
  'css.worker': 'languages/features/css/css.worker.js',
  'html.worker': 'languages/features/html/html.worker.js',
}

export async function buildEditor() {
  const stamp = [path.join(PACKAGE_DIR, 'package.json'), import.meta.filename]
    .map((file) => readFileSync(file, 'utf8'))
    .join('')
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === stamp) return

  const { build } = await import('esbuild')
  const { outputFiles } = await build({
    absWorkingDir: path.join(PACKAGE_DIR, 'esm/vs'),
    entryPoints: SCRIPTS,
    outdir: OUT_DIR,
    bundle: true,
    format: 'esm',
    minify: true,
    loader: { '.ttf': 'dataurl' },
    write: false,
    logLevel: 'silent',
  })
  mkdirSync(OUT_DIR, { recursive: true })
  for (const file of outputFiles) atomicWriteFileSync(file.path, file.text)
  atomicWriteFileSync(STAMP, stamp)
}
