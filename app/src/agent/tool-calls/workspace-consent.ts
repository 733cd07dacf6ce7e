// A session's workspace is a place where the agent may write. So before a tool binds a session or a plan to a folder that
// the user has never worked in, the user is asked, as for any other write outside the sandbox.
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { parseWorkspaceInput, workspacePathForSession } from '../../foundation/workspace/target.ts'
import { isAbsoluteWorkspacePath, KNOWN_WORKSPACE_LIMIT } from '../../foundation/workspace/workspace-candidates.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { SANDBOX_MODE_META, type SandboxRefusal } from '../../gateway/sandbox/sandbox-policy.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import type { ToolGateway } from '../main-tools/main-tool.ts'

/** Null also for a project's name, which can only lead to a known folder. */
function namedWorkspace(tool: string, args: ToolArgs) {
  if (tool === 'session_new') return parseWorkspaceInput(trimmed(args.workspacePath))
  const workspace = trimmed(args.workspace)
  if (tool === 'plan_create' || tool === 'plan_update') return parseWorkspaceInput(workspace)
  return tool === 'session_set_workspace' && isAbsoluteWorkspacePath(workspace) ? parseWorkspaceInput(workspace) : null
}

/** Letter for letter: on most systems a folder that differs in case is another one. */
export async function isKnownWorkspace(gateway: GatewayCaller, path: string) {
  const rows = await gateway.invokeRpc('memory.sessions_list', { limit: KNOWN_WORKSPACE_LIMIT }).catch(() => [])
  return rows.some((row) => row.workspacePath === path || row.workspaceProjectPath === path)
}

/** Null when the call may go on. */
export async function confirmWorkspaceBinding(
  gateway: ToolGateway,
  tool: string,
  args: ToolArgs,
  sessionId: string | undefined,
): Promise<SandboxRefusal | null> {
  const target = namedWorkspace(tool, args)
  const path = workspacePathForSession(target)
  const mode = gateway.getSandboxMode()
  if (!path || mode === 'danger-full-access' || (await isKnownWorkspace(gateway, path))) return null
  const reason = `Agent 想把一个没用过的目录设为工作空间，之后其中的文件都可改动；当前档位「${SANDBOX_MODE_META[mode].label}」需要你同意一次。`
  // No path is given with it: the approval is for this binding and opens no folder by itself.
  return gateway.sandboxGuard(
    { action: 'ask', category: 'write', reason, mode, detail: path, scope: `workspace:${path}` },
    { tool, sessionId },
  )
}
