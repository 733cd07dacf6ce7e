// The files that have changed on disk since the session began: what scripts, screenshots and downloads leave no tool row for.
import { gatewayCall, gwState } from '../../core/gateway.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { activeViewSessionWorkspacePath } from '../../sessions/session-workspace.ts'
import { artifactsWorkspaceRoot } from '../files/store/listing-cache.ts'
import { getArtifactBucket, type SessionArtifact } from '../files/store/session-artifacts.ts'
import { artifactRpcParams } from '../files/workspace-mapping.ts'

const PRODUCTS_SCAN_MIN_INTERVAL_MS = 6000
const PRODUCTS_SCAN_LIMIT = 200
const PRODUCTS_SCAN_MAX_DEPTH = 4

interface Scan {
  identity: string
  files: SessionArtifact[]
  /** Infinite while it runs. */
  endedAt: number
}

/** A result that comes late goes into the record of its own scan, which nobody reads any more. */
let scan: Scan | null = null

export const productWorkspaceRoot = () => activeViewSessionWorkspacePath ?? artifactsWorkspaceRoot

const productsScanIdentity = () => `${productWorkspaceRoot()}#${currentSessionId}`

const presentScan = () => (scan?.identity === productsScanIdentity() ? scan : null)

export const productsScanFiles = () => presentScan()?.files ?? []

export function resetProductsScan() {
  scan = null
}

/** The next refresh scans at once. The rows stay until then. */
export function expireProductsScan() {
  scan &&= { ...scan, endedAt: 0 }
}

/** Answers whether it has scanned. */
export async function refreshProductsScan() {
  const dirPath = productWorkspaceRoot() ?? '' // without a workspace the gateway takes the default folder
  const last = presentScan()
  if (!gwState.authed) return false
  if (last && Date.now() - last.endedAt < PRODUCTS_SCAN_MIN_INTERVAL_MS) return false
  const running: Scan = { identity: productsScanIdentity(), files: last?.files ?? [], endedAt: Infinity }
  scan = running
  const window = { limit: PRODUCTS_SCAN_LIMIT, maxDepth: PRODUCTS_SCAN_MAX_DEPTH, sinceMs: getArtifactBucket().sinceTs }
  try {
    const { files } = await gatewayCall('artifact.list_files', await artifactRpcParams({ dirPath, ...window }))
    running.files = files.map(({ path, mtimeMs }) => ({ path, ts: mtimeMs, diff: null }))
  } catch {
    // The scan only adds to what the trace knows, and the earlier result stays.
  }
  running.endedAt = Date.now()
  return true
}
