// The trace of a planner run: why it began, the core's rows, the host's notes, and one card for each inner loop.
import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { IsolatedCard, TraceEntry } from '../../foundation/messages/run-events.ts'
import { PLANNER_HANDOFF_PHASE, phaseRow } from '../turn/turn-delivery.ts'
import type { PlannerRunRequest } from './planner-turn.ts'

function routeNoteOf(request: PlannerRunRequest): TraceEntry[] {
  const reason = trimmed(request.plannerRouteReason)
  const thinking = trimmed(request.plannerRouteThinking)
  if (!reason && !thinking) return []
  const row = phaseRow(
    trimmed(request.plannerRoutePhase) || PLANNER_HANDOFF_PHASE,
    reason || '模型在循环里要求改道：拆成多路并行执行',
  )
  return [thinking ? { ...row, fullThought: `${row.thought}\n\n【判定模型思考】\n${thinking}` } : row]
}

/** Never by the order of their updates. */
const compareWorkerTraceEntries = (a: IsolatedCard, b: IsolatedCard) =>
  a.worker.localeCompare(b.worker, undefined, { numeric: true }) || (a.phase ?? '').localeCompare(b.phase ?? '')

export function createPlannerTrace(request: PlannerRunRequest, publish: (trace: TraceEntry[]) => void) {
  const routeNote = routeNoteOf(request)
  const cards = new Map<string, IsolatedCard>()
  let rows = routeNote

  const list = () => [...rows, ...[...cards.values()].sort(compareWorkerTraceEntries)]

  return {
    list,
    /** Every answer of the core brings its whole trace. The host's notes go with it: they told of the step before. */
    mergePlannerTrace(coreRows: TraceEntry[]) {
      rows = [...routeNote, ...coreRows]
      publish(list())
    },
    appendHostRow(phase: string, text: string) {
      rows = [...rows, phaseRow(phase, text)]
      publish(list())
    },
    upsertIsolatedTrace(card: IsolatedCard) {
      cards.set(card.subagentId, card)
      publish(list())
    },
    /** Once it is decided what becomes of the work in the copy of the role. */
    markCardsOf(role: string, mark: Pick<IsolatedCard, 'discarded' | 'inWorkspace'>) {
      for (const [id, card] of cards) if (card.worker === role && !card.discarded) cards.set(id, { ...card, ...mark })
    },
  }
}
