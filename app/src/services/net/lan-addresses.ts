// Which IPv4 addresses of this machine are worth offering to the local network, and where its broadcasts go.
import { networkInterfaces } from 'node:os'

type Interfaces = NodeJS.Dict<{ address: string; family: string; internal: boolean; cidr: string | null }[]>

/**
 * Loopback, link-local, benchmark and documentation ranges, and first octets from 224 up: no other
 * machine could reach this one there.
 */
const RESERVED = /^(0|127|169\.254|198\.1[89]|192\.0\.2|198\.51\.100|203\.0\.113|22[4-9]|2[3-5]\d)\./
const RANGE_SCORES = [
  [/^192\.168\./, 100],
  [/^10\./, 90],
  [/^172\.(1[6-9]|2\d|3[01])\./, 80],
  [/^100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])\./, 20],
] as const
const PHYSICAL = /wi-?fi|wlan|wireless|以太网|ethernet/i
const VIRTUAL = /virtual|vmware|vbox|hyper-v|wsl|docker|tailscale|zerotier|clash|tun|tap|vpn/i

function offerable(interfaces: Interfaces) {
  return Object.entries(interfaces).flatMap(([name, addresses = []]) =>
    addresses
      .filter(({ internal, family, address }) => !internal && family === 'IPv4' && !RESERVED.test(address))
      .map(({ address, cidr }) => ({ name, address, cidr })),
  )
}

function scoreOf({ name, address }: { name: string; address: string }) {
  const range = RANGE_SCORES.find(([pattern]) => pattern.test(address))?.[1] ?? 10
  const isOwnNetwork = address.endsWith('.1') // the first address is the router's: this machine made the network itself
  return range + (PHYSICAL.test(name) ? 10 : 0) - (VIRTUAL.test(name) ? 50 : 0) - (isOwnNetwork ? 100 : 0)
}

const asNumber = (address: string) => address.split('.').reduce((sum, octet) => sum * 256 + Number(octet), 0)

/** Best first: callers take them in this order. */
export function lanHosts(interfaces: Interfaces = networkInterfaces()): string[] {
  const ranked = offerable(interfaces).sort(
    (a, b) => scoreOf(b) - scoreOf(a) || asNumber(a.address) - asNumber(b.address),
  )
  return [...new Set(ranked.map(({ address }) => address))]
}

export function subnetBroadcastAddresses(interfaces: Interfaces = networkInterfaces()): string[] {
  const found = offerable(interfaces).flatMap(({ address, cidr }) => {
    const prefix = Number(cidr?.split('/')[1] ?? 24)
    // A /31 or /32 has no broadcast address.
    if (prefix > 30) return []
    const broadcast = asNumber(address) | (0xffffffff >>> prefix)
    return [24, 16, 8, 0].map((shift) => (broadcast >>> shift) & 255).join('.')
  })
  return [...new Set(found)]
}
