// Tells what a rollback has left as it was, and where it has put what it would not delete.

import type { GatewayResult } from '../../gateway/methods.ts'
import { bridge } from '../core/bridge.ts'
import { shownReport, t } from '../ui/i18n.ts'
import { html } from '../ui/markup.ts'
import { showAgentToast, showLastingToast } from '../ui/toast.ts'

type Rollback = Pick<GatewayResult<'undo.rollback'>, 'places' | 'remarks'>

const PATHS_SHOWN = 5
const REMARKS_MS = 8000

/** What a rollback moves lies in one folder of each machine. */
const folderOf = ({ folder }: Rollback['places'][number]) => folder.slice(0, folder.lastIndexOf('/'))

function namesOf(places: Rollback['places']): string {
  const paths = [...new Set(places.flatMap(({ paths }) => paths))]
  return paths.slice(0, PATHS_SHOWN).join(t('list_separator')) + (paths.length > PATHS_SHOWN ? '…' : '')
}

/** The user needs the folders, so they don't go by. */
export function tellWhatIsLeft({ places, remarks }: Rollback) {
  if (!places.length)
    return remarks && showAgentToast(t('withdraw_partly'), remarks, { variant: 'info', duration: REMARKS_MS })
  const content = html`
    ${[...Map.groupBy(places, folderOf)].map(([folder, places]) => {
      const isHere = !places[0]?.remote
      return html`<div class="agent-toast-body selectable">${namesOf(places)}
        <code>${!isHere && t('set_aside_on_host')}${folder}</code></div>
        ${isHere && bridge.openSetAside && html`<button type="button" class="btn btn-small agent-toast-action" data-folder="${folder}">${t('set_aside_open')}</button>`}`
    })}
    ${remarks && html`<div class="agent-toast-body selectable">${shownReport(remarks)}</div>`}`
  showLastingToast(t('set_aside_title'), content, async (button) => {
    const answer = await bridge.openSetAside?.(button.dataset.folder ?? '')
    if (answer && !answer.ok) showAgentToast(t('set_aside_open'), answer.error, { variant: 'error' })
  })
}
