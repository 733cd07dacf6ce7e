// What the statistics page says about the gateway.

import { $, setTextIfChanged } from '../ui/dom.ts'
import { shownReport, t } from '../ui/i18n.ts'
import { gwState, isLocalGatewayReady } from './gateway.ts'

/**
 * Keeps the last reported status text and writes it, or the connected state with its port, into
 * the page. A ready local gateway outranks the text in both places.
 */
let statusText = '…'

export function setGatewayMeta(text: string) {
  statusText = shownReport(text)
  updateHelpStatsGatewayStatus()
}

const portSuffix = () => (gwState.port ? ` :${gwState.port}` : '')

function connectionText() {
  if (isLocalGatewayReady()) return t('gateway_connected') + portSuffix()
  // The text is shown only when it reads like a failure; the initial '…' does not match, so it
  // gives the plain disconnected label.
  return /未|失败|无|not/i.test(statusText) ? statusText : t('gateway_disconnected')
}

export function updateHelpStatsGatewayStatus() {
  $('conn-dot').classList.toggle('connected', isLocalGatewayReady())
  setTextIfChanged($('meta-gateway'), isLocalGatewayReady() ? t('stat_connected') + portSuffix() : statusText)
  setTextIfChanged($('conn-text'), connectionText())
}
