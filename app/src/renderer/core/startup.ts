// From a connected gateway to a conversation on screen, with the bar above the composer following along.

import { loadMissingPreviews } from '../composer/attachments/add-attachments.ts'
import { restorePendingReview } from '../panes/changes/plan/review-actions.ts'
import { preloadMonacoEditor } from '../panes/files/editor/preload.ts'
import { ensureDefaultWorkspaceEditor } from '../panes/files/open-file.ts'
import { showChatLoadError } from '../sessions/chat-placeholder.ts'
import { refreshHistoryList } from '../sessions/list/session-list.ts'
import { loadChatFromGateway } from '../sessions/load-session.ts'
import { healActiveSessionFromHistory } from '../sessions/new-session.ts'
import {
  beginComposerPrepProgress,
  finishComposerPrepProgress,
  setComposerPrepProgress,
} from '../sessions/prep-progress.ts'
import { applySessionWorkspace } from '../sessions/session-workspace.ts'
import { whileSessionChanges } from '../sessions/switch-session.ts'
import { maybeEnforceWorktreeCleanupPolicy } from '../settings/worktrees/cleanup-policy.ts'

import { t } from '../ui/i18n.ts'
import { connectGateway } from './gateway.ts'

async function loadFirstView() {
  setComposerPrepProgress(8)
  await connectGateway()
  setComposerPrepProgress(40)
  const sessionId = await healActiveSessionFromHistory()
  setComposerPrepProgress(56)
  await applySessionWorkspace(sessionId)
  void loadMissingPreviews()
  setComposerPrepProgress(72)
  const loaded = await loadChatFromGateway(null, sessionId)
  setComposerPrepProgress(88)
  await refreshHistoryList()
  if (!loaded) showChatLoadError(t('chat_load_failed_retry'))
  void ensureDefaultWorkspaceEditor()
  // In this order: the policy spares a run that waits for review.
  void restorePendingReview(sessionId).then(maybeEnforceWorktreeCleanupPolicy)
}

/** Sends are refused meanwhile: the viewed session may not exist in the store, and its message would be lost. */
export async function runStartup() {
  beginComposerPrepProgress(t('boot_loading_chat'))
  try {
    await whileSessionChanges(loadFirstView)
  } finally {
    finishComposerPrepProgress()
  }
  preloadMonacoEditor()
}
