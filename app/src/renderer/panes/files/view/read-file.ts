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

/** Null when the file can't be asked. */
export async function statArtifactFile(filePath: string) {
  return gatewayCall('fs.stat', await artifactRpcParams({ filePath })).catch(() => null)
}
