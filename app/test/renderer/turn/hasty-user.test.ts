// A user who never waits, and a model that is slow and unreliable. Whatever the order of events, every question is stored
// once and in its own session, every answer follows its question, and every session comes to rest.
// To search further: HASTY_SEEDS=1,2,3 npm test -- hasty-user
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, onTestFailed, test } from 'vitest'
import type { ReceivedRequest, ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { seededChoice } from '../../fixtures/seeds.ts'
import { until } from '../../fixtures/waiting.ts'
import { questions, reload, rowOf, textOfRequest, view, viewedSession } from '../sessions/session-steps.ts'
import { answers, stored, writes } from './turn-steps.ts'

const SEEDS = (process.env.HASTY_SEEDS ?? '4').split(',').map(Number)
const STEPS = 100
const PAUSES_MS = [0, 0, 0, 5, 20, 60, 150, 300]

/** Questions are "ask-7", and their answers "answer-7". */
const marksIn = (text: string): string[] => text.match(/(?:ask|answer)-\d+/g) ?? []
const questionOf = (mark: string) => mark.replace('answer', 'ask')
const isQuestion = (mark: string) => mark.startsWith('ask')

function unreliableModel(seed: number) {
  const choose = seededChoice(seed)
  return ({ body }: ReceivedRequest): ScriptedAnswer => {
    const asked = body.messages.filter(({ role }) => role === 'user').flatMap(({ content }) => marksIn(`${content}`))
    const text = [`${asked.at(-1)?.replace('ask', 'answer')} `, 'and ', 'so ', 'on']
    return choose<ScriptedAnswer>([
      { text },
      { text, delayMs: 20 },
      { text, delayMs: 120 },
      { ...writes('a.txt'), delayMs: 10 },
      writes('b.txt'),
      { text: 'half', drop: true },
      { status: 400 },
    ])
  }
}

/** In one task of the page, with the session that it happened in. A control that is not there is not missed. */
const press = (page: Page, selector: string, nth = -1) =>
  page.evaluate(`{
    const found = [...document.querySelectorAll('${selector}')]
    found.at(${nth} % found.length)?.click()
  }`)

/** Answers the question whose turn is taken back: a reload may come before its text is in the composer again. */
const pressWithdraw = (page: Page): Promise<string> =>
  page.evaluate(`{
    const button = [...document.querySelectorAll('[data-action=withdraw]')].at(-1)
    button?.click()
    button?.closest('.msg-turn').querySelector('.msg.user').innerText ?? ''
  }`)

const submit = (page: Page, text: string): Promise<{ sessionId: string; before: string }> =>
  page.evaluate(`{
    const input = document.getElementById('chat-input')
    const before = input.value
    input.value = '${text}'
    input.dispatchEvent(new Event('input'))
    input.form.requestSubmit()
    ;({ before, sessionId: localStorage.getItem('zolvia.active.session.v1') })
  }`)

async function letSessionComeToRest(page: Page) {
  const isAtRest = `!document.querySelector('.composer-queue-item, .msg-continue-row, .msg.loading, #composer-send-btn.stopping')`
  let calmLooks = 0
  await expect
    .poll(
      async () => {
        await press(
          page,
          '.msg-continue-row button, #composer-queue-send-next:not([hidden]), dialog[open] [data-answer=ok]',
        )
        calmLooks = (await page.evaluate(isAtRest)) ? calmLooks + 1 : 0
        return calmLooks
      },
      { interval: 100 },
    )
    .toBeGreaterThan(2)
}

for (const seed of SEEDS)
  test(`a hasty user loses and mixes up nothing (seed ${seed})`, async () => {
    const { page, model } = await startDesktop(unreliableModel(seed + 1000))
    const choose = seededChoice(seed)
    const sessionOf = new Map<string, string>()
    /** Refused or withdrawn, and so back in the composer; or on its way when the page was reloaded. */
    const excused = new Set<string>()
    /** What is taken back stands before what the user has typed since. */
    const excuse = (text: string) => marksIn(text).forEach((mark) => void excused.add(mark))
    const story: string[] = []
    onTestFailed(() => console.error(story.join(' ')))

    async function say(text: string) {
      const { sessionId, before } = await submit(page, text)
      excuse(before)
      if (text) sessionOf.set(text, sessionId)
    }
    const acts = {
      send: () => say(`ask-${sessionOf.size}`),
      resume: () => say(''),
      stop: () => press(page, '#composer-send-btn.stopping'),
      sendNow: () => press(page, '.composer-queue-item button:nth-last-child(2)'),
      sendNext: () => press(page, '#composer-queue-send-next:not([hidden])'),
      switch: () => press(page, '.history-item-main', choose([0, 1, 2, 3])),
      newChat: () => press(page, '#chat-new'),
      async withdraw() {
        const question = await pressWithdraw(page)
        excuse(question)
        story.push(`(${question})`)
      },
      async reload() {
        const askedSoFar = new Set(model.requests.flatMap((request) => marksIn(textOfRequest(request))))
        for (const question of sessionOf.keys()) if (!askedSoFar.has(question)) excused.add(question)
        await reload(page)
      },
    }
    const weights = {
      send: 14,
      switch: 9,
      stop: 5,
      resume: 4,
      withdraw: 4,
      sendNow: 3,
      sendNext: 2,
      newChat: 2,
      reload: 1,
    }
    const deck = Object.entries(weights).flatMap(([name, count]) => Array<keyof typeof acts>(count).fill(name as never))

    for (let step = 0; step < STEPS; step++) {
      const name = choose(deck)
      const ms = choose(PAUSES_MS)
      story.push(`${name}${name === 'send' ? `-${sessionOf.size}` : ''}+${ms}`)
      await acts[name]()
      await pause(ms)
    }

    await letSessionComeToRest(page)
    excuse(await page.inputValue('#chat-input'))
    const kept: string[] = []
    for (const sessionId of new Set(sessionOf.values())) {
      if (!(await rowOf(page, sessionId).count())) {
        for (const [question, owner] of sessionOf) if (owner === sessionId) excused.add(question)
        continue
      }
      await view(page, sessionId)
      await until(() => viewedSession(page)).toBe(sessionId)
      await letSessionComeToRest(page)
      excuse(await page.inputValue('#chat-input'))

      const { rows, texts } = await stored(page)
      story.push(`\n${sessionId}: ${texts.map((text) => text.slice(0, 12).trim()).join(' | ')}`)
      const marks = texts.flatMap(marksIn)
      kept.push(...marks)
      for (const [at, mark] of marks.entries()) {
        expect(sessionOf.get(questionOf(mark)), `the session of ${mark}`).toBe(sessionId)
        if (!isQuestion(mark)) expect(marks[at - 1], `in front of ${mark}`).toBe(questionOf(mark))
      }
      // Only a paused turn that was closed at a visit, and continued after all, has two replies.
      for (const [at, { role }] of rows.entries())
        if (role === 'assistant' && rows[at - 1]?.role !== 'user') expect(texts[at - 1]).toContain('上一轮没有收尾')
      const shownQuestions = (await questions(page)).flatMap(marksIn)
      const onScreen = marks.slice(marks.indexOf(shownQuestions[0] ?? '')) // older pages are not loaded
      expect(shownQuestions).toEqual(onScreen.filter(isQuestion))
      expect((await answers(page)).flatMap(marksIn)).toEqual(onScreen.filter((mark) => !isQuestion(mark)))
    }

    expect(kept, 'stored once').toEqual([...new Set(kept)])
    expect([...sessionOf.keys()].filter((question) => !kept.includes(question) && !excused.has(question))).toEqual([])
    expect(kept.length, 'something was stored at all').toBeGreaterThan(3)
    for (const request of model.requests)
      expect(new Set(marksIn(textOfRequest(request)).map((mark) => sessionOf.get(questionOf(mark)))).size).toBe(1)
    await until(() => page.locator('.history-row.thinking').count()).toBe(0)
  })
