// MCP in the real window: by its settings page, and by the agent's own tools.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { ReceivedRequest } from '../../fixtures/agent/model-service.ts'
import { type Desktop, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { startInternet } from '../../fixtures/network/internet.ts'
import { TINY_SERVER } from '../../fixtures/servers/mcp-programs.ts'
import { startNpmRegistry } from '../../fixtures/servers/npm-registry.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, send, textOfRequest } from '../sessions/session-steps.ts'

const SECRET = 'typed-secret-value'

const calling = (name: string, args: object = {}) => ({ toolCalls: [{ name, args }] })
const tile = (page: Page, id: string) => page.locator(`.grid-tile[data-id="${id}"]:visible`)
const answerOk = (page: Page) => page.click('dialog.question-overlay [data-answer=ok]')
/**
 * Keeps only the tools that come from servers, which have a double underscore in their name, as in
 * mcp_tiny__photo. The request must offer tools at all.
 */
const serverTools = ({ body }: ReceivedRequest) =>
  body.tools!.map((tool) => tool.function.name).filter((name) => name.includes('__'))
/**
 * Counts the server programs that are really running under the app, whatever the page says about
 * them.
 */
const servers = (app: Desktop) =>
  app.processes().filter(({ command }) => /tiny-mcp-server|\.bin\/weather/.test(command))

/**
 * Looks through every file below the folder and compares bytes, so a text is found in binary files
 * as well. It finds only the plain form, not an encoded one.
 */
function filesWith(text: string, dir: string) {
  const files = readdirSync(dir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return files.map(({ parentPath, name }) => join(parentPath, name)).filter((path) => readFileSync(path).includes(text))
}

test('a server is added, switched on, recalled for a turn, shows a picture, and is deleted', async () => {
  // One answer with two calls. The second names a tool that the first request does not offer, as
  // the list checked further down shows.
  const looking = { toolCalls: ['photo', 'search_26'].map((name) => ({ name: `mcp_tiny__${name}`, args: {} })) }
  const app = await startDesktop([looking, { text: '看到了' }], {
    // The stored secrets are broken before the program starts, which is why the page first asks to
    // have the credentials reset.
    prepare: ({ userData }) => writeFileSync(join(userData, 'mcp-secrets.json'), '{'),
  })
  const { page } = app
  await page.keyboard.press('Alt+K')
  await page.click('.settings-nav-item[data-skills-tab=mcp]')
  await page.click('#mcp-credentials-reset')
  await answerOk(page)
  await page.waitForSelector('#mcp-credentials-warning', { state: 'hidden' })
  expect(await tile(page, 'mcp-postgres').getByRole('switch').isDisabled()).toBe(true)

  await page.click('#mcp-add-btn')
  // One argument to a line, with stray blanks and an empty line among them. The server must start
  // from this all the same.
  const args = ` ${TINY_SERVER} \n\nmany`
  const fields = {
    id: '9',
    name: '<b>Tiny</b>',
    command: 'no-such-command',
    args,
    env: 'export TINY_KEY=pasted\n"env": {\n"TINY_KEY": "pasted"\n}',
  }
  // The id 9 is refused because it does not begin with a letter. The form keeps the rest, so only
  // the id is filled in again.
  for (const [name, value] of Object.entries(fields)) await page.fill(`#mcp-add-${name}`, value)
  await page.click('#mcp-add-submit')
  await page.getByText('添加失败：id 须以字母开头').waitFor()
  await answerOk(page)
  await page.fill('#mcp-add-id', 'tiny')
  await page.press('#mcp-add-id', 'Enter')
  await page.getByText('MCP「<b>Tiny</b>」已添加').waitFor()
  await answerOk(page)
  // The pasted environment had values in two notations. The variable's name is kept, as the field
  // filled next shows, but the value must not reach the disk.
  expect(filesWith('pasted', app.userData)).toEqual([])
  await tile(page, 'tiny').getByRole('button').first().click()
  await page.fill('[data-env=TINY_KEY]', 'typed')
  await page.click('#mcp-config-save')
  await page.waitForSelector('#mcp-config-overlay', { state: 'hidden' })

  await tile(page, 'tiny').getByRole('switch').press('Space')
  await tile(page, 'tiny').getByText('找不到启动命令「no-such-command」').waitFor()
  // The tile now shows an error, yet the focus is still on its switch, so someone working with the
  // keyboard does not lose the place.
  expect(await page.evaluate('document.activeElement.dataset.switch')).toBe('tiny')
  await tile(page, 'tiny').getByRole('button').first().click()
  // The running Node program replaces the command that does not exist. Saving is enough to start
  // the server; the switch is not touched again.
  await page.fill('#mcp-config-command', process.execPath)
  await page.click('#mcp-config-save')
  await tile(page, 'tiny').getByText('点击查看配置').waitFor()
  // The word is in neither the id nor the name, but among the arguments.
  await page.fill('#mcp-search', 'many')
  await until(() => page.locator('#mcp-grid .grid-tile').count()).toBe(1)
  await tile(page, 'tiny').click()
  await page.getByText('已发现工具（37）').waitFor()
  await page.keyboard.press('Escape')
  await page.waitForSelector('#mcp-config-overlay', { state: 'hidden' })
  await page.click('#settings-close')

  await send(page, 'take a photo of the invoice')
  await answered(page, '看到了')
  const [first, second] = app.model.requests
  // Of the 37 tools only the two that fit the words photo and invoice are offered to the model for
  // this turn.
  expect(serverTools(first!)).toEqual(['mcp_tiny__photo', 'mcp_tiny__invoice_25'])
  expect(textOfRequest(first!)).toContain('【MCP · 1 个服务已启用】')
  expect(textOfRequest(first!), 'where relative paths would lead').toContain(`${app.home}/cwd 启动`)
  expect(textOfRequest(second!)).toContain('[image]')

  await page.keyboard.press('Alt+K')
  await page.click('.settings-nav-item[data-skills-tab=mcp]')
  // The server is still running after the turn. Deleting it below must also end its process.
  expect(servers(app)).toHaveLength(1)
  await tile(page, 'tiny').getByText('删除').click()
  await answerOk(page)
  await page.getByText('没有匹配的 MCP').waitFor()
  expect(servers(app)).toEqual([])
})

test('from a catalog: npm installs and upgrades it, and its key is nowhere in plain', async () => {
  const weather = {
    id: 'acme/weather',
    name: 'Weather',
    command: 'npx',
    args: ['-y', 'weather@1.0.0'],
    envHint: 'API_KEY',
  }
  // With 20 entries before it, the weather server is the 21st and stands on the second page, so
  // the page button has to work.
  const others = Array.from({ length: 20 }, (_, n) => ({ id: `other-${n}`, remoteUrl: 'https://r.example.com/' }))
  // Only the catalog's own host answers. The sources set at the start get a 503, which gives the
  // error expected first.
  const { proxy } = await startInternet((url, response) =>
    response
      .writeHead(url.hostname === 'catalog.example.com' ? 200 : 503)
      .end(JSON.stringify({ entries: [...others, weather] })),
  )
  // The registry's settings and the proxy go to the program together. Local addresses bypass the
  // proxy, as it would answer them with a 503 too.
  const env = { ...(await startNpmRegistry({ weather: ['1.0.0', '1.1.0'] })), http_proxy: proxy, no_proxy: '127.0.0.1' }
  const script = [calling('mcp_acme-weather__leak'), calling('mcp_acme-weather__about'), { text: '好了' }]
  const app = await startDesktop(script, { env })
  const { page } = app
  await page.keyboard.press('Alt+K')
  await page.click('.settings-nav-item[data-skills-tab=mcp]')
  await page.click('#mcp-catalog-open-btn')
  await page.getByText('目录源请求失败').waitFor()
  await page.fill('#mcp-catalog-sources', 'http://catalog.example.com/list.json')
  await page.click('#mcp-catalog-save-sources')
  await page.getByText('1 / 2（当前 21 项）').waitFor()
  await page.click('#mcp-catalog-page-next')
  // The catalog's id has a slash. Once added, the server is called acme-weather, and this form is
  // also the one in the names of its tools.
  await tile(page, 'acme/weather').getByRole('button', { name: '添加' }).click()

  await page.fill('[data-env=API_KEY]', SECRET)
  await page.click('#mcp-config-install')
  await page.getByText('当前：weather@1.0.0 · 已安装：1.0.0').waitFor()
  await page.click('#mcp-config-check')
  await page.getByRole('button', { name: '升级到 1.1.0' }).click()
  await answerOk(page)
  await page.getByText('当前：weather@1.1.0 · 已安装：1.1.0').waitFor()
  await page.click('#mcp-config-save')
  await tile(page, 'acme-weather').getByRole('switch').click()
  await tile(page, 'acme-weather').getByText('已启用').waitFor()
  await tile(page, 'acme-weather').click()
  await page.getByText('已发现工具（7）').waitFor()
  // The stored key is not sent back to the form; an empty field does not mean that there is none.
  expect(await page.inputValue('[data-env=API_KEY]')).toBe('')
  await page.keyboard.press('Escape')
  await page.click('#settings-close')

  await send(page, 'weather')
  await answered(page, '好了')
  // The server received the whole key, 18 characters long, but its answer reaches the model with
  // the key masked. The version shows that the upgraded package is the one running.
  expect(textOfRequest(app.model.requests.at(-1)!)).toMatch(/key=\*\*\* of 18.*1\.1\.0/)
  // The files are searched after the program has ended, so whatever it writes on quitting is
  // covered too.
  await app.program.quit()
  expect(servers(app)).toEqual([])
  expect(filesWith(SECRET, app.home)).toEqual([])
})

test('the agent adds a remote server and has the user type a token; no file holds either token', async () => {
  const add = { action: 'add', id: 'crm', name: 'CRM', url: 'http://127.0.0.1:9/mcp', token: 'found-by-the-agent' }
  const ask = { action: 'request_credential', id: 'crm', reason: '查客户' }
  // A second request for another server, which arrives while the form for the first is still open
  // and has to wait for it.
  const askNext = { ...ask, id: 'mcp-postgres' }
  const requests = [add, ask, askNext].map((request) => calling('mcp_manage', request))
  const app = await startDesktop([...requests, { text: '请填写' }])
  const { page } = app
  await send(page, '接入 CRM')
  await page.getByText('crm: http://127.0.0.1:9/mcp').waitFor()
  // Typing begins before the request can come.
  await page.type('#chat-input', 'a')
  // A dispatched event leaves the focus in the chat input, where a real click would move it away
  // and spoil what is tested here.
  await page.dispatchEvent('.sandbox-approval-card [data-decision=allow]', 'click')
  let sentence = 'a'
  // The third request with tools follows the result of the credential request, so by then the
  // window has been asked to show the form.
  const isAsked = () => app.model.requests.filter(({ body }) => body.tools).length > 2
  // Types on for as long as the request has not come, since the counter goes down by 0 until then,
  // and afterwards for 8 letters more. A form that took the focus would swallow some of them, and
  // the input would fall short of the sentence.
  for (let more = 8; more; more -= Number(isAsked())) {
    sentence += 'a'
    await page.keyboard.type('a', { delay: 50 })
  }
  expect(await page.inputValue('#chat-input'), 'it takes no part of what the user is writing').toBe(sentence)
  await page.getByText('Agent 请求你填写凭据：查客户').waitFor()
  // The token given by the agent has already been stored. The one typed by the user now replaces
  // it.
  await page.getByText('已保存鉴权信息').waitFor()
  await page.fill('#mcp-config-token', SECRET)
  await until(() => app.model.requests.filter(({ body }) => body.tools).length).toBe(4) // the next request was made
  await page.click('#mcp-config-transport button')
  await page.getByRole('option', { name: 'SSE' }).click()
  await page.click('#mcp-config-save')
  // The waiting request gets its form only when the first one has been saved.
  await page.locator('#mcp-config-title', { hasText: 'PostgreSQL' }).waitFor()
  await page.keyboard.press('Escape')
  // The settings tell only that a token exists, not what it is.
  expect(await page.evaluate(`zolvia.getMcpConfig({ id: 'crm' })`)).toMatchObject({
    hasToken: true,
    remoteTransport: 'sse',
  })
  expect(await page.inputValue('#mcp-config-token')).toBe('')
  await answered(page, '请填写')
  await app.program.quit()
  expect([...filesWith(SECRET, app.home), ...filesWith(add.token, app.home)]).toEqual([])
})
