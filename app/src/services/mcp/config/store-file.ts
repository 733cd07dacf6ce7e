// The file `mcp.json`. People edit it by hand, so whatever it holds is read without a failure.

import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../../foundation/base/atomic-file.ts'
import { isDamagedRecord, readJsonFile } from '../../../foundation/base/json-file.ts'
import { fieldsOf, isRecord, listOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { damagedCopyPath } from '../../../foundation/home/damaged-file.ts'
import { readHandWrittenFile } from '../../../foundation/home/hand-written-file.ts'
import { MCP_SERVERS_FILE } from '../../../foundation/home/user-data-dir.ts'
import type { McpServerConfig } from './server-config.ts'

export type McpServerOverride = Partial<McpServerConfig>

export interface McpStoreDocument {
  /** The user's own choices; they hold over a server's default. */
  enabled: Map<string, boolean>
  custom: McpServerConfig[]
  /** Ids of built-in servers. */
  removed: Set<string>
  /** Laid over built-in servers. */
  overrides: Map<string, McpServerOverride>
}

const entriesOf = <T>(raw: unknown, read: (value: unknown) => T) =>
  new Map(Object.entries(fieldsOf(raw)).map(([id, value]) => [id, read(value)]))

/** Fields that we don't know are kept. */
function fieldsOfServer(raw: unknown): McpServerOverride {
  const fields = fieldsOf(raw)
  return { ...fields, ...('args' in fields && { args: listOf(fields.args).map(textOf) }) }
}

export function loadMcpStore(userDataPath: string): McpStoreDocument {
  const { enabled, custom, removed, overrides } = fieldsOf(readHandWrittenFile(join(userDataPath, MCP_SERVERS_FILE)))
  return {
    enabled: entriesOf(enabled, (value) => value !== false),
    custom: listOf(custom)
      .filter(isRecord)
      .map((raw) => ({ ...fieldsOfServer(raw), id: textOf(raw.id), name: textOf(raw.name) })),
    removed: new Set(listOf(removed).map(textOf)),
    overrides: entriesOf(overrides, fieldsOfServer),
  }
}

export function saveMcpStore(userDataPath: string, { enabled, custom, removed, overrides }: McpStoreDocument) {
  const path = join(userDataPath, MCP_SERVERS_FILE)
  const stored = {
    version: 1,
    enabled: Object.fromEntries(enabled),
    custom,
    removed: [...removed],
    overrides: Object.fromEntries(overrides),
  }
  // One stray comma must not cost the user all servers, nor a wrong name the block that was pasted under it.
  if (isDamagedRecord(path) || holdsMore(fieldsOf(readJsonFile(path)), stored)) renameSync(path, damagedCopyPath(path))
  atomicWriteFileSync(path, JSON.stringify(stored, null, 2))
}

/** Under another name, or in another shape than it is read. */
const holdsMore = (written: Record<string, unknown>, stored: Record<string, unknown>) =>
  Object.entries(written).some(
    ([name, value]) => typeof value !== typeof stored[name] || (Array.isArray(value) && !Array.isArray(stored[name])),
  )
