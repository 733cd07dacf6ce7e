// Installs the bridge object `zolvia` before the page's scripts run: one method for each row of the table of channels.
import { buildBridge } from '../bridge/desktop-bridge.page.ts'
import { connectToHost } from '../services/shell/in-page/host-link.page.ts'

const link = connectToHost()
if (link) Object.defineProperty(globalThis, 'zolvia', { value: Object.freeze(buildBridge(link)) })
