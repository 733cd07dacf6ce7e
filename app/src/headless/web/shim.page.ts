// Installs the bridge object `zolvia` in a browser, before the page's own scripts run.
import { buildWebBridge } from '../../bridge/web/web-bridge.page.ts'
import type { ShimInputs } from '../../bridge/web/web-protocol.ts'

/** The server wraps this script in a function that has them as its parameter. */
declare const SHIM_INPUTS: ShimInputs

/** The cookie has taken over, and an address gets copied, shown and bookmarked. */
function dropTokenFromAddress() {
  const address = new URL(location.href)
  if (!address.searchParams.has('token')) return
  address.searchParams.delete('token')
  history.replaceState(history.state, '', address)
}

function randomUUID(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  bytes[6] = (bytes[6]! & 0x0f) | 0x40
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

dropTokenFromAddress()
if (!isSecureContext) Object.assign(crypto, { randomUUID }) // withheld from pages that come over plain HTTP
Object.defineProperty(globalThis, 'zolvia', { value: Object.freeze(buildWebBridge(SHIM_INPUTS)) })
