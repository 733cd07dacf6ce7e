// Files that the agent has written after a goal's checks passed: the facts say nothing about them.
import { latestFactFor } from './goal-judgement.ts'
import type { GoalHolder } from './goal-record.ts'

const lastWrites = new Map<string, { at: number; filePath: string }>()

export function noteFileWrite(sessionId: string, filePath: string) {
  lastWrites.set(sessionId, { at: Date.now(), filePath })
}

/** Empty when nothing speaks against a finish. */
export function lateWriteReason(sessionId: string, { goal: { checks }, evidence }: GoalHolder): string {
  const write = lastWrites.get(sessionId)
  const facts = checks.length ? checks.map((check) => latestFactFor(evidence, check)) : [evidence.at(-1)]
  const outdated = facts.find((fact) => fact && write && Date.parse(fact.at) < write.at)
  if (!write || !outdated) return ''
  return `检查「${outdated.command}」通过之后又改过文件（${write.filePath}）：用 goal_check 重跑再申请`
}
