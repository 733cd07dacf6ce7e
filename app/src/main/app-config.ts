// This computer's id, the monitor's address and the update feeds, from the command line, the environment and the deploy file.
import { hostname as systemHostname } from 'node:os'
import { trimmed, trimmedString } from '../foundation/base/unknown-value.ts'
import type { DeployConfig } from '../foundation/home/deploy-config.ts'

export interface AppConfig {
  SERVER_URL: string
  COMPUTER_ID: string
  UPDATE_URL: string
  UPDATE_URL_FALLBACK: string
  /** Of whoever signs the feeds; empty for none. */
  UPDATE_PUBLIC_KEY: string
  UPDATE_CHECK_DELAY_SEC: number
  UPDATE_CHECK_INTERVAL_MIN: number
  UPDATE_RETRY_MIN: number
}

export interface AppConfigSources {
  deployCfg: DeployConfig
  argv?: readonly string[]
  env?: NodeJS.ProcessEnv
  hostname?: string
}

const SOCKET_PATH = '/socket.io'

export function loadAppConfig({ deployCfg, argv, env = process.env, hostname }: AppConfigSources): AppConfig {
  return {
    SERVER_URL: parseCliArg('--server=', argv) || deployCfg.monitor.serverUrl || '',
    COMPUTER_ID: parseCliArg('--id=', argv) || env.COMPUTER_ID || defaultComputerIdFromHostname(hostname),
    UPDATE_URL: trimmedString(deployCfg.updates.primaryUrl),
    UPDATE_URL_FALLBACK: trimmedString(deployCfg.updates.fallbackUrl),
    UPDATE_PUBLIC_KEY: trimmed(deployCfg.updates.publicKey),
    UPDATE_CHECK_DELAY_SEC: Number(env.UPDATE_CHECK_DELAY_SEC) || 0,
    UPDATE_CHECK_INTERVAL_MIN: Number(env.UPDATE_CHECK_INTERVAL_MIN) || 20,
    UPDATE_RETRY_MIN: Number(env.UPDATE_RETRY_MIN) || 15,
  }
}

function parseCliArg(prefix: string, argv: readonly string[] = process.argv): string | null {
  return argv.find((argument) => argument.startsWith(prefix))?.slice(prefix.length) ?? null
}

function normalizeMonitorUrl(raw: string | null | undefined): string {
  const url = raw?.trim() ?? ''
  return !url || url.endsWith('/') ? url : `${url}/`
}

export function getMonitorServerCandidates({
  argv,
  deployCfg,
}: Pick<AppConfigSources, 'argv' | 'deployCfg'>): string[] {
  const url = normalizeMonitorUrl(parseCliArg('--server=', argv) || deployCfg.monitor.serverUrl)
  return url ? [url] : []
}

/** The two parameters of a Socket.IO connection. What is no URL is passed on, for the client to report. */
export function parseMonitorServerUrl(raw: string): { url: string; path: string } {
  const parsed = URL.parse(normalizeMonitorUrl(raw))
  if (!parsed) return { url: raw.trim(), path: SOCKET_PATH }
  return { url: `${parsed.protocol}//${parsed.host}`, path: parsed.pathname.replace(/\/+$/, '') + SOCKET_PATH }
}

export function defaultComputerIdFromHostname(hostname = systemHostname()): string {
  const plain = hostname.toLowerCase().replaceAll('-', '')
  const number = (/zolvar\s*(\d+)/i.exec(hostname) ?? /^zolvar(\d+)$/.exec(plain))?.[1]
  return number ? `ZOLVAR${number}` : `pc-${plain.slice(0, 8)}`
}
