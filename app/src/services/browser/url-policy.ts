// Which addresses the agent's browser loads, and what the pages in it may ask for.
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'

const REMOTE_PREVIEW_HOSTS = new Set(['localhost', '127.0.0.1', '0.0.0.0', '[::1]'])

/** Everything else is refused, unless the agent emulates it. */
export const BROWSER_PERMISSION_ALLOW: readonly string[] = ['fullscreen', 'clipboard-sanitized-write', 'pointerLock']

export function parseUrl(text: string): URL {
  const url = URL.parse(text)
  if (!url) throw codedError('INVALID_URL', '无效的 URL')
  return url
}

const isWebUrl = ({ protocol }: URL) => protocol === 'http:' || protocol === 'https:'

/** The last gate before an engine loads a page for a caller. */
export function assertBrowserLoadUrl(raw: unknown): string {
  const text = trimmed(raw)
  const url = parseUrl(text)
  if (!isWebUrl(url) && url.protocol !== 'file:') throw codedError('INVALID_URL', '浏览器仅支持 http/https 或 file://')
  return text
}

/** In an SSH workspace a loopback address, however it is written, means a service of that host. */
export function parseRemotePreviewTarget(raw: unknown): { remoteHost: string; remotePort: number } | null {
  const url = URL.parse(trimmed(raw))
  if (!url || !isWebUrl(url) || !REMOTE_PREVIEW_HOSTS.has(url.hostname)) return null
  return { remoteHost: '127.0.0.1', remotePort: Number(url.port) || (url.protocol === 'https:' ? 443 : 80) }
}

/** Its files change under the agent's hands, and few such servers say that a browser must ask for them again. */
export const isUnderWork = (url: string) => url.startsWith('file:') || parseRemotePreviewTarget(url) !== null

/** A browser then stays in the document that it has: to open the very same place again must bring its newest version. */
export function isSamePlace(shown: string, asked: string): boolean {
  const url = URL.parse(asked)
  return Boolean(url?.hash) && url?.href === URL.parse(shown)?.href
}

/** The document of a tab that has no real page. */
export const isPlaceholderPageUrl = (url: string) => url.trim() === 'about:blank'

/** With a `*` the whole address must fit the pattern; without one it must contain it. */
export function matchUrlPattern(pattern: string, url: string): boolean {
  const [head = '', ...middle] = pattern.split('*')
  const tail = middle.pop()
  if (tail === undefined) return url.includes(pattern)
  if (!url.startsWith(head)) return false
  let at = head.length
  for (const piece of middle) {
    const found = url.indexOf(piece, at)
    if (found < 0) return false
    at = found + piece.length
  }
  return url.length - tail.length >= at && url.endsWith(tail)
}
