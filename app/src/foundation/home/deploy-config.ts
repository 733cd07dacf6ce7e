// The network endpoints that depend on where the application is deployed, merged from four layers.

import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { APP_ROOT } from '../base/app-root.ts'
import { isRecord } from '../base/unknown-value.ts'
import { zolvarHome } from './agent-home.ts'
import { readHandWrittenFile } from './hand-written-file.ts'

/** An empty text or null in a deploy file switches an endpoint off. */
export interface DeployConfig {
  monitor: { serverUrl?: string | null }
  updates: { primaryUrl?: string | null; fallbackUrl?: string | null; publicKey?: string | null }
}

// There are no public servers: whoever runs some names them in a deploy file.
export const BUILTIN_DEFAULTS = Object.freeze({
  monitor: Object.freeze({ serverUrl: '' }),
  updates: Object.freeze({ primaryUrl: '', fallbackUrl: '' }),
}) satisfies DeployConfig

const MANIFEST = 'package.json'
const SEARCH_DEPTH = 8

type Json = Record<string, unknown>
let cached: { root: string; config: DeployConfig } | undefined

/** Read once for a process; `reload` reads the files and the environment again. */
export function getDeployConfig(options: { repoRoot?: string; reload?: boolean } = {}): DeployConfig {
  const root = options.repoRoot || findApplicationRoot()
  if (cached?.root === root && !options.reload) return cached.config

  let merged: Json = { ...BUILTIN_DEFAULTS }
  for (const file of deployFiles(root)) {
    const layer = readHandWrittenFile(file)
    if (layer) merged = merge(merged, layer)
  }

  const { SERVER_URL, UPDATE_URL, UPDATE_URL_FALLBACK } = process.env
  const config: DeployConfig = {
    ...merged,
    monitor: section(merged.monitor, { serverUrl: SERVER_URL }),
    updates: section(merged.updates, { primaryUrl: UPDATE_URL, fallbackUrl: UPDATE_URL_FALLBACK }),
  }
  cached = { root, config }
  return config
}

/** The later one wins. They say whose updates are installed, and where the monitor reports. */
export function deployFiles(root = findApplicationRoot()): string[] {
  return [join(zolvarHome(), 'deploy.json'), ...(root ? [join(root, 'deploy.local.json')] : [])]
}

function merge(base: unknown, patch: Json): Json {
  const result: Json = isRecord(base) ? { ...base } : {}
  for (const [key, value] of Object.entries(patch)) result[key] = isRecord(value) ? merge(result[key], value) : value
  return result
}

/** Always an object, also when a file put something else in its place. */
function section(value: unknown, environment: Record<string, string | undefined>): Json {
  const result: Json = isRecord(value) ? { ...value } : {}
  for (const [key, text] of Object.entries(environment)) if (text?.trim()) result[key] = text.trim()
  return result
}

function findApplicationRoot() {
  let dir = APP_ROOT
  for (let i = 0; i < SEARCH_DEPTH; i++) {
    if (existsSync(join(dir, MANIFEST))) return dir
    const parent = dirname(dir)
    if (parent === dir) break
    dir = parent
  }
  return ''
}
