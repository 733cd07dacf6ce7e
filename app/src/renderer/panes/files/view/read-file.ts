// The panes' one read of a file. Where a path lives, and whether it may be read, is the gateway's decision.
import { fieldsOf } from '../../../../foundation/base/unknown-value.ts'
import { gatewayCall } from '../../../core/gateway.ts'
import { artifactRpcParams } from '../workspace-mapping.ts'

export interface ReadOptions {
  encoding?: 'utf8' | 'base64'
  maxBytes?: number
}

export const readArtifactFileRpc = async (filePath: string, { encoding = 'utf8', maxBytes }: ReadOptions = {}) =>
  gatewayCall('fs.read_file', await artifactRpcParams({ filePath, encoding, maxBytes }))

export const isMissingArtifactReadError = (error: unknown) => fieldsOf(error).code === 'FILE_NOT_FOUND'

/** Whether a text that was read is all that its file holds, so that writing it back loses nothing. */
export async function isExactText(filePath: string, text: string) {
  if (text.includes('\0')) return false
  // The decoder puts this sign for bytes that are no UTF-8, but a file may also hold the sign itself.
  if (!text.includes('\uFFFD')) return true
  const { data } = await readArtifactFileRpc(filePath, { encoding: 'base64' })
  return data === new TextEncoder().encode(text).toBase64()
}

/** Null when the file can't be asked. */
export async function statArtifactFile(filePath: string) {
  return gatewayCall('fs.stat', await artifactRpcParams({ filePath })).catch(() => null)
}
