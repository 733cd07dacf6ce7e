// Tells what taking a turn back has moved instead of deleting it: in groups, with the folder and a way to open it.

import type { GatewayResult } from '../../gateway/methods.ts'
import { bridge } from '../core/bridge.ts'
import { reportDialog } from '../ui/dialogs.ts'
import { shownReport, t } from '../ui/i18n.ts'
import { html } from '../ui/markup.ts'
import { showAgentToast } from '../ui/toast.ts'

type Place = GatewayResult<'undo.rollback'>['places'][number]

/** More than these are told by the folders that they lie in. */
const PATHS_SHOWN = 8
const GROUPS_SHOWN = 12

export function groupPaths(paths: readonly string[]): { name: string; count: number }[] {
  if (paths.length <= PATHS_SHOWN) return paths.map((name) => ({ name, count: 1 }))
  const topOf = (path: string) => (path.includes('/', 1) ? path.slice(0, path.indexOf('/', 1) + 1) : path)
  return [...Map.groupBy(paths, topOf)].map(([name, { length }]) => ({ name, count: length }))
}

function headingOf({ folder, remote }: Place): string {
  const kind = /\/(staged|overwritten)\b[^/]*$/.exec(folder)?.[1]
  const what = kind && t(kind === 'staged' ? 'set_aside_staged' : 'set_aside_overwritten')
  return [what, remote && t('set_aside_on_host')].filter(Boolean).join(' · ')
}

function listOf({ paths }: Place) {
  const groups = groupPaths(paths)
  const more = groups.slice(GROUPS_SHOWN).reduce((sum, { count }) => sum + count, 0)
  return html`<ul class="set-aside-paths">
    ${groups.slice(0, GROUPS_SHOWN).map(({ name, count }) => html`<li>${name}${count > 1 && html` <small>${t('set_aside_files', count)}</small>`}</li>`)}
    ${more > 0 && html`<li>… <small>${t('set_aside_files', more)}</small></li>`}
  </ul>`
}

/** `remarks` is what else there is to say of the rollback. */
export async function showSetAside(places: readonly Place[], remarks: string) {
  const content = html`
    <p class="question-text">${t('set_aside_intro')}</p>
    ${places.map(
      (place) => html`<section class="set-aside">
        ${headingOf(place) && html`<strong>${headingOf(place)}</strong>`}
        ${listOf(place)}
        <code>${place.folder}</code>
        ${!place.remote && bridge.openSetAside && html`<button type="button" class="btn btn-small" data-folder="${place.folder}">${t('set_aside_open')}</button>`}
      </section>`,
    )}
    ${remarks && html`<p class="question-text question-hint">${shownReport(remarks)}</p>`}`
  await reportDialog(t('set_aside_title'), content, async (button) => {
    const answer = await bridge.openSetAside?.(button.dataset.folder ?? '')
    if (answer && !answer.ok) showAgentToast(t('set_aside_open'), answer.error, { variant: 'error' })
  })
}
