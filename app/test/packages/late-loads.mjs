// Copied into an installed program's `app` folder and run there: loads what the program loads only at first use.
import { readFileSync } from 'node:fs'
import { resolveTsServerPath } from './src/services/lsp/language-registry.ts'
import { listBuiltinMcpServers } from './src/services/mcp/config/builtin-servers.ts'
import { resolveBundledMcpLaunch } from './src/services/mcp/packages/bundled-launch.ts'
import { provideRemotePack } from './src/services/remote/pack/local-pack.ts'

for (const name of process.argv.slice(2)) await import(name)
const { default: sharp } = await import('sharp')
const { info } = await sharp(`${import.meta.dirname}/assets/icon.png`)
  .resize(7)
  .jpeg()
  .toBuffer({ resolveWithObject: true })
const [mcpEntry] = resolveBundledMcpLaunch(listBuiltinMcpServers()[0]).args
await provideRemotePack(console.error)

const found = {
  shrunkTo: info.width,
  hasCompiler: Boolean(resolveTsServerPath(import.meta.dirname)),
  mcpServer: readFileSync(mcpEntry, 'utf8'),
}
process.getBuiltinModule('node:fs').writeSync(1, `${JSON.stringify(found)}\n`)
process.exit()
