// A seekable address for a workspace's audio and video: each range request is one read through the gateway,
// which alone decides what may be read.
import { messageOf } from '../foundation/base/unknown-value.ts'
import { MEDIA_SCHEME, mediaMimeForPath } from '../foundation/workspace/media-types.ts'
import type { LocalGateway } from '../gateway/local-gateway.ts'
import type { ContentRequest, ContentResponse, Shell } from '../services/shell/shell.ts'

export const MEDIA_CHUNK_MAX_BYTES = 8 * 1024 * 1024
const MEDIA_READ_TIMEOUT_MS = 30_000
const NOT_READABLE_RE = /ENOENT|not found|不存在|No such file|EACCES|denied|不允许/i

export type ByteRange = { start: number; end?: number } | { suffix: number }

export interface MediaProtocolDeps {
  gateway: Pick<LocalGateway, 'invokeRpc'>
  log(line: string): void
}

type ReadChunk = (offset: number, maxBytes: number) => Promise<{ bytes: Buffer; size: number }>

export function parseByteRange(header = ''): ByteRange | null {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/i.exec(header.trim()) ?? []
  const [start, end] = [Number(first), Number(last)]
  if (!Number.isFinite(start + end)) return null
  if (!first) return end > 0 ? { suffix: end } : null
  if (!last) return { start }
  return end >= start ? { start, end } : null
}

export function attachMediaProtocol({ shell, ...deps }: MediaProtocolDeps & { shell: Pick<Shell, 'serveScheme'> }) {
  shell.serveScheme(MEDIA_SCHEME, createMediaProtocolHandler(deps))
}

export function createMediaProtocolHandler({ gateway, log }: MediaProtocolDeps) {
  return async function handleMediaRequest(request: ContentRequest): Promise<ContentResponse> {
    const query = URL.parse(request.url)?.searchParams
    if (!query) return respondError(400, 'bad url')
    const [filePath, sessionId, runWorkspaceRoot] = ['p', 's', 'w'].map((key) => query.get(key)?.trim() || undefined)
    if (!filePath) return respondError(400, 'missing p')

    const readChunk: ReadChunk = async (offset, maxBytes) => {
      const params = { filePath, encoding: 'base64', offset, maxBytes, sessionId, runWorkspaceRoot }
      const { data, size } = await gateway.invokeRpc('fs.read_file', params, { timeoutMs: MEDIA_READ_TIMEOUT_MS })
      return { bytes: Buffer.from(data, 'base64'), size }
    }
    try {
      return await respondWithRange(request, mediaMimeForPath(filePath) || 'application/octet-stream', readChunk)
    } catch (error) {
      const message = messageOf(error)
      log(`[media] ${filePath} 读取失败: ${message}`)
      return respondError(NOT_READABLE_RE.test(message) ? 404 : 500, message.slice(0, 200))
    }
  }
}

async function respondWithRange(request: ContentRequest, type: string, readChunk: ReadChunk): Promise<ContentResponse> {
  let range = parseByteRange(request.range) ?? { start: 0 }
  if ('suffix' in range) {
    const { size } = await readChunk(0, 1)
    if (!size) return respondError(416, 'unknown size')
    range = { start: Math.max(0, size - range.suffix) }
  }
  const { start, end = Number.POSITIVE_INFINITY } = range
  const { bytes, size } = await readChunk(start, Math.min(end - start + 1, MEDIA_CHUNK_MAX_BYTES))

  const base = {
    'Content-Type': type,
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store', // a recording may still be growing
    'Cross-Origin-Resource-Policy': 'cross-origin',
  }
  if (request.method === 'HEAD') return { status: 200, headers: { ...base, 'Content-Length': String(size) } }
  if (size && start >= size) return { status: 416, headers: { ...base, 'Content-Range': `bytes */${size}` } }
  if (!bytes.length) return respondError(404, 'empty or unreadable')
  const headers = { ...base, 'Content-Length': String(bytes.length) }
  if (!size) return { status: 200, headers, body: bytes }
  const served = `bytes ${start}-${start + bytes.length - 1}/${size}`
  return { status: 206, headers: { ...headers, 'Content-Range': served }, body: bytes }
}

function respondError(status: number, message: string): ContentResponse {
  return { status, headers: { 'Content-Type': 'text/plain;charset=utf-8', 'Cache-Control': 'no-store' }, body: message }
}
