/*
 * Checks that the chat list follows a streaming answer until the user scrolls, selects or drags,
 * and from then on keeps what they are reading in its place. Answers arrive in pieces that can be
 * held at chosen points, so positions are measured before and after a known amount of text comes
 * in. Scroll offsets, bounding boxes and the selection are read from the real page. The remaining
 * tests compare streamed text with unbroken text and follow a long session through jumps, switches
 * and the loading of older turns.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { seedSession } from '../../fixtures/desktop/window-ledger.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, reload, send, started, view } from '../sessions/session-steps.ts'

const scrollTop = (page: Page) => page.locator('#chat-list').evaluate((list) => list.scrollTop)
const toBottom = (page: Page) =>
  page.locator('#chat-list').evaluate((list) => Math.round(list.scrollHeight - list.clientHeight - list.scrollTop))
const selected = (page: Page) => page.evaluate(() => String(getSelection()))

/**
 * A wheel event scrolls some time after it is sent, hence the wait. The distance must fit into the
 * range that can be scrolled, or the wanted position is never reached.
 */
async function wheel(page: Page, distance: number) {
  const wanted = (await scrollTop(page)) + distance
  await page.hover('#chat-list')
  await page.mouse.wheel(0, distance)
  await until(() => scrollTop(page)).toBe(wanted)
}

function select(page: Page, from: string, to: string) {
  return page
    .locator('.msg-answer-pending > *')
    .first()
    .evaluate(
      ({ firstChild }, [first, last]) => {
        // Both strings have to lie in the first text node of the answer: indexOf would give -1 for
        // anything further down.
        const text = firstChild as Text
        getSelection()?.setBaseAndExtent(text, text.data.indexOf(first), text, text.data.indexOf(last) + last.length)
      },
      [from, to] as const,
    )
}

test('a streaming answer is followed until the user reads on their own, and then nothing moves', async () => {
  const lines = Array.from({ length: 240 }, (_, at) => `- line ${at} is **bold** 和中文\n`)
  const [second, third, end] = [0, 1, 2].map(() => Promise.withResolvers<void>())
  // The keys are indexes of pieces: 0 to 80 are streamed first, the next 80 after the second
  // promise, and the rest after the third.
  const holdBefore = { 81: second!.promise, 161: third!.promise }
  const { page } = await startDesktop([{ reasoning: '先想一想', text: lines, holdBefore, holdEnd: end!.promise }])
  const streamed = (line: number) => page.locator('.msg-answer-pending', { hasText: `line ${line} ` }).waitFor()
  const thinking = page.locator('.msg-thinking-outer')
  await started(page)
  await send(page, '写  长一点')
  await streamed(79)
  await until(() => toBottom(page)).toBe(0)
  await until(() => page.locator('#last-turn-float:visible').allInnerTexts()).toEqual(['写 长一点'])

  await wheel(page, -(await scrollTop(page)))
  if ((await thinking.getAttribute('open')) === null) await thinking.locator('> summary').click()
  await select(page, 'line 2', 'line 3 is **bold**')
  second!.resolve()
  await streamed(159)
  expect(await scrollTop(page)).toBe(0)
  // While the answer is streaming its source is shown, so the marks are part of the selection.
  // Once it is complete the same two lines must still be selected, but in their rendered form
  // without marks.
  expect(await selected(page)).toBe('line 2 is **bold** 和中文\n- line 3 is **bold**')
  expect(await thinking.getAttribute('open')).toBe('')

  await page.click('#chat-scroll-bottom')
  third!.resolve()
  await streamed(239)
  await until(() => toBottom(page)).toBe(0)
  expect(await page.isVisible('#chat-scroll-bottom')).toBe(false)

  const heightOfTurn = async () => (await page.locator('.msg-turn').boundingBox())!.height
  const heightWhileRunning = await heightOfTurn()
  end!.resolve()
  await answered(page, 'line 239 is bold')
  expect(await selected(page)).toBe('line 2 is bold 和中文\nline 3 is bold')
  expect(await page.isVisible('#last-turn-float')).toBe(false)
  // A change of height at the end of the turn would make the text jump for someone who reads
  // along.
  expect(await heightOfTurn()).toBe(heightWhileRunning)
  await until(() => toBottom(page)).toBe(0)
})

test.each([
  { zoom: 1, steps: 30 },
  { zoom: 1.5, steps: 200 },
])('who drags the scroll bar up keeps their line while turns end and begin: %o', async ({ zoom, steps }) => {
  const text = Array.from({ length: steps }, (_, at) => `## Step ${at}\n\n${at + 1}. do **thing ${at}** now\n\n`)
  const [rest, end] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // With 30 steps, pieces 0 to 27 are streamed before the hold. The turn stays open, so the
  // message sent meanwhile has to queue.
  const { page } = await startDesktop([
    { reasoning: '先想一想', text, holdBefore: { [steps - 2]: rest.promise }, holdEnd: end.promise },
    { text: 'the queued answer' },
  ])
  await started(page)
  await page.evaluate(`zolvia.setWindowZoom(${zoom})`)
  await send(page, 'go')
  await page.locator('.msg-answer-pending', { hasText: `thing ${steps - 5}` }).waitFor()
  await until(() => toBottom(page)).toBeLessThanOrEqual(1)
  await send(page, 'queued')
  await page.waitForSelector('.composer-queue-item')

  // Measured after the queued message has appeared, since that may take height from the list.
  const list = (await page.locator('#chat-list').boundingBox())!
  await until(() => toBottom(page)).toBeLessThanOrEqual(1)
  // The list is at its bottom, so the thumb of the scroll bar reaches down to this point near the
  // lower right corner.
  await page.mouse.move(list.x + list.width - 5, list.y + list.height - 8)
  await page.mouse.down()
  await page.mouse.move(list.x + list.width - 5, list.y + list.height / 2, { steps: 8 })
  await page.mouse.up()
  await page.waitForSelector('#chat-scroll-bottom')

  /** The number of the first heading below the middle of the view. */
  const headingInView = () =>
    page.locator('#chat-list').evaluate((box) => {
      const { top, height } = box.getBoundingClientRect()
      const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT)
      const range = document.createRange()
      for (let node = texts.nextNode(); node; node = texts.nextNode())
        for (const { 1: step, index } of node.textContent!.matchAll(/Step (\d+)/g)) {
          // A range over a single character gives the position of the text itself, whether it is
          // still raw or already rendered as a heading.
          range.setStart(node, index)
          range.setEnd(node, index + 1)
          const below = range.getBoundingClientRect().top - top - height / 2
          if (below > 0) return Number(step)
        }
      return -1
    })
  const reading = await headingInView()
  // Makes sure that the drag ended well inside the text: with 30 steps the heading must be 8 to
  // 22. At either end an unmoved view would prove little.
  expect(reading).toBeGreaterThan(steps / 4)
  expect(reading).toBeLessThan((steps * 3) / 4)

  rest.resolve()
  end.resolve()
  await answered(page, 'the queued answer')
  await page.waitForSelector('.msg-answer-pending', { state: 'detached' })
  expect(await page.locator('.msg-md-h').count()).toBe(steps)
  // Raw text and rendered headings differ in height, so the offset cannot be compared; the heading
  // in view can, and may be off by one.
  expect(Math.abs((await headingInView()) - reading)).toBeLessThanOrEqual(1)
})

test('streamed text looks and copies like the same text in one piece', async () => {
  const words = ['word ', '中文的句子，', 'averyveryverylongword', ' ', '😀', 'of it. ']
  // Mixes the words in an irregular but fixed order, so that lines wrap at many different places
  // and still do so identically in each run.
  const paragraph = Array.from({ length: 1500 }, (_, at) => words[(at * at + (at >> 2)) % words.length]).join('')
  const text = `start\n\n${'a line\n\n  indented\n'.repeat(200)}${paragraph}\n${'x'.repeat(5000)}\nend`
  // The u flag keeps the emoji from being cut into halves, and the s flag lets a piece contain
  // line breaks.
  const pieces = text.match(/.{1,37}/gsu)!
  // The end never comes, which keeps the answer in its streaming form for the comparison.
  const { page } = await startDesktop([{ text: pieces, delayMs: 5, holdEnd: new Promise(() => {}) }])
  await started(page)
  await send(page, 'go')
  const answer = page.locator('.msg-answer-pending')
  await until(() => answer.textContent()).toBe(text)

  const seen = await answer.evaluate((streamed: HTMLElement) => {
    // A copy with the same attributes but one single text node, laid out right below the streamed
    // one, shows how high the unbroken text would be.
    const whole = streamed.cloneNode() as HTMLElement
    whole.textContent = streamed.textContent
    streamed.after(whole)
    getSelection()?.selectAllChildren(streamed)
    const longest = Math.max(...Array.from(streamed.children, (piece) => piece.textContent.length))
    return { copied: String(getSelection()), extraHeight: streamed.offsetHeight - whole.offsetHeight, longest }
  })
  expect(seen.copied).toBe(text)
  expect(seen.extraHeight).toBe(0)
  // Even the line of 5000 letters has to be divided, although it offers no space to break at.
  expect(seen.longest).toBeLessThan(5000)
})

test('the ruler leads to a turn, a session keeps its place, and older turns come in above it', async () => {
  const { page } = await startDesktop()
  await started(page)
  const other = await seedSession(page, 'other')
  const long = await seedSession(page, 'long', { turns: 40, answerTail: '\n\n- one\n- two\n- three' })
  await reload(page)
  const ticks = page.locator('.chat-nav-tick')
  const topOf = async (question: string) =>
    Math.round((await page.getByText(question, { exact: true }).first().boundingBox())!.y)
  // Of 40 turns the last 16 are loaded, q25 to q40, so the tick with index 3 stands for q28.
  await until(() => ticks.count()).toBe(16)
  expect(await toBottom(page)).toBe(0)
  expect(await page.locator('.msg-md-list').count()).toBe(16)

  await ticks.nth(3).hover()
  expect(await page.innerText('#chat-nav-tip')).toBe('你 · 第 4 轮\nlong q28')
  await ticks.nth(3).click()
  const listTop = (await page.locator('#chat-list').boundingBox())!.y
  await until(() => topOf('long q28')).toBe(listTop + 12)
  await until(() => page.getAttribute('.chat-nav-tick.is-active', 'aria-label')).toBe('跳转到第 4 轮（你）')

  await view(page, other)
  await page.waitForSelector('#chat-nav.is-empty', { state: 'attached' })
  await view(page, long)
  await until(() => topOf('long q28')).toBe(listTop + 12)

  // Where q25 will be once the list is scrolled to 40: a question at 50 with an offset of 900 goes
  // to 50 + 900 - 40 = 910.
  const expected = (await topOf('long q25')) + (await scrollTop(page)) - 40
  await page.hover('#chat-list')
  await page.mouse.wheel(0, 40 - (await scrollTop(page)))
  await until(() => ticks.count()).toBe(31)
  // Fifteen older turns have come in above, yet q25 may not have moved by more than a pixel.
  expect(Math.abs((await topOf('long q25')) - expected)).toBeLessThanOrEqual(1)
})
