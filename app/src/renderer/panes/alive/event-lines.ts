// The heartbeat's events in words: what it did, never why.
import type { AliveEvent } from '../../../entrances/alive/events.ts'
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { fmtClock } from '../../ui/format.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { joinParts, phaseText, wakeCostText } from './status-texts.ts'

const ALIVE_EVENT_LINES = 40
const BUSY_LOAD = 0.35
const ERROR_MAX_CHARS = 80

const ALIVE_CODE_TEXT: Record<string, LabelKey> = {
  NO_FFMPEG: 'alive_code_no_ffmpeg',
  NO_FFPLAY: 'alive_code_no_ffplay',
  NO_MIC_DEVICE: 'alive_code_no_mic',
  NO_SPEECH_CONFIG: 'alive_code_no_speech',
  NO_TTS_CONFIG: 'alive_code_no_tts',
  VOICE_NOT_ALLOWED: 'alive_code_not_allowed',
  DEVICE_BUSY: 'alive_code_device_busy',
  DEVICE_UNAVAILABLE: 'alive_code_no_device',
  NO_AUDIO: 'alive_code_no_audio',
  TTS_EMPTY: 'alive_code_tts_empty',
  PLAY_TIMEOUT: 'alive_code_play_timeout',
  SENSE_DISABLED: 'alive_code_sense_off',
  DESKTOP_CAMERA_NO_FFMPEG: 'alive_code_no_ffmpeg',
  DESKTOP_CAMERA_NO_DEVICE: 'alive_code_no_camera',
  DESKTOP_CAMERA_BUSY: 'alive_code_camera_busy',
  DESKTOP_CAMERA_TIMEOUT: 'alive_code_no_picture',
  PERMISSION_DENIED: 'alive_code_no_permission',
}

/** A code without words stands for itself. */
export function aliveCodeText(code = '') {
  const label = ALIVE_CODE_TEXT[code]
  return label ? t(label) : code
}

function verbOf(tool: string): LabelKey {
  if (tool === 'host_exec') return 'alive_verb_command'
  if (tool === 'web_search' || tool === 'web_fetch') return 'alive_verb_web'
  if (tool === 'computer') return 'alive_verb_computer'
  return tool.startsWith('browser_') ? 'alive_verb_browser' : 'alive_verb_file'
}

function detailOf(event: AliveEvent): string {
  switch (event.kind) {
    case 'BIRTH':
      return ''
    case 'DECISION':
      return joinParts(
        t(`alive_decision_${event.decision}`),
        event.loopId && t('alive_closed_loop', event.loopId),
        event.done && t('alive_done_loops', event.done),
      )
    case 'PHASE':
      return `${phaseText(event.from)} → ${phaseText(event.to)}`
    case 'WAKE':
      return t('alive_woke_at', event.tension, event.threshold) + (event.load >= BUSY_LOAD ? t('alive_woke_busy') : '')
    case 'WAKE_END':
      return wakeCostText(event.tokens, event.durationMs) || '—'
    case 'WAKE_NO_DECISION':
      return t('alive_undecided')
    case 'WAKE_SKIPPED':
      return event.reason
    case 'WAKE_ERROR':
      return event.message.slice(0, ERROR_MAX_CHARS)
    case 'DONE_NO_EVIDENCE':
      return t('alive_no_evidence', event.done)
    case 'SPEAK':
      if (!event.ok) return aliveCodeText(event.errorCode) || t('alive_not_said')
      return event.text ? t('alive_said', event.text) : t('alive_said_chars', event.chars ?? 0)
    case 'LISTEN':
      return event.ok ? t('alive_heard', event.seconds ?? 0) : aliveCodeText(event.errorCode) || t('alive_not_heard')
    case 'EYE':
      if (!event.ok) return aliveCodeText(event.errorCode) || t('alive_not_seen')
      return joinParts(
        event.device || t('alive_camera'),
        event.width && event.height && `${event.width}×${event.height}`,
      )
    case 'ACTION': {
      const verb = t(verbOf(event.tool))
      const target = event.target ? t('alive_target', event.target) : ''
      return event.ok ? verb + target : joinParts(t('alive_verb_failed', verb) + target, aliveCodeText(event.errorCode))
    }
  }
}

/** Newest first. A line break in what the model wrote must not pass for a line of the log. */
export const aliveEventLines = (events: readonly AliveEvent[]) =>
  events
    .slice(-ALIVE_EVENT_LINES)
    .reverse()
    .map((event) => oneLine(joinParts(fmtClock(event.ts), t(`alive_kind_${event.kind}`), detailOf(event))))
    .join('\n') || t('alive_no_events')

export function aliveEventCount(events: readonly AliveEvent[]) {
  const newest = events.at(-1)
  if (!newest) return ''
  const { length } = events
  const count =
    length > ALIVE_EVENT_LINES ? t('alive_event_count_cut', ALIVE_EVENT_LINES, length) : t('alive_event_count', length)
  return joinParts(count, t('alive_event_newest', fmtClock(newest.ts)))
}
