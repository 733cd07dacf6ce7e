// What a worker of a plan is called: by its letter, and by its attempt when it has done its work several times.
import { splitRole } from '../../../../foundation/core-client/planner-protocol.ts'
import { attemptLabel } from '../../../trace/cards/card-state.ts'
import { t } from '../../../ui/i18n.ts'
import { getPendingWorktreeApply } from './pending-row.ts'

export const roleLabel = (role: string) => [splitRole(role).worker, attemptLabel(role)].filter(Boolean).join(' · ')

/** With the reason for which the attempt was kept. */
export function workerLabel(role: string): string {
  const kept = Object.values(getPendingWorktreeApply()?.planPreview?.chosen ?? {}).find(
    (choice) => choice.role === role,
  )
  const label = t('plan_worker', roleLabel(role))
  return kept?.reason ? t('plan_kept', label, kept.reason) : label
}
