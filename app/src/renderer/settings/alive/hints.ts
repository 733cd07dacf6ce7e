// The line under each of the heartbeat's controls. A switch that is on and can't deliver always says what is missing.
import type { AliveStatus } from '../../../entrances/alive/controls.ts'
import { aliveCodeText } from '../../panes/alive/event-lines.ts'
import { joinParts, type Line } from '../../panes/alive/status-texts.ts'
import { fmtClock } from '../../ui/format.ts'
import { getLanguage, t } from '../../ui/i18n.ts'

const warnIf = (isWrong: boolean, text: string): Line => (isWrong ? [text, false] : [text])

function modelHint({ modelRoute, modelLabel, modelVision, wakeLookCamera, wakeLookScreen }: AliveStatus): Line {
  if (modelRoute && !modelLabel) return [t('alive_model_missing', modelRoute), false]
  const model = t(modelRoute ? 'alive_model_bound' : 'alive_model_default', modelLabel || t('alive_model_unknown'))
  const text = joinParts(model, t(modelVision ? 'alive_model_sees' : 'alive_model_reads'))
  return (wakeLookCamera || wakeLookScreen) && !modelVision ? [text + t('alive_model_blind'), false] : [text]
}

function powerHint({ wakePower }: AliveStatus): Line {
  const tier = t(`alive_tier_${wakePower}`)
  if (wakePower === 'read') return [t('alive_power_harmless', tier)]
  return [t('alive_power_acts', wakePower === 'exec' ? tier + t('alive_power_web') : tier), false]
}

function rootHint({ capabilities }: AliveStatus): Line {
  const { level, root, rootExists, customRoot } = capabilities.power
  if (level !== 'read' && !rootExists) return [t('alive_root_missing', root), false]
  return [t('alive_root_in_effect', root) + (customRoot ? '' : t('alive_root_default'))]
}

function eyesHint({ senses, capabilities: { eyes } }: AliveStatus): Line {
  if (!senses.eyes) return ['']
  const granted = [
    eyes.cameraPermission && t('alive_phone_camera'),
    eyes.desktopCameraPermission && t('alive_local_camera'),
  ].filter(Boolean)
  return granted.length ? [t('alive_eyes_granted', granted.join(' / ')), true] : [t('alive_eyes_locked'), false]
}

function voiceHint({ senses, capabilities: { voice } }: AliveStatus): Line {
  if (!senses.voice) return ['']
  if (voice.ok) return [t('alive_voice_ready'), true]
  const problems =
    getLanguage() === 'en'
      ? voice.problems.map(({ code }) => aliveCodeText(code)).join(', ')
      : voice.problems.map(({ text }) => text).join(' ')
  return [t('alive_voice_lacks', problems), false]
}

function quotaHint(status: AliveStatus): Line {
  if (!status.voiceSpontaneous) return [t('alive_quota_off')]
  const minutes = Math.round(status.voiceMinIntervalMs / 60_000)
  const last = status.lastVoiceAt ? t('alive_quota_last', fmtClock(status.lastVoiceAt)) : ''
  const gap = minutes ? t('alive_quota_gap', minutes) : ''
  return [t('alive_quota', status.voiceCountToday, status.voiceMaxPerDay) + last + gap]
}

function cameraLookHint({ senses, wakeLookCamera: isOn, capabilities: { look } }: AliveStatus): Line {
  if (!senses.eyes) return warnIf(isOn, t('alive_look_needs_eyes'))
  if (!look.desktopCameraPermission) return warnIf(isOn, t('alive_look_needs_camera'))
  return [t(isOn ? 'alive_look_camera_on' : 'alive_look_camera_off')]
}

function screenLookHint({ wakeLookScreen: isOn, capabilities: { look } }: AliveStatus): Line {
  if (!look.osControlPermission) return warnIf(isOn, t('alive_look_needs_control'))
  return [t(isOn ? 'alive_look_screen_on' : 'alive_look_screen_off')]
}

/** By the id of the line. */
export const ALIVE_HINTS = {
  'alive-model-hint': modelHint,
  'alive-wake-power-hint': powerHint,
  'alive-wake-root-hint': rootHint,
  'alive-eyes-cap': eyesHint,
  'alive-voice-cap': voiceHint,
  'alive-voice-quota': quotaHint,
  'alive-wake-look-camera-hint': cameraLookHint,
  'alive-wake-look-screen-hint': screenLookHint,
}
