// The one line of an empty chat while no model is set. The style sheet shows it only beside an empty list.

import { emitPageEvent, onPageEvent } from '../core/page-events.ts'
import { listSelectableModelRoutes } from '../models/model-lookups.ts'
import { chatInput } from '../sessions/chat-state.ts'
import { $ } from '../ui/dom.ts'

export function initNoModelHint() {
  const hint = $('chat-no-model')
  const refresh = () => {
    hint.hidden = listSelectableModelRoutes().length > 0
  }
  hint.addEventListener('click', () => {
    chatInput.focus() // it has the focus again when the settings close
    emitPageEvent('zolvar:open-model-settings', null)
  })
  onPageEvent('zolvar:model-settings-change', refresh)
  refresh()
}
