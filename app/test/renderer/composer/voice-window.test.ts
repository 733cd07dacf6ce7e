// Dictation and read-aloud in the real window, with a microphone into which a synthetic voice speaks.
import { readFileSync, writeFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { buildSilentWav } from '../../../src/services/speech/wav.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import {
  addSpeechModels,
  loudnessOf,
  microphoneSaying,
  type SpeechReply,
  spokenAs,
  startSpeechService,
} from '../../fixtures/servers/speech-service.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, newChat, send, view, viewedSession } from '../sessions/session-steps.ts'
import { openSettings, textOf } from '../settings/settings-steps.ts'

const toast = (page: Page, words: string) => page.locator('.agent-toast', { hasText: words }).waitFor()

/** Answers how many of the microphones that were opened from now on are still open. */
async function watchMicrophones(page: Page) {
  await page.evaluate(`{
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    window.tracks = []
    navigator.mediaDevices.getUserMedia = (wish) => open(wish).then((stream) => (tracks.push(...stream.getTracks()), stream))
  }`)
  return () => page.evaluate<string>(`tracks.map((track) => track.readyState).join()`)
}

test('dictation fills the composer, and lets go of the microphone however it ends', async () => {
  const speech = await startSpeechService()
  const { page } = await startDesktop([{ text: 'first answer' }], {
    prepare(user) {
      addSpeechModels(user, speech.baseUrl)
      const microphone = microphoneSaying('Please run all the tests of this project', user.home).join(' ')
      writeFileSync(user.browser, readFileSync(user.browser, 'utf8').replace('"$@"', `${microphone} "$@"`))
    },
  })
  const microphones = await watchMicrophones(page)
  const panel = page.locator('#composer-voice-panel')
  const recordFor = async (time: RegExp) => {
    await panel.waitFor() // until then the timer shows the last recording's end
    await textOf(page, '#composer-voice-timer').toMatch(time)
  }
  expect(await page.getAttribute('#btn-composer-voice', 'title')).toBe('语音输入（Whisper 批量转写，Ctrl+M）')

  speech.transcribe = () => ({ body: { text: 'run the tests' } })
  await page.fill('#chat-input', 'before after')
  await page.evaluate(`document.getElementById('chat-input').setSelectionRange(6, 6)`)
  await page.keyboard.press('Control+M')
  await recordFor(/^0:(0[2-9]|[1-5])/)
  await page.click('#composer-voice-confirm')
  await until(() => page.inputValue('#chat-input')).toBe('before\n\nrun the tests after')
  const { form, headers } = speech.heard[0]!
  expect([form.get('model'), form.get('language'), headers.authorization]).toEqual([
    'speech-model',
    'zh',
    'Bearer speech-key',
  ])
  expect(loudnessOf(await (form.get('file') as File).bytes())).toBeGreaterThan(-50)
  expect([await panel.isVisible(), await microphones()]).toEqual([false, 'ended'])

  // The user has left the conversation when the text comes.
  await send(page, 'first')
  await answered(page, 'first answer')
  const first = await viewedSession(page)
  const slow = Promise.withResolvers<SpeechReply>()
  speech.transcribe = () => slow.promise
  await page.fill('#chat-input', 'typed')
  await page.click('#btn-composer-voice')
  await recordFor(/^0:(?!00)/)
  await page.click('#composer-send-btn') // it ends the recording, and sends no half of a message
  await until(() => speech.heard.length).toBe(2)
  await page.press('#chat-input', 'Enter')
  await newChat(page)
  slow.resolve({ body: { text: 'spoken' } })
  await panel.waitFor({ state: 'hidden' })
  expect(await page.inputValue('#chat-input')).toBe('')
  await view(page, first)
  expect(await page.inputValue('#chat-input')).toBe('typed\n\nspoken')

  // What was said in a new chat waits for the next one. Nobody has said that it is Chinese.
  await newChat(page)
  await page.evaluate(`localStorage.setItem('zolvia.ui.language.v1', 'en')`)
  const later = Promise.withResolvers<SpeechReply>()
  speech.transcribe = () => later.promise
  await page.click('#btn-composer-voice')
  await recordFor(/^0:(?!00)/)
  await page.click('#btn-composer-voice')
  await until(() => speech.heard.length).toBe(3)
  expect(speech.heard[2]!.form.has('language')).toBe(false)
  await page.evaluate(`localStorage.removeItem('zolvia.ui.language.v1')`)
  await view(page, first)
  later.resolve({ body: { text: 'for another task' } })
  await panel.waitFor({ state: 'hidden' })
  expect(await page.inputValue('#chat-input')).toBe('typed\n\nspoken')
  await newChat(page)
  await until(() => page.inputValue('#chat-input')).toBe('for another task')
  await view(page, first)

  // A second press and a cancel, both while the microphone is still being opened.
  await page.evaluate(`{
    const button = document.getElementById('btn-composer-voice')
    button.click()
    button.click()
    button.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  }`)
  await until(microphones).toBe('ended,ended,ended,ended')

  // The text of a cancelled transcription arrives while the next recording runs.
  const late = Promise.withResolvers<SpeechReply>()
  speech.transcribe = () => late.promise
  await page.click('#btn-composer-voice')
  await recordFor(/^0:(?!00)/)
  await page.click('#btn-composer-voice')
  await until(() => speech.heard.length).toBe(4)
  expect(await microphones()).not.toContain('live')
  await page.keyboard.press('Escape')
  await page.click('#btn-composer-voice')
  await panel.waitFor()
  late.resolve({ body: { text: 'too late' } })
  await recordFor(/^0:(?!00)/)

  // Two minutes end the recording by themselves.
  speech.transcribe = () => ({ status: 500, body: { message: 'out of order' } })
  await page.evaluate('{ const now = Date.now; Date.now = () => now() + 120000 }')
  await toast(page, 'Whisper 转写失败：out of order')
  expect(await page.inputValue('#chat-input')).toBe('typed\n\nspoken')
  expect(await microphones()).toBe('ended,ended,ended,ended,ended,ended')

  // What was said is kept, also while the user closes the settings, and goes out again.
  await page.keyboard.press('Escape')
  speech.transcribe = () => ({ body: { text: 'at last' } })
  await page.click('#composer-voice-confirm')
  await until(() => page.inputValue('#chat-input')).toBe('typed\n\nspoken\n\nat last')
  expect(await panel.isVisible()).toBe(false)
  const [failed, again] = speech.heard.slice(-2).map(({ form }) => (form.get('file') as File).size)
  expect(again).toBe(failed)

  speech.transcribe = () => ({ body: { text: '' } })
  for (const [id, passed] of [
    ['speech', '测试通过：转写端点可用'],
    ['tts', '测试通过：合成 wav，约 9 KB'],
  ] as const) {
    await openSettings(page, 'defined')
    await page
      .locator('tr', { hasText: `${id}-model` })
      .getByRole('button')
      .click()
    await page.click('#defined-model-editor-test')
    await textOf(page, '#defined-model-editor-test-status').toContain(passed)
    await page.keyboard.press('Escape')
    await page.keyboard.press('Escape')
  }
})

test('a reply is read aloud with its sentence marked, and nothing sounds after a stop', async () => {
  const speech = await startSpeechService()
  const [second, third] = ['乙', '丙'].map((letter) => `${letter.repeat(85)}。`)
  const reply = `你好，**bold** *words*！\n\n\`\`\`js\nunspoken()\n\`\`\`\n\n- 一项\n\n${second}${third}`
  const { page } = await startDesktop([{ text: reply }, { text: '另一条。' }], {
    prepare: (user) => addSpeechModels(user, speech.baseUrl, { ttsAutoRead: true }),
  })
  await page.evaluate(`{
    const { play } = Audio.prototype
    window.sounds = []
    window.marks = []
    Audio.prototype.play = function () { return sounds.push(this), play.call(this) }
    const { set } = CSS.highlights
    CSS.highlights.set = (name, ranges) => (marks.push([...ranges].join('')), set.call(CSS.highlights, name, ranges))
  }`)
  /** With the silence that begins each reading. */
  const sounds = () => page.evaluate<string>(`sounds.length + (sounds.at(-1).paused ? ' over' : ' playing')`)
  const labels = () => page.locator('.msg-tts-btn').allInnerTexts()

  // By itself, up to the chunk that fails.
  speech.speak = (text) => (text === third ? { status: 500, body: 'hoarse' } : spokenAs(buildSilentWav(900)))
  await send(page, 'speak')
  await toast(page, '语音合成失败：hoarse')
  expect(speech.spoken.map(({ text }) => text)).toEqual(['你好，bold words！一项', second, third])
  expect(await page.evaluate('marks')).toEqual(['你好，bold words！', '一项', second])
  expect([await sounds(), await labels(), await page.evaluate('CSS.highlights.size')]).toEqual(['3 over', ['朗读'], 0])

  // Another reply's bar takes over from one that still waits for its audio.
  const late = Promise.withResolvers<SpeechReply>()
  speech.speak = (text) => (text === third ? spokenAs(buildSilentWav(60_000)) : late.promise)
  await send(page, 'again')
  await answered(page, '另一条。')
  await until(labels).toEqual(['朗读', '停止'])
  await page.locator('.msg-tts-btn').first().click()
  late.resolve(spokenAs(buildSilentWav(60_000)))
  await until(sounds).toBe('8 playing')
  expect(await labels()).toEqual(['停止', '朗读'])

  // It goes on through a rebuild of the chat, but not into another session.
  const session = await viewedSession(page)
  await view(page, session)
  await until(labels).toEqual(['停止', '朗读'])
  expect(await page.evaluate(`[...CSS.highlights.get('tts-reading')].join('')`)).toBe(third)
  await newChat(page)
  expect(await sounds()).toBe('8 over')
  await view(page, session)
  await until(labels).toEqual(['朗读', '朗读'])

  // A reply that is taken back takes the button away by which its reading could be stopped.
  await page.locator('.msg-tts-btn').last().click()
  await until(sounds).toMatch(/playing$/)
  await page.locator('[data-action=withdraw]').last().click()
  await until(labels).toEqual(['朗读'])
  await until(sounds).not.toContain('playing')
})
