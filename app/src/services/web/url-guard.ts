// Which addresses the program may request on another's word: by their text, and by what their names resolve to.
import dns from 'node:dns'
import { isIPv6, type LookupFunction } from 'node:net'
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'

/** '' is the scheme's own port. */
const ALLOWED_PORTS = new Set(['', '80', '443'])
const BLOCKED_HOSTS = new Set(['localhost', '0.0.0.0', '[::1]', '::1', '169.254.169.254'])
const LOCAL_ENDINGS = ['.localhost', '.local', '.internal']

const notAllowed = (reason: string) => codedError('URL_NOT_ALLOWED', reason)

/** The address in its normal form. Throws INVALID_URL or URL_NOT_ALLOWED. */
export function assertSafeUrl(rawUrl: unknown, base?: string): string {
  const url = URL.parse(trimmed(rawUrl), base)
  if (!url) throw codedError('INVALID_URL', 'URL 无效')
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw notAllowed('仅允许 http/https')
  if (isBlockedHostname(url.hostname)) throw notAllowed('不允许访问本地地址')
  if (isPrivateIpv4(url.hostname)) throw notAllowed('不允许访问内网 IP')
  if (isBlockedIpv6(url.hostname)) throw notAllowed('不允许访问内网 IPv6 地址')
  if (!ALLOWED_PORTS.has(url.port)) throw notAllowed('仅允许 80/443 端口')
  return url.href
}

export function safeUrlOrNull(rawUrl: unknown, base?: string): string | null {
  try {
    return assertSafeUrl(rawUrl, base)
  } catch {
    return null // the caller only asks whether
  }
}

const isPublic = ({ address }: dns.LookupAddress) =>
  safeUrlOrNull(`http://${isIPv6(address) ? `[${address}]` : address}/`) !== null

/** Where a network leads names that it blocks. */
const isThisMachine = ({ address }: dns.LookupAddress) => /^(0\.0\.0\.0|127\..*|::1?)$/.test(address)

/** In place of the system's own look-up: a connection that is made with it leads to no inner address. */
export const lookupPublic: LookupFunction = (host, options, done) => {
  dns.lookup(host, { ...options, all: true }, (error, found) => {
    const allowed = error ? [] : found.filter(isPublic)
    const [first] = allowed
    if (!first) {
      const isBlocked = found?.some(isThisMachine)
      const reason = isBlocked ? '这个域名指向本机地址，多半是当前网络屏蔽了该网站：换用镜像站' : '不允许访问内网 IP'
      return done(error ?? notAllowed(reason), '')
    }
    options.all ? done(null, allowed) : done(null, first.address, first.family)
  })
}

/** A dot at the end names the same host. */
function isBlockedHostname(host: string): boolean {
  const name = host.replace(/\.+$/, '')
  return BLOCKED_HOSTS.has(name) || LOCAL_ENDINGS.some((ending) => name.endsWith(ending))
}

/** False for a name, also one that begins like an address. */
export function isPrivateIpv4(host: string): boolean {
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(host)) return false
  const parts = host.split('.').map(Number)
  const [first = 0, second = 0] = parts
  return (
    parts.some((part) => part > 255) ||
    [0, 10, 127].includes(first) ||
    (first === 169 && second === 254) ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168)
  )
}

/** Of a host as the URL parser writes it: in brackets, compressed, and a mapped IPv4 address as two groups. */
function isBlockedIpv6(host: string): boolean {
  if (!host.startsWith('[')) return false
  const address = host.slice(1, -1)
  if (!address.startsWith('::ffff:')) return address === '::' || /^(fe[89ab]|f[cd])/.test(address)
  const groups = address.slice('::ffff:'.length).split(':')
  const bytes = groups.map((group) => Number.parseInt(group, 16)).flatMap((group) => [group >> 8, group & 255])
  return groups.length !== 2 || isPrivateIpv4(bytes.join('.'))
}
