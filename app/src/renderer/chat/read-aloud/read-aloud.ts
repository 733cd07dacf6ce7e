// The bar after a reply that reads it aloud, and the one reading of the page with its marked sentence.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { TextSpan } from '../../../foundation/messages/spoken-text.ts'
import { getTtsApiConfigFromSettings } from '../../models/model-capabilities.ts'
import { settings } from '../../models/settings-store.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { t } from '../../ui/i18n.ts'
import { icon } from '../../ui/icons.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { playTtsText } from '../../ui/voice/player.ts'
import { untilAnswerIsShown } from '../answer/staged-answer.ts'
import { createReadingFollow } from '../scroll/reading-follow.ts'
import { ttsRangesForSpan, ttsTextMapOf, ttsTextOfBubble } from './answer-text.ts'
import { mediaFailure, synthesizeSound } from './speech-source.ts'

const HIGHLIGHT = 'tts-reading'

interface Reading {
  text: string
  bubble: HTMLElement
  sentence?: TextSpan
  stop: AbortController
  follow(range: Range): void
}

let reading: Reading | undefined

const ttsAvailable = () => getTtsApiConfigFromSettings(settings) !== null

/** Beside the bubble, whose content is replaced whenever it is drawn. */
const barOf = ({ nextElementSibling: next }: HTMLElement) => (next?.matches('.msg-tts-bar') ? next : null)

function setTtsBtnState(bubble: HTMLElement, speaking: boolean) {
  const bar = barOf(bubble)
  if (!bar) return
  const button = bar.querySelector('button')!
  const label = bar.querySelector<HTMLElement>('.msg-tts-label')!
  const [labelKey, titleKey] = speaking
    ? (['tts_stop', 'tts_btn_title_stop'] as const)
    : (['tts_read', 'tts_btn_title'] as const)
  label.dataset.i18n = labelKey
  label.textContent = t(labelKey)
  button.dataset.i18nTitle = titleKey
  button.title = t(titleKey)
  button.ariaPressed = String(speaking)
  button.classList.toggle('is-speaking', speaking)
  bar.classList.toggle('has-active-run', speaking)
}

/** The map is made anew each time, because the answer may have been drawn again. */
function markSentence({ text, bubble, sentence, follow }: Reading) {
  const map = ttsTextMapOf(bubble)
  const ranges = sentence && map.text === text ? ttsRangesForSpan(map, sentence) : []
  CSS.highlights?.set(HIGHLIGHT, new Highlight(...ranges))
  if (ranges[0]) follow(ranges[0])
}

export function stopTtsPlayback() {
  if (!reading) return
  reading.stop.abort()
  setTtsBtnState(reading.bubble, false)
  CSS.highlights?.delete(HIGHLIGHT)
  reading = undefined
}

/** Its bar, and with it the way to stop it, is gone too. */
export function stopReadingOfRemovedReply() {
  if (reading && !reading.bubble.isConnected) stopTtsPlayback()
}

const showFailure = (body: string, title = t('tts_fail_title')) =>
  void showAgentToast(title, body, { variant: 'error' })

/** Takes the place of a reading under way. */
async function readBubble(bubble: HTMLElement) {
  const text = ttsTextOfBubble(bubble)
  if (!text) return showFailure(t('tts_empty_bubble'))
  const config = getTtsApiConfigFromSettings(settings)
  if (!config) return showFailure(t('tts_no_model_hint'), t('tts_no_model_title'))

  stopTtsPlayback()
  const own: Reading = { text, bubble, stop: new AbortController(), follow: createReadingFollow() }
  reading = own
  setTtsBtnState(bubble, true)
  function onSentence(sentence: TextSpan) {
    if (reading !== own || sentence === own.sentence) return
    own.sentence = sentence
    markSentence(own)
  }
  const voice = { ...config, sessionId: currentSessionId }
  const synthesize = (chunk: string) => synthesizeSound({ ...voice, text: chunk })
  try {
    await playTtsText(text, { synthesize, mediaFailure, stopped: own.stop.signal, onSentence })
  } catch (error) {
    if (reading === own) showFailure(messageOf(error))
  }
  if (reading === own) stopTtsPlayback()
}

/** A rebuild of the chat leaves the bubble that is being read outside the page. Its successor takes over. */
function takeOverReading(bubble: HTMLElement) {
  if (!reading || reading.bubble.isConnected || ttsTextOfBubble(bubble) !== reading.text) return
  reading.bubble = bubble
  setTtsBtnState(bubble, true)
  markSentence(reading)
}

export function attachTtsBarToBubble(bubble: HTMLElement) {
  if (barOf(bubble) || !ttsAvailable()) return
  const bar = elementOf(html`<div class="msg-tts-bar">
    <button type="button" class="msg-tts-btn">${icon('speaker')}<span class="msg-tts-label"></span></button>
  </div>`)
  bar
    .querySelector('button')!
    .addEventListener('click', () => (reading?.bubble === bubble ? stopTtsPlayback() : void readBubble(bubble)))
  bubble.after(bar)
  setTtsBtnState(bubble, false)
  takeOverReading(bubble)
}

/** For a reply that has just been completed in view. It interrupts no reading. */
export async function maybeAutoReadAssistantBubble(bubble: HTMLElement) {
  if (!settings.ttsAutoRead || !ttsAvailable()) return
  await untilAnswerIsShown(bubble)
  if (!reading && bubble.isConnected && ttsTextOfBubble(bubble)) await readBubble(bubble)
}
