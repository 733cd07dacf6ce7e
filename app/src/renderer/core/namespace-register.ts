// The page's operations by area, for the console and for whatever drives the page from outside. The page never reads them.

import { appendBubble, appendUserTurn } from '../chat/bubbles/bubbles.ts'
import { renderChatFromMessages } from '../chat/render-chat.ts'
import { dispatchAgentRunEvent, updateSessionRunProgress } from '../chat/run-dispatch.ts'
import { resolveComposerModelForSend } from '../composer/model-pick/resolve-model.ts'
import { setSidePanelTab } from '../frame/side-panel.ts'
import { renderChangesPane } from '../panes/changes/changes-pane.ts'
import { ensureDefaultWorkspaceEditor, openArtifactFileAtLine } from '../panes/files/open-file.ts'
import { showChatLoadError } from '../sessions/chat-placeholder.ts'
import {
  currentSessionId,
  isCurrentSessionSending,
  messages,
  sessionActiveRuns,
  setCurrentSessionId,
} from '../sessions/chat-state.ts'
import { syncComposerForActiveSession } from '../sessions/composer-sync.ts'
import { continueFromLastSession } from '../sessions/handoff.ts'
import { refreshHistoryList } from '../sessions/list/session-list.ts'
import { loadChatFromGateway } from '../sessions/load-session.ts'
import { healActiveSessionFromHistory } from '../sessions/new-session.ts'
import { renderAssistantBubbleContent } from '../trace/bubble-content.ts'
import { fetchChatCompletion } from '../turn/loop/chat-completion.ts'
import { runLoopSegment } from '../turn/loop/core-loop-client.ts'
import { buildAgentTools } from '../turn/prepare/agent-tools.ts'
import { buildCompletionMessages } from '../turn/prepare/completion-messages.ts'
import { resumeAgentToolLoop } from '../turn/resume.ts'
import { runAgentCompletion } from '../turn/segment.ts'
import { sendMessage } from '../turn/send-message.ts'
import { executeAgentTool } from '../turn/tools/page-tools.ts'
import { agentLanguagePrompt, applyLanguage, getLanguage, i18nText } from '../ui/i18n.ts'
import { connectGateway, gatewayCall, gwState, reconnectGateway } from './gateway.ts'

/**
 * Puts the page's operations on the global object, grouped by area, so that they can be called
 * without importing a module. Nothing happens at import: the names exist only after this function
 * has run. The groups hold the modules' own functions and objects, not wrappers, so a call from
 * outside runs the same code on the same state as one from within. `gwState` is the very object
 * that `connect` in gateway.ts fills in place, and so shows a connection made later.
 */
export function publishNamespaces() {
  // Existing globals of the same names are overwritten. Object.assign reads each property of the
  // outer object once and stores the value, so a getter at that level would be frozen; one inside
  // a group, as for `currentSessionId`, stays a getter.
  Object.assign(globalThis, {
    ZolvarGateway: { gatewayCall, connectGateway, reconnectGateway, gwState },
    ZolvarChat: {
      // A plain property would keep the id of the moment of publishing. The getter reads the
      // imported binding at each access. It has no setter, so the id is changed through
      // `setCurrentSessionId`.
      get currentSessionId() {
        return currentSessionId
      },
      setCurrentSessionId,
      messages,
      sessionActiveRuns,
      appendBubble,
      appendUserTurn,
      renderChatFromMessages,
      renderAssistantBubbleContent,
      updateSessionRunProgress,
      dispatchAgentRunEvent,
      loadChatFromGateway,
      refreshHistoryList,
      healActiveSessionFromHistory,
      showChatLoadError,
      isCurrentSessionSending,
      syncComposerForActiveSession,
    },
    ZolvarComposer: { resolveComposerModelForSend },
    ZolvarAgent: {
      sendMessage,
      runAgentCompletion,
      resumeAgentToolLoop,
      fetchChatCompletion,
      chatCompletionWithToolsViaRust: runLoopSegment,
      buildAgentTools,
      buildCompletionMessages,
      executeAgentTool,
    },
    ZolvarWorkspace: { setSidePanelTab, renderChangesPane, ensureDefaultWorkspaceEditor, openArtifactFileAtLine },
    continueFromLastSession,
    zolvarI18n: { getLanguage, setLanguage: applyLanguage, t: i18nText, agentLanguagePrompt },
  })
}
