// Reads a plan and a verdict out of a model's reply, and makes whole what it has left out.
import { findJsonObject } from '../../foundation/base/model-json.ts'
import { fieldsOf, isRecord, listOf, oneLine, trimmed, trimmedString } from '../../foundation/base/unknown-value.ts'
import {
  AGENT_TYPES,
  type Plan,
  type PlannerSubtask,
  type PlanReview,
} from '../../foundation/core-client/planner-protocol.ts'

export const WORKERS = ['A', 'B', 'C', 'D', 'E', 'F']
const TITLE_MAX_CHARS = 60

export interface Verdict extends PlanReview {
  /** By worker: what it must do better. */
  retries: Map<string, string>
}

const titleOf = (text: string) => oneLine(text).slice(0, TITLE_MAX_CHARS).toWellFormed()

/** Where we name a worker, we write "执行器 B". */
function workerNameOf(value: unknown): string {
  const name = trimmed(value).toUpperCase()
  return /(?:执行器|\s)([A-F])$/.exec(name)?.[1] ?? name
}

/** A name that is none of our letters gets a free one; when there are none left, workers are shared. */
function assignLetters(names: string[]): Map<string, string> {
  const free = WORKERS.filter((letter) => !names.includes(letter))
  const letterOf = (name: string, at: number) =>
    WORKERS.includes(name) ? name : (free.shift() ?? WORKERS[at % WORKERS.length]!)
  return new Map([...new Set(names)].map((name, at) => [name, letterOf(name, at)]))
}

/** Null for a plan without any subtask that says what to do. */
export function normalizePlan(given: unknown): Plan | null {
  const { planSummary, summary, todos, subtasks: listed } = fieldsOf(given)
  const rows = listOf(listed)
    .filter(isRecord)
    .filter(({ title, instruction }) => trimmedString(instruction) || trimmedString(title))
  if (!rows.length) return null

  const ownerOf = ({ worker }: Record<string, unknown>) => workerNameOf(worker) || 'A'
  const letters = assignLetters(rows.map(ownerOf))
  const ids = new Set<string>()
  const subtasks = rows.map((row, at): PlannerSubtask => {
    let id = trimmed(row.id) || `t${at + 1}`
    while (ids.has(id)) id += `-${at + 1}`
    ids.add(id)
    const instruction = trimmedString(row.instruction) || trimmedString(row.title)
    return {
      id,
      title: titleOf(trimmedString(row.title) || instruction),
      instruction,
      expectedOutput: trimmedString(row.expectedOutput),
      worker: letters.get(ownerOf(row))!,
      agentType: AGENT_TYPES.find((type) => type === trimmed(row.agentType).toLowerCase()) ?? 'build',
    }
  })
  const titles = subtasks.map(({ title }) => title)
  const listedTodos = listOf(todos).map(trimmedString).filter(Boolean)
  return {
    planSummary: trimmedString(planSummary) || trimmedString(summary) || titles.join('；'),
    todos: listedTodos.length ? listedTodos : titles,
    subtasks,
    // Only the user's limits ask for several attempts.
    bestOfN: 0,
    chosen: {},
  }
}

export const readPlan = (reply: string) => normalizePlan(findJsonObject(reply, 'subtasks'))

/** One worker does it all, which sends the request back to the ordinary loop. */
export function singleTaskPlan(userText: string): Plan {
  const title = titleOf(userText)
  const task: PlannerSubtask = {
    id: 't1',
    title,
    instruction: userText,
    expectedOutput: '',
    worker: 'A',
    agentType: 'build',
  }
  return { planSummary: title, todos: [title], subtasks: [task], bestOfN: 0, chosen: {} }
}

/** Null when the reply says neither yes nor no. */
export function readVerdict(reply: string): Verdict | null {
  const { accepted, notes, retry } = findJsonObject(reply, 'accepted') ?? {}
  const word = trimmed(accepted).toLowerCase()
  if (word !== 'true' && word !== 'false') return null
  const named = isRecord(retry) || trimmedString(retry) ? [retry] : listOf(retry)
  const retries = named.map((row): [string, string] =>
    isRecord(row) ? [workerNameOf(row.worker), trimmedString(row.reason)] : [workerNameOf(row), ''],
  )
  return { accepted: word === 'true', notes: trimmedString(notes), retries: new Map(retries) }
}

/** Null when the reply names no attempt. */
export function readPick(reply: string): { number: number; reason: string } | null {
  const { pick, reason } = findJsonObject(reply, 'pick') ?? {}
  const number = Number(trimmed(pick))
  return number ? { number, reason: trimmedString(reason) } : null
}
