/*
 * Checks the cards on which a running turn waits for its user, for a question or for permission to
 * write, and the way back from having no model. The scripted model answers with a tool call, the
 * card appears, and what the user does there is verified through the next request to the model,
 * the files in the workspace or the state of the page. Some tests hold an answer back or switch
 * sessions, so that a card has to appear or survive while its chat is not in view.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, newChat, send, started, view, viewedSession } from '../sessions/session-steps.ts'
import { toasts } from '../turn/turn-steps.ts'

const call = (name: string, args: object): ScriptedAnswer => ({ toolCalls: [{ name, args }] })

/** By a screen reader, wherever its user is. */
const heard = (page: Page, text: string) => page.getByRole('status').getByText(text).waitFor()

test('a clarify card waits across a switch, answers the model, and goes with a stopped turn', async () => {
  // The labels carry a tag to show that they are treated as text, and a single option has a
  // preview.
  const options = Array.from({ length: 8 }, (_, at) => ({
    id: `o${at}`,
    label: `<i>方案${at}`,
    preview: at === 2 ? 'two()' : '',
  }))
  const ask = call('agent_clarify', { question: '选哪个？', options, allowMultiple: true })
  const away = Promise.withResolvers<void>()
  // The third answer asks the same question again but is held until the promise resolves, which
  // gives the test time to leave the session.
  const { page, model } = await startDesktop([ask, { text: '就这么办' }, { ...ask, holdStart: away.promise }])
  const card = page.locator('.agent-clarify-card')
  await started(page)
  await send(page, '问我')
  await heard(page, 'Zolvar Agent 在等你回答：选哪个？')
  // Nothing is selected yet, so this must not send an answer: the steps below still need the card.
  await card.getByRole('button', { name: '确认选择' }).click()
  expect(await card.locator('.agent-clarify-preview pre').textContent()).toBe('two()')
  await card.getByRole('cell', { name: '方案3' }).last().click()

  const asking = await viewedSession(page)
  await newChat(page)
  expect(await card.count()).toBe(0)
  await view(page, asking)
  await card.getByRole('checkbox', { name: '方案1' }).press('Space')
  await card.getByRole('textbox').fill(' 快一点 ')
  await card.getByRole('textbox').press('Enter')
  const result = (await model.received(2)).body.messages.findLast(({ role }) => role === 'tool')
  // Option 3 was chosen before the switch and option 1 after it. Both arrive, in the order of the
  // options and not of the clicks, and the free text is trimmed.
  expect(result?.content).toContain('"selectedIds":["o1","o3"],"labels":["<i>方案1","<i>方案3"],"freeText":"快一点"')
  await answered(page, '就这么办')

  await send(page, '再问')
  await model.received(3)
  await newChat(page)
  // The question now arrives in a session that is not in view, so a toast has to announce it.
  away.resolve()
  await until(() => toasts(page)).toContain('请确认以下选项')
  await view(page, asking)
  await card.getByText('选哪个？').waitFor()
  await page.fill('#chat-input', '还有')
  await card.getByRole('textbox').fill('想了很久的回答')
  await page.click('#composer-send-btn.stopping')
  await card.waitFor({ state: 'detached' })
  // Stopping removes the card, but the half-written reply moves into the input, above the draft
  // that was already there, with a blank line between them.
  expect(await page.inputValue('#chat-input')).toBe('想了很久的回答\n\n还有')
})

test('the sandbox asks on a card that names the place, and does as it is told', async () => {
  // Filled after the start, because the calls need a path inside the workspace; the model service
  // holds the same array and sees what is pushed later.
  const script: ScriptedAnswer[] = []
  const { page, workspace } = await startDesktop(script)
  const file = join(workspace, '<b>x\u202Etxt.sh') // shown as "xhs.txt" where the mark is obeyed
  const write = call('fs_write_file', { filePath: file, content: 'x' })
  script.push(write, { text: '那就不写' }, write, { text: '写好了' })
  const card = page.getByRole('alertdialog', { name: 'Agent 想执行一次写文件操作' })
  await started(page)
  await page.evaluate(`zolvia.setPermissions({ sandboxMode: 'read-only' })`)

  await send(page, '写')
  await heard(page, 'Zolvar Agent 在等你回答：Agent 想执行一次写文件操作')
  const words = await card.innerText()
  // The mark that reverses the reading direction is spelled out, so the name cannot pose as
  // another one.
  expect(words).toContain(`涉及：${file.replace('\u202E', '\\u{202e}')}`)
  expect(words).toContain(`该位置：${workspace}`)
  expect(words).toContain('同类「写入、改动和删除文件」操作不再询问')
  // The card must not take the focus, or a key meant for the message could answer it.
  expect(await page.evaluate('document.activeElement.id')).toBe('chat-input')
  await card.getByRole('button', { name: '拒绝' }).click()
  await answered(page, '那就不写')
  expect([existsSync(file), await page.isVisible('#sandbox-approval-host')]).toEqual([false, false])

  await send(page, '还是写')
  await card.getByRole('button', { name: '允许（本会话）' }).click()
  await answered(page, '写好了')
  expect(existsSync(file)).toBe(true)
  expect(await page.locator('[data-action=withdraw]:visible').count()).toBe(1)

  // The card of a stopped turn goes with it, and the next turn does not wait for it.
  const later = join(workspace, 'later/x.txt')
  // The folder later was not covered by the permission for the session, so this write asks again.
  // The repeated write after it is covered and goes through without a card.
  script.push(call('fs_write_file', { filePath: later, content: 'x' }), write, { text: '只写这个' })
  await send(page, '写到别处')
  await card.waitFor()
  await page.click('#composer-send-btn.stopping')
  await card.waitFor({ state: 'detached' })
  await page.waitForSelector('.history-row.active:not(.thinking)')
  await send(page, '再写')
  await answered(page, '只写这个')
  expect(existsSync(later)).toBe(false)
})

test('a second card leaves the first in its place, and a double click allows one of them', async () => {
  // Two turns run at once and their requests may interleave, so the answer is derived from the
  // request instead of its position in a list. The callback reads workspace, which is assigned by
  // the time a message can be sent.
  const { page, workspace } = await startDesktop(({ body }) => {
    if (body.messages.at(-1)?.role === 'tool') return { text: '写好了' }
    const filePath = join(workspace, JSON.stringify(body.messages).includes('甲') ? 'first.txt' : 'second.txt')
    return call('fs_write_file', { filePath, content: 'x' })
  })
  const cards = page.locator('.sandbox-approval-card')
  await started(page)
  await page.evaluate(`zolvia.setPermissions({ sandboxMode: 'read-only' })`)
  await send(page, '甲')
  // The locator is looked up anew at each use, so it means the last card in the document even
  // after another has come in.
  const allow = cards.last().getByRole('button', { name: '允许' })
  const before = await allow.boundingBox()
  await newChat(page)
  await send(page, '乙')
  await cards.nth(1).waitFor()
  const after = await allow.boundingBox()
  expect(after).toEqual(before)
  // After the first click the other card may move under the pointer, and the second click must not
  // count as its permission.
  await page.mouse.dblclick(after!.x + after!.width / 2, after!.y + after!.height / 2)
  await until(() => existsSync(join(workspace, 'first.txt'))).toBe(true)
  expect([await cards.count(), existsSync(join(workspace, 'second.txt'))]).toEqual([1, false])
})

test('without a model an empty chat leads to the settings, a send is refused, and Enter then repeats it', async () => {
  const { page, model } = await startDesktop([{ text: '你好！' }], { settings: null })
  await page.click('#chat-no-model')
  await page.keyboard.press('Escape')
  // Typed without clicking the input, which works only if closing the settings puts the focus
  // there.
  await page.keyboard.type('你好')
  await page.keyboard.press('Enter')
  await page.locator('.msg.error', { hasText: '尚未配置可用模型' }).waitFor()
  expect(await page.isVisible('#chat-no-model')).toBe(false)
  await page.evaluate(`dispatchEvent(new CustomEvent('zolvar:open-model-settings'))`)
  await page.click('#defined-model-add')
  const fields = { name: 'm', 'base-url': model.baseUrl, 'api-key': 'k' }
  for (const [id, value] of Object.entries(fields)) await page.fill(`#defined-model-editor-${id}`, value)
  await page.click('#defined-model-editor-save')
  await page.locator('#defined-model-list').getByText('m', { exact: true }).waitFor()
  await page.keyboard.press('Escape')
  // The text is not typed again: the refused message must still be in the input.
  await page.keyboard.press('Enter')
  await answered(page, '你好！')
})
