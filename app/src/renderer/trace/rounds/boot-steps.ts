// The steps between handing a turn to the core and its first model request.
import type { AgentPrepStep } from '../../../foundation/messages/run-events.ts'

const DETAIL_CHARS = 120

const RUST_LOOP_BOOT_STEP_DEFS = [
  { id: 'compact_preflight', label: '再次压缩上下文', optional: false },
  { id: 'ipc_start', label: 'IPC → Main → agent.loop.start', optional: false },
  { id: 'loop_init', label: 'Rust loop 初始化', optional: false },
  { id: 'compact_loop', label: 'Loop 内压缩（messages > 12）', optional: true },
  { id: 'llm_handoff', label: '移交模型请求', optional: false },
] as const

export type BootStepId = (typeof RUST_LOOP_BOOT_STEP_DEFS)[number]['id']
/** An optional step is shown only once it has left `pending`. */
export type BootStep = AgentPrepStep & { optional?: boolean }

/**
 * Each call makes new step objects, since the functions below change steps in place and the shared
 * definitions must stay as they are.
 */
export const createBootSteps = (): BootStep[] =>
  RUST_LOOP_BOOT_STEP_DEFS.map((step) => ({ ...step, status: 'pending' }))

export const cloneBootSteps = (steps: readonly BootStep[]) => steps.map((step) => ({ ...step }))

const isOpen = ({ status }: BootStep) => status === 'pending' || status === 'active'

/**
 * A detail of nothing but blanks removes the earlier one. Any other is cut to its first 120
 * characters, counted with its leading blanks.
 */
function settle(step: BootStep, status: 'done' | 'skipped', detail: string) {
  step.status = status
  if (detail.trim()) step.detail = detail.slice(0, DETAIL_CHARS)
  else delete step.detail
}

/**
 * A settled step is not reopened. The step before it is not settled either; that takes a call of
 * its own.
 */
export function bootStepStart(steps: BootStep[], stepId: BootStepId) {
  for (const step of steps) if (step.id === stepId && isOpen(step)) step.status = 'active'
}

export function bootStepDone(steps: BootStep[], stepId: BootStepId, detail = '') {
  for (const step of steps) if (step.id === stepId && isOpen(step)) settle(step, 'done', detail)
}

/**
 * Wider than the check in bootStepDone: a step that has failed or was skipped before is marked
 * again and its detail replaced. Only a done step keeps its state.
 */
export function bootStepSkip(steps: BootStep[], stepId: BootStepId, detail = '') {
  for (const step of steps) if (step.id === stepId && step.status !== 'done') settle(step, 'skipped', detail)
}
