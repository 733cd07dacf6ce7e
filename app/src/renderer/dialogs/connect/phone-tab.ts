// The address that pairs a phone, as a code to scan and as a text to copy.
import type { MobileInfo } from '../../../bridge/channels/mobile.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { writeClipboardText } from '../../ui/clipboard.ts'
import { setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'

/**
 * Shows the address that pairs a phone and copies it on request. A refresh clears the last hint,
 * asks the bridge and hands the outcome to `showPairing`, which sets status, address and code
 * together. The address is kept in the input field alone: copying reads it from there and asks the
 * bridge nothing.
 */
const addressField = () => $<HTMLInputElement>('mobile-connect-url')
const setMobileConnectHint = (text?: string, ok?: boolean) => setStatusLine($('mobile-connect-hint'), text, ok)

/**
 * Called without `info` after a failure or where the host lacks the call. The field is then
 * emptied and the code hidden, so no address from an earlier reading is left to copy.
 */
function showPairing(status: string, info?: MobileInfo) {
  setStatusLine($('mobile-connect-status'), status, !!info?.primaryUrl)
  addressField().value = info?.primaryUrl ?? ''
  $('mobile-connect-code').hidden = !info?.qrDataUrl
  if (info?.qrDataUrl) Object.assign($('mobile-connect-qr'), { src: info.qrDataUrl, alt: t('mobile_connect_qr') })
}

export async function refreshMobileConnectInfo() {
  setStatusLine($('mobile-connect-status'), t('connect_reading'))
  setMobileConnectHint()
  if (!bridge.getMobileInfo) return showPairing(t('mobile_api_missing'))
  try {
    const info = await bridge.getMobileInfo()
    // A reading can succeed without an address, when the service runs but no LAN address was
    // found. `info` is passed on even then, because the code is shown or hidden by its own field.
    showPairing(info.primaryUrl ? t('mobile_ready', info.port) : t('mobile_no_lan'), info)
  } catch (error) {
    showPairing(t('mobile_load_failed', messageOf(error)))
  }
}

function reportCopyFailure(hint: string, notice: string) {
  setMobileConnectHint(hint, false)
  showAgentToast(t('mobile_copy_failed_title'), notice, { variant: 'error' })
}

async function copyMobileConnectUrl() {
  const address = addressField().value
  // Checked before the clipboard is touched, so an empty field leaves its content alone.
  if (!address) return reportCopyFailure(t('mobile_hint_no_link'), t('mobile_copy_no_link'))
  if (!(await writeClipboardText(address)))
    return reportCopyFailure(t('mobile_hint_copy_failed', 'clipboard unavailable'), t('mobile_clipboard_failed'))
  addressField().select()
  setMobileConnectHint(t('mobile_hint_copied'), true)
  showAgentToast(t('mobile_copied_title'), address, { variant: 'success' })
}

export function initPhoneTab() {
  $('mobile-connect-copy').addEventListener('click', copyMobileConnectUrl)
  $('mobile-connect-refresh').addEventListener('click', refreshMobileConnectInfo)
}
