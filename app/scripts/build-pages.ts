// Builds the page, and the scripts that the shell puts into it.
import { createHash } from 'node:crypto'
import { globSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '../src/foundation/base/atomic-file.ts'
import { readJsonFile } from '../src/foundation/base/json-file.ts'
import { fieldsOf, listOf, messageOf } from '../src/foundation/base/unknown-value.ts'
import { INJECTED_DIR, PAGE_DIR } from '../src/services/shell/page-files.ts'

const src = path.resolve(import.meta.dirname, '../src')
const renderer = path.join(src, 'renderer')
const STAMP = path.join(INJECTED_DIR, '../pages-stamp.json')
const FIRST_SHEETS = ['tokens.css', 'ground.css']

const SCRIPTS = [
  { entry: 'renderer/main.ts', out: path.join(PAGE_DIR, 'page.js'), format: 'esm' },
  { entry: 'renderer/theme-bootstrap.ts', out: path.join(PAGE_DIR, 'theme-bootstrap.js'), format: 'iife' },
  { entry: 'main/bridge-script.page.ts', out: path.join(INJECTED_DIR, 'bridge.js'), format: 'iife' },
  {
    entry: 'services/shell/in-page/shell-world.page.ts',
    out: path.join(INJECTED_DIR, 'shell-world.js'),
    format: 'iife',
  },
] as const

const DOCUMENTS = [
  { entry: 'index.html', out: path.join(PAGE_DIR, 'index.html') },
  { entry: 'trace/preview-frame.html', out: path.join(PAGE_DIR, 'preview-frame.html') },
]

const found = (pattern: string, folder: string) => globSync(pattern, { cwd: folder }).sort()

/** The file with each `<!-- include glob -->` replaced by the files that it names, from the file's own folder. */
export function joinMarkup(file: string): string {
  const folder = path.dirname(file)
  return readFileSync(file, 'utf8').replace(/<!-- include (\S+) -->/g, (_, pattern: string) => {
    return found(pattern, folder)
      .map((name) => joinMarkup(path.join(folder, name)))
      .join('')
  })
}

function joinSheets(): string {
  const sheets = new Set([...FIRST_SHEETS, ...found('**/*.css', renderer)])
  return [...sheets].map((name) => readFileSync(path.join(renderer, name), 'utf8')).join('\n')
}

/** Whole, because a running program or a test may be reading it. */
function write(file: string, content: string) {
  mkdirSync(path.dirname(file), { recursive: true })
  atomicWriteFileSync(file, content)
}

/** Answers the files that went into it. */
async function bundle({ entry, out, format }: (typeof SCRIPTS)[number]): Promise<string[]> {
  const { build } = await import('esbuild')
  const { outputFiles, metafile } = await build({
    absWorkingDir: src,
    entryPoints: [entry],
    format,
    bundle: true,
    charset: 'utf8',
    metafile: true,
    write: false,
    logLevel: 'silent',
  })
  write(out, outputFiles.map(({ text }) => text).join(''))
  return Object.keys(metafile.inputs)
}

/** Changes with every source, and when a result is missing. */
function fingerprint(modules: readonly unknown[]): string {
  const files = [
    import.meta.filename,
    ...[...SCRIPTS, ...DOCUMENTS].map(({ out }) => out),
    ...found('**/*.{css,html}', renderer).map((name) => path.join(renderer, name)),
    ...modules.map((name) => path.join(src, String(name))),
  ]
  const times = files.map((file) => `${file} ${statSync(file, { throwIfNoEntry: false })?.ctimeMs}`)
  return createHash('sha256').update(times.join('\n')).digest('hex')
}

export async function buildPages() {
  const stamp = fieldsOf(readJsonFile(STAMP))
  if (stamp.fingerprint === fingerprint(listOf(stamp.modules))) return
  const results = await Promise.allSettled([
    ...SCRIPTS.map(bundle),
    ...DOCUMENTS.map(async ({ entry, out }) => write(out, joinMarkup(path.join(renderer, entry)))),
    Promise.try(() => write(path.join(PAGE_DIR, 'page.css'), joinSheets())),
  ])
  const failures = results.filter((result) => result.status === 'rejected')
  for (const { reason } of failures) console.error(messageOf(reason))
  if (failures.length) return
  const modules = results.flatMap((result) => (result.status === 'fulfilled' && result.value) || [])
  write(STAMP, JSON.stringify({ modules, fingerprint: fingerprint(modules) }))
}
