// The heartbeat's files: its vitals as one record, and two streams that grow at their end and are halved when full.

import { appendFileSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { clampCount } from '../../foundation/base/clamp.ts'
import { DAY_MS, MINUTE_MS } from '../../foundation/base/durations.ts'
import { isRecord, parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'
import { ALIVE_STATE_FILE } from '../../foundation/home/user-data-dir.ts'
import type { AliveEvent, AliveSample } from './events.ts'
import { aliveRootDir } from './settings.ts'
import { type AliveState, PHASES, STATE_VERSION } from './vitals/state.ts'

const EVENTS_FILE_MAX_LINES = 2000
/** Two weeks of ticks, so that the half that stays still fills the trend. */
const HISTORY_FILE_MAX_LINES = 4000

export interface HistoryRequest {
  windowMs?: number
  points?: number
}

function readText(file: string) {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return '' // not written yet
  }
}

function parseRecord(text: string) {
  const value = parseJsonOrUndefined(text)
  return isRecord(value) ? value : null
}

const linesOf = (text: string) => text.split('\n').filter((line) => line.trim())

const readStream = <Line>(file: string) =>
  linesOf(readText(file)).flatMap((line) => (parseRecord(line) as Line | null) ?? [])

function appendLine(file: string, record: object, maxLines: number) {
  try {
    const before = readText(file)
    const line = JSON.stringify(record)
    const lines = [...linesOf(before), line]
    if (lines.length > maxLines) return atomicWriteFileSync(file, `${lines.slice(lines.length >> 1).join('\n')}\n`)
    mkdirSync(dirname(file), { recursive: true })
    const isTorn = before && !before.endsWith('\n') // by a crash; it must not take the next line with it
    appendFileSync(file, `${isTorn ? '\n' : ''}${line}\n`)
  } catch {
    // a line that can't be written must not stop the heartbeat
  }
}

/** Of this version, and with every field of the kind that it has at birth. */
function isUsableState(stored: Record<string, unknown>, newborn: AliveState): stored is AliveState {
  const isOfKind = (value: unknown, model: unknown) =>
    Array.isArray(model) ? Array.isArray(value) && value.every(isRecord) : typeof value === typeof model
  return (
    stored.version === STATE_VERSION &&
    PHASES.some((phase) => phase === stored.phase) &&
    Object.entries(newborn).every(([field, model]) => isOfKind(stored[field], model))
  )
}

export function createAliveStore(userDataPath: string) {
  const dir = aliveRootDir(userDataPath)
  const stateFile = join(userDataPath, ALIVE_STATE_FILE)
  const eventsFile = join(dir, 'events.jsonl')
  const historyFile = join(dir, 'history.jsonl')

  /** A file that can't be used is never written over: it stays beside the new one. */
  function read(newborn: AliveState): AliveState | null {
    const record = parseRecord(readText(stateFile))
    const stored = record && { ...newborn, version: null, ...record }
    if (stored && isUsableState(stored, newborn)) return stored
    try {
      renameSync(stateFile, `${stateFile}.corrupt-${Date.now()}`)
    } catch {
      // there is none
    }
    return null
  }

  /** Thinned evenly; the first and the last of the window are always among them. */
  function readSamples(request: HistoryRequest & { nowMs: number }) {
    const from = request.nowMs - Math.max(MINUTE_MS, request.windowMs || 7 * DAY_MS)
    const points = clampCount(request.points, 2, 2000, 240)
    const all = readStream<AliveSample>(historyFile)
      .filter(({ ts }) => ts >= from)
      .sort((a, b) => a.ts - b.ts)
    const total = all.length
    if (total <= points) return { samples: all, total }
    const pick = (index: number) => all[Math.round((index * (total - 1)) / (points - 1))]!
    return { samples: Array.from({ length: points }, (_, index) => pick(index)), total }
  }

  return {
    read,
    write: (state: AliveState) => atomicWriteFileSync(stateFile, `${JSON.stringify(state, null, 2)}\n`),
    /** The settings and the drawer stay. */
    clear() {
      for (const file of [stateFile, eventsFile, historyFile]) rmSync(file, { force: true })
    },
    appendEvent: (event: AliveEvent) => appendLine(eventsFile, event, EVENTS_FILE_MAX_LINES),
    /** The newest, oldest first. */
    readEvents: (limit: number) => readStream<AliveEvent>(eventsFile).slice(-limit),
    appendSample: (sample: AliveSample) => appendLine(historyFile, sample, HISTORY_FILE_MAX_LINES),
    readSamples,
  }
}
