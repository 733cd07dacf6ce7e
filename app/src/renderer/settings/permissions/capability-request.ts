// The agent asks for something that is switched off: the page with that switch comes up, and the user decides.
import type { SwitchRequest } from '../../../agent/main-tools/main-tool.ts'
import { bridge } from '../../core/bridge.ts'
import { untilTypingPauses } from '../../turn/unasked-view.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { openMcpConfigDialog } from '../mcp/config-dialog.ts'
import { hasSettingsPage, isSettingsLayerOpen, openSettingsModal } from '../settings-shell.ts'

export function clearCapabilityMark() {
  document.querySelector('.is-requested')?.classList.remove('is-requested')
}

/**
 * The switch never gets the focus: a user who is typing would flip it with the next blank. Nor does its page take the
 * place of an editor: the notice names the way, and the mark waits there.
 */
function showCapabilityRequest({ page, anchor, howToEnable, label, reason }: SwitchRequest) {
  if (hasSettingsPage(page) && !isSettingsLayerOpen()) openSettingsModal(page)
  const row = document.getElementById(anchor)?.closest('.setting-row')
  row?.classList.add('is-requested')
  row?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  const text = howToEnable || label
  showAgentToast(t('capability_requested'), reason ? t('capability_with_reason', text, reason) : text, {
    variant: 'info',
  })
}

export function initCapabilityRequests() {
  let pause = Promise.resolve() // one wait after the other, so that the requests come up in their order
  bridge.onCapabilityRequest?.(async (request) => {
    pause = pause.then(untilTypingPauses)
    await pause
    if ('serverId' in request) await openMcpConfigDialog({ id: request.serverId, name: request.name }, request.reason)
    else showCapabilityRequest(request)
  })
}
