// The line that leads to the model settings while no model is set: in an empty chat, and anywhere once a send was refused.

import { emitPageEvent, onPageEvent } from '../core/page-events.ts'
import { listSelectableModelRoutes } from '../models/model-lookups.ts'
import { chatInput } from '../sessions/chat-state.ts'
import { $ } from '../ui/dom.ts'

const WAS_REFUSED = 'after-refusal'

export function initNoModelHint() {
  const hint = $('chat-no-model')
  const refresh = () => {
    hint.hidden = listSelectableModelRoutes().length > 0
    if (hint.hidden) hint.classList.remove(WAS_REFUSED)
  }
  hint.addEventListener('click', () => {
    chatInput.focus() // it has the focus again when the settings close: what was refused can be sent
    emitPageEvent('zolvar:open-model-settings', null)
  })
  onPageEvent('zolvar:model-settings-change', refresh)
  refresh()
}

export function showSendNeedsModel() {
  const hint = $('chat-no-model')
  hint.hidden = false
  hint.classList.add(WAS_REFUSED)
}
