// The files that a plan is expected to change, read out of the texts of its subtasks.
import { extractPathHintsFromText } from '../../../../agent/context/context-signals.ts'
import type { Plan, PlannerSubtask } from '../../../../foundation/core-client/planner-protocol.ts'

const PATH_MAX_CHARS = 240
const INSTRUCTION_CHARS = 400
const BARE_FILE_RE =
  /\b[\w.-]+\.(?:tsx?|jsx?|vue|py|go|rs|java|cs|cpp|c|h|hpp|html|s?css|less|json|ya?ml|toml|md|sql|sh|bash|bat|ps1|xml|svg|kt|swift|rb|php|[mc]js)\b/gi

/** With the first subtask that names it. */
export interface PlannedChangeTarget {
  path: string
  subtaskId: string
  title: string
  worker: string
  instruction: string
}

export interface PlanPreviewState {
  planSummary: string
  targets: PlannedChangeTarget[]
  /** Which attempts of the workers were kept, and why. */
  chosen: Plan['chosen']
}

function pathsNamedBy({ title, instruction, expectedOutput }: PlannerSubtask): string[] {
  const text = [title, instruction, expectedOutput].join('\n')
  return [...extractPathHintsFromText(text), ...(text.match(BARE_FILE_RE) ?? [])]
    .map((path) => path.trim().replaceAll('\\', '/'))
    .filter((path) => path && path.length <= PATH_MAX_CHARS)
}

export function buildPlanPreviewState({ planSummary, subtasks, chosen }: Plan): PlanPreviewState {
  const targets = new Map<string, PlannedChangeTarget>()
  for (const subtask of subtasks) {
    const { id, title, worker } = subtask
    const instruction = subtask.instruction.slice(0, INSTRUCTION_CHARS)
    for (const path of pathsNamedBy(subtask))
      if (!targets.has(path)) targets.set(path, { path, subtaskId: id, title: title || id, worker, instruction })
  }
  return { planSummary: planSummary.trim(), targets: [...targets.values()], chosen }
}
