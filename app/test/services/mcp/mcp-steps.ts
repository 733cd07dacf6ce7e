// All of MCP as the programs assemble it, in a data directory of its own.
import { randomBytes } from 'node:crypto'
import { onTestFinished } from 'vitest'
import { bootMcp } from '../../../src/entrances/mcp-boot.ts'
import { createEncryptor } from '../../../src/foundation/home/secret-storage.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { TINY_SERVER } from '../../fixtures/servers/mcp-programs.ts'

/**
 * Runs the tiny server with the Node that runs the tests, whatever PATH says. Further arguments go
 * to the server.
 */
export const tiny = (...args: string[]) => ({ command: process.execPath, args: [TINY_SERVER, ...args] })

/**
 * Each call gets a fresh directory and key unless given. Passing an earlier result opens the same
 * data like a second program, since the result carries both. The `$&` in the workspace path would
 * be expanded if the path ever served as replacement text in a string replace.
 */
export function startMcp({
  userData = tempDir(),
  key = randomBytes(32) as Buffer | null,
  workspacePath = '/a $& folder',
} = {}) {
  const logged: string[] = []
  const secretStorage = createEncryptor(() => key)
  const log = { warn: (line: string) => void logged.push(line) }
  const mcp = bootMcp({ userData, log, secretStorage, getWorkspacePath: () => workspacePath })
  // Registered at once, so servers are stopped even when a test fails.
  onTestFinished(async () => void (await mcp.stop()))

  /** Adds it and switches it on. */
  function add(id: string, server: object, secrets: object = {}) {
    // The entry must exist before secrets can be attached, and it is switched on last.
    return mcp.manager.apply(() => {
      mcp.store.upsertMcpFromCatalog({ id, name: id, ...server })
      mcp.store.updateMcpServerConfig({ id, ...secrets })
      mcp.store.setMcpServerEnabled({ id })
    })
  }

  async function call(name: string, args: Record<string, unknown> = {}, signal?: AbortSignal) {
    // Listing first connects the servers, so that the tool name is known.
    await mcp.runtime.listAgentTools()
    return mcp.runtime.callAgentTool(name, args, signal)
  }

  /** What the tiny server with this id says of itself. */
  async function about(id: string): Promise<{ version: string; args: string[]; pid: number; cwd: string }> {
    const result = await call(`mcp_${id}__about`)
    // The answer comes either as text under `content` or as the object itself.
    return JSON.parse('content' in result ? String(result.content) : JSON.stringify(result))
  }

  return { ...mcp, userData, key, logged, add, call, about, manage: mcp.manager.applyToolRequest }
}
