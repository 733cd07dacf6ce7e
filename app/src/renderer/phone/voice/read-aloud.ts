// Reads an answer aloud. The computer makes the sound: the phone learns neither its model nor its key.
import type { PhoneSpeechSettings } from '../../../entrances/mobile/protocol.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { html } from '../../ui/markup.ts'
import { playTtsText, startInTap } from '../../ui/voice/player.ts'
import { showToast } from '../frame/toast.ts'
import { t } from '../language.ts'
import { call } from '../link/connection.ts'
import { store, stored } from '../stored.ts'

let reading: { text: string; button?: Element; stop: AbortController } | undefined

const ttsReady = () => stored('ttsReady') === '1'
const answerOf = (button: Element) => button.closest('.msg')?.querySelector('.msg-answer')?.textContent ?? ''

export function applySpeechSettings(settings: PhoneSpeechSettings) {
  if (settings.model) store('whisperModel', settings.model)
  if (settings.language) store('speechLanguage', settings.language)
  store('ttsReady', settings.ttsReady)
  store('ttsAutoRead', settings.ttsAutoRead)
}

export const ttsButtonHtml = () =>
  ttsReady() && html`<button type="button" class="msg-tts-btn">${t('tts_read')}</button>`

/**
 * A reading outlasts its button when the list is drawn again, and the new button of its answer then stops it. Without
 * one, the answer was taken back, and nothing else could stop the reading.
 */
export function markReading() {
  const buttons = [...$('messages').querySelectorAll('.msg-tts-btn')]
  if (reading && !reading.button?.isConnected) {
    const button = buttons.findLast((button) => answerOf(button) === reading?.text)
    if (reading.button && !button) return ttsStop()
    reading.button = button
  }
  for (const button of buttons)
    setTextIfChanged(
      button,
      t(button.classList.toggle('is-speaking', button === reading?.button) ? 'tts_stop' : 'tts_read'),
    )
}

export function ttsStop() {
  reading?.stop.abort()
  reading = undefined
  markReading()
}

const mediaFailure = () => new Error(t('tts_failed'))

async function synthesize(text: string) {
  const { audioBase64, mimeType } = await call('speech.synthesize', { text })
  if (!audioBase64) throw mediaFailure()
  const bytes = Uint8Array.from(atob(audioBase64), (sign) => sign.charCodeAt(0))
  return new Blob([bytes], { type: mimeType || 'audio/mpeg' })
}

async function ttsSpeak(text: string, button?: Element) {
  if (!ttsReady()) return showToast(t('tts_no_model'))
  reading?.stop.abort()
  const own = { text, button, stop: new AbortController() }
  reading = own
  markReading()
  try {
    await playTtsText(text, { synthesize, mediaFailure, stopped: own.stop.signal })
  } catch (error) {
    if (reading === own) showToast(`${t('tts_failed')}：${messageOf(error)}`)
  }
  if (reading === own) ttsStop()
}

export function toggleReading(button: Element) {
  if (button === reading?.button) ttsStop()
  else void ttsSpeak(answerOf(button), button)
}

const readsAnswers = () => ttsReady() && stored('ttsAutoRead') === '1'

/** In the tap that sends a task. */
export function expectAnswer() {
  if (readsAnswers()) startInTap()
}

export function autoRead(answer: string) {
  if (answer && readsAnswers()) void ttsSpeak(answer)
}
