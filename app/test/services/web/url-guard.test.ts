/*
 * Checks which addresses the guard refuses, with which message, and in what form it returns those
 * it accepts.
 */
import { expect, test } from 'vitest'
import { assertSafeUrl } from '../../../src/services/web/url-guard.ts'

const hosts = (list: string) => list.split(' ').map((host) => `http://${host}/`)

test.for([
  ['URL 无效', ['', 'no address']],
  ['仅允许 http/https', ['ftp://example.com', 'file:///etc/passwd']],
  ['不允许访问本地地址', hosts('localhost LOCALHOST. a.localhost nas.local x.internal. 0.0.0.0 [::1] 169.254.169.254')],
  [
    '不允许访问内网 IP',
    hosts('127.1 2130706433 0x7f.1 127.0.0.1. 0.1.2.3 10.0.0.1 172.31.255.255 192.168.0.1 169.254.1.1'),
  ],
  ['不允许访问内网 IPv6 地址', hosts('[::] [::ffff:127.0.0.1] [::ffff:1] [fe80::1] [fd00::1]')],
  ['仅允许 80/443 端口', hosts('example.com:8080')],
] as const)('refuses with "%s"', ([message, urls]) => {
  // Anchored at both ends, so a host refused for a different reason fails the test.
  for (const url of urls) expect(() => assertSafeUrl(url), url).toThrow(new RegExp(`^${message}$`))
})

test('lets the internet through, in the normal form', () => {
  for (const url of hosts('172.32.0.1 10.example.com [2001:db8::1] [::ffff:808:808] example.com:443'))
    expect(assertSafeUrl(url)).toBe(url)
  expect(assertSafeUrl('  HTTPS://Example.COM ')).toBe('https://example.com/')
})
