// The window's pages in an ordinary browser, served by the headless program.

import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { unpackMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import { findBrowser } from '../../../src/services/shell/browser/find-browser.ts'
import { SESSION_TITLE } from '../../fixtures/desktop/desktop.ts'
import { MODEL_NAME, pageReady } from '../../fixtures/desktop/desktop-program.ts'
import { skipWithoutBrowser } from '../../fixtures/desktop/needs-browser.ts'
import { startWebServer } from '../../fixtures/desktop/web-server.ts'
import { ledger } from '../../fixtures/desktop/window-ledger.ts'
import { startNetwork } from '../../fixtures/network/failing-network.ts'
import { listen } from '../../fixtures/network/listen.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'
import { until } from '../../fixtures/waiting.ts'
import {
  answered,
  newChat,
  rowOf,
  send,
  textOfRequest,
  view,
  viewedSession,
} from '../../renderer/sessions/session-steps.ts'
import { openSettings } from '../../renderer/settings/settings-steps.ts'

const write = (filePath: string) => ({ toolCalls: [{ name: 'fs_write_file', args: { filePath, content: 'new' } }] })

test('from no model to a turn and its undo, in a folder of the server; no page on another port gets in', async () => {
  skipWithoutBrowser()
  const drawn = { text: '又写好了\n\n```mermaid\nflowchart LR\nA --> B\n```' }
  const script = [write('a.txt'), { text: '写好了' }, write('b.txt'), drawn, { text: '直接回答' }]
  const unending = { text: '说到一半', holdEnd: new Promise(() => {}) }
  const paused = [write('c.txt'), { text: '断了', drop: true }]
  const server = await startWebServer([...script, ...paused, { text: '换一件' }, unending], { configured: false })
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(() => browser.close())
  const context = await browser.newContext()
  context.setDefaultTimeout(WAIT_LIMIT_MS)
  const page = await context.newPage()
  const errors: unknown[] = []
  page.on('pageerror', (error) => errors.push(error))
  page.on('response', (response) => response.status() >= 400 && errors.push(response.url()))
  await page.addInitScript('delete Element.prototype.setHTML; delete window.requestIdleCallback') // as in Safari
  await page.goto(server.pagesUrl)
  await pageReady(page)
  expect(page.url()).toBe(`${server.origin}/app/`)

  async function addModel(page: Page, name: string) {
    await page.click('#defined-model-add')
    const fields = { name, 'base-url': server.model.baseUrl, 'api-key': 'sk-typed-in' }
    for (const [id, value] of Object.entries(fields)) await page.fill(`#defined-model-editor-${id}`, value)
    await page.click('#defined-model-editor-save')
    await page.locator('#defined-model-list', { hasText: name }).waitFor()
  }
  await page.click('#chat-no-model')
  await addModel(page, MODEL_NAME)
  await until(server.log).toContain('浏览器版保存模型设置：saved=true')
  expect(readFileSync(join(server.userData, 'model-settings.json'), 'utf8')).not.toContain('sk-typed-in')
  const desktopOnly = '#settings-min, #win-close, #side-tab-terminal, #side-tab-browser, [data-skills-tab=mcp]'
  expect(await page.locator(desktopOnly).filter({ visible: true }).count()).toBe(0)
  await page.reload()
  await pageReady(page)

  await send(page, '写文件')
  await answered(page, '写好了')
  await page.locator('.history-row.active', { hasText: SESSION_TITLE }).waitFor()
  const [request] = server.model.requests
  expect(textOfRequest(request!)).toContain(server.project)
  expect(JSON.stringify(request!.body.tools)).not.toMatch(/"name":"(agent_clarify|browser_navigate|ssh)"/)
  expect(existsSync(join(server.project, 'a.txt'))).toBe(true)
  await page.locator('.msg-turn').last().hover()
  await page.click('[data-action=withdraw]')
  await until(() => existsSync(join(server.project, 'a.txt'))).toBe(false)

  const inner = join(server.project, 'inner')
  mkdirSync(inner)
  await page.click('#composer-workspace-trigger')
  await page.click('[data-workspace-action=local]')
  await page.locator('.remote-dir-row', { hasText: 'inner' }).waitFor()
  await page.fill('#remote-dir-path', inner)
  await page.click('#remote-dir-confirm')
  await until(() => page.textContent('#composer-workspace')).toBe(inner)
  await send(page, '再写')
  await answered(page, '又写好了')
  await page.waitForSelector('.msg-mermaid-ok svg')
  expect(existsSync(join(inner, 'b.txt'))).toBe(true)

  const body = JSON.stringify({ model: MODEL_NAME, messages: [], stream: true, stream_options: {} })
  const asked = { url: `${server.model.baseUrl}/chat/completions`, headers: {}, body }
  expect((await page.evaluate((asked) => zolvia.streamChatViaMain(asked), asked)).result.content).toBe('直接回答')
  const peerEvent = await page.evaluate(
    () =>
      new Promise((heard) => {
        zolvia.onPeerEvent(heard)
        void zolvia.peerUntrust('someone')
      }),
  )
  expect(peerEvent).toMatchObject({ kind: 'trust-changed', peerId: 'someone' })

  await page.click('#menu-help-trigger')
  await page.click('button[data-help-tab=about]')
  expect(await page.textContent('#help-update-state')).toBe('未检查')
  await page.click('#help-update-check')
  await until(() => page.textContent('#help-update-state')).toMatch(/^失败：apt 找不到 zolvar-headless 这个包/)
  expect(errors).toEqual([])

  // The browser sends this page's requests with the cookie.
  const neighbour = createServer((_, response) => response.writeHead(200, { 'Content-Type': 'text/html' }).end('<p>'))
  onTestFinished(() => void neighbour.close())
  const other = await context.newPage()
  await other.goto(`http://127.0.0.1:${await listen(neighbour)}/`)
  await expect(other.addScriptTag({ url: `${server.origin}/app/__desktop-shim.js` })).rejects.toThrow()
  const knock = `new Promise((done) => Object.assign(new WebSocket('ws://127.0.0.1:${server.port}/gateway'), {
    onopen: () => done('open'), onerror: () => done('refused') }))`
  expect(await other.evaluate(knock)).toBe('refused')

  // A second tab does not take a paused turn for one that was cut off; only its newer message ends that turn, once.
  await page.click('#help-close')
  await send(page, '三写')
  await page.waitForSelector('.msg-continue-row')
  const sessionId = await viewedSession(page)
  const tab = await context.newPage()
  await tab.goto(`${server.origin}/app/`)
  await pageReady(tab)
  const texts = async () => {
    const rows = await ledger(page, 'memory.messages_recent', { sessionId, limit: 4 })
    return rows.map(({ content }) => unpackMessageMeta(content).content)
  }
  expect((await texts()).at(-1)).toBe('三写')
  await send(tab, '做别的')
  await answered(tab, '换一件')
  await page.click('.msg-continue-row button')
  await page.getByText('没有可恢复的任务').waitFor()
  await answered(page, '换一件')
  expect(await texts()).toEqual(['三写', expect.stringMatching(/^断了\n\n上一轮没有收尾.*c\.txt/s), '做别的', '换一件'])

  await send(page, '说下去')
  await page.getByText('说到一半').waitFor()
  await until(() => ledger(page, 'agent.state_get', { sessionId })).toMatchObject({ status: 'running' })

  // A second tab takes the running turn neither for one that was cut off, nor the session from it.
  await tab.reload()
  await pageReady(tab)
  await tab.getByText('说下去').last().waitFor()
  await send(tab, '我也来')
  await tab.locator('.composer-queue-item', { hasText: '我也来' }).waitFor()
  expect((await texts()).at(-1)).toBe('说下去')
  expect(await ledger(page, 'agent.state_get', { sessionId })).toMatchObject({ status: 'running' })
  // Nor does this one, which was opened before, write its old settings over the tab's.
  await openSettings(tab, 'defined')
  await addModel(tab, 'from-the-tab')
  await tab.close()
  expect(await page.locator('.msg.assistant.loading').count()).toBe(1)
  await openSettings(page, 'defined')
  await addModel(page, 'from-the-page')
  const { customModels } = JSON.parse(readFileSync(join(server.userData, 'model-settings.json'), 'utf8'))
  expect(customModels).toMatchObject([{ name: MODEL_NAME }, { name: 'from-the-page' }, { name: 'from-the-tab' }])
  // Nor does it take up its settings of long ago again, when the user comes back to it.
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await addModel(page, 'the-last')
  await until(() => page.textContent('#defined-model-list')).toMatch(/from-the-page.*from-the-tab.*the-last/s)

  await server.quit()
  await page.waitForSelector('.history-list-stale-hint')
  await page.waitForSelector('.history-row.active:not(.thinking)')
  await expect(page.evaluate(() => zolvia.sharedMemoryStatus())).rejects.toThrow(/无法连接 \/ws|连接已断开/)
})

test("two tabs keep their turns over a lost connection, and each other's queued messages", async () => {
  skipWithoutBrowser()
  const end = Promise.withResolvers<void>()
  const answers = [
    { text: 'one' },
    { text: 'long', holdEnd: end.promise },
    { text: 'other', holdEnd: new Promise(() => {}) },
  ]
  const server = await startWebServer([...answers, { text: 'last' }, { text: 'back' }, { text: 'anew' }])
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(() => browser.close())
  const context = await browser.newContext()
  context.setDefaultTimeout(WAIT_LIMIT_MS)
  const address = new URL(server.pagesUrl)
  const network = await startNetwork(address)
  address.host = network.host
  const open = async () => {
    const page = await context.newPage()
    await page.goto(address.href)
    await pageReady(page)
    return page
  }
  const queue = async (page: Page, text: string) => {
    await send(page, text)
    await page.locator('.composer-queue-item', { hasText: text }).waitFor()
  }
  const first = await open()
  await send(first, 'begin')
  await answered(first, 'one')
  const sessionId = await viewedSession(first)
  const second = await open()
  await newChat(second)

  await send(first, 'go on')
  await first.locator('.msg.assistant', { hasText: 'long' }).waitFor()
  await queue(first, 'from the first tab')
  await send(second, 'something else')
  await second.locator('.msg.assistant', { hasText: 'other' }).waitFor()

  // What the page stores is stored once, though it hears of it late, and a turn that it ends leaves its conversation free.
  const { id: aside } = await ledger(first, 'memory.session_create', { title: 'aside' })
  const begin = (page: Page, turnId: string) =>
    page.evaluate((turn) => zolvia.agentBeginTurn(turn), { sessionId: aside, turnId })
  await begin(first, 'a')
  network.loseAnswers()
  const storing = ledger(first, 'memory.message_append', { sessionId: aside, role: 'user', content: 'once' })
  const gateway = await server.connect('/gateway')
  const rows = async () =>
    (await gateway.ask({ type: 'call', method: 'memory.messages_recent', params: { sessionId: aside, limit: 9 } })).data
  await until(rows).toMatchObject([{ content: 'once' }])
  network.lose()
  const ending = first.evaluate(() => zolvia.agentEndTurn({ turnId: 'a' }))
  await new Promise((resolve) => setTimeout(resolve, 1500))
  network.restore()
  await Promise.all([storing, ending])
  expect(await rows()).toHaveLength(1)
  expect(await begin(second, 'b')).toBe(true)
  await second.evaluate(() => zolvia.agentEndTurn({ turnId: 'b' }))

  await queue(second, 'from the second tab')
  await view(second, sessionId)
  expect(await second.innerText('.composer-queue-text')).toBe('from the first tab')
  expect(await second.innerText('.composer-queue-title')).toBe('条待发送 · 已暂停')

  end.resolve()
  await second.locator('.msg.assistant', { hasText: 'long' }).waitFor() // which it had opened in mid-turn
  await answered(first, 'last')
  await until(() => second.locator('.composer-queue-item').count()).toBe(0)

  await ledger(first, 'memory.session_archive', { sessionId, archived: true })
  await send(second, 'not yet done')
  await answered(second, 'back')
  expect(await ledger(first, 'memory.session_get', { sessionId })).toMatchObject({ archived: 0 })
  await first.reload() // its list may be from the time when the conversation was archived
  await pageReady(first)
  await rowOf(first, sessionId).hover()
  await rowOf(first, sessionId).getByText('×').click()
  await first.getByRole('button', { name: '确定' }).click()
  await rowOf(first, sessionId).waitFor({ state: 'detached' })
  await send(second, 'an afterthought')
  await until(() => viewedSession(second)).not.toBe(sessionId)
  await until(() => second.inputValue('#chat-input')).toBe('an afterthought')
  await second.press('#chat-input', 'Enter')
  await answered(second, 'anew')
})
