// The page's bridge against the real main process: each area of channels, called as the page calls it.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { type Bridge, CHANNELS } from '../../src/bridge/channels.ts'
import { type Desktop, startDesktop } from '../fixtures/desktop/desktop.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'
import { startSshServer, testSsh } from '../fixtures/ssh/ssh-server.ts'

/**
 * `Bridge` marks some methods as optional; `Required` drops the marks, so the tests can call them
 * without `?.`.
 */
type Methods = Required<Bridge>

/** The page's methods, called from here. */
function bridgeOf(app: Desktop) {
  // Sends a method's name and arguments into the page, where `zolvia` holds the real method, and
  // hands back what it resolves to. Both cross over as data, so a callback cannot be passed this
  // way: the tests that need `onDelta` or `onSandboxApproval` write their own `page.evaluate`.
  const call = (name: string, given: unknown[]) =>
    app.page.evaluate(([name, given]) => Reflect.get(zolvia, name)(...given), [name, given] as const)
  const methods = Object.keys(CHANNELS).map((name) => [name, (...given: unknown[]) => call(name, given)])
  return Object.fromEntries(methods) as Methods
}

test('gateway calls, workspaces and session bindings', async () => {
  const app = await startDesktop()
  const bridge = bridgeOf(app)
  const rpc = (method: string, params?: object, timeoutMs?: number) => bridge.gatewayRpc({ method, params, timeoutMs })

  expect(await bridge.getGatewayInfo()).toMatchObject({ local: { rpcReady: true }, rustCore: { enabled: true } })
  // A call that the gateway refuses resolves with `ok: false` and a code; it does not reject. A
  // caller has to look at the answer, as a `catch` would see nothing.
  expect(await rpc('')).toEqual({ ok: false, error: { code: 'BAD_METHOD', message: 'method 不能为空' } })
  expect(await rpc('no.such')).toEqual({ ok: false, error: { code: 'UNKNOWN_METHOD', message: '未知 RPC: no.such' } })
  expect(await rpc('host.exec', { command: 'sleep 30' }, 50)).toMatchObject({ error: { code: 'RPC_TIMEOUT' } })
  expect(await bridge.setPermissions({ sandboxMode: 'read-only' })).toMatchObject({ sandboxMode: 'read-only' })
  expect(await bridge.getPermissions()).toMatchObject({ sandboxMode: 'read-only' })

  // Makes a folder inside the project and a session bound to it. `mkdirSync` throws when the
  // folder exists, so a name serves once.
  async function sessionIn(name: string) {
    const workspacePath = join(app.project, name)
    mkdirSync(workspacePath)
    const created = await rpc('memory.session_create', { title: name, workspacePath })
    return { sessionId: (created as { data: { id: string } }).data.id, workspacePath }
  }
  const [kept, lost] = [await sessionIn('kept'), await sessionIn('lost')]
  // The folder goes after the session is bound to it and before the restart, so the new process
  // meets a binding whose folder is missing.
  rmSync(lost.workspacePath, { recursive: true })
  await app.restart()

  await rpc('memory.session_get', lost) // which makes the gateway load its binding
  // Read before the bind-only call, as the yardstick for it: such a call must leave the active
  // session as it was, while the same call without `bindOnly` changes it.
  const shown = (await bridge.getWorkspace())?.activeSessionId
  expect(await bridge.setActiveSessionWorkspace({ sessionId: kept.sessionId, bindOnly: true })).toMatchObject({
    bindOnly: true,
  })
  expect(await bridge.getWorkspace()).toMatchObject({ activeSessionId: shown })
  expect(await bridge.setActiveSessionWorkspace({ sessionId: kept.sessionId })).toMatchObject({
    activeSessionId: kept.sessionId,
    workspacePath: kept.workspacePath,
  })
  // The folder may be on a drive that is to be mounted again.
  const { sessionId, workspacePath } = lost
  expect(await bridge.setActiveSessionWorkspace({ sessionId })).toMatchObject({ workspacePath })
  expect(await rpc('memory.session_get', { sessionId })).toMatchObject({ data: { workspacePath } })
  // Picking a missing folder by its path is refused, unlike going back to a session that is bound
  // to it, and the refusal leaves the workspace as it was.
  await expect(bridge.setLocalWorkspace(workspacePath)).rejects.toThrow(`找不到工作空间文件夹 ${workspacePath}`)
  expect(await bridge.getWorkspace()).toMatchObject({ workspacePath })
  expect(await bridge.setLocalWorkspace(app.project)).toMatchObject({ workspacePath: app.project })
})

test('settings, attachments, rules and compaction', async () => {
  const app = await startDesktop()
  const bridge = bridgeOf(app)

  const settings = { ...(await bridge.getModelSettingsFromMain()), apiKey: 'a-new-secret' }
  expect(await bridge.syncModelSettings(settings)).toMatchObject({ saved: true, settings: { apiKey: 'a-new-secret' } })
  expect(readFileSync(join(app.userData, 'model-settings.json'), 'utf8')).not.toContain('a-new-secret')
  await bridge.syncAgentLimits({ default: { maxUndoSteps: 7 } })
  await bridge.syncRuntimeByTier({ 'ctx-16k': { agentMaxRounds: 33 } })
  // All three settings are read back after a restart, so the answers cannot come from the memory
  // of the process that took them.
  await app.restart()
  expect(await bridge.getModelSettingsFromMain()).toMatchObject({ apiKey: 'a-new-secret' })
  expect(await bridge.getAgentLimitsFromMain()).toEqual({ default: { maxUndoSteps: 7 } })
  expect(await bridge.getRuntimeByTierFromMain()).toMatchObject({ 'ctx-16k': { agentMaxRounds: 33 } })

  const source = join(app.workspace, 'note.txt')
  writeFileSync(source, 'attached')
  const [staged] = await bridge.stageFiles([source])
  expect(staged?.path).toContain(join(app.userData, 'gateway-readable', 'attachments'))
  expect(readFileSync(staged!.path, 'utf8')).toBe('attached')
  await expect(bridge.stageFiles(['/no/such'])).rejects.toThrow('找不到要收进附件库的文件：/no/such')
  expect(await bridge.stageBase64({ name: 'a.bin', base64: 'AAEC' })).toMatchObject({
    size: 3,
    mime: 'application/octet-stream',
  })
  expect(await bridge.stageBase64({ name: 'a.bin' })).toBeNull()
  const gone = join(app.workspace, 'gone.png')
  const inLibrary = expect.stringContaining('attachments')
  // The map is keyed by the path as it was given, so `note.txt`, relative to the workspace, has an
  // entry beside the full path of the same file. `ok` stays true although two paths failed, so a
  // caller must read `missing`; there the forbidden path stands first although it was given last.
  expect(await bridge.pinDeliverableMedia([source, 'note.txt', gone, '/etc/passwd'])).toEqual({
    ok: true,
    map: { [source]: inLibrary, 'note.txt': inLibrary },
    missing: [
      { path: '/etc/passwd', errorCode: 'PATH_NOT_ALLOWED' },
      { path: gone, errorCode: 'FILE_NOT_FOUND' },
    ],
  })
  expect(await bridge.openLocalPath(' ')).toEqual({ ok: false, error: '路径为空' })
  expect(await bridge.openLocalPath('/etc/passwd')).toMatchObject({ ok: false })

  const rules = await bridge.getZolvarMd()
  expect(await bridge.formatZolvarMdBlock(rules)).toContain(rules.content)

  const messages = [{ role: 'user' as const, content: 'hello '.repeat(100) }]
  expect((await bridge.compactionEstimateTokens({ messages })).tokens).toBeGreaterThan(50)
  expect(await bridge.compactionMaybeCompact({ messages })).toMatchObject({ messages, compacted: false })
})

test('the dialogs, the picture on the clipboard, and opening a file outside', async () => {
  const tools = tempDir()
  // Takes the place of the system's opener: first in PATH, it appends the path it is given to a
  // file in the home folder, which the end of the test reads.
  writeFileSync(join(tools, 'xdg-open'), '#!/bin/sh\necho "$1" >> "$HOME/opened"\n', { mode: 0o755 })
  const app = await startDesktop([], { env: { PATH: `${tools}:${process.env.PATH}` } })
  const { page } = app
  const bridge = bridgeOf(app)
  const files = ['id.pem', '说明 1.txt'].map((name) => join(app.workspace, name))
  for (const file of files) writeFileSync(file, 'x')

  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Page.enable')
  // Has to be on before the first pick, or the browser would show a real file dialog that nothing
  // here can answer.
  await devtools.send('Page.setInterceptFileChooserDialog', { enabled: true })
  devtools.on('Page.fileChooserOpened', ({ backendNodeId, mode }) => {
    // A dialog for one file gets `files.slice(1)`, the second file alone; one for several gets
    // `files.slice(0)`, both. That is why the key dialog is expected to return `files[1]`.
    void devtools.send('DOM.setFileInputFiles', { backendNodeId, files: files.slice(mode === 'selectSingle' ? 1 : 0) })
  })
  expect([await bridge.pickFiles(), await bridge.pickPrivateKey()]).toEqual([files, files[1]])
  // Not awaited yet, since it settles after the dialog is closed. The wait for the focus comes
  // first because an Escape pressed too early would not reach the dialog.
  const folder = bridge.pickFolder()
  await page.waitForSelector('html > div:focus', { state: 'attached' })
  await page.keyboard.press('Escape')
  expect(await folder).toBeNull()

  await page.evaluate(() => navigator.clipboard.writeText('no picture'))
  expect(await bridge.readClipboardImage()).toBeNull()
  await page.evaluate(() => {
    const canvas = new OffscreenCanvas(3, 2)
    // A canvas without a context cannot be turned into a blob, so the context is asked for though
    // nothing is drawn.
    canvas.getContext('2d')
    return navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })])
  })
  const image = await bridge.readClipboardImage()
  expect(image).toMatchObject({ mime: 'image/png', name: expect.stringMatching(/^paste-\d+\.png$/) })
  expect(await sharp(Buffer.from(image!.base64, 'base64')).metadata()).toMatchObject({ width: 3, height: 2 })

  expect(await bridge.openLocalPath(files[1]!)).toEqual({ ok: true, path: files[1] })
  const rules = await bridge.openZolvarMd()
  const opened = () => readFileSync(join(app.home, 'opened'), 'utf8').split('\n')
  // Polled, because the opener runs as a process of its own and may write after the call has
  // answered. The order is left open, and so is the empty last item that the closing line break
  // leaves.
  await expect.poll(opened).toEqual(expect.arrayContaining([files[1], rules.path]))
})

test("the page's own model requests: streamed, whole, refused and stopped", async () => {
  const never = new Promise(() => {})
  const app = await startDesktop([
    { reasoning: 'hm', text: ['a', 'b'] },
    { text: 'whole' },
    { status: 401, body: { error: { message: 'bad key' } } },
    { text: 'a', holdEnd: never },
    { holdStart: never },
  ])
  const outcomes = await app.page.evaluate(async (url) => {
    const request = {
      url,
      headers: {},
      body: JSON.stringify({ model: 'm', messages: [{ role: 'user', content: 'hi' }] }),
    }
    // Reduces an error to its name and message, so that it can leave the page as plain data. A
    // call that succeeds passes its own result through, which matches none of the failures
    // expected below.
    const failure = (call: Promise<unknown>) => call.then(null, ({ name, message }) => ({ name, message }))
    let heard = ''
    let abort = () => {}
    const onControl = (control: { abort(): void }) => {
      abort = control.abort
    }
    const streamed = await zolvia.streamChatViaMain({
      ...request,
      onDelta: (delta) => (heard += delta.reasoning + delta.content),
    })
    const whole = await zolvia.llmChatCompletion(request)
    const refused = await failure(zolvia.streamChatViaMain(request))
    const stoppedStream = await failure(zolvia.streamChatViaMain({ ...request, onControl, onDelta: () => abort() }))
    // Not awaited, as the reply never begins. The abort below reaches this request only if
    // `onControl` has run by the time the call returns; otherwise `abort` would still belong to
    // the stream that is already over.
    const waiting = failure(zolvia.llmChatCompletion({ ...request, onControl }))
    abort()
    return { heard, streamed, whole, refused, stoppedStream, stoppedWhole: await waiting }
  }, app.model.chatUrl)

  expect(outcomes).toMatchObject({
    heard: 'hmab',
    streamed: { ok: true, result: { content: 'ab' } },
    whole: { content: 'whole' },
    refused: { name: 'Error', message: expect.stringContaining('bad key') },
    stoppedStream: { name: 'AbortError', message: 'aborted' },
    stoppedWhole: { name: 'AbortError', message: '已停止' },
  })
})

test("the sandbox's question reaches the window, and its answer decides the call", async () => {
  const elsewhere = tempDir()
  const app = await startDesktop([], { env: { TMPDIR: tempDir() } }) // the temporary folder may always be written
  const writeOutside = (name: string, granted: boolean) =>
    app.page.evaluate(
      ({ filePath, granted }) => {
        // The listener is in place before the command is sent, since the question comes while the
        // call is waiting. It takes itself off at the first question, so that an earlier answer
        // does not decide the next call.
        const off = zolvia.onSandboxApproval?.(({ requestId }) => {
          off?.()
          void zolvia.sandboxApprovalResult?.({ requestId, decision: { granted } })
        })
        return zolvia.gatewayRpc({ method: 'host.exec', params: { command: `touch ${filePath}` } })
      },
      { filePath: join(elsewhere, name), granted },
    )
  expect(await writeOutside('refused', false)).toMatchObject({ ok: false })
  expect(await writeOutside('granted', true)).toMatchObject({ ok: true })
  expect(readdirSync(elsewhere)).toEqual(['granted'])
})

testSsh('an SSH host: trusting its key, working there, forwarding a port, disconnecting', async () => {
  const server = await startSshServer()
  onTestFinished(() => server[Symbol.asyncDispose]())
  const app = await startDesktop()
  const bridge = bridgeOf(app)
  const { hostname: host, port, username, privateKeyPath } = server.login
  const login = { host, port, username, privateKeyPath, authType: 'key' }

  await expect(bridge.sshHome()).rejects.toThrow('SSH 未连接')
  expect(await bridge.sshConnect(login)).toMatchObject({ needHostKeyTrust: true, hostKeyMismatch: false, port })
  expect(await bridge.sshConnect({ ...login, acceptNewHostKey: true })).toMatchObject({
    connected: true,
    resolved: { port },
  })
  const { home } = await bridge.sshHome()
  expect(await bridge.setSshRemotePath(home)).toMatchObject({ kind: 'ssh', sshConnected: true })
  expect(await bridge.sshGetProfile({ host, port, username })).toMatchObject({ remember: false, canEncrypt: true })

  const staged = await bridge.stageBase64({ name: 'a.txt', base64: 'aGk=' })
  expect(staged).toMatchObject({ remote: true, path: expect.stringContaining(`${home}/.zolvar/attachments/`) })
  // The test server shares this machine's disk, so the remote file can be looked up here.
  // `openLocalPath` must still refuse it, as the path belongs to the host.
  expect(existsSync(staged!.path)).toBe(true)
  expect(await bridge.openLocalPath(staged!.path)).toMatchObject({ error: expect.stringContaining('本机找不到该文件') })
  expect((await bridge.sshBrowse(join(home, '.zolvar'))).entries).toMatchObject([{ name: 'attachments' }])

  expect(await bridge.sshPortForwardAdd({})).toMatchObject({ ok: false, errorCode: 'INVALID_PORT_FORWARD' })
  // Forwards to the SSH server's own port, so that the server's greeting proves that bytes come
  // through. `end()` below closes the sending side, and `text` reads until the other side closes
  // too.
  await bridge.sshPortForwardAdd({ remotePort: port })
  const [forward] = (await bridge.sshPortForwardList()).forwards
  expect(await text(connect(forward!.localPort, '127.0.0.1').end())).toMatch(/^SSH-2\.0/)

  expect(await bridge.sshDisconnect()).toEqual({ ok: true, forced: false })
  expect(await bridge.sshStatus()).toEqual({ connected: false })
  expect((await bridge.sshPortForwardList()).forwards).toEqual([])
  expect(await bridge.getWorkspace()).toMatchObject({ kind: 'ssh', sshConnected: false })
})
