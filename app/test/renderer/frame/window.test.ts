/*
 * Takes one desktop window through a first conversation, the side panel, a reload and two kinds of
 * trouble, a script error and a frozen page. The steps build on each other: the answer given at
 * the start must be there again after the reload, and the panel width measured before it is
 * compared afterwards. So a step that is moved or dropped can break later ones.
 */
import { expect, test } from 'vitest'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { waitFor } from '../../fixtures/waiting.ts'

test('a first start leaves a session to write in, and the layout and language outlast a reload', async () => {
  // Holds back the end of the scripted answer, so that the turn is still running while the context
  // rows are read.
  const end = Promise.withResolvers<void>()
  const app = await startDesktop([{ text: 'hello there', holdEnd: end.promise }])
  const { page } = app
  const [panel, ring] = [page.locator('#artifacts-panel'), page.locator('[data-side-tab=context]')]
  const styleOf = (name: string) => page.evaluate((name) => document.documentElement.style.getPropertyValue(name), name)

  async function drag(handle: string, dx: number, dy: number) {
    await page.hover(handle) // waits until it has come to rest
    // The box is measured after the hover, since the handle must be at rest for its middle to be
    // the point where the drag begins.
    const { x, y, width, height } = (await page.locator(handle).boundingBox())!
    await page.mouse.down()
    await page.mouse.move(x + width / 2 + dx, y + height / 2 + dy)
    await page.mouse.up()
  }

  expect(await page.title()).toMatch(/^Zolvar Agent V\d/)
  await page.fill('#chat-input', 'hi')
  await page.press('#chat-input', 'Enter')

  // The prompt and the tools count only while a turn runs.
  await ring.click()
  // The pattern wants a first digit other than zero. Once the turn has ended, the tools row must
  // be back at 0.
  for (const row of ['system', 'tools']) await page.waitForSelector(`#context-${row}:text-matches("^[1-9]")`)
  end.resolve()
  await page.waitForSelector('.msg.assistant:not(.loading):has-text("hello there")')
  await page.waitForSelector('#context-tools:text-is("0")')
  await page.waitForSelector('#usage-requests:text-is("1")')
  await page.waitForSelector('#compaction-reasons:text-is("暂无压缩记录")')
  await page.click('#memory-session-load')
  await page.waitForSelector('#memory-session-list:has-text("本会话没有沉淀记忆")')

  // Being in the document is enough here; by default the wait would also ask for visibility.
  await page.waitForSelector('#model-usage-today .model-usage-row:has-text("scripted")', { state: 'attached' })
  expect(await page.textContent('#conn-text')).toContain('Gateway 已连接')

  // Escape answers a question with no, and the focus goes back to where it was.
  await page.hover('.history-row')
  await page.press('.history-act-danger', 'Enter')
  await page.press('dialog[open] [data-answer=ok]', 'Escape')
  await page.waitForSelector('dialog[open]', { state: 'detached' })
  await page.waitForSelector('.history-act-danger:focus')

  await drag('#artifacts-pane-resizer', -500, 0)
  const width = await styleOf('--artifacts-panel-width')
  expect(Number.parseFloat(width)).toBeGreaterThan(60)
  await drag('#boot-chat-progress', 0, 60)
  expect(await styleOf('--composer-input-height')).toBe('44px')

  // Closing a panel that fills the area gives the chat back.
  await page.click('#side-panel-maximize')
  await page.waitForSelector('#chat-input', { state: 'hidden' })
  await ring.click()
  await panel.waitFor({ state: 'hidden' })
  expect(await page.isVisible('#chat-input')).toBe(true)

  await page.evaluate(() => localStorage.setItem('zolvia.ui.language.v1', 'en'))
  await page.reload()
  await page.waitForSelector('.msg.assistant:has-text("hello there")')
  expect(await page.getAttribute('#win-min', 'title')).toBe('Minimize')
  // With 0 digits the two widths may differ by less than half a unit, which leaves room for
  // rounding.
  expect(Number.parseFloat(await styleOf('--artifacts-panel-width'))).toBeCloseTo(Number.parseFloat(width), 0)
  // Unlike the panel width, the dragged input height of 44px is gone after the reload.
  expect(await styleOf('--composer-input-height')).toBe('')

  // A fault is shown below the conversation, once; a notice of the browser is none.
  await page.evaluate(() => {
    // The event without an error object is the notice and adds nothing. Of the two real errors the
    // first is shown, and its tags must appear as plain text instead of becoming markup.
    for (const error of [null, new Error('<b>first</b>'), new Error('second')])
      dispatchEvent(new ErrorEvent('error', { error, message: 'notice' }))
  })
  expect(await page.locator('.page-error').allTextContents()).toEqual([expect.stringContaining('<b>first</b>')])
  expect(await page.locator('.msg.user').count()).toBe(1)

  // The timeout lets evaluate return before the loop blocks the page for 600 ms.
  await page.evaluate(() =>
    setTimeout(() => {
      for (const start = performance.now(); performance.now() - start < 600; );
    }),
  )
  await waitFor(() => expect(app.mainLog()).toMatch(/freeze.*longtask/))
})
