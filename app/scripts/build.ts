// Makes what the program needs under app/build: the launcher of the core, the programs' bundles, the pages, the code
// editor, the command for documents and the built-in MCP server.
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { buildEditor } from './build-editor.ts'
import { buildOffice } from './build-office.ts'
import { buildPages } from './build-pages.ts'
import { buildPrograms } from './build-programs.ts'
import { packMcpServer } from './pack-mcp-bundled.ts'

const app = path.resolve(import.meta.dirname, '..')

function writeIfChanged(file: string, content: string, mode: number) {
  if (existsSync(file) && readFileSync(file, 'utf8') === content) return
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content)
  chmodSync(file, mode)
}

function buildCoreLauncher() {
  const runner = path.join(app, 'src/foundation/base/run-program.ts')
  const quote = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`
  // Without the cache, loading the compiler that strips the types doubles the time to the first answer.
  const cache = quote(path.join(app, 'build/compile-cache'))
  const script = `#!/bin/sh\nexport NODE_COMPILE_CACHE=${cache}\nexec ${quote(process.execPath)} ${quote(runner)} zolvar-core/main.ts "$@"\n`
  writeIfChanged(path.join(app, 'build/zolvar-core/zolvar-core'), script, 0o755)
}

if (process.platform !== 'win32') buildCoreLauncher() // there the host runs the core's script itself
await Promise.all([buildPrograms(), buildPages(), buildEditor(), buildOffice(), packMcpServer()])
