// What happened on this machine lately, and the memories that bear on it. It only reads, and a step that fails is "nothing".
import type { PlanRecord } from '../../../agent/plans/plan-record.ts'
import { clipped } from '../../../foundation/base/clipped.ts'
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../../foundation/base/durations.ts'
import { messageOf, oneLine } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { MessageRow, SessionRow } from '../../../foundation/core-client/core-protocol.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import type { AgentLimits } from '../../../foundation/settings/agent-limits-schema.ts'
import type { GatewayCaller } from '../../../gateway/methods.ts'
import type { AliveConfig } from '../vitals/config.ts'

const SYNTHETIC_PREFIX = '[系统]'
const NAME_MAX_CHARS = 40
const CHECK_MAX_CHARS = 80
const UNSPEAKABLE_KINDS = ['secret', 'private']
const AGO_UNITS = [
  [DAY_MS, '天前'],
  [HOUR_MS, '小时前'],
  [MINUTE_MS, '分钟前'],
] as const

export interface RecapSources {
  gateway: GatewayCaller
  listPlans(): readonly PlanRecord[]
  limits: AgentLimits
  /** The heartbeat's own, which is left out. */
  selfSessionId: string
  nowMs: number
}

export interface RecapLine {
  title: string
  agoText: string
  tail: string
}

export interface WakeRecap {
  /** Newest first. */
  sessions: RecapLine[]
  plans: ReturnType<typeof collectOpenPlans>
  lastHuman: RecapLine | null
}

export interface RecalledMemory {
  id: number
  kind: string
  text: string
}

/** On one line, and with its ellipsis no longer than `max`. */
export function clip(text: string, max: number) {
  const line = oneLine(text)
  return max > 0 && line.length > max ? clipped(line, max - 1) : line
}

function agoText(ms: number) {
  const [unitMs, word] = AGO_UNITS.find(([length]) => ms >= length) ?? [1000, '秒前']
  return `${Math.max(0, Math.floor(ms / unitMs))} ${word}`
}

function readMessage({ role, content: stored }: MessageRow) {
  const { content, meta } = unpackMessageMeta(stored)
  const text = content.trim()
  // What comes through a chat channel was written by a person too.
  const isTriggered = (meta?.trigger?.kind ?? 'channel') !== 'channel'
  return { role, text, isHuman: role === 'user' && !isTriggered && !text.startsWith(SYNTHETIC_PREFIX) }
}

async function readSession(session: SessionRow, { gateway, limits, nowMs }: RecapSources) {
  const rows = await gateway.invokeRpc('memory.messages_recent', { sessionId: session.id, limit: 6 }).catch(() => [])
  const messages = rows.map(readMessage).filter(({ text }) => text)
  const lineOf = (text = ''): RecapLine => ({
    title: clip(session.title, NAME_MAX_CHARS) || '（未命名会话）',
    agoText: agoText(nowMs - session.updatedAt),
    tail: clip(text, limits.aliveRecapTailChars),
  })
  const human = messages.findLast(({ isHuman }) => isHuman)
  const last = messages.findLast(({ role }) => role === 'assistant') ?? human
  return { line: lineOf(last?.text), human: human && lineOf(human.text) }
}

function collectOpenPlans({ listPlans, limits }: RecapSources) {
  try {
    return listPlans()
      .filter(({ trigger, outcome }) => trigger === 'goal' && !outcome)
      .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
      .slice(0, limits.aliveRecapPlans)
      .map(({ name, attempt, goal, lastRunOk }) => ({
        name: clip(name, NAME_MAX_CHARS) || '（未命名计划）',
        attempt,
        objective: clip(goal.objective, limits.aliveRecapTailChars),
        check: clip(goal.checks[0]?.command ?? '', CHECK_MAX_CHARS),
        lastOk: lastRunOk,
      }))
  } catch {
    return []
  }
}

export async function collectRecap(sources: RecapSources): Promise<WakeRecap> {
  const { gateway, limits, selfSessionId, nowMs } = sources
  const rows = await gateway.invokeRpc('memory.sessions_list', { limit: 40 }).catch(() => null)
  if (!rows) return { sessions: [], plans: [], lastHuman: null }
  const recent = rows
    .filter(({ id, updatedAt }) => id !== selfSessionId && nowMs - updatedAt <= limits.aliveRecapWindowHours * HOUR_MS)
    .sort((a, b) => b.updatedAt - a.updatedAt)
    .slice(0, limits.aliveRecapSessions)
  const read = await Promise.all(recent.map((session) => readSession(session, sources)))
  return {
    sessions: read.map(({ line }) => line),
    plans: collectOpenPlans(sources),
    lastHuman: read.find(({ human }) => human)?.human ?? null,
  }
}

/** Names first, so that the cut takes only the longer sentences. */
function buildRecallQuery(recap: WakeRecap, note: readonly string[], maxChars: number) {
  const sessions = recap.sessions.slice(0, 3)
  const plans = recap.plans.slice(0, 2)
  const names = [...sessions.map(({ title }) => title), ...plans.map(({ name }) => name), ...note]
  const sentences = [...sessions.map(({ tail }) => tail), ...plans.map(({ objective }) => objective)]
  return oneLine([...names, ...sentences].join(' ')).slice(0, maxChars || undefined)
}

export interface Situation extends Pick<RecapSources, 'gateway' | 'limits'> {
  recap: WakeRecap
  note: readonly string[]
  cfg: AliveConfig
  log(line: string): void
}

export async function recallMemoryForSituation(situation: Situation): Promise<RecalledMemory[]> {
  const { gateway, limits, recap, note, cfg, log } = situation
  const query = buildRecallQuery(recap, note, cfg.recallQueryMaxChars)
  if (!query) return []
  try {
    const recall = gateway.invokeRpc('memory.long_recall', { query, limit: cfg.recallBySituation })
    const { results } = await withTimeout(recall, cfg.recallTimeoutMs, {
      message: 'memory.long_recall 超时',
      unref: true,
    })
    return results
      .filter(({ kind, content }) => content.trim() && !UNSPEAKABLE_KINDS.includes(kind.toLowerCase()))
      .map(({ id, kind, content }) => ({ id, kind, text: clip(content, limits.aliveRecapTailChars) }))
  } catch (error) {
    log(`[alive] 记忆召回失败（当没有）：${messageOf(error)}`)
    return []
  }
}
