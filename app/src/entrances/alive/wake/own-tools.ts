// The tools that a wake turn answers itself: they never reach the tool bridge.

import type { ToolArgs } from '../../../agent/catalog/tool-names.ts'
import { PET_ACT_TOOL, PET_SET_TOOL } from '../../../agent/catalog/tools/pet-tools.ts'
import { runPetAct, runPetSet } from '../../../agent/main-tools/pet-tools.ts'
import type { CoreToolSchema } from '../../../foundation/core-client/core-protocol.ts'
import { runForCall } from '../../../foundation/core-client/run-cancel.ts'
import { loadModelSettings } from '../../../foundation/settings/model-settings.ts'
import type { Wake } from '../runtime.ts'
import { ALIVE_NOTE_TOOL, ALIVE_READ_NOTE_TOOL, appendNote, readNote } from '../senses/drawer.ts'
import {
  ALIVE_LISTEN_TOOL,
  ALIVE_SPEAK_TOOL,
  clampListenSeconds,
  listen,
  speak,
  type VoiceResult,
  voicePolicy,
} from '../senses/voice.ts'
import { readSettings } from '../settings.ts'
import { ALIVE_DECIDE_TOOL } from '../vitals/decide.ts'
import { type AliveHost, boundPet } from './host.ts'

export interface OwnTool {
  schema: CoreToolSchema
  isOffered: boolean
  /** Also for a call of one that was not offered. */
  run(args: ToolArgs): unknown
}

function senseTool(schema: CoreToolSchema, isOn: boolean, whenOff: string, run: OwnTool['run']): OwnTool {
  const refuse = () => ({ ok: false, errorCode: 'SENSE_DISABLED', error: whenOff })
  return { schema, isOffered: isOn, run: isOn ? run : refuse }
}

function drawerTools({ userData }: AliveHost, { settings: { senses } }: Wake) {
  return [
    senseTool(ALIVE_NOTE_TOOL, senses.drawer, '抽屉是关着的', ({ text }) => {
      const result = appendNote(userData, text, Date.now())
      return result.ok ? { ok: true, wrote: true } : result
    }),
    senseTool(ALIVE_READ_NOTE_TOOL, senses.drawer, '抽屉是关着的', () => {
      const text = readNote(userData)
      return { ok: true, text, chars: text.length }
    }),
  ]
}

function voiceTools({ userData, announce }: AliveHost, wake: Wake) {
  const { settings, state, cfg, signal, recordEvent } = wake
  let previous: Promise<unknown> = Promise.resolve()

  async function useVoice(kind: 'SPEAK' | 'LISTEN', use: () => Promise<VoiceResult>) {
    signal.throwIfAborted()
    const { voiceSpontaneous, senses } = readSettings(userData)
    const verdict = voicePolicy(voiceSpontaneous && senses.voice, state, { cfg, nowMs: Date.now() })
    if (!verdict.ok) {
      recordEvent({ kind, ok: false, errorCode: 'VOICE_NOT_ALLOWED', reason: verdict.reason })
      return { ...verdict, errorCode: 'VOICE_NOT_ALLOWED' }
    }
    const result = await runForCall({ stop: wake.voiceSignal() }, use)
    if (!result.ok) {
      recordEvent({ kind, ok: false, errorCode: result.errorCode })
      return result
    }
    // What it said is for the user to read later; what it heard is not kept.
    const text = kind === 'SPEAK' ? result.text.slice(0, cfg.voiceTextMaxChars) : undefined
    recordEvent({ kind, ok: true, chars: result.chars, seconds: result.seconds, text })
    wake.noteVoice()
    return result
  }

  /** One after another, or all the calls of one batch would find the quota unused. */
  const inTurn = (...use: Parameters<typeof useVoice>) => (previous = previous.then(() => useVoice(...use)))

  function listenOpenly(seconds: number) {
    announce('生命感正在听一段', `最多 ${seconds} 秒，只用来转文字，转完立刻删除音频。`)
    return listen(loadModelSettings(userData), readSettings(userData).micDevice, seconds)
  }

  return [
    senseTool(ALIVE_SPEAK_TOOL, settings.senses.voice, '嘴是关着的', ({ text }) =>
      inTurn('SPEAK', () => speak(loadModelSettings(userData), text)),
    ),
    senseTool(ALIVE_LISTEN_TOOL, settings.senses.voice, '耳朵是关着的', ({ seconds }) =>
      inTurn('LISTEN', () => listenOpenly(clampListenSeconds(seconds))),
    ),
  ]
}

/** A pet that is shown but not bound is out of reach too. */
function petTools(host: AliveHost): OwnTool[] {
  const isOffered = !!boundPet(host)
  return [
    { schema: PET_SET_TOOL, isOffered, run: (args) => runPetSet(boundPet(host), args) },
    { schema: PET_ACT_TOOL, isOffered, run: (args) => runPetAct(boundPet(host), args) },
  ]
}

export const ownToolsOf = (host: AliveHost, wake: Wake): OwnTool[] => [
  { schema: ALIVE_DECIDE_TOOL, isOffered: true, run: wake.applyDecision },
  ...drawerTools(host, wake),
  ...voiceTools(host, wake),
  ...petTools(host),
]
