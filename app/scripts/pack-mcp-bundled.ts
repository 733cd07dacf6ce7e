// Bundles the built-in MCP server into the offline pack, app/build/mcp-bundled, unless it is up to date there. Nothing is
// fetched: it is this project's own, with its packages.
import { copyFileSync, existsSync, mkdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { readJsonFile, writeJsonFile } from '../src/foundation/base/json-file.ts'
import { changedAt } from '../src/foundation/base/run-program.ts'
import { fieldsOf } from '../src/foundation/base/unknown-value.ts'
import { BUILT_PACK_ROOT, PACK_MANIFEST } from '../src/services/mcp/packages/bundled-launch.ts'

const SERVER = 'mcp-postgres'
/** Its parser of SQL, which looks for this file beside the script. */
const PARSER = 'libpg-query.wasm'
const SCRIPT = 'server.cjs'

const folder = path.join(BUILT_PACK_ROOT, SERVER)
/** Beside the folder, which is shipped. */
const stamp = path.join(BUILT_PACK_ROOT, `${SERVER}.json`)

function isCurrent() {
  const sources = Object.entries(fieldsOf(readJsonFile(stamp)))
  const isUnchanged = ([file, time]: [string, unknown]) =>
    existsSync(path.join(APP_ROOT, file)) && changedAt(file) === time
  return sources.length > 0 && existsSync(path.join(folder, PACK_MANIFEST)) && sources.every(isUnchanged)
}

export async function packMcpServer() {
  if (isCurrent()) return
  const { build } = await import('esbuild')
  mkdirSync(folder, { recursive: true })
  const { metafile } = await build({
    absWorkingDir: APP_ROOT,
    entryPoints: [`src/${SERVER}/main.ts`],
    outfile: path.join(folder, SCRIPT),
    bundle: true,
    format: 'cjs',
    platform: 'node',
    external: ['pg-native'], // looked for, and done without
    minify: true,
    lineLimit: 120,
    legalComments: 'none', // the licences are shipped as files
    metafile: true,
    logLevel: 'warning',
  })
  copyFileSync(
    path.join(path.dirname(createRequire(import.meta.url).resolve('libpg-query')), PARSER),
    path.join(folder, PARSER),
  )
  writeJsonFile(path.join(folder, PACK_MANIFEST), { entry: SCRIPT, binary: PARSER })
  const files = [...Object.keys(metafile.inputs), path.relative(APP_ROOT, import.meta.filename)]
  writeJsonFile(stamp, Object.fromEntries(files.map((file) => [file, changedAt(file)])))
}

if (import.meta.main) {
  await packMcpServer()
  console.log(folder)
}
