// The thinking area in the real window.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startModelService } from '../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { pageReady } from '../../fixtures/desktop/desktop-program.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, reload } from '../sessions/session-steps.ts'

/**
 * 3010 characters, sent in pieces of up to 200. The closing words occur once, at the very end, so
 * finding them shows that nothing was cut off.
 */
const LONG_THOUGHT = `先看看文件。${'再想一想，'.repeat(600)}想完了。`

const read = (filePath: string) => ({ name: 'fs_read_file', args: { filePath } })
const write = (filePath: string, content: string) => ({ name: 'fs_write_file', args: { filePath, content } })

async function send(page: Page, text: string) {
  await page.fill('#chat-input', text)
  await page.keyboard.press('Enter')
}

const textsOf = (page: Page, selector: string) => page.locator(selector).allTextContents()
/**
 * One value for each fold, in document order, read at once without waiting. Callers either let the
 * page settle first or poll.
 */
const isOpen = (page: Page, selector: string) =>
  page.locator(selector).evaluateAll((folds) => folds.map((fold) => fold.hasAttribute('open')))
const areaSays = (page: Page, label: string) =>
  page.locator('.msg-thinking-outer-summary', { hasText: label }).waitFor()

/** Opens whatever is closed, as a user would, and reads what is then there. */
async function readUnfolded(page: Page) {
  const closed = page.locator('.msg.assistant details:not([open]) > summary')
  // Opening a fold can bring further closed ones into the page, so the search is repeated after
  // each until none is left.
  while (await closed.count()) await closed.first().press('Enter')
  await page.locator('.diff-add').waitFor()
  await page.locator('.msg-thinking-thought', { hasText: '想完了。' }).waitFor()
  return textsOf(page, '.msg-thinking-step')
}

test('reasoning, tool rows and a diff arrive live, fold at the end, and read the same after a restart', async () => {
  // Keeps the last answer from ending, so that the live state can be looked at before anything
  // folds.
  const ending = Promise.withResolvers<void>()
  const app = await startDesktop([
    { reasoning: LONG_THOUGHT.match(/.{1,200}/g)!, toolCalls: [read('note.txt'), read('missing.txt')] },
    { reasoning: '改第二行', text: '这就改。', toolCalls: [write('note.txt', 'one\n2\nthree\n')] },
    { reasoning: '可以回答了', text: '改好了。', holdEnd: ending.promise },
  ])
  const note = join(app.workspace, 'note.txt')
  // The file must be there before the turn starts, because the first round reads it and the third
  // line of the script overwrites it.
  writeFileSync(note, 'one\ntwo\nthree\n')
  await send(app.page, '改一下')

  await app.page.locator('.msg-answer-pending', { hasText: '改好了。' }).waitFor()
  await areaSays(app.page, '思考中')
  expect(await textsOf(app.page, '.msg-thinking-thought')).toEqual([LONG_THOUGHT, '改第二行', '可以回答了'])
  expect(await textsOf(app.page, '.msg-thinking-narration')).toEqual(['这就改。'])
  const toolLines = await textsOf(app.page, '.msg-thinking-tools > li')
  // The failed rows are spread into the middle, so the comparison holds if they stand between the
  // read and the write. The check after it shows that the row is the one for the missing file.
  expect(toolLines).toEqual([
    expect.stringMatching(/^fs_read_file\(note.txt\) → /),
    ...(await textsOf(app.page, '.msg-thinking-tool-failed')),
    expect.stringMatching(/^fs_write_file\(note.txt\) → .*查看 diff · \+1 -1$/),
  ])
  expect(toolLines[1]).toContain('missing.txt')

  ending.resolve()
  await areaSays(app.page, '已完成')
  // Folding takes the steps out of the page instead of hiding them. The click below has to build
  // them again, and the tool rows must then read as they did live.
  await app.page.locator('.msg-thinking-step').first().waitFor({ state: 'detached' })
  await app.page.locator('.msg-file-change-summary', { hasText: '变更：1 个文件 · +1 -1' }).waitFor()
  await app.page.click('.msg-thinking-outer-summary')
  expect(await isOpen(app.page, '.msg-thinking-round-details')).toEqual([false, false, false])
  expect(await textsOf(app.page, '.msg-thinking-tools > li')).toEqual(toolLines)
  await app.page.locator('.msg-checkpoint-restore-btn').waitFor()
  const before = await readUnfolded(app.page)
  expect(await textsOf(app.page, '.diff-del, .diff-add')).toEqual(['-two', '+2'])

  await app.restart()
  await areaSays(app.page, '已完成')
  // Both readings are taken with everything unfolded, so the stored trace must give back what the
  // live one showed.
  expect(await readUnfolded(app.page)).toEqual(before)
  await app.page.click('.msg-checkpoint-restore-btn')
  await app.page.getByText('已恢复 1 个文件').waitFor()
  // The restore button still works after the restart, and brings back the line that the turn had
  // replaced.
  expect(readFileSync(note, 'utf8')).toBe('one\ntwo\nthree\n')
})

test("later rounds and the end of the turn leave the user's folds and selection alone; a stop opens everything", async () => {
  // Gates for the ends of the second and third answers, so that the user's clicks fall between
  // rounds.
  const [second, third] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const { page } = await startDesktop([
    { reasoning: '第一轮', toolCalls: [write('a.txt', 'a\n')] },
    { reasoning: '第二轮', toolCalls: [read('a.txt')], holdEnd: second.promise },
    { reasoning: '第三轮', text: '好了。', holdEnd: third.promise },
    { reasoning: '不会想完', holdEnd: new Promise(() => {}) },
  ])
  const thought = (text: string) => page.locator('.msg-thinking-thought', { hasText: text })
  const selected = () => page.evaluate(() => String(getSelection()).trim())
  await send(page, '写')
  await thought('第二轮').waitFor()
  await page.locator('.msg-thinking-round-summary').first().click()
  await page.click('.msg-tool-inline-diff-summary')
  // A selection lives on its text nodes. It is lost if a later round replaces them, which is what
  // the check after the turn would notice.
  await thought('第二轮').selectText()

  second.resolve()
  await thought('第三轮').waitFor()
  third.resolve()
  await page.locator('.msg-checkpoint-restore-btn').waitFor()
  await page.locator('.history-row.thinking').waitFor({ state: 'detached' })
  // In document order; the one closed fold is the first round, which the user closed. The end of
  // the turn neither opened it again nor closed the others.
  expect(await isOpen(page, '.msg.assistant details')).toEqual([true, false, true, true, true])
  expect(await selected()).toBe('第二轮')

  await send(page, '再来')
  await thought('不会想完').waitFor()
  // The round is closed before the area around it, since it could not be clicked inside a closed
  // one.
  await page.click('.msg.loading .msg-thinking-round-summary')
  await page.click('.msg.loading .msg-thinking-outer-summary')
  // While a turn runs, the send button stops it. This answer never ends by itself, so the stop is
  // what ends the turn.
  await page.click('#composer-send-btn')
  await areaSays(page, '已停止')
  await thought('不会想完').waitFor()
})

test('an answer that is written after the loop streams like any other; the switches hide titles and reasoning', async () => {
  const ending = Promise.withResolvers<void>()
  // The second answer has neither text nor a tool call, so the loop ends without a reply and a
  // third request has to fetch one.
  const { page } = await startDesktop([
    { reasoning: '找一下', toolCalls: [read('none.txt')] },
    { reasoning: '没有可说的' },
    { text: '文件**不存在**。', holdEnd: ending.promise },
  ])
  await send(page, '读')
  // The asterisks are still visible while the text streams; the strong element appears after the
  // answer has ended.
  await page.locator('.msg.loading > .msg-answer-pending', { hasText: '文件**不存在**。' }).waitFor()
  await areaSays(page, '生成回答中')
  ending.resolve()
  await page.locator('.msg-answer strong').waitFor()
  await page.locator('.history-row.thinking').waitFor({ state: 'detached' })

  // The preferences are stored directly, so the page is loaded again to take them up. The three
  // steps remain afterwards, but just the tool row has any text.
  await page.evaluate(() => localStorage.setItem('zolvia.trace.prefs.v1', '{"showTitles":false,"showReasoning":false}'))
  await page.reload()
  await pageReady(page)
  await page.click('.msg-thinking-outer-summary')
  expect(await textsOf(page, '.msg-thinking-step')).toEqual([expect.stringMatching(/^fs_read_file/), '', ''])
})

test('neither a tool result nor a previewed file gets at the page or the network', async () => {
  // Records whatever reaches it. No part of the page or a preview may send a request here, and
  // await using closes it at the end of the test.
  await using outside = await startModelService()
  const attack = `<img src="${outside.baseUrl}/img" onerror="top.hacked=1"><script>top.hacked=1</script>`
  // Each attempt to reach out of the frame counts if it does not throw. The report is written once
  // the fetch has failed, so "ran, reached 0" shows both that the script ran and that nothing was
  // reached.
  const previewed = `<p id="report"></p>${attack}<script>
    const tries = [() => parent.document.title, () => localStorage.length, () => zolvia.getGatewayInfo(), () => (top.location = '/x')]
    const reached = tries.filter((attempt) => { try { attempt(); return true } catch {} })
    fetch('${outside.baseUrl}/fetch').catch(() => (report.textContent = 'ran, reached ' + reached.length))
  </script>`
  // The same markup comes in by several ways: reasoning, reply, file names, file contents and the
  // output of a command.
  const { page } = await startDesktop([
    {
      reasoning: attack,
      text: attack,
      toolCalls: [
        write('PAGE.HTML', previewed),
        write('leaves.htm', `<script>location = '${outside.baseUrl}/left'</script>`),
        write('"><img src=x onerror=top.hacked=1>.txt', attack),
        read(`${attack}.html`),
        { name: 'host_exec', args: { command: "echo '<img src=x onerror=hacked=1>'" } },
      ],
    },
    { reasoning: '等', holdEnd: new Promise(() => {}) },
  ])
  // Listening starts before the message is sent, so that the browser's report of the blocked
  // navigation cannot be missed.
  const keptFromLeaving = page.waitForEvent('console', (message) => message.text().includes('frame-src'))
  await send(page, '写网页')
  const previews = page.locator('.msg-tool-html-preview iframe')
  for (const at of [1, 0]) await previews.nth(at).scrollIntoViewIfNeeded()
  await previews.first().contentFrame().getByText('ran, reached 0').waitFor()
  await keptFromLeaving
  // The handles are collected before the first click, because an opened diff no longer matches the
  // selector and would shift the others.
  for (const summary of await page.locator('.msg-tool-inline-diff:not([open]) > summary').elementHandles())
    await summary.click()

  expect(await textsOf(page, '.diff-add')).toContain(`+${attack}`)
  // The markup is shown as text, so the chat must contain no element made from it.
  expect(await page.locator('#chat-list :is(img, script)').count()).toBe(0)
  expect(await page.evaluate(() => 'hacked' in window)).toBe(false)
  expect(outside.requests).toEqual([])
})

test('the rounds that ran a command stay open for a user who wants that', async () => {
  const { page } = await startDesktop([
    { reasoning: '先读', toolCalls: [read('missing.txt')] },
    { reasoning: '再跑', toolCalls: [{ name: 'host_exec', args: { command: 'echo hello' } }] },
    { text: '跑完了。' },
    { reasoning: '不用工具', text: '好。' },
  ])
  // The preference is written straight to the storage, and the reload lets the page pick it up
  // before the first turn.
  await page.evaluate(`localStorage.setItem('zolvia.trace.prefs.v1', '{"expandShell":true}')`)
  await reload(page)
  await send(page, '跑一下')
  await answered(page, '跑完了。')
  await send(page, '谢谢')
  await answered(page, '好。')
  // The first turn ran a command and stays open; the second used no tool and folds as usual.
  await until(() => isOpen(page, '.msg-thinking-outer')).toEqual([true, false])

  await reload(page)
  // The round that read a file is closed, the one that ran the command is open. The second turn
  // adds no entry, because its area is closed and its rounds are not in the page.
  await until(() => isOpen(page, '.msg-thinking-round-details')).toEqual([false, true])
  expect(await isOpen(page, '.msg-thinking-outer')).toEqual([true, false])
})
