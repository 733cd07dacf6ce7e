// Dictation: the computer transcribes a recording, and its text goes into the field. Nothing is sent as a task.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { $ } from '../../ui/dom.ts'
import { startTimer, startWaveform } from '../../ui/voice/level-display.ts'
import { hasMicrophoneCapture, recordingFileName, recordMicrophone, spokenLanguage } from '../../ui/voice/microphone.ts'
import { insertText } from '../conversation/composer.ts'
import { isTaskRunning } from '../conversation/run-state.ts'
import { showToast } from '../frame/toast.ts'
import { getLang, t } from '../language.ts'
import { call } from '../link/connection.ts'
import { offerSecurePage } from '../link/secure-page.ts'
import { stored } from '../stored.ts'

const WAVE = { count: 10, lowestScale: 0.17 }
const STATUS_TEXTS = {
  recording: 'voice_recording_hint',
  transcribing: 'voice_transcribing',
  failed: 'voice_kept',
} as const

/**
 * The usual way is idle, opening, recording, transcribing, idle. A failed transcription goes to
 * failed, and from there back to transcribing or to idle.
 */
type Phase = 'idle' | 'opening' | 'recording' | 'transcribing' | 'failed'

let phase: Phase = 'idle'
/** Aborted with the reason "cancelled" when the recording is not wanted. */
let end = new AbortController()

/** What is being said is for the conversation in view. */
export const isDictating = () => phase !== 'idle'

function enterPhase(next: Phase) {
  phase = next
  // A failed try shows the recording form again, because its buttons are needed: confirm tries
  // once more, cancel gives the recording up.
  const shown = phase === 'failed' ? 'recording' : phase
  // toggle returns whether the class is now set, so the class and the visibility of each form
  // can't differ.
  for (const form of ['recording', 'transcribing'])
    $(`composer-${form}`).hidden = !$('composer').classList.toggle(`is-${form}`, shown === form)
  // Nothing listens for a stop while the computer transcribes, so the buttons are off.
  for (const id of ['voice-toggle', 'composer-voice-cancel', 'composer-voice-confirm'])
    $<HTMLButtonElement>(id).disabled = phase === 'transcribing'
  $('composer-voice-status').textContent = next === 'idle' || next === 'opening' ? '' : t(STATUS_TEXTS[next])
}

/** Through a reader, which every phone's browser has. */
function base64Of(audio: Blob) {
  return new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    // The type may carry parameters of its own: "data:audio/webm;codecs=opus;base64,AAAA" gives
    // "AAAA".
    reader.onload = () => resolve(String(reader.result).split(';base64,').at(-1)!)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(audio)
  })
}

async function transcribeVoiceBlob(audio: Blob) {
  if (!audio.size) throw new Error(t('voice_empty'))
  const { text } = await call('speech.transcribe', {
    audioBase64: await base64Of(audio),
    mimeType: audio.type,
    filename: recordingFileName(audio),
    model: stored('whisperModel').trim() || 'whisper-1',
    language: spokenLanguage(stored('speechLanguage').trim() || 'zh', getLang()),
  })
  // Has its own code so that transcribeInTheEnd can tell it from a lost connection and not keep
  // the recording for another try.
  if (!text.trim()) throw codedError('EMPTY_TRANSCRIPT', t('voice_no_text'))
  return text.trim()
}

/** What was said is not lost with the network: it waits for another try, or for the cancel. */
async function transcribeInTheEnd(audio: Blob): Promise<string> {
  enterPhase('transcribing')
  try {
    return await transcribeVoiceBlob(audio)
  } catch (error) {
    // An empty recording or one without words ends the dictation. Other failures keep the audio.
    if (!audio.size || codeOf(error) === 'EMPTY_TRANSCRIPT') throw error
    showToast(messageOf(error))
    // dictate has already aborted the old controller, and an aborted signal never fires again. The
    // buttons need a new one to end the wait below.
    end = new AbortController()
    enterPhase('failed')
    await new Promise((resolve) => end.signal.addEventListener('abort', resolve))
    // Confirm aborts without a reason of its own, which means another try with the same audio.
    // Cancel gives an empty text, which dictate doesn't insert.
    return end.signal.reason === 'cancelled' ? '' : transcribeInTheEnd(audio)
  }
}

async function dictate() {
  // Until the microphone is given the phase stays "opening", and startVoiceRecording words a
  // failure by that.
  const { stream, audio } = await recordMicrophone(end.signal)
  enterPhase('recording')
  startTimer($('composer-voice-timer'), end)
  startWaveform($('composer-voice-wave'), stream, end.signal, WAVE)

  const recording = await audio
  // A second abort changes nothing, so the reason "cancelled" survives for the next line.
  end.abort() // it has ended by itself when the device was taken away
  if (end.signal.reason === 'cancelled') return
  if (!recording) throw new Error(t('voice_record_failed'))
  const text = await transcribeInTheEnd(recording)
  // Comes before the insertion, so isDictating is already false when the text arrives.
  enterPhase('idle')
  if (text) insertText(text)
}

async function startVoiceRecording() {
  if (isTaskRunning()) return showToast(t('voice_task_busy'))
  // Asked before the microphone check: a plain page may lack the microphone only because it is
  // plain, and the secure page can help there.
  if (!isSecureContext) return offerSecurePage()
  if (!hasMicrophoneCapture()) return showToast(t('voice_mic_unsupported'))
  end = new AbortController()
  enterPhase('opening')
  // The message depends on the phase at the moment of failure, so the return to idle has to come
  // after it.
  await dictate().catch((error) =>
    showToast(messageOf(error) || t(phase === 'opening' ? 'voice_mic_denied' : 'voice_transcribe_failed')),
  )
  enterPhase('idle')
}

function toggleVoiceRecording() {
  // While opening or transcribing a tap here does nothing. While recording it ends the recording,
  // and after a failure it starts the next try.
  if (phase === 'idle') void startVoiceRecording()
  else if (phase === 'recording' || phase === 'failed') end.abort()
}

export function initMobileVoice() {
  $('voice-toggle').addEventListener('click', toggleVoiceRecording)
  $('composer-voice-confirm').addEventListener('click', toggleVoiceRecording)
  // Also works while the microphone is still opening. In idle it only touches a controller that
  // the next recording replaces.
  $('composer-voice-cancel').addEventListener('click', () => end.abort('cancelled'))
}
