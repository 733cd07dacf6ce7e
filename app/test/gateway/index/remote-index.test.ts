// The index methods for a workspace on an SSH host, whose agent is played by a script.
import { execSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { codedError } from '../../../src/foundation/base/coded-error.ts'
import type { RpcHandlerContext } from '../../../src/gateway/handler-context.ts'
import { createRpcHandlers } from '../../../src/gateway/rpc.ts'
import type { RemoteAgentInfo } from '../../../src/services/remote/remote-agent-client.ts'
import { handlerContext } from '../../fixtures/agent/handler-context.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { startSshGateway } from '../../fixtures/ssh/ssh-gateway.ts'
import { startSshServer } from '../../fixtures/ssh/ssh-server.ts'

/**
 * What the agent answers, by method. A method left out behaves like one that the core of the host
 * does not have.
 */
type Script = Record<string, (params: never) => unknown>

const UP = { hasCore: true, hasBinary: true }
/**
 * The binary is there but the core does not run, so a configure call may still bring it up.
 */
const DOWN = { hasCore: false, hasBinary: true }
const BUILT = { indexed: true, indexing: false, symbolCount: 1, edgeCount: 0, callsBuilt: true, lastError: '' }

/**
 * Builds the handlers for a connected SSH workspace whose agent is the script, and records what is
 * sent to it. `more` replaces parts of the context, such as the healing of the connection.
 */
function onHost(script: Script, more: Partial<RpcHandlerContext> = {}, remotePath = '/srv/app') {
  const sent: [method: string, params: object][] = []
  const call = async (method: string, params: object) => {
    // Recorded before the script is looked up, so that refused methods appear in the list too.
    sent.push([method, params])
    if (!script[method]) throw new Error('Method not found')
    return script[method](params as never)
  }
  const { handlers } = createRpcHandlers(
    handlerContext({
      userDataPath: tempDir(),
      getWorkspaceTarget: () => ({ kind: 'ssh', host: 'box', port: 22, username: 'ann', remotePath }),
      isSshTargetConnected: () => true,
      // The key contains the path, so workspaces in different folders do not share an agent key.
      getRemoteAgentInfo: () => ({ key: `sock#${remotePath}`, workspaceRoot: remotePath }) as RemoteAgentInfo,
      getRemoteAgentClient: () => ({ call }),
      ...more,
    }),
  )
  return { handlers, sent, methods: () => sent.map(([method]) => method) }
}

test('the first call starts the core of the host, and later ones go straight to it', async () => {
  let isUp = false
  // The ping depends on whether configure has run, which is why the core is pinged again after it.
  const { handlers, sent, methods } = onHost({
    'index.ping': () => (isUp ? UP : DOWN),
    'index.configure': () => (isUp = true),
    'graph.status': () => BUILT,
  })
  await handlers['graph.status']({ workspaceRoot: 'ssh://ann@box/srv/app/' })
  await handlers['graph.status']({})
  // The second status call adds a single entry: a core known to be up is neither pinged nor
  // configured again.
  expect(methods()).toEqual(['index.ping', 'index.configure', 'index.ping', 'graph.status', 'graph.status'])
  // The last request named no workspace, so the root was filled in from the target, as a plain
  // path without the ssh prefix.
  expect(sent.at(-1)?.[1]).toEqual({ workspaceRoot: '/srv/app' })
  await expect(handlers['graph.status']({ workspaceRoot: 'sub' })).rejects.toMatchObject({
    code: 'WORKSPACE_SCOPE_MISMATCH',
  })
  await expect(handlers['graph.module_deps']({})).rejects.toMatchObject({ code: 'GRAPH_INDEX_REQUIRED' })
})

test.each([
  [{ hasCore: false, hasBinary: false }, 'REMOTE_INDEX_CORE_MISSING', '远程 Agent 未包含 Linux zolvar-core'],
  [
    { ...DOWN, lastError: '`GLIBC_2.28` not found' },
    'REMOTE_INDEX_UNAVAILABLE',
    "（已尝试拉起 0 次）：'GLIBC_2.28' not found",
  ],
  [DOWN, 'REMOTE_INDEX_UNAVAILABLE', '（已尝试拉起 0 次），请检查'],
])('a host that answers %j is not connected anew', async (ping, code, text) => {
  const healRemoteAgentTransport = vi.fn()
  const { handlers, methods } = onHost({ 'index.ping': () => ping }, { healRemoteAgentTransport })
  const answer = await handlers['index.remote_wait_ready']({ timeoutMs: 200, maxConfigureRetries: 0 })
  // With no retries allowed the message counts 0 attempts. The last error is appended with its
  // backticks turned into single quotes; without one the text goes on with advice instead.
  expect(answer).toEqual({ ok: false, code, error: expect.stringContaining(text) })
  // The agent did answer, so the channel works and healing it would not help. The list also shows
  // that no configure was sent.
  expect([methods(), healRemoteAgentTransport.mock.calls]).toEqual([['index.ping'], []])
})

test('a channel that is down is healed once', async () => {
  const heal = vi.fn().mockResolvedValue({ ok: true, steps: [] })
  // The ping fails until healing has been called and succeeds from then on, so the wait can only
  // end well by healing and then asking again.
  const ping = () => (heal.mock.calls.length ? UP : Promise.reject(codedError('REMOTE_AGENT_DISCONNECTED', '断了')))
  const { handlers } = onHost({ 'index.ping': ping }, { healRemoteAgentTransport: heal })
  expect(await handlers['index.remote_wait_ready']({})).toMatchObject({
    ok: true,
    healed: true,
    workspaceRoot: '/srv/app',
  })
})

test('an embedding service of this machine is not looked for on the host, which may have another one there', async () => {
  const userDataPath = tempDir()
  // The settings are written straight to disk, and the handlers built earlier pick up the change
  // at their next call.
  const setEmbedding = (baseUrl: string) =>
    writeFileSync(
      join(userDataPath, 'model-settings.json'),
      JSON.stringify({
        indexSemanticSearch: true,
        embeddingBaseUrl: baseUrl,
        embeddingApiKey: 'k',
        embeddingModel: 'm',
      }),
    )
  const script = { 'index.ping': () => UP, 'codebase.index.start': () => BUILT, 'index.configure': () => ({}) }
  const { handlers, sent } = onHost(script, { userDataPath })
  // Several configurations may be sent, and the last one is what the core of the host works with.
  const configured = () => sent.findLast(([method]) => method === 'index.configure')?.[1]

  setEmbedding('http://localhost:11434/v1')
  await handlers['codebase.index.start']({})
  // On the host, localhost would mean the host itself. The build still runs, but with embeddings
  // switched off.
  expect(configured()).toEqual({ embedding: { disabled: true } })
  // Vectors asked for by name are refused with a reason, as leaving them out silently would look
  // like success.
  await expect(handlers['codebase.index.start']({ vectors: true })).rejects.toThrow('向量接口只在这台电脑上')
  setEmbedding('https://embed.example/v1')
  await handlers['codebase.index.start']({ vectors: true })
  expect(configured()).toMatchObject({ embedding: { baseUrl: 'https://embed.example/v1', apiKey: 'k' } })
})

test('a turn does not wait for a deployment that takes minutes', async () => {
  vi.useFakeTimers()
  // Fake timers left on would stall later tests that wait for real time.
  onTestFinished(() => void vi.useRealTimers())
  const ping = () => Promise.reject(codedError('REMOTE_AGENT_NOT_READY', '未就绪'))
  // The healing never settles, so only a time limit in the handler can end the wait.
  const { handlers } = onHost({ 'index.ping': ping }, { healRemoteAgentTransport: () => new Promise(() => {}) })
  const answer = handlers['index.remote_wait_ready']({})
  // The async form also runs the promise callbacks between timers, without which the steps after
  // each wait would not go on.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await answer).toMatchObject({ ok: false, healAttempted: true })
})

test('a core without the start method builds in one call, which runs only once', async () => {
  const { handlers, methods } = onHost({
    'index.ping': () => UP,
    'graph.index': () => new Promise(() => {}),
    'graph.status': () => ({ indexing: true }),
  })
  expect(await handlers['graph.index.start']({})).toMatchObject({ ok: true, started: true, indexed: false })
  expect(await handlers['graph.index.start']({})).toEqual({
    ok: true,
    started: false,
    alreadyRunning: true,
    indexing: true,
  })
  // One graph.index stands for both calls: a second build must not start while the first is
  // running.
  expect(methods()).toEqual(['index.ping', 'graph.index.start', 'graph.index', 'graph.status'])
})

test('callers that the graph of the host does not know are searched there, and written back', async () => {
  const root = tempDir()
  const name = 'pay'
  writeFiles(root, {
    'a.js': 'function pay() {}\npay(); pay ()\nrepay()\n',
    'notes.md': 'pay()\n',
    'dist/a.js': 'pay()\n',
  })
  const { handlers, sent } = onHost(
    {
      'index.ping': () => UP,
      'graph.status': () => BUILT,
      'graph.symbol_search': ({ query }: { query: string }) => ({
        results: [{ id: 7, name: query, path: 'a.js', startLine: 1 }],
      }),
      'graph.callers': () => ({ sites: [] }),
      'graph.ingest_lsp_callers': () => ({ ingested: 1 }),
      'host.exec': ({ command, cwd }: { command: string; cwd: string }) => ({
        code: 0,
        stdout: execSync(command, { cwd, encoding: 'utf8' }),
      }),
    },
    {},
    root,
  )
  expect(await handlers['graph.lsp_resolve']({ name })).toMatchObject({ mode: 'remote_agent_exec', ingested: 1 })
  // The id 7 comes from the symbol search, and ties the found sites to the right symbol when they
  // are written back.
  expect(sent.at(-1)?.[1]).toMatchObject({ calleeSymbolId: 7, sites: [{ callerPath: 'a.js', line: 2 }] })
  // The quote in the name must not end the quoted argument. If the shell ran `exit 3`, execSync
  // would throw.
  expect(await handlers['graph.lsp_resolve']({ name: `'; exit 3; '` })).toMatchObject({ ok: true, sites: [] })
})

test('without an agent on the host, a symbol is found by a text search and its end by its braces', async () => {
  const root = tempDir()
  writeFiles(root, {
    'a.js': 'load()\n',
    'b.js': '\nfunction load() {\n  if (a) {}\n}\nafter()\n',
    'c.js': 'function $load$() {}\n',
  })
  await using server = await startSshServer()
  const { gateway, target } = await startSshGateway(server, tempDir(), root)
  gateway.setWorkspace(target)
  const definition = { path: 'b.js', startLine: 2, endLine: 4, source: 'grep-remote', degraded: true }
  expect(await gateway.invokeRpc('fs.read_symbol', { name: 'load' })).toMatchObject(definition)
  expect(await gateway.invokeRpc('fs.read_symbol', { filePath: `${root}/b.js`, line: 2 })).toMatchObject(definition)
  // Names are matched literally: a dollar sign must not mean the end of a line here, nor the dot
  // in the next name stand for the o of load.
  expect(await gateway.invokeRpc('fs.read_symbol', { name: '$load$' })).toMatchObject({ path: 'c.js' })
  expect(await gateway.invokeRpc('fs.read_symbol', { name: 'l.ad' })).toMatchObject({ errorCode: 'SYMBOL_NOT_FOUND' })
  // Reading a symbol has a fallback over plain SSH, but the graph has none.
  await expect(gateway.invokeRpc('graph.status', {})).rejects.toMatchObject({ code: 'REMOTE_AGENT_UNAVAILABLE' })
})
