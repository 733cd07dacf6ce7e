// Bundles the built-in MCP server into the offline pack, app/build/mcp-bundled, unless it is up to date there. Nothing is
// fetched: it is this project's own, with its packages.
import { copyFileSync, existsSync, mkdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { writeJsonFile } from '../src/foundation/base/json-file.ts'
import { BUILT_PACK_ROOT, PACK_MANIFEST } from '../src/services/mcp/packages/bundled-launch.ts'
import { isUnchangedSince, rememberSources } from './build-stamp.ts'

const SERVER = 'mcp-postgres'
/** Its parser of SQL, which looks for this file beside the script. */
const PARSER = 'libpg-query.wasm'
const SCRIPT = 'server.cjs'

const folder = path.join(BUILT_PACK_ROOT, SERVER)
/** Beside the folder, which is shipped. */
const stamp = path.join(BUILT_PACK_ROOT, `${SERVER}.json`)

export async function packMcpServer() {
  if (existsSync(path.join(folder, PACK_MANIFEST)) && isUnchangedSince(stamp)) return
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
  rememberSources(stamp, metafile, import.meta.filename)
}

if (import.meta.main) {
  await packMcpServer()
  console.log(folder)
}
