// The tool `session_set_workspace`: moves the session that runs it to another workspace, with its history.

import type { ToolArgs } from '../../../agent/catalog/tool-names.ts'
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import type { ChangeReceipt } from '../../../foundation/home/change-receipt.ts'
import {
  candidatesFromSessionRows,
  candidateText,
  isAbsoluteWorkspacePath,
  KNOWN_WORKSPACE_LIMIT,
  matchCandidate,
} from '../../../foundation/workspace/workspace-candidates.ts'
import { followReviewToWorkspace } from '../../panes/changes/plan/review-actions.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { fetchSessionsList } from '../../sessions/list/session-list.ts'
import {
  activeViewSessionWorkspacePath,
  bindCurrentSessionWorkspace,
  resolveSessionWorkspacePath,
} from '../../sessions/session-workspace.ts'
import type { WorkspaceSwitchResult } from '../../workspace/local-switch.ts'
import { applyLocalWorkspacePath } from '../../workspace/local-switch.ts'

/**
 * Serves both ways: it is compared with the lowercased argument, and it stands in for a null path
 * in the error text and the receipt.
 */
const DEFAULT_WORKSPACE = 'default'
const BACKGROUND_NOTE = '已切换这条会话的工作空间；它不在前台，桌面正在看的目录没有动。新目录从下一轮生效。'
const FOREGROUND_NOTE =
  '已把当前对话的工作空间切过去。本轮已装配的上下文（系统提示 / AGENTS.md / 索引）仍是原目录的，新目录从下一轮生效；' +
  '不确定目录对不对先用 fs_list_dir 看一眼。'

async function localWorkspaceCandidatesForTool() {
  // Without the list there are fewer candidates, but a switch is still possible.
  const rows = await fetchSessionsList({ limit: KNOWN_WORKSPACE_LIMIT }).catch(() => [])
  // The view's own folder is added to the rows, so a failed list does not take that candidate
  // away.
  return candidatesFromSessionRows(rows, [activeViewSessionWorkspacePath])
}

/** The path is null for the default workspace. */
async function resolveTarget(wanted: string, sessionId: string): Promise<{ path: string | null } | { error: string }> {
  // Checked before any matching, so "Default" means the default workspace even if a project has
  // that name; such a project needs its absolute path.
  if (wanted.toLowerCase() === DEFAULT_WORKSPACE) return { path: null }
  // Taken as it is, known or not. Whether the folder can be used shows only when it is bound.
  if (isAbsoluteWorkspacePath(wanted)) return { path: wanted }
  const candidates = await localWorkspaceCandidatesForTool()
  const known = `本机用过的项目：${candidateText(candidates)}`
  // This comes after the lookup because the refusal lists the known projects, from which the model
  // can choose for its next call.
  if (!wanted) {
    const own = sessionId ? await resolveSessionWorkspacePath(sessionId) : activeViewSessionWorkspacePath
    const current = own ?? '默认工作空间'
    return {
      error: `未指定 workspace，未做切换（当前是 ${current}）。${known}；要切就给这些目录之一的路径或项目名，回默认传 "default"。`,
    }
  }
  const match = matchCandidate(wanted, candidates)
  if (!match) return { error: `找不到工作空间「${wanted}」。${known}；要从没打开过的目录干活就给它的绝对路径。` }
  // A match holds either one path or several ambiguous candidates; the latter are refused with
  // their list, never picked from.
  if ('path' in match) return match
  return { error: `「${wanted}」匹配到多个项目，请指明是哪一个：${candidateText(match.ambiguous)}` }
}

async function bindInBackground(sessionId: string, path: string | null): Promise<WorkspaceSwitchResult> {
  const bound = await bindCurrentSessionWorkspace(sessionId, path)
  // Only a binding that succeeded takes the review along; after a failure it stays where it was.
  if (bound) await followReviewToWorkspace(sessionId)
  return bound
    ? { ok: true, workspacePath: path ?? '' }
    : { ok: false, error: `未切换：无法使用文件夹 ${path ?? DEFAULT_WORKSPACE}` }
}

export async function applySessionWorkspaceFromTool({ workspace }: ToolArgs, sessionId: string) {
  const target = await resolveTarget(trimmed(workspace), sessionId)
  if ('error' in target) return { ok: false, error: target.error }
  // Decided after the lookup, which may take a while: if the user has left session A for B by
  // then, A is bound in the background and B keeps its folder. An empty id counts as the
  // foreground.
  const inBackground = sessionId !== '' && sessionId !== currentSessionId
  const result = await (inBackground ? bindInBackground(sessionId, target.path) : applyLocalWorkspacePath(target.path))
  if (!result.ok) return result
  // Built only after a successful switch. A null path gives the target "workspace:default".
  const change: ChangeReceipt = {
    target: `workspace:${target.path ?? DEFAULT_WORKSPACE}`,
    before: null,
    after: null,
    effectiveFrom: 'next-round',
    verifyWith: 'fs_list_dir',
    at: new Date().toISOString(),
  }
  return { ...result, change, note: inBackground ? BACKGROUND_NOTE : FOREGROUND_NOTE }
}
