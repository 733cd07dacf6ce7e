// What the blocks of a prompt share: the workspace that a recall looks into, and the rule that a failed one is left out.
import { oneLine } from '../../foundation/base/unknown-value.ts'
import type { SystemPromptPrepSnapshot } from './prep-snapshot.ts'

export function workspaceRootOf({ workspaceInfo, runWorkspaceRoot }: SystemPromptPrepSnapshot): string {
  return workspaceInfo?.workspacePath || runWorkspaceRoot || ''
}

/** Makes a gateway call work in the session and the workspace of the turn. */
export function callScopeOf(snapshot: SystemPromptPrepSnapshot): { sessionId?: string; runWorkspaceRoot?: string } {
  const runWorkspaceRoot = workspaceRootOf(snapshot)
  const { sessionId } = snapshot
  return { ...(sessionId && { sessionId }), ...(runWorkspaceRoot && { runWorkspaceRoot }) }
}

/** Context helps a turn and is never its condition. */
export async function blockOrNothing(build: () => Promise<string>): Promise<string> {
  try {
    return await build()
  } catch {
    return ''
  }
}

/** One line of at most `max` characters. */
export const compactPlainText = (value: unknown, max: number) => oneLine(value).slice(0, max)
