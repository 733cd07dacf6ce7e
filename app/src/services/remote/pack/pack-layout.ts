// What the agent pack holds, the folder that is uploaded to SSH hosts, and whether the one on this machine is complete.
// Its program files lie as under `src/`; the packing step derives their list and writes it into the manifest.
import { createHash, hash } from 'node:crypto'
import { readdir, readFile, stat } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { isFile } from '../../../foundation/base/is-file.ts'
import { readJsonFile } from '../../../foundation/base/json-file.ts'
import { fieldsOf, listOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { REMOTE_PACK_CORE_REL } from '../../../foundation/core-client/core-bridge-path.ts'

export const RUNTIME_NAME = 'Node.js'
export const PACK_COMMAND = 'npm run pack:remote'

export const REMOTE_PACK_RUNTIME_REL = 'bin/node'
/** Starts it on a host. */
export const REMOTE_PACK_STARTER_REL = 'bin/run'
/** A library that many servers lack. */
export const REMOTE_PACK_LIBRARY_DIR = 'lib'
export const REMOTE_PACK_ENTRY_REL = 'services/remote/daemon/run-cli.ts'
export const REMOTE_PACK_HOST_REL = 'services/remote/daemon/minimal-gateway-host.ts'
export const REMOTE_PACK_MANIFEST_REL = 'manifest.json'
const REMOTE_PACK_EXEC_RELS = [
  REMOTE_PACK_RUNTIME_REL,
  REMOTE_PACK_STARTER_REL,
  REMOTE_PACK_CORE_REL,
  REMOTE_PACK_ENTRY_REL,
]

export interface PackManifest {
  runtimeVersion: string
  /** Of everything that the pack was made from. */
  sourceHash: string
  /** What the daemon can't run without. The core is not among it: without that only the index is missing. */
  required: string[]
}

export interface PackFileEntry {
  abs: string
  /** Relative to the pack's root, with `/`. */
  rel: string
}

/** Only the archive says what is executable: the desktop's file system may not know. */
export const remotePackTarMode = (rel: string) => (REMOTE_PACK_EXEC_RELS.includes(rel) ? 0o755 : 0o644)

/** Null when there is none that can be read. */
function readPackManifest(packRoot: string): PackManifest | null {
  const { runtimeVersion, sourceHash, required } = fieldsOf(readJsonFile(join(packRoot, REMOTE_PACK_MANIFEST_REL)))
  const files = listOf(required).map(textOf)
  if (!files.length) return null
  return { runtimeVersion: textOf(runtimeVersion), sourceHash: textOf(sourceHash), required: files }
}

/** What is hashed and what is archived: the same files in the same order. */
export async function walkPackFiles(packRoot: string): Promise<PackFileEntry[]> {
  const entries = await readdir(packRoot, { recursive: true, withFileTypes: true })
  return entries
    .filter((entry) => !entry.isDirectory())
    .map(({ parentPath, name }) => join(parentPath, name))
    .map((abs) => ({ abs, rel: relative(packRoot, abs).replaceAll('\\', '/') }))
    .sort((a, b) => (a.rel < b.rel ? -1 : 1))
}

let packContentHashCache = { key: '', hash: '' }

/** Asked for at every switch to a session on a host, so the files are read only when a size or a time has changed. */
export async function computePackContentHash(packRoot: string): Promise<string> {
  // Desktops that have the same pack may hold different builds of the library, or none: no reason to send it anew.
  const files = (await walkPackFiles(packRoot)).filter(({ rel }) => !rel.startsWith(`${REMOTE_PACK_LIBRARY_DIR}/`))
  const facts = await Promise.all(files.map(({ abs }) => stat(abs)))
  const key = JSON.stringify([packRoot, files, facts.map(({ size, mtimeMs }) => [size, mtimeMs])])
  if (packContentHashCache.key === key) return packContentHashCache.hash

  const whole = createHash('sha256')
  for (const [at, { abs, rel }] of files.entries()) {
    // Reading the runtime would cost more than the rest of a connect. The manifest names its version, and the host tries it.
    const digest = rel === REMOTE_PACK_RUNTIME_REL ? facts[at]?.size : hash('sha256', await readFile(abs))
    whole.update(`${rel}\0${digest}\n`)
  }
  packContentHashCache = { key, hash: whole.digest('hex') }
  return packContentHashCache.hash
}

/** `missing` keeps the order of the required files. */
export function inspectRemotePack(packRoot: string) {
  const manifest = readPackManifest(packRoot)
  const missing = manifest
    ? manifest.required.filter((rel) => !isFile(join(packRoot, rel)))
    : [REMOTE_PACK_MANIFEST_REL]
  return { ok: !missing.length, missing, manifest, detail: missing.length ? `缺少 ${missing.join(', ')}` : '完整' }
}

export const lacksOnlyRuntime = (missing: string[]) => missing.join() === REMOTE_PACK_RUNTIME_REL

/** An unusable pack fails here, not after its upload. */
export function assertRemotePackReady(packRoot: string): PackManifest {
  const { ok, missing, manifest, detail } = inspectRemotePack(packRoot)
  if (!manifest)
    throw codedError(
      'REMOTE_GATEWAY_PACK_MISSING',
      `远程 Agent 部署包缺失：请先执行 ${PACK_COMMAND}（npm start 会自动打包）`,
    )
  if (ok) return manifest
  if (lacksOnlyRuntime(missing))
    throw codedError('REMOTE_GATEWAY_PACK_MISSING', `远程 Agent 内置 ${RUNTIME_NAME} 缺失：请重新执行 ${PACK_COMMAND}`)
  throw codedError('REMOTE_GATEWAY_PACK_INCOMPLETE', `远程 Agent 部署包不完整：${detail}。请重新执行 ${PACK_COMMAND}`, {
    missing,
  })
}
