// Gathers what the agent is told on waking. Without it every wake would meet an empty world, and could only defer.
import type { AgentLimits } from '../../../foundation/settings/agent-limits-schema.ts'
import { loadModelSettings } from '../../../foundation/settings/model-settings.ts'
import type { Wake } from '../runtime.ts'
import { readNote } from '../senses/drawer.ts'
import { captureWakeShots, unseenShots } from '../senses/eyes.ts'
import { aliveLimits } from '../settings.ts'
import { type AliveHost, boundPet, modelFacts } from './host.ts'
import { clip, collectRecap, recallMemoryForSituation } from './recap.ts'

export type WakeFacts = Awaited<ReturnType<typeof collectFacts>>

async function lookFirst({ userData, gateway }: AliveHost, { settings, recordEvent }: Wake, maxEdge: number) {
  // A model that takes no images would have its whole request refused.
  if (!modelFacts(loadModelSettings(userData), settings.modelRoute).modelVision) return unseenShots(settings)
  const look = await captureWakeShots(settings, gateway.getPermissions(), maxEdge)
  for (const { error: _forTheModel, ...shot } of look.seen) recordEvent({ kind: 'EYE', auto: true, ...shot })
  return look
}

/** It wakes without memory of its last wake: these lines are how its own notes come back to it. */
const lastNoteLines = (userData: string, { aliveRecapNoteLines, aliveRecapTailChars }: AgentLimits) =>
  readNote(userData)
    .split('\n')
    .map((line) => clip(line.trim().replace(/^[-*•]/, ''), aliveRecapTailChars))
    .filter(Boolean)
    .filter((_, index, lines) => index >= lines.length - aliveRecapNoteLines)

export async function collectFacts(host: AliveHost, wake: Wake) {
  const { settings, cfg } = wake
  const limits = aliveLimits(host.userData)
  const { seen: look, parts: imageParts } = await lookFirst(host, wake, limits.visionShotMaxEdge)
  const recap = await collectRecap({ ...host, limits, selfSessionId: settings.sessionId, nowMs: Date.now() })
  const note = settings.senses.drawer ? lastNoteLines(host.userData, limits) : []
  const memory = await recallMemoryForSituation({ ...host, limits, recap, note, cfg })
  return { recap, look, imageParts, note, memory, body: boundPet(host)?.bodyLine() }
}
