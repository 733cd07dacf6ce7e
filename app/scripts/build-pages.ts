// Builds the page, and the scripts that the shell puts into it.
import { existsSync, globSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { BuildOptions } from 'esbuild'
import { atomicWriteFileSync } from '../src/foundation/base/atomic-file.ts'
import { readJsonFile } from '../src/foundation/base/json-file.ts'
import { fieldsOf, listOf } from '../src/foundation/base/unknown-value.ts'
import { INJECTED_DIR, PAGE_DIR, PHONE_PAGE_DIR } from '../src/services/shell/page-files.ts'

/**
 * A build runs only when the stamp of the last one no longer matches the sources on disk. It then
 * bundles the scripts, joins markup and sheets, copies libraries and phone assets, and ends by
 * writing a new stamp. That stamp carries the modules that the bundler reported as read, so the
 * next check knows which script sources to look at without bundling anything. Since it is written
 * last, a build that fails partway leaves the old stamp in place, and the next call builds again.
 */
const src = path.resolve(import.meta.dirname, '../src')
const renderer = path.join(src, 'renderer')
const STAMP = path.join(INJECTED_DIR, '../pages-stamp.json')
const FIRST_SHEETS = ['tokens.css', 'ground.css']
/** Folders of pages that are not the window's, and have styles of their own. */
const OTHER_PAGES = ['phone']
const PHONE_ASSETS = path.join(src, '../assets/phone')
/** The oldest that the phone page is written for. What it calls of a newer language stands in older-browsers.ts. */
const PHONE_BROWSERS = { chrome: 100, safari: 15 }

/**
 * The entry is relative to `src`. Whatever stands beside `entry` and `out` is handed to esbuild as
 * it is.
 */
type Script = { entry: string; out: string } & BuildOptions

const SCRIPTS: Script[] = [
  { entry: 'renderer/main.ts', out: path.join(PAGE_DIR, 'page.js'), format: 'esm' },
  { entry: 'renderer/theme-bootstrap.ts', out: path.join(PAGE_DIR, 'theme-bootstrap.js'), format: 'iife' },
  {
    entry: 'renderer/panes/files/preview/document-worker.ts',
    out: path.join(PAGE_DIR, 'document-worker.js'),
    format: 'iife',
  },
  {
    entry: 'renderer/phone/main.ts',
    out: path.join(PHONE_PAGE_DIR, 'page.js'),
    format: 'iife',
    target: Object.entries(PHONE_BROWSERS).map(([name, version]) => name + version),
  },
  { entry: 'renderer/pet-window/main.ts', out: path.join(PAGE_DIR, 'pet.js'), format: 'iife' },
  { entry: 'entrances/pet/pet-bridge-script.page.ts', out: path.join(INJECTED_DIR, 'pet-bridge.js'), format: 'iife' },
  { entry: 'headless/web/shim.page.ts', out: path.join(INJECTED_DIR, 'web-shim.js'), format: 'iife' },
  { entry: 'main/bridge-script.page.ts', out: path.join(INJECTED_DIR, 'bridge.js'), format: 'iife' },
  {
    entry: 'services/shell/in-page/shell-world.page.ts',
    out: path.join(INJECTED_DIR, 'shell-world.js'),
    format: 'iife',
  },
  { entry: 'services/shell/in-page/view-world.page.ts', out: path.join(INJECTED_DIR, 'view-world.js'), format: 'iife' },
  // It travels with every call into the agent's pages.
  {
    entry: 'services/browser/in-page/scripts.page.ts',
    out: path.join(INJECTED_DIR, 'page-scripts.js'),
    format: 'iife',
    globalName: '__zv',
    minify: true,
    supported: { 'template-literal': false }, // on one line: an error in the model's script then names its own line
  },
]

/**
 * Unlike those of the scripts, these entries are relative to the renderer folder.
 */
const DOCUMENTS = [
  { entry: 'index.html', out: path.join(PAGE_DIR, 'index.html') },
  { entry: 'phone/index.html', out: path.join(PHONE_PAGE_DIR, 'index.html') },
  { entry: 'pet-window/index.html', out: path.join(PAGE_DIR, 'pet.html') },
  { entry: 'trace/preview-frame.html', out: path.join(PAGE_DIR, 'preview-frame.html') },
]

/** Libraries that the page loads at first use, as their packages have built them. */
const LIBRARIES = Object.entries({
  'mermaid.min.js': 'mermaid/dist/mermaid.min.js',
  'mammoth.min.js': 'mammoth/mammoth.browser.min.js',
  'xlsx.min.js': '@e965/xlsx/dist/xlsx.full.min.js',
}).map(([name, file]) => ({
  entry: fileURLToPath(import.meta.resolve(file)),
  out: path.join(PAGE_DIR, 'vendor', name),
}))

/**
 * Sorted, because the order decides how sheets and markup are joined, and because the stamp
 * compares such a list as text.
 */
const found = (pattern: string, folder: string) => globSync(pattern, { cwd: folder }).sort()

/** The file with each `<!-- include glob -->` replaced by the files that it names, from the file's own folder. */
export function joinMarkup(file: string): string {
  const folder = path.dirname(file)
  // Included files may include others, relative to their own folders, so a file must never lead
  // back to itself. A pattern that matches nothing leaves an empty place. The replacement is a
  // function, so a `$&` in the markup stays as written.
  return readFileSync(file, 'utf8').replace(/<!-- include (\S+) -->/g, (_, pattern: string) => {
    return found(pattern, folder)
      .map((name) => joinMarkup(path.join(folder, name)))
      .join('')
  })
}

function joinSheets(names: string[]): string {
  // A set keeps the first place of a name that comes twice: `tokens.css` stays in front and is not
  // repeated when the glob finds it too.
  const sheets = new Set([...FIRST_SHEETS, ...names])
  return [...sheets].map((name) => readFileSync(path.join(renderer, name), 'utf8')).join('\n')
}

async function phoneSheet(): Promise<Buffer> {
  const { transform } = await import('lightningcss')
  const code = Buffer.from(joinSheets(found('phone/**/*.css', renderer)))
  // Lightning CSS wants the major version in the third byte: 15 becomes 15 × 65536 = 983040.
  const targets = Object.fromEntries(Object.entries(PHONE_BROWSERS).map(([name, version]) => [name, version << 16]))
  return Buffer.from(transform({ filename: 'styles.css', code, targets }).code)
}

/** Whole, because a running program or a test may be reading it. */
function write(file: string, content: string | Buffer) {
  mkdirSync(path.dirname(file), { recursive: true })
  atomicWriteFileSync(file, content)
}

/** Answers the files that went into it. */
async function bundle({ entry, out, ...options }: Script): Promise<string[]> {
  // Loaded here, so that a call that finds everything up to date doesn't pay for it.
  const { build } = await import('esbuild')
  const { outputFiles, metafile } = await build({
    absWorkingDir: src,
    entryPoints: [entry],
    ...options,
    bundle: true,
    charset: 'utf8',
    metafile: true,
    write: false,
    logLevel: 'silent',
  })
  write(out, outputFiles.map(({ text }) => text).join(''))
  // These paths are relative to `absWorkingDir`, which is why `isUpToDate` joins them to `src`.
  return Object.keys(metafile.inputs)
}

/**
 * A file that is gone counts as changed at infinity, so it is never older than the build. The
 * change time also moves when a file's modification time is set back.
 */
const changedAt = (file: string) => statSync(file, { throwIfNoEntry: false })?.ctimeMs ?? Number.POSITIVE_INFINITY
const markupAndSheets = () => found('**/*.{css,html}', renderer)

function isUpToDate(): boolean {
  const stamp = fieldsOf(readJsonFile(STAMP))
  const sources = [
    import.meta.filename,
    path.join(src, '../../package-lock.json'),
    ...found('*', PHONE_ASSETS).map((name) => path.join(PHONE_ASSETS, name)),
    ...markupAndSheets().map((name) => path.join(renderer, name)),
    ...listOf(stamp.modules).map((name) => path.join(src, String(name))),
  ]
  // The times can't show that a sheet or a markup file was removed, but the list of names can.
  // Without a `startedAt` the comparison is with NaN, which never holds, so the pages are built.
  return (
    String(stamp.markupAndSheets) === String(markupAndSheets()) &&
    sources.every((file) => changedAt(file) < Number(stamp.startedAt)) &&
    [...SCRIPTS, ...DOCUMENTS, ...LIBRARIES].every(({ out }) => existsSync(out))
  )
}

export async function buildPages() {
  if (isUpToDate()) return
  // Taken before anything is read: a source edited during the build is then not older than the
  // stamp, and the next call builds again.
  const startedAt = Date.now()
  const modules = (await Promise.all(SCRIPTS.map(bundle))).flat()
  for (const { entry, out } of DOCUMENTS) write(out, joinMarkup(path.join(renderer, entry)))
  for (const { entry, out } of LIBRARIES) write(out, readFileSync(entry))
  const windowSheets = globSync('**/*.css', { cwd: renderer, exclude: OTHER_PAGES }).sort()
  write(path.join(PAGE_DIR, 'page.css'), joinSheets(windowSheets))
  write(path.join(PHONE_PAGE_DIR, 'styles.css'), await phoneSheet())
  for (const name of found('*', PHONE_ASSETS))
    write(path.join(PHONE_PAGE_DIR, name), readFileSync(path.join(PHONE_ASSETS, name)))
  write(STAMP, JSON.stringify({ startedAt, modules, markupAndSheets: markupAndSheets() }))
}
