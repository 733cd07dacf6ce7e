/*
 * Two tests drive the model settings of the running desktop app against a scripted model service.
 * The first adds a supplier, detects its models, chats through one of them and restarts; the
 * second does the same for a model defined by hand and adds two embedding models. Both begin
 * without settings and share one service function, whose refusals are the source of most failure
 * texts they look for. The steps build on each other: an editor keeps what was typed before, and
 * later checks read what earlier saves left on disk.
 */
import { globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { ReceivedRequest, ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { answered, send } from '../sessions/session-steps.ts'
import { openSettings, rowsOf, runHeadless, textOf } from './settings-steps.ts'

const KEY = 'sk-good-0123456789'
/**
 * The service lists all five ids, but "gone" is then refused with 404, and "busy" answers a
 * streamed request while it refuses any other with 429.
 */
const MODELS = ['1-plain', 'thinker', '360', 'gone', 'busy']

/** A service with one key and a few models, of which "thinker" honours the level of thinking. */
function service({ path, headers, body }: ReceivedRequest): ScriptedAnswer {
  const refusal = (status: number, message: string) => ({ status, body: { error: { message } } })
  // The key is checked before the path, so a wrong one fails even on the model list. The refusal
  // repeats the header, which puts the key into an error text that must not reach the logs.
  if (headers.authorization !== `Bearer ${KEY}`) return refusal(401, `Incorrect key: ${headers.authorization}`)
  // This has to come before the next line, whose shorter ending would match the same path.
  if (path.endsWith('/empty/v1/models')) return { body: { data: [] } }
  if (path.endsWith('/models')) return { body: { data: MODELS.map((id) => ({ id })) } }
  // The 96 numbers are the dimension that the embedding editor is expected to find.
  if (path.endsWith('/embed')) return { body: { embeddings: [new Array(96).fill(0.1)] } }
  if (body.model === 'gone' || !MODELS.includes(body.model))
    return refusal(404, `The model ${body.model} does not exist`)
  if (body.stream) return { text: `hello from ${body.model}` }
  if (body.model === 'busy') return refusal(429, 'slow down')
  // Reasoning tokens appear for one model at one level: "thinker" at "high" reports 80, and any
  // other pair reports 0. Detection has to compare levels to see the difference.
  const reasoning_tokens = body.model === 'thinker' && body.reasoning_effort === 'high' ? 80 : 0
  return { text: 'OK', usage: { completion_tokens_details: { reasoning_tokens } } }
}

/**
 * This matches only while the field is marked invalid and the message stands right after it, so an
 * error shown at another field does not pass.
 */
const errorAt = (page: Page, id: string) => textOf(page, `#${id}[aria-invalid="true"] + .field-error`)

test('from no model to a chat through a supplier, which is still there after a restart', async () => {
  const app = await startDesktop(service, { settings: null })
  let { page } = app
  await page.click('#chat-no-model')
  await rowsOf(page, '#defined-model-list').toEqual([['暂无模型，请点击「添加」。']])
  await openSettings(page, 'builtin')
  await page.click('#supplier-add')
  await page.click('#supplier-editor-save')
  await textOf(page, '#supplier-editor-detect-status').toBe('接口地址必填')

  await page.fill('#supplier-editor-base-url', app.model.baseUrl)
  await page.fill('#supplier-editor-api-key', 'sk-wrong-0123456789')
  await page.fill('#supplier-editor-headers', 'x-session: {{sessionId}}\nx-run: {{runId}}')
  await page.click('#supplier-editor-detect')
  await errorAt(page, 'supplier-editor-api-key').toContain('Incorrect key')
  // Detection belongs to no chat: the session placeholder becomes "probe", and the header that
  // needs a run is left out altogether.
  expect(app.model.requests[0]?.headers).toMatchObject({ 'x-session': 'probe' })
  expect(app.model.requests[0]?.headers).not.toHaveProperty('x-run')

  await page.fill('#supplier-editor-api-key', KEY)
  await page.click('#supplier-editor-detect')
  // Four of the five listed models count, since "gone" answers 404. "thinker" is the one that
  // supports levels, and "busy" stays in the list as undecided because 429 says nothing about the
  // model.
  await textOf(page, '#supplier-editor-detect-status').toBe(
    '检测完成：4 个模型，1 个支持思考档位，1 个没测出来（可点行上的按钮重试）（点「保存」才会记住）',
  )
  // `page` is looked up at each call, so this also finds rows in the new window after the restart.
  const row = (id: string) => page.locator('.supplier-model-row', { has: page.getByTitle(id, { exact: true }) })
  await row('busy').locator('.supplier-model-think-btn').click()
  await textOf(page, '#supplier-editor-detect-status').toBe('思考档位检测失败：检测失败（none）：slow down')
  // Three kinds of choice are made here (selection, kind of model, context size), to be found
  // again after the fetches below and after the restart.
  await row('busy').getByRole('checkbox').uncheck()
  await row('360').getByRole('radio', { name: '语音转写' }).click()
  await row('thinker').getByRole('button', { name: 'Context 档位：thinker' }).click()
  await page.getByRole('option', { name: '64K' }).click()

  // A fetch that fails costs none of the choices, and one that succeeds keeps them.
  await page.fill('#supplier-editor-base-url', 'http://127.0.0.1:1/v1')
  await page.click('#supplier-editor-detect')
  await errorAt(page, 'supplier-editor-base-url').not.toBe('')
  await page.fill('#supplier-editor-base-url', `${app.model.baseUrl}/empty`)
  await page.click('#supplier-editor-detect')
  await textOf(page, '#supplier-editor-detect-status').toBe('服务没有给出可用的模型')
  await page.fill('#supplier-editor-base-url', app.model.baseUrl)
  await page.click('#supplier-editor-detect')
  // Three instead of four, because "busy" is still unchecked.
  await textOf(page, '#supplier-editor-detect-status').toContain('检测完成：3 个模型')
  await page.click('#supplier-editor-save')
  // The three are "1-plain" and "thinker" with the full range and "360" for transcription. Of the
  // key, the first and last four characters are shown.
  const listed = [['127.0.0.1', app.model.baseUrl, 'sk-g...6789', '3 个 · 全模态×2 · 转写×1', '编辑']]
  await rowsOf(page, '#supplier-list').toEqual(listed)

  await page.keyboard.press('Escape')
  await page.click('#composer-model-trigger')
  await page.locator('#composer-builtin-list').getByText('thinker').click()
  await page.waitForSelector('#composer-think-wrap')
  await send(page, 'hi')
  await answered(page, 'hello from thinker')

  await app.restart()
  ;({ page } = app)
  await openSettings(page, 'builtin')
  await rowsOf(page, '#supplier-list').toEqual(listed)
  await page.click('#supplier-list button')
  // The order differs from the service's own, and "360" is second. As keys of a plain JavaScript
  // object the ids would come out with "360" first, since integer-like keys lead.
  expect(await page.locator('.supplier-model-id').allInnerTexts()).toEqual(['1-plain', '360', 'busy', 'thinker'])
  expect(await row('thinker').innerText()).toMatch(/64K\s+思考：支持/)
  expect(await row('busy').getByRole('checkbox').isChecked()).toBe(false)
  expect(await runHeadless(app, 'hi')).toContain('hello from 1-plain')

  const logs = globSync('logs/*', { cwd: app.userData }).map((name) => readFileSync(join(app.userData, name), 'utf8'))
  // The failed fetch must have been logged, or the search for the key below would prove nothing
  // about the logs.
  expect(logs.join()).toContain('拉取模型列表失败')
  const stored = await page.evaluate('JSON.stringify(localStorage)')
  // Both the right and the wrong key end in these digits, so one search covers both, in local
  // storage, logs and settings file.
  expect([stored, ...logs, readFileSync(join(app.userData, 'model-settings.json'))].join()).not.toContain('0123456789')
})

test('a defined model and an embedding model: failures at their fields, late answers, a refused save', async () => {
  let hold: Promise<void> | undefined
  // `hold` is read anew for each request: answers come at once until a promise is put there.
  const app = await startDesktop((request) => ({ ...service(request), holdStart: hold }), { settings: null })
  let { page } = app
  const fill = async (editor: string, fields: Record<string, string>) => {
    for (const [name, value] of Object.entries(fields)) await page.fill(`#${editor}-model-editor-${name}`, value)
  }
  await openSettings(page, 'defined')
  await page.click('#defined-model-add')
  // Each round fills in only what it changes and keeps the rest, so the failure moves on from the
  // address to the key and then to the name, in the order in which the service can refuse.
  for (const [fields, blamed, words] of [
    [{ name: 'tinker', 'base-url': 'nowhere' }, 'base-url', '无法连接：'],
    [{ 'base-url': app.model.baseUrl }, 'api-key', 'Incorrect key'],
    [{ 'api-key': KEY }, 'name', 'The model tinker does not exist'],
  ] as const) {
    await fill('defined', fields)
    await page.click('#defined-model-editor-test')
    await errorAt(page, `defined-model-editor-${blamed}`).toContain(words)
    await textOf(page, '#defined-model-editor-test-status').toContain(`测试失败：${words}`)
  }
  // Headers that can't be read don't stop the test of the model, but they do stop the save.
  await fill('defined', { name: 'thinker', headers: 'no colon' })
  await page.click('#defined-model-editor-test')
  await textOf(page, '#defined-model-editor-thinking-status').toBe('支持思考档位：关掉 0 token，努力思考 80 token')
  await textOf(page, '#defined-model-editor-test-status').toBe('测试通过：OK')
  await page.click('#defined-model-editor-save')
  await errorAt(page, 'defined-model-editor-headers').toContain('自定义请求头格式无法识别')
  await fill('defined', { headers: '' })

  const file = join(app.userData, 'model-settings.json')
  // A directory that isn't empty can't be overwritten or replaced by a file, so the save fails.
  // Nothing may have been saved before, because creating a directory over an existing file would
  // throw.
  mkdirSync(join(file, 'in the way'), { recursive: true })
  await page.click('#defined-model-editor-save')
  await textOf(page, '.agent-toast-error').toContain('模型设置未保存')
  await textOf(page, '#defined-model-editor-test-status').toContain('未能保存')
  rmSync(file, { recursive: true })
  await page.click('#defined-model-editor-save')
  const defined = [['thinker', app.model.baseUrl, 'sk-g...6789', '全模态', '自动推断', '编辑']]
  await rowsOf(page, '#defined-model-list').toEqual(defined)

  // The first Escape leaves the editor, and the answer to its test finds no draft.
  const late = Promise.withResolvers<void>()
  hold = late.promise
  // The count is taken before the click, so that the wait is for the request of this very test.
  const asked = app.model.received(app.model.requests.length + 1)
  await page.click('#defined-model-list button')
  await page.click('#defined-model-editor-test')
  await asked
  await page.keyboard.press('Escape')
  await page.click('#defined-model-add')
  // By now a new draft is open, and the late answer must not show up in it; the empty status
  // further down proves that. The promise stays resolved, so later requests are not delayed.
  late.resolve()

  await openSettings(page, 'embedding')
  for (const name of ['first', 'second']) {
    await page.click('#embedding-model-add')
    await fill('embedding', { name, 'base-url': `${app.model.baseUrl}/embed`, 'api-key': KEY })
    await page.click('#embedding-model-editor-test')
    await textOf(page, '#embedding-model-editor-test-status').toBe('测试通过，维度 96（已填入）')
    // Making the second model active takes that state from the first, as the list shows
    // afterwards.
    await page.check('#embedding-model-editor-active')
    await page.click('#embedding-model-editor-save')
  }
  expect(await page.textContent('#defined-model-editor-test-status')).toBe('')
  const embedding = (name: string, state: string) => [
    name,
    `${app.model.baseUrl}/embed`,
    'sk-g...6789',
    '96',
    state,
    '编辑',
  ]
  await rowsOf(page, '#embedding-model-list').toEqual([embedding('first', '未启用'), embedding('second', '当前')])
  await page.keyboard.press('Escape')
  await send(page, 'hi')
  await answered(page, 'hello from thinker')

  await app.restart()
  ;({ page } = app)
  await openSettings(page, 'defined')
  await rowsOf(page, '#defined-model-list').toEqual(defined)
  await page.click('#defined-model-list button')
  await textOf(page, '#defined-model-editor-thinking-status').toBe('思考：支持')
  expect(await runHeadless(app, 'hi')).toContain('hello from thinker')

  // The key that was changed elsewhere holds, in an editor that is open and when the user returns to the list.
  const changeKey = (apiKey: string) => {
    // The key goes into the file in the clear, over whatever form the app had stored, and the
    // focus event stands for the user's return to the window.
    const stored = JSON.parse(readFileSync(file, 'utf8'))
    writeFileSync(file, JSON.stringify({ ...stored, customModels: [{ ...stored.customModels[0], apiKey }] }))
    return page.evaluate(() => dispatchEvent(new Event('focus')))
  }
  await changeKey('sk-next-0123456789')
  // Only the context window is changed in the open editor, so its save must not bring back the key
  // it was opened with.
  await fill('defined', { 'context-window': '100000' })
  await page.click('#defined-model-editor-save')
  await page.waitForSelector('#defined-model-list-layer')
  await textOf(page, '#defined-model-list').toContain('sk-n...6789')
  await changeKey('sk-last-0123456789')
  await textOf(page, '#defined-model-list').toContain('sk-l...6789')

  await openSettings(page, 'embedding')
  // The last one is the active one. Deleting it does not promote the other; the list warns that
  // none is active.
  await page.locator('#embedding-model-list button').last().click()
  await page.click('#embedding-model-editor-delete')
  await rowsOf(page, '#embedding-model-list').toEqual([
    embedding('first', '未启用'),
    [expect.stringContaining('当前没有任何向量模型处于启用状态')],
  ])
})
