// The one line of an empty chat while no model is set. The style sheet shows it only beside an empty list.

import { emitPageEvent, onPageEvent } from '../core/page-events.ts'
import { listSelectableModelRoutes } from '../models/model-lookups.ts'
import { $ } from '../ui/dom.ts'

export function initNoModelHint() {
  const hint = $('chat-no-model')
  const refresh = () => hint.toggleAttribute('hidden', listSelectableModelRoutes().length > 0)
  hint.addEventListener('click', () => emitPageEvent('zolvar:open-model-settings', null))
  onPageEvent('zolvar:model-settings-change', refresh)
  refresh()
}
