// Builds the offline pack of the built-in MCP servers, by default in app/build/mcp-bundled. It needs the internet.
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join, posix } from 'node:path'
import { readJsonFile, writeJsonFile } from '../src/foundation/base/json-file.ts'
import { fieldsOf, textOf } from '../src/foundation/base/unknown-value.ts'
import { listBuiltinMcpServers } from '../src/services/mcp/config/builtin-servers.ts'
import { BUILT_PACK_ROOT, PACK_MANIFEST } from '../src/services/mcp/packages/bundled-launch.ts'
import { execFileText, npmCommandName } from '../src/services/mcp/packages/exec-file-text.ts'
import { getMcpNpmPackageMeta, type McpPackageMeta } from '../src/services/mcp/packages/npx-launch.ts'

const DOWNLOAD = { timeout: 600_000 }

/** npm checks the package against the registry's digest, and the package its native program against its own list. */
async function fill(dir: string, { name, version }: McpPackageMeta) {
  const install = ['install', '--prefix', dir, '--no-audit', '--no-fund', `${name}@${version}`]
  await execFileText(npmCommandName(), install, DOWNLOAD)
  const home = posix.join('node_modules', name)
  const { bin } = fieldsOf(readJsonFile(join(dir, home, 'package.json')))
  const entry = posix.join(home, typeof bin === 'string' ? bin : textOf(Object.values(fieldsOf(bin))[0]))
  const binary = posix.join(home, 'vendor', name + (process.platform === 'win32' ? '.exe' : ''))
  // Where install scripts are off, the launcher fetches the program at its first start.
  if (!existsSync(join(dir, binary)))
    await execFileText(process.execPath, [join(dir, entry), '--stdio'], DOWNLOAD).catch(console.error)

  const digestOf = (file: string) =>
    createHash('sha256')
      .update(readFileSync(join(dir, file)))
      .digest('hex')
  const sha256 = { entry: digestOf(entry), binary: digestOf(binary) }
  writeJsonFile(join(dir, PACK_MANIFEST), { name, version, entry, binary, sha256 })
}

for (const server of listBuiltinMcpServers()) {
  const meta = getMcpNpmPackageMeta(server)
  if (!server.bundledServer || !meta) continue
  const dir = join(process.argv[2] ?? BUILT_PACK_ROOT, server.bundledServer)
  const draft = `${dir}.draft`
  mkdirSync(draft, { recursive: true })
  try {
    await fill(draft, meta)
    rmSync(dir, { recursive: true, force: true })
    renameSync(draft, dir)
  } finally {
    rmSync(draft, { recursive: true, force: true })
  }
  console.log(`${meta.name}@${meta.version}: ${dir}`)
}
