// The requests to a remote server. No message of it is read past the limit, whatever it was packed to; and an answer
// that breaks off fails its own call at once, where the library would wait for it in vain.

import { fieldsOf, messageOf, parseJsonOrUndefined, textOf } from '../../../foundation/base/unknown-value.ts'
import { fetchByProxy } from '../../../foundation/net/proxied-fetch.ts'
import { MESSAGE_MAX_CHARS } from './process-transport.ts'

const MAX_REDIRECTS = 5

const isEventStream = ({ headers }: Response) => headers.get('content-type')?.includes('text/event-stream') === true

/** How much of the last message a piece brings. In a stream of events, an empty line ends each. */
function bytesOfLastMessage(chunk: Uint8Array, before: number, isStream: boolean): number {
  const bytes = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength)
  const end = isStream ? Math.max(bytes.lastIndexOf('\n\n'), bytes.lastIndexOf('\r\n\r\n')) : -1
  return end < 0 ? before + bytes.length : bytes.length - end
}

async function* readBounded(body: ReadableStream<Uint8Array>, isStream: boolean, requestId: unknown) {
  let size = 0
  try {
    for await (const chunk of body) {
      size = bytesOfLastMessage(chunk, size, isStream)
      if (size > MESSAGE_MAX_CHARS) throw new Error(`一条消息超过 ${MESSAGE_MAX_CHARS} 字节，已断开`)
      yield chunk
    }
  } catch (error) {
    if (!isStream || requestId === undefined) throw error
    const failure = { jsonrpc: '2.0', id: requestId, error: { code: -32000, message: messageOf(error) } }
    yield Buffer.from(`\n\ndata: ${JSON.stringify(failure)}\n\n`)
  }
}

/** Redirected by itself, a request drops `Authorization` for another host, but no other header with a key. */
async function fetchFromHost(url: string | URL, init?: RequestInit): Promise<Response> {
  let from = new URL(url)
  for (let redirects = 0; ; redirects++) {
    const response = await fetchByProxy(from, { ...init, redirect: 'manual' })
    const location = response.status >= 300 && response.status < 400 && response.headers.get('location')
    if (!location || redirects === MAX_REDIRECTS) return response
    await response.body?.cancel()
    const to = new URL(location, from)
    const isSecured = from.protocol === 'http:' && to.protocol === 'https:' && from.hostname === to.hostname
    if (to.origin !== from.origin && !isSecured)
      throw new Error(`服务转到了另一个地址 ${to.origin}，密钥没有发过去；确认可信后请在配置里改用它`)
    from = to
  }
}

export const boundedFetch = (url: string | URL, init?: RequestInit) => bounded(fetchByProxy, url, init)
export const boundedFetchFromHost = (url: string | URL, init?: RequestInit) => bounded(fetchFromHost, url, init)

async function bounded(get: typeof fetchFromHost, url: string | URL, init?: RequestInit): Promise<Response> {
  const response = await get(url, init)
  if (!response.body) return response
  const { id } = fieldsOf(parseJsonOrUndefined(textOf(init?.body)))
  return new Response(ReadableStream.from(readBounded(response.body, isEventStream(response), id)), response)
}
