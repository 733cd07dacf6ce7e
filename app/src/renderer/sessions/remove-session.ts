// Archiving and deleting sessions, one or a whole folder of the list, with all that the page keeps for them.

export async function archiveSession(sessionId: string, archived: boolean) {
  if (!gwState.authed) return
  try {
    await gatewayCall('memory.session_archive', { sessionId, archived })
    if (archived && sessionId === currentSessionId) await createNewSession()
    await refreshHistoryList()
  } catch (error) {
    console.error(error)
    showAgentToast(archived ? '归档失败' : '恢复失败', messageOf(error), { variant: 'warn' })
  }
}

/** Fails, with the page untouched, when the ledger does not delete the session. */
export async function purgeSessionRecords(sessionId: string) {
  await gatewayCall('memory.session_delete', { sessionId })
  invalidateSessionMessageCache(sessionId)
  invalidateComposerQueueSession(sessionId)
  cleanupSessionScopedComposerState(sessionId)
  cleanupSessionViewState(sessionId)
  clearSessionUndo(sessionId)
}

async function purgeSessions(sessionIds: readonly string[]) {
  const purged: string[] = []
  for (const sessionId of sessionIds) {
    try {
      await purgeSessionRecords(sessionId)
      purged.push(sessionId)
    } catch (error) {
      console.error('删除对话失败:', error)
    }
  }
  if (purged.includes(currentSessionId)) await leaveDeletedSession(currentSessionId)
  await refreshHistoryList()
  focusChatInput()
}

async function leaveDeletedSession(sessionId: string) {
  const [newest] = await fetchSessionsList({ limit: 1 }).catch(() => [])
  if (newest) await switchSession(newest.id)
  else await createNewSession()
  cleanupSessionViewState(sessionId) // leaving it has made a record again
}

export async function deleteSession(sessionId: string) {
  if (gwState.authed && (await confirmDialog(t('delete_chat_confirm')))) await purgeSessions([sessionId])
}

/** Only the sessions that the folder lists go; the workspace on disk is not touched. */
export async function removeHistoryFolder({ key, path, sessions }: HistoryFolder) {
  if (!gwState.authed) return
  if (!(await confirmDialog(t('remove_folder_confirm', historyWorkspaceLabel(path), sessions.length)))) return
  await purgeSessions(sessions.map(({ id }) => id))
  forgetHistoryFolder(key)
}
