import { expect, test } from 'vitest'
import {
  defaultComputerIdFromHostname,
  getMonitorServerCandidates,
  loadAppConfig,
  parseMonitorServerUrl,
} from '../../src/main/app-config.ts'

const deployCfg = {
  monitor: { serverUrl: 'http://deployed' },
  updates: { primaryUrl: 'http://feed', fallbackUrl: null },
}

test('the command line wins over the environment and the deploy file; an empty option counts as absent', () => {
  const env = { COMPUTER_ID: 'from-env', UPDATE_CHECK_INTERVAL_MIN: '0', UPDATE_RETRY_MIN: '-3' }
  expect(loadAppConfig({ deployCfg, env, argv: ['--server=', '--id=first', '--id=second'] })).toEqual({
    SERVER_URL: 'http://deployed',
    COMPUTER_ID: 'first',
    UPDATE_URL: 'http://feed',
    UPDATE_URL_FALLBACK: '',
    UPDATE_PUBLIC_KEY: '',
    UPDATE_CHECK_DELAY_SEC: 0,
    UPDATE_CHECK_INTERVAL_MIN: 20,
    UPDATE_RETRY_MIN: -3,
  })
  expect(loadAppConfig({ deployCfg, env, argv: [] }).COMPUTER_ID).toBe('from-env')
  expect(getMonitorServerCandidates({ deployCfg, argv: ['--server= http://given '] })).toEqual(['http://given/'])
  expect(getMonitorServerCandidates({ deployCfg, argv: [] })).toEqual(['http://deployed/'])
  expect(getMonitorServerCandidates({ deployCfg: { monitor: { serverUrl: null }, updates: {} }, argv: [] })).toEqual([])
})

test.for([
  ['', '', '/socket.io'],
  ['http://host:8787', 'http://host:8787', '/socket.io'],
  ['https://ann:secret@host/monitor///', 'https://host', '/monitor/socket.io'],
  [' no url ', 'no url', '/socket.io'],
])('the monitor address "%s" connects to %s at %s', ([raw, url, path]) => {
  expect(parseMonitorServerUrl(raw!)).toEqual({ url, path })
})

test.for([
  ['Zolvar 17', 'ZOLVAR17'],
  ['zolvar-17', 'ZOLVAR17'],
  ['lab-zolvar3-x', 'ZOLVAR3'],
  ['DESKTOP-AB12CD34', 'pc-desktopa'],
  ['', 'pc-'],
])('the host "%s" is computer %s', ([hostname, id]) => {
  expect(defaultComputerIdFromHostname(hostname)).toBe(id)
})
