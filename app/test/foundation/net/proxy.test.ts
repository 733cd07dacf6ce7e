import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import { delimiter, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { isTransientLlmError } from '../../../src/foundation/llm/llm-reconnect-retry.ts'
import { proxyFor } from '../../../src/foundation/net/proxy.ts'
import { probeModel } from '../../../src/gateway/handlers/model.ts'
import { askModel } from '../../../src/zolvar-core/llm/request.ts'
import { startModelService } from '../../fixtures/agent/model-service.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { listen } from '../../fixtures/network/listen.ts'
import { waitFor } from '../../fixtures/waiting.ts'

beforeEach(() => {
  for (const name of ['http_proxy', 'https_proxy', 'no_proxy']) {
    vi.stubEnv(name, '')
    vi.stubEnv(name.toUpperCase(), '')
  }
})

test.each([
  ['https://api.example.com/v1', 'http://proxy.corp:3128/'],
  ['http://api.example.com/v1', 'http://plain.corp/'],
  ['https://10.1.2.3/', undefined],
  ['https://127.0.0.1:8443/', undefined],
  ['https://[::1]/', undefined],
  ['http://ollama:11434/', undefined],
  ['http://models.local/', undefined],
  ['http://gpu.lan:8000/', undefined],
  ['http://gpu.home.arpa/', undefined],
  ['http://gpu.wlan/', 'http://plain.corp/'],
  ['https://203.0.113.9/', undefined],
  ['https://203.0.114.9/', 'http://proxy.corp:3128/'],
  ['https://[2001:db8::7]/', undefined],
  ['https://corp.example/', undefined],
  ['https://models.corp.example./', undefined],
  ['https://notcorp.example/', 'http://proxy.corp:3128/'],
  ['https://one.example:8443/', undefined],
  ['https://one.example/', 'http://proxy.corp:3128/'],
])('%s is asked through %s', async (url, proxy) => {
  vi.stubEnv('https_proxy', 'proxy.corp:3128')
  vi.stubEnv('HTTP_PROXY', 'http://plain.corp')
  vi.stubEnv('no_proxy', '203.0.113.0/24, 2001:db8::/32,.corp.example one.example:8443,10.0.0.0/99')
  expect(await proxyFor(new URL(url))).toBe(proxy)
})

/** Answers as a model also what it is asked for as a proxy: then the path is a whole address. */
async function startProxy(holdStart?: Promise<unknown>) {
  const proxy = await startModelService(() => ({ text: 'OK', holdStart }))
  onTestFinished(proxy.close)
  return { asked: () => proxy.requests.map(({ path }) => path), port: new URL(proxy.baseUrl).port, ...proxy }
}

const ask = (url: string) =>
  askModel({
    url,
    headers: undefined,
    body: { messages: [] },
    stream: false,
    signal: new AbortController().signal,
    onPiece() {},
  })

test('a model is asked through the proxy that the desktop names at the time', async () => {
  const [first, second] = [await startProxy(), await startProxy()]
  const folder = tempDir()
  const choose = (mode: string, port: string) => {
    const lines = [
      ` mode '${mode}'`,
      ` ignore-hosts ['*.corp', '10.0.0.0/8']`,
      `.http host '127.0.0.1'`,
      `.http port ${port}`,
    ]
    writeFileSync(join(folder, 'setting'), lines.map((line) => `org.gnome.system.proxy${line}\n`).join(''))
  }
  writeFileSync(join(folder, 'gsettings'), `#!/bin/sh\ncat '${folder}/setting'\n`)
  chmodSync(join(folder, 'gsettings'), 0o755)
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
  const clock = vi.spyOn(process, 'uptime')
  onTestFinished(() => clock.mockRestore())

  const url = 'http://model.example/v1/chat/completions'

  choose('manual', first.port)
  expect(await ask(url)).toMatchObject({ content: 'OK' })
  expect(await probeModel({ baseUrl: 'http://model.example/v1', model: 'm' })).toMatchObject({ ok: true })
  expect(first.asked()).toEqual([url, url])

  choose('manual', second.port)
  clock.mockReturnValue(process.uptime() + 6)
  await ask(url)
  await ask(first.chatUrl) // on this machine
  expect(second.asked()).toEqual([url])
  expect(first.asked().at(-1)).toBe('/v1/chat/completions')

  choose('none', second.port)
  clock.mockReturnValue(process.uptime() + 6)
  expect(await proxyFor(new URL(url))).toBeUndefined()
})

test.skipIf(process.platform !== 'linux')(
  'while a model thinks, the system watches the line to the proxy',
  async () => {
    const thought = Promise.withResolvers<void>()
    const proxy = await startProxy(thought.promise)
    vi.stubEnv('http_proxy', `http://127.0.0.1:${proxy.port}`)
    const answer = ask('http://model.example/v1/chat/completions')
    const port = Number(proxy.port).toString(16).toUpperCase().padStart(4, '0')
    const timer = () =>
      new RegExp(`: \\S+ \\S+:${port} 01 \\S+ (\\d+):`).exec(readFileSync('/proc/net/tcp', 'utf8'))?.[1]
    await waitFor(() => expect(timer(), 'a keep-alive').toBe('02'))
    thought.resolve()
    expect(await answer).toMatchObject({ content: 'OK' })
  },
)

test.each(['50%off', '50%25off', '5%30%off'])('a proxy is told the password of its address: %s', async (written) => {
  const proxy = await startProxy()
  vi.stubEnv('http_proxy', `http://ann:${written}@127.0.0.1:${proxy.port}`)
  await ask('http://model.example/v1/chat/completions')
  await probeModel({ baseUrl: 'http://model.example/v1', model: 'm' })
  const login = `Basic ${btoa('ann:50%off')}`
  expect(proxy.requests.map(({ headers }) => headers['proxy-authorization'])).toEqual([login, login])
})

test.each(['http', 'https'])('a proxy that wants a login, or has been quit, is named: %s', async (scheme) => {
  const refusal = 'HTTP/1.1 407 Proxy Authentication Required\r\nContent-Length: 0\r\n\r\n'
  const proxy = http
    .createServer((_, { socket }) => socket!.end(refusal))
    .on('connect', (_, socket) => socket.end(refusal))
  const port = await listen(proxy)
  vi.stubEnv(`${scheme}_proxy`, `http://ann:secret-word@127.0.0.1:${port}`)
  const fail = () => ask(`${scheme}://model.example/v1/chat/completions`).catch((error) => error)

  const refused = await fail()
  expect(refused.message).toMatch(/^代理没有放行：HTTP 407（它要求登录/)
  expect(isTransientLlmError(refused)).toBe(false)
  await expect(probeModel({ baseUrl: `${scheme}://model.example/v1`, model: 'm' })).rejects.toThrow('407')

  await new Promise((resolve) => proxy.close(resolve))
  const gone = await fail()
  expect(gone.message).toContain(`（代理 http://127.0.0.1:${port}/：这个地址和端口上没有服务）`)
  expect(isTransientLlmError(gone)).toBe(true)
})
