// Copied into an installed program's `app` folder and run there: loads what the program loads only at first use.
import 'reflect-metadata' // `@peculiar/x509` loads only after it
import { spawnSync } from 'node:child_process'
import { resolveTsServerPath } from './src/services/lsp/language-registry.ts'
import { listBuiltinMcpServers } from './src/services/mcp/config/builtin-servers.ts'
import { resolveBundledMcpLaunch } from './src/services/mcp/packages/bundled-launch.ts'
import { provideRemotePack } from './src/services/remote/pack/local-pack.ts'

// The arguments are package names. One that cannot be loaded ends the script here, before it
// reports anything.
for (const name of process.argv.slice(2)) await import(name)
const { default: sharp } = await import('sharp')
const { info } = await sharp(`${import.meta.dirname}/assets/icon.png`)
  .resize(7)
  .jpeg()
  .toBuffer({ resolveWithObject: true })
const { command, args } = resolveBundledMcpLaunch(listBuiltinMcpServers()[0])
const clientInfo = { name: 'test', version: '1' }
const requests = [
  { id: 1, method: 'initialize', params: { protocolVersion: '2025-06-18', capabilities: {}, clientInfo } },
  { method: 'notifications/initialized' },
  { id: 2, method: 'tools/call', params: { name: 'query', arguments: { sql: 'DELETE FROM t' } } },
]
/**
 * One JSON message per line, as MCP expects over stdio. The notification has no `id` and gets no
 * answer.
 */
const input = requests.map((request) => `${JSON.stringify({ jsonrpc: '2.0', ...request })}\n`).join('')
const env = { ...process.env, DATABASE_URL: 'postgresql://h/d' }
/**
 * Closes the server's input after the last message and waits for its end, so all its output is
 * there to search.
 */
const mcp = spawnSync(command, args, { input, env, encoding: 'utf8' })
await provideRemotePack(console.error)

const found = {
  shrunkTo: info.width,
  hasCompiler: Boolean(resolveTsServerPath(import.meta.dirname)),
  refusesWrites: mcp.stdout.includes('只读服务只执行'),
}
// A synchronous write is complete before `process.exit`, which waits for nothing. The report must
// stay the last line of output, because the caller parses that one alone.
process.getBuiltinModule('node:fs').writeSync(1, `${JSON.stringify(found)}\n`)
process.exit()
