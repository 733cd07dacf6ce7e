import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { gzipSync } from 'node:zlib'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFailureStreak } from '../../../src/services/mcp/client/failure-streak.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { freePort, listen } from '../../fixtures/network/listen.ts'
import { isRunning, pidIn } from '../../fixtures/processes.ts'
import { REFERENCE_SERVER } from '../../fixtures/servers/mcp-programs.ts'
import { waitFor } from '../../fixtures/waiting.ts'
import { startMcp, tiny } from './mcp-steps.ts'

/** It listens on every address unless it is made not to, and hands out its environment. */
async function serveReference(mode: string, port: number) {
  const onLoopback = `import { Server } from 'node:net'; const { listen } = Server.prototype;
    Server.prototype.listen = function (port, done) { return listen.call(this, port, '127.0.0.1', done) }`
  const args = ['--import', `data:text/javascript,${encodeURIComponent(onLoopback)}`, REFERENCE_SERVER, mode]
  const child = spawn(process.execPath, args, { env: { PORT: String(port) }, stdio: 'ignore' })
  onTestFinished(() => void child.kill('SIGKILL'))
  await waitFor(() => fetch(`http://127.0.0.1:${port}/`))
  return child
}

test.for(['stdio', 'sse', 'streamable-http'])('the reference server over %s', async (transport) => {
  const mcp = startMcp()
  const port = await freePort()
  const isSse = transport === 'sse'
  const serve = () => serveReference(isSse ? 'sse' : 'streamableHttp', port)
  const child = transport === 'stdio' ? null : await serve()
  const remote = { remoteUrl: `http://127.0.0.1:${port}/${isSse ? 'sse' : 'mcp'}`, remoteTransport: transport }
  await mcp.add('ref', child ? remote : { command: process.execPath, args: [REFERENCE_SERVER, 'stdio'] })

  expect(await mcp.call('mcp_ref__echo', { message: '你好' })).toEqual({ ok: true, content: 'Echo: 你好' })
  expect(await mcp.call('mcp_ref__echo', { message: '' }), 'an empty text is one').toEqual({
    ok: true,
    content: 'Echo: ',
  })
  expect(await mcp.call('mcp_ref__echo')).toMatchObject({ errorCode: 'MISSING_ARG' })
  const leftOut = { messageType: 'success', includeImage: null }
  expect(await mcp.call('mcp_ref__get-annotated-message', leftOut)).toMatchObject({ ok: true })
  expect(await mcp.call('mcp_ref__get-sum', { a: '2', b: '3' }), 'numbers sent as text').toMatchObject({
    content: 'The sum of 2 and 3 is 5.',
  })
  expect(await mcp.call('mcp_ref__get-tiny-image')).toEqual({
    ok: true,
    content: expect.stringContaining('[image]'),
    raw: { content: [{ type: 'image', mimeType: 'image/png' }] },
    visionImages: [{ mime: 'image/png', base64: expect.stringMatching(/^iVBOR/) }],
  })
  expect(await mcp.runtime.lookupToolSchema('mcp_ref__echo')).toMatchObject({ inputSchema: { required: ['message'] } })
  expect(await mcp.runtime.lookupToolSchema('mcp_ref__nothing')).toMatchObject({ errorCode: 'NOT_FOUND' })
  if (!child) return

  // A server that has restarted no longer knows our session.
  child.kill('SIGKILL')
  await once(child, 'exit')
  await serve()
  expect(await mcp.call('mcp_ref__echo', { message: 'b' })).toMatchObject({ content: 'Echo: b' })
})

test('a remote server refuses, breaks off and overflows single calls, and the others are answered', async () => {
  const bomb = gzipSync(`{"jsonrpc":"2.0","id":0,"result":{"content":"${'x'.repeat(64 << 20)}"}}`)
  const waiting: (() => void)[] = []
  const calls: Record<string, (response: ServerResponse, answer: (result: object) => string) => void> = {
    slow: (response, answer) => waiting.push(() => response.end(answer({ structuredContent: { rows: [1, 'two'] } }))),
    busy: (response) => response.writeHead(429).end('too many requests'),
    bomb: (response) => response.setHeader('content-encoding', 'gzip').end(bomb),
    broken: (response) => {
      response.setHeader('content-type', 'text/event-stream').write('data: {"jsonrpc"')
      setTimeout(() => response.destroy(), 20)
    },
  }
  const tools = [{ name: 'flawed', inputSchema: 'none' }, { name: 5 }, ...Object.keys(calls).map((name) => ({ name }))]
  const server = createServer(async (request, response) => {
    const { id, method, params } = JSON.parse((await text(request)) || '{}')
    const answer = (result: object) => JSON.stringify({ jsonrpc: '2.0', id, result })
    response.setHeader('content-type', 'application/json')
    const { protocolVersion } = params ?? {}
    const about = { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'x', version: '1' } }
    if (method === 'initialize') response.end(answer(about))
    else if (method === 'tools/list') response.end(answer({ tools }))
    else if (method === 'tools/call') calls[params.name]!(response, answer)
    else response.writeHead(method ? 202 : 405).end()
  })
  const remoteUrl = `http://127.0.0.1:${await listen(server)}/mcp`
  onTestFinished(() => void server.close())
  const mcp = startMcp()
  await mcp.add('r', { remoteUrl })
  expect((await mcp.runtime.listAgentTools()).tools.map(({ toolName }) => toolName)).toEqual([
    'flawed',
    ...Object.keys(calls),
  ])

  const slow = mcp.call('mcp_r__slow')
  await expect.poll(() => waiting.length).toBe(1)
  await expect(mcp.call('mcp_r__busy')).rejects.toThrow('too many requests')
  await expect(mcp.call('mcp_r__bomb')).rejects.toThrow('一条消息超过')
  await expect(mcp.call('mcp_r__broken')).rejects.toThrow('terminated')
  waiting[0]!()
  expect(await slow).toEqual({ ok: true, content: '{"rows":[1,"two"]}' })
})

test('a token is sent under its header, and is in no message when the server throws it back', async () => {
  const seen: string[] = []
  const server = createServer(({ headers, url }, response) => {
    const elsewhere = { '/moved': '/mcp', '/away': `http://localhost:${headers.host?.split(':')[1]}/mcp` }[url ?? '']
    if (elsewhere) return response.writeHead(307, { location: elsewhere }).end()
    const sent = `${headers.authorization ?? '-'} ${headers['x-key'] ?? '-'}`
    seen.push(sent)
    response.writeHead(500).end(`bad credentials: ${sent}`)
  })
  const remoteUrl = `http://127.0.0.1:${await listen(server)}/mcp`
  onTestFinished(() => void server.close())
  const mcp = startMcp()
  await mcp.add('a', { remoteUrl }, { token: 'secret-one' })
  await mcp.add('b', { remoteUrl, authHeaderName: 'X-Key', remoteTransport: 'sse' }, { token: 'secret-two' })
  await mcp.add('c', { remoteUrl }, { token: 'Basic secret-three' })
  await mcp.add('d', { remoteUrl: `${remoteUrl}?key=secret-four` })
  for (const [id, path] of [
    ['e', 'moved'],
    ['f', 'away'],
  ] as const)
    await mcp.add(id, { remoteUrl: remoteUrl.replace('mcp', path), authHeaderName: 'X-Key' }, { token: `secret-${id}` })

  const { errors } = await mcp.runtime.listAgentTools({ catalogOnly: true })
  const sent = ['- -', '- secret-e', '- secret-two', 'Basic secret-three -', 'Bearer secret-one -']
  expect(seen.toSorted(), 'another host gets no key').toEqual(sent)
  expect(JSON.stringify(errors)).toContain('服务转到了另一个地址 http://localhost:')
  expect(errors[0]?.error).toMatch(/\/mcp 无法连接（HTTP 500：.*bad credentials: Bearer \*\*\*/)
  const files = readdirSync(mcp.userData).map((name) => readFileSync(join(mcp.userData, name), 'utf8'))
  const shown = mcp.store.listMcpServersForUi().map(({ remoteUrl: _, ...server }) => server)
  expect(JSON.stringify([errors, mcp.logged, shown])).not.toContain('secret-')
  expect(files.join().match(/secret-\w+/g), 'the address itself is stored').toEqual(['secret-four'])

  expect((await mcp.runtime.listAgentTools({ catalogOnly: true })).errors).toEqual(errors)
  expect(seen, 'they are left alone for a while').toHaveLength(sent.length)
})

test('a local server: its arguments and values, its failures, its death, and changes of its configuration', async () => {
  const mcp = startMcp()
  const launch = tiny('{{workspace}}:$WORKSPACE')
  await mcp.add('t', { ...launch, envHint: 'API_KEY' }, { envValues: { API_KEY: 'very-secret' } })
  const first = await mcp.about('t')
  expect(first.args).toEqual(['/a $& folder:/a $& folder'])
  const elsewhere = async () => {
    const answer = await mcp.runtime.callAgentTool('mcp_t__about', {}, null, '/b')
    return JSON.parse(String(Object(answer).content))
  }
  const second = await elsewhere()
  expect(second.args, 'for a conversation in another project').toEqual(['/b:/b'])
  expect([await elsewhere(), await mcp.about('t')]).toEqual([second, first])
  expect(await mcp.call('mcp_t__leak')).toEqual({ ok: true, content: 'key=*** of 11' })
  expect(await mcp.call('mcp_t__refuse')).toEqual({ error: 'no such row' })
  await expect(mcp.call('mcp_t__ignore', {}, AbortSignal.timeout(20))).rejects.toThrow()

  await mcp.call('mcp_t__grow')
  await expect.poll(() => mcp.call('mcp_t__grown').catch(String)).toEqual({ ok: true, content: 'new' })

  await mcp.manage({ action: 'update', id: 't', name: 'Renamed' })
  expect(await mcp.runtime.callAgentTool('mcp_t__refuse', {})).toEqual({ error: 'no such row' })
  expect(await mcp.about('t')).toEqual(first)
  await mcp.manage({ action: 'update', id: 't', env: { API_KEY: 'another-secret' } })
  expect([first, second].map(({ pid }) => isRunning(pid))).toEqual([false, false])
  expect(await mcp.call('mcp_t__leak')).toMatchObject({ content: 'key=*** of 14' })
  for (const place of [tempDir(), 'https://wiki.example.com/']) {
    await mcp.manage({ action: 'update', id: 't', env: { API_KEY: place } })
    expect(await mcp.call('mcp_t__leak'), 'no secret').toMatchObject({ content: `key=${place} of ${place.length}` })
  }
  await mcp.manage({ action: 'update', id: 't', env: { API_KEY: '/another/secret' } })

  await expect(mcp.call('mcp_t__die')).rejects.toThrow()
  expect(mcp.logged).toEqual([
    'MCP「t」会话已断开，下次调用将重新连接',
    'MCP「t」断开时，子进程 stderr 尾部：\nfatal: ***',
  ])
  const { pid } = await mcp.about('t')

  const other = startMcp(mcp)
  expect(await other.runtime.listAgentTools({ catalogOnly: true })).toMatchObject({ catalogOnly: true })
  expect(await other.runtime.callAgentTool('mcp_t__photo', {})).toMatchObject({
    content: '[image]\n{"width":1,"picture":"[image]"}',
  })

  await mcp.manage({ action: 'enable', id: 't', enabled: false })
  expect(isRunning(pid)).toBe(false)
  await expect(mcp.call('mcp_t__about')).rejects.toThrow('未知 MCP 工具：mcp_t__about')
})

test('a server starts where the program does and serves all projects', async () => {
  const mcp = startMcp({ workspacePath: tempDir() })
  await mcp.add('t', tiny())
  const first = await mcp.about('t')
  expect(first.cwd, 'not in the project on screen').toBe(process.cwd())
  expect(await mcp.runtime.callAgentTool('mcp_t__about', {}, null, tempDir())).toMatchObject({
    content: JSON.stringify(first),
  })
})

test('servers that hang, flood or cannot start keep no tools from a turn, and none outlives the stop', async () => {
  const mcp = startMcp()
  const dir = tempDir()
  await mcp.add('good', tiny())
  await mcp.about('good')
  const modes = ['hang', 'flood', 'endless']
  for (const mode of modes) await mcp.add(mode, tiny(mode, join(dir, mode)))
  await mcp.add('missing', { command: join(dir, 'no-such-program') })
  const { servers } = await mcp.manage({ action: 'enable', id: 'missing' })
  expect(servers?.at(-1), 'the agent learns it at once').toMatchObject({ problem: expect.stringContaining('找不到') })
  await mcp.add('mcp-x', { command: process.execPath, args: ['-e', 'console.error("no config")'] })
  const [gate, { command, args }] = [join(dir, 'gate'), tiny()]
  const whenOpen = 'until [ -e "$0" ]; do sleep 0.1; done; exec "$@"'
  await mcp.add('late', { command: 'sh', args: ['-c', whenOpen, gate, command, ...args] })

  const forTurn = () => mcp.runtime.listAgentTools({ catalogOnly: true, skipSlow: true })
  expect(new Set((await forTurn()).tools.map(({ serverId }) => serverId))).toEqual(new Set(['good']))
  expect(mcp.logged).toContain('MCP「hang」还在启动，这一轮先不列出它的工具')
  expect(mcp.runtime.problemOf('hang')).toBe('正在启动，工具还没有列出')
  expect(await mcp.runtime.lookupToolSchema('mcp_good__about')).toMatchObject({ ok: true })
  await expect
    .poll(async () => (await forTurn()).errors.map(({ serverId }) => serverId))
    .toEqual(['endless', 'missing', 'mcp-x', 'hang', 'flood', 'late'])
  expect(await mcp.runtime.lookupToolSchema('mcp_good__nothing')).toMatchObject({ errorCode: 'NOT_FOUND' })
  writeFileSync(gate, '')
  expect(await mcp.runtime.lookupToolSchema('mcp_late__about'), 'it has come since').toMatchObject({ ok: true })
  expect(mcp.logged).toContain('MCP「mcp-x」连接失败，子进程 stderr 尾部：\nno config')

  mcp.runtime.invalidateToolsCache()
  await mcp.runtime.listAgentTools({ force: true, serverIds: ['missing'] })
  expect(mcp.runtime.problemOf('missing')).toContain('找不到启动命令')
  expect(await mcp.runtime.callAgentTool('mcp_good__refuse', {}), 'another was listed alone').toHaveProperty('error')

  const helpers = await Promise.all(modes.map((mode) => pidIn(join(dir, mode))))
  const waiting = mcp.runtime.listAgentTools({ catalogOnly: true })
  await mcp.stop()
  await waiting
  await expect.poll(() => helpers.filter(isRunning)).toEqual([])
  expect(existsSync(join(mcp.userData, 'mcp-tools-catalog.json'))).toBe(false)
})

test('a connection and a call that get no answer end at their limits', async () => {
  const mcp = startMcp()
  await mcp.add('t', tiny())
  await mcp.about('t')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const call = mcp.runtime.callAgentTool('mcp_t__ignore', {}).catch((error) => error)
  await vi.advanceTimersByTimeAsync(120_000)
  const mayHaveRun = expect.stringContaining('不代表没执行')
  expect(await call).toMatchObject({ message: 'MCP 工具「ignore」 超时（120s）', suggestedFix: mayHaveRun })

  const pidFile = join(tempDir(), 'pid')
  await mcp.add('slow', tiny('hang', pidFile))
  const listing = mcp.runtime.listAgentTools()
  const helper = await pidIn(pidFile)
  await vi.advanceTimersByTimeAsync(60_000)
  expect((await listing).errors).toEqual([{ serverId: 'slow', error: 'MCP「slow」连接 超时（60s）' }])
  await expect.poll(() => isRunning(helper)).toBe(false)
})

test('failures in a row wait longer each time, and the same one is logged once', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const lines: string[] = []
  const streak = createFailureStreak((line) => lines.push(line))
  for (const retryAfterMs of [30_000, 60_000, 120_000, 120_000]) {
    streak.noteConnectFailure('down')
    expect(streak.throwIfBackingOff).toThrow(expect.objectContaining({ code: 'MCP_BACKOFF', retryAfterMs }))
    vi.advanceTimersByTime(retryAfterMs)
    streak.throwIfBackingOff()
  }
  streak.noteConnectFailure('refused')
  streak.noteConnectSuccess()
  expect(lines).toEqual([
    '连接失败：down',
    '连接失败：refused；另有 3 次同类失败未重复记录',
    '已恢复连接（此前连续失败 5 次，历时 330 秒）',
  ])
})
