// Reads a feed over the network. Its description is believed only when it is signed or has come over HTTPS; a package
// only when it is the one described.

import { createWriteStream } from 'node:fs'
import { rename, rm, stat } from 'node:fs/promises'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { codedError } from '../../foundation/base/coded-error.ts'
import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { fetchByProxy } from '../../foundation/net/proxied-fetch.ts'
import { type FeedEntry, type FeedSystem, feedFileName, isSignedBy, parseFeedEntry, sha512Of } from './feed.ts'

/** Short enough for the fallback feed to be heard before the window gives up waiting. */
const FEED_SILENCE_MS = 15_000
const DOWNLOAD_SILENCE_MS = 60_000
const FEED_MAX_BYTES = 64 * 1024
const MAX_REDIRECTS = 5

const NEEDS_KEY = '更新源不是 HTTPS，必须配置公钥（deploy.json → updates.publicKey）'
const BAD_SIGNATURE = '更新源的签名与配置的公钥不符'
const TOO_LONG = '更新源发来的文件超出应有的大小'
const NOT_AS_DESCRIBED = '下载的安装包与更新源给出的大小或校验值不符'

interface Limits {
  maxBytes: number
  silenceMs: number
  httpsOnly?: boolean
}

const unreachable = (why: string) => codedError('UPDATE_FEED_UNREACHABLE', `无法读取更新源（${why}）`)

/** Follows redirects itself, since one step over plain HTTP is enough to lead anywhere. */
async function openUrl(first: URL, signal: AbortSignal, httpsOnly = false) {
  for (let url = first, redirects = 0; ; redirects++) {
    if (httpsOnly && url.protocol !== 'https:') throw codedError('UPDATE_FEED_UNTRUSTED', NEEDS_KEY)
    const response = await fetchByProxy(url, {
      signal,
      headers: { 'cache-control': 'no-cache' },
      redirect: 'manual',
    })
    if (response.ok) return response.body ?? []
    await response.body?.cancel()
    const location = response.status < 400 && response.headers.get('location')
    if (!location || redirects === MAX_REDIRECTS) throw unreachable(`HTTP ${response.status}`)
    url = new URL(location, url)
  }
}

async function* piecesOf(url: URL, { maxBytes, silenceMs, httpsOnly }: Limits): AsyncGenerator<Uint8Array> {
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(unreachable('ETIMEDOUT')), silenceMs)
  let received = 0
  try {
    for await (const piece of await openUrl(url, silence.signal, httpsOnly)) {
      timer.refresh()
      received += piece.length
      if (received > maxBytes) throw codedError('UPDATE_FILE_MISMATCH', TOO_LONG)
      yield piece
    }
  } catch (error) {
    // `fetch` keeps the reason of a network failure in its cause.
    throw error instanceof TypeError ? unreachable(messageOf(fieldsOf(error).cause ?? error)) : error
  } finally {
    clearTimeout(timer)
  }
}

/** With a key every feed must be signed, also one over HTTPS. */
export async function fetchFeedEntry(feedUrl: string, system: FeedSystem, publicKey: string): Promise<FeedEntry> {
  const limits = { maxBytes: FEED_MAX_BYTES, silenceMs: FEED_SILENCE_MS, httpsOnly: !publicKey }
  const entry = parseFeedEntry(await text(piecesOf(new URL(feedFileName(system), feedUrl), limits)), system)
  if (publicKey && !isSignedBy(entry, publicKey)) throw codedError('UPDATE_FEED_UNTRUSTED', BAD_SIGNATURE)
  return entry
}

export async function isDescribedBy({ size, sha512 }: FeedEntry, path: string): Promise<boolean> {
  try {
    return (await stat(path)).size === size && (await sha512Of(path)) === sha512
  } catch {
    return false // it is gone, or can't be read
  }
}

/** Nothing has the name `path` until it has been checked. */
export async function downloadPackage(
  feedUrl: string,
  entry: FeedEntry,
  path: string,
  onProgress: (transferred: number) => void,
) {
  async function* counted() {
    let transferred = 0
    const limits = { maxBytes: entry.size, silenceMs: DOWNLOAD_SILENCE_MS }
    for await (const piece of piecesOf(new URL(entry.file, feedUrl), limits)) {
      yield piece
      transferred += piece.length
      onProgress(transferred)
    }
  }
  const partial = `${path}.part`
  try {
    await pipeline(counted, createWriteStream(partial))
    if (!(await isDescribedBy(entry, partial))) throw codedError('UPDATE_FILE_MISMATCH', NOT_AS_DESCRIBED)
    await rename(partial, path)
  } finally {
    await rm(partial, { force: true })
  }
}
