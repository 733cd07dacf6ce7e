/*
 * Runs the browser methods through a gateway with a real SSH server and two sessions: "there"
 * works on the host, "here" in a local folder. It follows a page through a port forward, then
 * looks at where downloads, PDFs, screenshots and HAR files end up, and at how overwriting and
 * undo treat them. Steps build on one another: the browser is attached after the first check, and
 * the connection is cut at the end.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, vi } from 'vitest'
import { buildSshUri, sshTargetKey } from '../../../src/foundation/workspace/target.ts'
import { noteTurnBegun } from '../../../src/services/files/session-turn.ts'
import { createPortForwardManager } from '../../../src/services/ssh/port-forwards.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { freePort } from '../../fixtures/network/listen.ts'
import { startSshGateway } from '../../fixtures/ssh/ssh-gateway.ts'
import { startSshServer, testSsh } from '../../fixtures/ssh/ssh-server.ts'
import { startBesideBrokenView } from '../../services/browser/broken-view.ts'

testSsh("in an SSH workspace the browser opens the host's pages and writes the host's files", async () => {
  await using server = await startSshServer()
  const [home, here, there] = [tempHome(), tempDir(), tempDir()]
  // A value inherited from the environment would direct lookups of user settings outside the
  // temporary home.
  vi.stubEnv('XDG_CONFIG_HOME', '')
  const { gateway, pool, target } = await startSshGateway(server, join(home, 'data'), there)
  const { browser, site } = await startBesideBrokenView()
  const forwards = createPortForwardManager({ log: () => {} })
  gateway.setPortForwardManager(forwards)
  gateway.setSessionWorkspaceContext('there', target)
  gateway.setSessionWorkspaceContext('here', here)
  const { invokeRpc } = gateway
  await expect(invokeRpc('browser.status', {})).rejects.toMatchObject({ code: 'BROWSER_UNAVAILABLE' })
  gateway.setBrowser(browser)

  // Both ends are this machine, so the port is taken.
  const call = { sessionId: 'there' }
  const url = `http://localhost:${site.port}/form?a=1`
  const opened = await invokeRpc('browser.navigate', { ...call, url })
  expect(opened).toMatchObject({ title: 'Form', displayUrl: url, note: expect.stringContaining('已改用随机端口') })
  // The page is loaded through the forward's random local port, while displayUrl keeps the address
  // that was asked for.
  expect(opened.url).toBe(`http://127.0.0.1:${opened.previewForward?.localPort}/form?a=1`)

  await invokeRpc('browser.navigate', { ...call, url: `localhost:${site.port}/report` })
  const path = join(home, 'Downloads/报表.csv')
  // The session works on the host but the download lies on this machine, so the "local:" prefix
  // tells the two apart.
  expect(await invokeRpc('browser.downloads', { ...call, action: 'wait' })).toMatchObject({
    download: { path: `local:${path}` },
  })

  const pdf = await invokeRpc('browser.pdf', call)
  expect(pdf).toMatchObject({ bytes: statSync(String(pdf.path)).size })
  expect(dirname(String(pdf.path))).toBe(there)
  const compare = (baselinePath: string) => invokeRpc('browser.visual_diff', { ...call, baselinePath })
  // The first comparison has nothing to compare with and yields a baseline; passing the returned
  // path back must find that file and not add the suffix a second time.
  const { baselinePath } = await compare('form')
  expect(await compare(baselinePath)).toMatchObject({
    changed: false,
    baselinePath: join(there, 'form.playwright.png'),
  })
  // A folder in the baseline's place cannot be read as an image, and the comparison has to fail
  // instead of reporting a result.
  writeFiles(there, { 'folder.playwright.png/file': '' })
  await expect(compare('folder')).rejects.toThrow()
  await expect(
    invokeRpc('browser.upload_file', { ...call, selector: 'input', filePath: 'a.txt' }),
  ).rejects.toMatchObject({
    code: 'BROWSER_UPLOAD_LOCAL_ONLY',
  })

  const har = await invokeRpc('browser.har_export', { sessionId: 'here' })
  expect(dirname(har.path)).toBe(join(home, 'Downloads'))
  // This session has not opened a page yet, so the export is valid but has no entries.
  expect(JSON.parse(readFileSync(har.path, 'utf8')).log.entries).toEqual([])
  const outside = { sessionId: 'here', filePath: '/etc/zolvar-test' }
  await expect(invokeRpc('browser.har_export', outside)).rejects.toMatchObject({
    code: expect.stringMatching(/^SANDBOX/),
  })

  // Five million bytes make sure that undo brings back a large file whole, not just its beginning.
  const ofUser = Buffer.alloc(5_000_000, 'by the user\n')
  for (const [sessionId, workspaceRoot, folder] of [
    ['here', here, here],
    ['there', buildSshUri(target), there],
  ] as const) {
    const turn = { sessionId, turnId: 't' }
    writeFiles(folder, { 'kept.har': ofUser })
    // The turn has to be open before the saves, since rollback restores the state from this point.
    await invokeRpc('undo.turn_begin', { ...turn, workspaceRoot, runWorkspaceRoot: workspaceRoot })
    const save = (filePath: string) => invokeRpc('browser.har_export', { sessionId, filePath })
    const { path } = await save('saved.har')
    expect(existsSync(path)).toBe(true)
    // The file exists and the session has not seen it, so the first save is refused. The refusal
    // itself tells of the file, and the same save then goes through.
    await expect(save('kept.har')).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
    expect(await save('kept.har')).toMatchObject({ path: join(folder, 'kept.har') })
    await invokeRpc('undo.turn_finalize', turn)
    // Two files are restored: saved.har is removed because it was new, and kept.har gets its old
    // content back.
    expect(await invokeRpc('undo.rollback', turn)).toMatchObject({ ok: true, restored: 2, setAside: [] })
    expect(existsSync(path)).toBe(false)
    expect(readFileSync(join(folder, 'kept.har')).equals(ofUser)).toBe(true)
  }

  // Last month's bill has the same name.
  await invokeRpc('browser.navigate', { sessionId: 'here', url: `http://127.0.0.1:${site.port}/form` })
  // The first turn creates the invoice. In each later turn the first save is refused again,
  // because knowing the file in an earlier turn does not count for the next one.
  for (const turnId of ['december', 'january', 'february by phone', 'march by phone']) {
    const turn = { sessionId: 'here', turnId }
    const isInWindow = !turnId.endsWith('phone')
    // Turns by phone open no undo record, so this note is what marks the start of a new turn for
    // them.
    noteTurnBegun('here')
    if (isInWindow) await invokeRpc('undo.turn_begin', { ...turn, workspaceRoot: here, runWorkspaceRoot: here })
    const save = () => invokeRpc('browser.pdf', { sessionId: 'here', filePath: 'invoice.pdf' })
    if (turnId !== 'december') await expect(save(), turnId).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
    for (const _ of ['knowingly', 'again']) expect(await save()).toMatchObject({ path: join(here, 'invoice.pdf') })
    if (isInWindow) await invokeRpc('undo.turn_finalize', turn)
  }

  const closed = await freePort()
  // The forward exists before the page is opened, so navigation reuses it and finds out that
  // nothing listens behind it. The error has to name all three: the reuse, the missing listener
  // and the failed channel.
  await forwards.addForward(pool.getConnectedManager(target)!, { remotePort: closed, hostKey: sshTargetKey(target) })
  await expect(invokeRpc('browser.navigate', { ...call, url: `localhost:${closed}` })).rejects.toThrow(
    /复用已有转发.*远端该端口没有服务监听.*SSH 通道错误/s,
  )
  await pool.disconnectAll()
  // Without a connection the calls still succeed and carry the reason in a field, both for
  // navigation and for a new tab.
  const unforwarded = { previewForwardError: expect.stringContaining('SSH 未连接') }
  expect(await invokeRpc('browser.navigate', { ...call, url })).toMatchObject(unforwarded)
  expect(await invokeRpc('browser.tabs', { ...call, action: 'new', url })).toMatchObject(unforwarded)
})
