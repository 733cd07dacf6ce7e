// Dictation: a recording is transcribed as a whole and put into the composer. Nothing is sent to the agent.
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { currentSessionId, isCurrentSessionSending } from '../../sessions/chat-state.ts'
import { isNewChat } from '../../sessions/composer-drafts.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { startTimer, startWaveform } from '../../ui/voice/level-display.ts'
import { hasMicrophoneCapture, recordMicrophone } from '../../ui/voice/microphone.ts'
import { insertComposerQuotedText } from '../composer-text.ts'
import { transcribeVoiceBlob } from './transcription.ts'

const WAVE = { count: 12, lowestScale: 0.15 }

interface Dictation {
  phase: 'opening' | 'recording' | 'transcribing' | 'failed'
  sessionId: string
  isForNewChat: boolean
  /** Ends the recording. */
  end: AbortController
  /** Transcribes once more what has failed. */
  retry?(): void
}

/** One that is no longer this one was cancelled, and may change nothing any more. */
let dictation: Dictation | undefined

const STATUS = { recording: 'voice_recording', transcribing: 'voice_transcribing', failed: 'voice_kept' } as const

/** What waits in a new chat moves on with the user to the next one. */
const targetOf = ({ sessionId, isForNewChat }: Dictation) =>
  isForNewChat && isNewChat(currentSessionId) ? currentSessionId : sessionId

function renderVoicePanel() {
  const phase = dictation?.phase ?? 'opening'
  const isTranscribing = phase === 'transcribing'
  const isShown = phase !== 'opening'
  $('composer-voice-panel').hidden = !isShown
  $('composer-box').classList.toggle('is-voice-recording', isShown)
  $('btn-composer-voice').classList.toggle('is-recording', isShown)
  for (const id of ['btn-composer-voice', 'composer-voice-confirm']) $<HTMLButtonElement>(id).disabled = isTranscribing
  $('composer-voice-status').textContent = isShown ? t(STATUS[phase]) : ''
}

/** False when the dictation was cancelled meanwhile. */
function enterPhase(own: Dictation, phase: Dictation['phase']) {
  own.phase = phase
  renderVoicePanel()
  return dictation === own
}

async function dictate(own: Dictation) {
  const { stream, audio } = await recordMicrophone(own.end.signal)
  if (!enterPhase(own, 'recording')) return
  startTimer($('composer-voice-timer'), own.end)
  startWaveform($('composer-voice-wave'), stream, own.end.signal, WAVE)

  const recording = await audio
  own.end.abort() // it has ended by itself when the device was unplugged
  if (!recording) throw new Error(t('voice_record_failed'))
  const text = await transcribe(own, recording)
  if (dictation === own) insertComposerQuotedText(text, targetOf(own))
}

/** What was said is not lost with a service that is out of reach: it waits for another try, or for the cancel. */
async function transcribe(own: Dictation, recording: Blob): Promise<string> {
  if (!enterPhase(own, 'transcribing')) return ''
  try {
    return await transcribeVoiceBlob(recording)
  } catch (error) {
    if (dictation !== own || !recording.size || codeOf(error) === 'EMPTY_TRANSCRIPT') throw error
    showAgentToast(t('voice_transcribe_failed'), messageOf(error), { variant: 'error' })
    const { promise, resolve } = Promise.withResolvers<void>()
    own.retry = resolve
    enterPhase(own, 'failed')
    await promise
    return transcribe(own, recording)
  }
}

async function startVoiceRecording() {
  if (isCurrentSessionSending()) return showAgentToast(t('voice_input'), t('voice_busy'), { variant: 'info' })
  if (!hasMicrophoneCapture()) return showAgentToast(t('voice_input'), t('voice_unsupported'), { variant: 'error' })
  const own: Dictation = {
    phase: 'opening',
    sessionId: currentSessionId,
    isForNewChat: isNewChat(currentSessionId),
    end: new AbortController(),
  }
  dictation = own
  try {
    await dictate(own)
  } catch (error) {
    const title = t(own.phase === 'transcribing' ? 'voice_transcribe_failed' : 'voice_input')
    if (dictation === own) showAgentToast(title, messageOf(error) || t('voice_no_access'), { variant: 'error' })
  }
  if (dictation === own) cancelVoiceRecording()
}

/** A transcription on its way is not stopped, but its text is dropped. */
function cancelVoiceRecording() {
  dictation?.end.abort()
  dictation = undefined
  renderVoicePanel()
}

export function toggleVoiceRecording() {
  if (!dictation) void startVoiceRecording()
  else if (dictation.phase === 'recording') dictation.end.abort()
  else if (dictation.phase === 'failed') dictation.retry?.()
}

/**
 * What stands in the composer may be half of what the user is saying: a send only ends the recording, and he sends the whole
 * once he has read it. False when nothing is being dictated there.
 */
export function endDictationBeforeSend(): boolean {
  if (dictation?.phase !== 'recording' && dictation?.phase !== 'transcribing') return false
  if (targetOf(dictation) !== currentSessionId) return false
  toggleVoiceRecording()
  return true
}

/** Escape may also close the settings in which the user has just mended what made the transcription fail. */
function cancelOnEscape(event: KeyboardEvent) {
  if (event.key !== 'Escape' || event.repeat || !dictation || dictation.phase === 'failed') return
  event.preventDefault()
  event.stopPropagation()
  cancelVoiceRecording()
}

export function initComposerVoice() {
  $('btn-composer-voice').addEventListener('click', toggleVoiceRecording)
  $('composer-voice-confirm').addEventListener('click', toggleVoiceRecording)
  $('composer-voice-cancel').addEventListener('click', cancelVoiceRecording)
  document.addEventListener('keydown', cancelOnEscape, { capture: true })
}
