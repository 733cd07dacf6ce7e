// The user's proxy for an address: the environment's, else the one set by hand in the settings of GNOME or Windows, else
// that of his terminals, while it takes connections.
import { BlockList, connect, isIP } from 'node:net'
import { win32 } from 'node:path'
import { startTimeLimit } from '../base/time-limit.ts'

/** Many switch theirs on and off while the program runs. */
const SETTING_TRUSTED_S = 5
const READ_LIMIT_MS = 3000
/** Long enough for a first packet that was lost. */
const CONNECT_LIMIT_MS = 2000
/** After a silence: the proxy mostly belongs to another network, and every call would wait for it. */
const NEXT_CONNECT_LIMIT_MS = 200

/** To the proxy these would be other machines. So would a name without a dot. */
const LOCAL = [
  ...['localhost', 'local', 'internal', 'lan', 'home', 'home.arpa'],
  ...['0.0.0.0/8', '127.0.0.0/8', '169.254.0.0/16'],
  ...['10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16', '::/127', 'fc00::/7', 'fe80::/10'],
]

interface ProxySetting {
  http?: string | undefined
  https?: string | undefined
  /** Asked without it: names, with all below them, patterns with `*`, and ranges. */
  direct: string[]
  /** A line in `~/.bashrc` stays while its proxy is switched off, or left behind in the office. */
  mayBeGone?: boolean
}

export function fromEnvironment(): ProxySetting | undefined {
  const { env } = process
  const http = env['http_proxy'] || env['HTTP_PROXY']
  const https = env['https_proxy'] || env['HTTPS_PROXY'] || http
  return https ? { http, https, direct: (env['no_proxy'] || env['NO_PROXY'] || '').split(/[\s,]+/) } : undefined
}

let ofTerminal: Record<string, string> | undefined

/** The variables that his terminals brought, where a menu has started the program. */
export const terminalProxy = () => ofTerminal

/** For this program, whose own environment names no proxy, and for those that it starts. */
export function takeTerminalProxy(variables: Record<string, string>) {
  ofTerminal = variables
  Object.assign(process.env, variables)
}

/** Empty when the program is missing or fails. */
const printedBy = (program: string, args: string[]) =>
  new Promise<string>((resolve) => {
    const { execFile } = process.getBuiltinModule('node:child_process')
    execFile(program, args, { timeout: READ_LIMIT_MS, windowsHide: true }, (_error, stdout) => resolve(stdout))
  })

async function fromGnome(): Promise<ProxySetting> {
  const text = await printedBy('gsettings', ['list-recursively', 'org.gnome.system.proxy'])
  const settingOf = (key: string) => new RegExp(`^org\\.gnome\\.system\\.proxy${key} (.+)$`, 'm').exec(text)?.[1] ?? ''
  const wordsOf = (key: string) => [...settingOf(key).matchAll(/'([^']+)'/g)].map(([, word = '']) => word)
  if (wordsOf(' mode')[0] !== 'manual') return { direct: [] }
  const [http, https] = ['.http', '.https'].map((kind) => {
    const [host] = wordsOf(`${kind} host`)
    return host && `${host}:${settingOf(`${kind} port`)}`
  })
  return { http, https: https || http, direct: wordsOf(' ignore-hosts') }
}

async function fromWindows(): Promise<ProxySetting> {
  const program = win32.join(process.env['SystemRoot'] || 'C:\\Windows', 'System32', 'reg.exe')
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'
  const text = await printedBy(program, ['query', key])
  const settingOf = (name: string) => new RegExp(`^ +${name} +REG_\\w+ +(.+?)\\r?$`, 'm').exec(text)?.[1] ?? ''
  if (!Number(settingOf('ProxyEnable'))) return { direct: [] }
  // Either one for all, or `http=…;https=…;socks=…`.
  const servers = settingOf('ProxyServer').split(';')
  const serverFor = (kind: string) =>
    servers.find((server) => server.startsWith(`${kind}=`))?.slice(kind.length + 1) ??
    servers.find((server) => !server.includes('='))
  return { http: serverFor('http'), https: serverFor('https'), direct: settingOf('ProxyOverride').split(';') }
}

let fromDesktop: { setting: Promise<ProxySetting>; readAt: number } | undefined

async function currentSetting(): Promise<ProxySetting> {
  const inEnvironment = fromEnvironment()
  if (inEnvironment && !ofTerminal) return inEnvironment
  const now = process.uptime()
  if (!fromDesktop || now - fromDesktop.readAt > SETTING_TRUSTED_S)
    fromDesktop = { setting: process.platform === 'win32' ? fromWindows() : fromGnome(), readAt: now }
  const inDesktop = await fromDesktop.setting
  return inDesktop.http || inDesktop.https ? inDesktop : { ...(inEnvironment ?? inDesktop), mayBeGone: true }
}

function isInRange(host: string, range: string): boolean {
  const [network = '', bits] = range.split('/')
  if (!bits || !isIP(host) || isIP(network) !== isIP(host)) return false
  const family = isIP(host) === 6 ? 'ipv6' : 'ipv4'
  const list = new BlockList()
  try {
    list.addSubnet(network, Number(bits), family)
  } catch {
    return false // no such range
  }
  return list.check(host, family)
}

const isAmong = (host: string, port: string, places: string[]) =>
  places.filter(Boolean).some((place) => {
    const pattern = RegExp.escape(place.replace(/^\*?\.|[[\]]/g, '')).replaceAll('\\*', '.*')
    return isInRange(host, place) || new RegExp(`^(.*\\.)?${pattern}(:${port})?$`, 'i').test(`${host}:${port}`)
  })

/** A `%` that encodes nothing was written as it is, as in a password. */
function encoded(address: string): string {
  const decodable = address.replace(/%(?![\da-f]{2})/gi, '%25')
  try {
    decodeURIComponent(decodable)
    return decodable
  } catch {
    return address.replaceAll('%', '%25')
  }
}

let wasSilent = false

function takesConnection({ hostname, port, protocol }: URL): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const socket = connect(Number(port) || (protocol === 'https:' ? 443 : 80), hostname.replace(/[[\]]/g, ''))
  if (wasSilent) startTimeLimit(NEXT_CONNECT_LIMIT_MS, () => resolve(false))
  const limit = startTimeLimit(CONNECT_LIMIT_MS, () => {
    wasSilent = true
    socket.destroy()
  })
  socket.on('connect', () => {
    wasSilent = false // for the next call, if this one didn't wait
    resolve(true)
    socket.destroy()
  })
  socket.on('error', () => {}) // it closes
  socket.on('close', () => {
    limit.end()
    resolve(false)
  })
  return promise
}

export const isSecure = ({ protocol }: URL) => protocol === 'https:' || protocol === 'wss:'

/** As a URL. Undefined: the address is asked directly. */
export async function proxyFor(address: URL): Promise<string | undefined> {
  const host = address.hostname.replace(/^\[|\]$|\.$/g, '')
  if (!/[.:]/.test(host) || isAmong(host, address.port, LOCAL)) return undefined
  const setting = await currentSetting()
  const [proxy, ownPort] = isSecure(address) ? [setting.https, '443'] : [setting.http, '80']
  if (!proxy || isAmong(host, address.port || ownPort, setting.direct)) return undefined
  const url = URL.parse(encoded(proxy.includes('://') ? proxy : `http://${proxy}`))
  if (!url || !/^https?:$/.test(url.protocol)) return undefined // it may speak SOCKS
  return setting.mayBeGone && !(await takesConnection(url)) ? undefined : url.href
}
