// This computer's address as the internet sees it, from public lookup services.
import { isIPv4 } from 'node:net'
import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'

const CACHE_MS = 30 * 60_000
const LOOKUP_LIMIT_MS = 6000

const ipField = (body: string) => textOf(fieldsOf(JSON.parse(body)).ip)
const firstWord = (body: string) => body.trim().split(/\s/)[0] ?? ''

const SERVICES = [
  { url: 'https://api.ipify.org/?format=json', read: ipField },
  { url: 'https://api64.ipify.org/?format=json', read: ipField },
  { url: 'https://ipv4.icanhazip.com/', read: firstWord },
]

const isValidPublicIpv4 = (ip: string) => isIPv4(ip) && !/^(10|127|192\.168|172\.(1[6-9]|2\d|3[01]))\./.test(ip)

async function lookUp(): Promise<string | null> {
  for (const { url, read } of SERVICES) {
    try {
      const response = await fetch(url, { signal: AbortSignal.timeout(LOOKUP_LIMIT_MS) })
      const ip = read(await response.text()).trim()
      if (isValidPublicIpv4(ip)) return ip
    } catch {
      // the next service may answer
    }
  }
  return null
}

/** The function answers the last address found, however old, when no service names one; or the empty text. */
export function createPublicIpResolver(log: Pick<Log, 'info'>) {
  let found = { ip: '', at: 0 }
  let inFlight: Promise<void> | undefined

  async function refresh() {
    const ip = await lookUp()
    inFlight = undefined
    if (!ip) return
    found = { ip, at: Date.now() }
    log.info(`公网 IP: ${ip}`)
  }

  return async function resolvePublicIp() {
    if (Date.now() - found.at >= CACHE_MS) await (inFlight ??= refresh())
    return found.ip
  }
}
