// Whether a session is in the middle of browser work. Only then is the model offered the advanced browser tools.

import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { isPlaceholderPageUrl } from '../../../services/browser/url-policy.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'

/** The question lies on the way to the first model request. */
const STATUS_WAIT_MS = 800

const sessionBrowserToolUsed = new Set<string>()

export function noteBrowserToolUse(toolName: string, sessionId: string) {
  if (sessionId && toolName.startsWith('browser_')) sessionBrowserToolUsed.add(sessionId)
}

async function hasActiveBrowserPage(): Promise<boolean> {
  const status = await withTimeout(gatewayCall('browser.status', {}), STATUS_WAIT_MS, { mode: 'null' })
  const url = status?.browserview.hasView ? status.browserview.url : status?.playwright.url
  return !!url && !isPlaceholderPageUrl(url)
}

export const shouldExposeAdvancedBrowserTools = async (sessionId = currentSessionId) =>
  sessionBrowserToolUsed.has(sessionId) || hasActiveBrowserPage()
