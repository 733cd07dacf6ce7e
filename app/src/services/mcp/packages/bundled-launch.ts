// Starts a server from the offline pack. A pack that is missing or wrong is a failure: nothing is fetched in its place.
import { isAbsolute, join, resolve, sep } from 'node:path'
import { APP_ROOT, resourcesDir } from '../../../foundation/base/app-root.ts'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { isFile } from '../../../foundation/base/is-file.ts'
import { readJsonFile } from '../../../foundation/base/json-file.ts'
import { isRecord, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { McpServerConfig } from '../config/server-config.ts'

export const BUILT_PACK_ROOT = join(APP_ROOT, 'build', 'mcp-bundled')
export const INSTALLED_PACK_REL = 'mcp/bundled'
export const PACK_MANIFEST = 'manifest.json'

const missing = (message: string) => codedError('BUNDLED_MCP_MISSING', message)

function packRoots(): string[] {
  const resources = resourcesDir()
  return resources ? [join(resources, INSTALLED_PACK_REL), BUILT_PACK_ROOT] : [BUILT_PACK_ROOT]
}

/** Empty for a path that does not lie below the folder. */
function pathInside(dir: string, relativePath: unknown): string {
  const path = resolve(dir, textOf(relativePath))
  return !isAbsolute(textOf(relativePath)) && path.startsWith(dir + sep) ? path : ''
}

/** The first manifest decides. */
function resolveBundledMcpEntry(key: string, roots: readonly string[]): string {
  for (const root of roots) {
    const dir = resolve(root, key)
    const manifest = readJsonFile(join(dir, PACK_MANIFEST))
    if (!isRecord(manifest)) continue
    const entry = pathInside(dir, manifest.entry)
    if (!entry) throw missing(`预装 MCP ${key} 的 manifest.entry 非法或越界：${textOf(manifest.entry)}`)
    if (!isFile(entry)) throw missing(`预装 MCP ${key} 缺少启动入口：${entry}`)
    if (manifest.binary && !isFile(pathInside(dir, manifest.binary)))
      throw missing(
        `预装 MCP ${key} 缺少平台二进制：${textOf(manifest.binary)}\n  该文件应由 npm run pack:mcp-bundled 生成并随安装包分发（${dir}）`,
      )
    return entry
  }
  throw missing(`预装 MCP 入口不存在：${key}`)
}

/** Null for a server that does not come with the program. */
export function resolveBundledMcpLaunch(server: McpServerConfig, roots = packRoots()): McpServerConfig | null {
  const key = trimmed(server.bundledServer)
  return key ? { ...server, command: process.execPath, args: [resolveBundledMcpEntry(key, roots)] } : null
}
