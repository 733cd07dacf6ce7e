// Bundles the code editor and its workers for the page's origin: once for each version, since it takes seconds.
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { Metafile, Plugin } from 'esbuild'
import { atomicWriteFileSync } from '../src/foundation/base/atomic-file.ts'
import { PAGE_DIR } from '../src/services/shell/page-files.ts'

const PACKAGE_DIR = path.resolve(import.meta.dirname, '../../node_modules/monaco-editor')
const SOURCES = path.join(PACKAGE_DIR, 'esm/vs')
const OUT_DIR = path.join(PAGE_DIR, 'vendor/editor')
const STAMP = path.join(OUT_DIR, 'stamp.txt')
const COMPONENT = 'index.js'
const MODULES_PER_STAGE = 50

const SCRIPTS = {
  editor: 'in-stages',
  'zh-cn': 'nls/lang/zh-cn.js',
  codicon: 'base/browser/ui/codicons/codicon/codicon.ttf',
  'editor.worker': 'editor/editor.worker.js',
  'ts.worker': 'languages/features/typescript/ts.worker.js',
  'json.worker': 'languages/features/json/json.worker.js',
  'css.worker': 'languages/features/css/css.worker.js',
  'html.worker': 'languages/features/html/html.worker.js',
}

/** The modules in the order in which they run: each after those that it imports. */
function runningOrder({ inputs }: Metafile) {
  const order = new Set<string>()
  const visited = new Set<string>()
  function visit(file: string) {
    if (visited.has(file)) return
    visited.add(file)
    for (const { kind, path } of inputs[file]?.imports ?? []) if (kind === 'import-statement') visit(path)
    if (file.endsWith('.js')) order.add(file)
  }
  visit(COMPONENT)
  return [...order]
}

const PAUSE = 'await new Promise((resolve) => setTimeout(resolve))'

/** Run at once, the component's thousand modules would hold the page for a third of a second. */
function inStages(modules: string[]): Plugin {
  const scripts: Record<string, string> = { 'in-stages': '' }
  for (let at = 0; at < modules.length; at += MODULES_PER_STAGE) {
    const stage = modules.slice(at, at + MODULES_PER_STAGE)
    scripts[`stage:${at}`] = stage.map((file) => `import './${file}'`).join('\n')
    scripts['in-stages'] += `await import('stage:${at}')\n${PAUSE}\n`
  }
  scripts['in-stages'] += `export const monaco = await import('./${COMPONENT}')\n${PAUSE}`
  return {
    name: 'in-stages',
    setup({ onResolve, onLoad }) {
      onResolve({ filter: /^(in-stages|stage:\d+)$/ }, ({ path }) => ({ path, namespace: 'stages' }))
      onLoad({ filter: /./, namespace: 'stages' }, ({ path }) => ({ contents: scripts[path], resolveDir: SOURCES }))
    },
  }
}

/** The page's own sheet declares the font: one that comes with a later sheet makes the browser lay out all text again. */
const withoutFontRule: Plugin = {
  name: 'without-font-rule',
  setup({ onLoad }) {
    onLoad({ filter: /codicon\.css$/ }, ({ path }) => ({
      contents: readFileSync(path, 'utf8').replace(/@font-face\s*\{[^}]*\}/, ''),
      loader: 'css',
    }))
  },
}

export async function buildEditor() {
  const stamp = [path.join(PACKAGE_DIR, 'package.json'), import.meta.filename]
    .map((file) => readFileSync(file, 'utf8'))
    .join('')
  if (existsSync(STAMP) && readFileSync(STAMP, 'utf8') === stamp) return

  const { build } = await import('esbuild')
  const options = {
    absWorkingDir: SOURCES,
    outdir: OUT_DIR,
    bundle: true,
    format: 'esm',
    loader: { '.ttf': 'copy' },
    write: false,
    logLevel: 'silent',
  } as const
  const { metafile } = await build({ ...options, entryPoints: [COMPONENT], metafile: true })
  const plugins = [inStages(runningOrder(metafile)), withoutFontRule]
  const { outputFiles } = await build({ ...options, entryPoints: SCRIPTS, minify: true, plugins })
  mkdirSync(OUT_DIR, { recursive: true })
  for (const file of outputFiles) atomicWriteFileSync(file.path, file.contents)
  atomicWriteFileSync(STAMP, stamp)
}
