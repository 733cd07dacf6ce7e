// From a connected gateway to a conversation on screen, with the bar above the composer following along.
import { showChatLoadError } from '../sessions/chat-placeholder.ts'
import { currentSessionId } from '../sessions/chat-state.ts'
import { refreshHistoryList } from '../sessions/list/session-list.ts'
import { loadChatFromGateway } from '../sessions/load-session.ts'
import { createNewSession, healActiveSessionFromHistory } from '../sessions/new-session.ts'
import {
  beginComposerPrepProgress,
  finishComposerPrepProgress,
  setComposerPrepProgress,
} from '../sessions/prep-progress.ts'
import { applySessionWorkspace } from '../sessions/session-workspace.ts'
import { t } from '../ui/i18n.ts'
import { connectGateway, gatewayCall } from './gateway.ts'

let starting = true

/** Until then the viewed session may not exist in the store, and a message sent to it would be lost. */
export const isStartingUp = () => starting

/** A first start has no session at all, and messages can only be stored in one that exists. */
async function settleSession() {
  const sessionId = await healActiveSessionFromHistory()
  if (!(await gatewayCall('memory.session_get', { sessionId }))) await createNewSession()
  return currentSessionId
}

async function loadFirstView() {
  setComposerPrepProgress(8)
  await connectGateway()
  setComposerPrepProgress(40)
  const sessionId = await settleSession()
  setComposerPrepProgress(56)
  await applySessionWorkspace(sessionId)
  setComposerPrepProgress(72)
  const loaded = await loadChatFromGateway(null, sessionId)
  setComposerPrepProgress(88)
  await refreshHistoryList()
  if (!loaded) showChatLoadError('对话加载失败，请重试')
}

export async function runStartup() {
  beginComposerPrepProgress(t('boot_loading_chat'))
  try {
    await loadFirstView()
  } finally {
    starting = false
    finishComposerPrepProgress()
  }
}
