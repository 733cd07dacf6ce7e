// The tool `session_new`: opens a new chat, binds its workspace and may hand it a first task.

import type { ToolArgs } from '../../../agent/catalog/tool-names.ts'
import { isGiven, messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { createNewSession } from '../../sessions/new-session.ts'
import { bindCurrentSessionWorkspace, resolveSessionWorkspacePath } from '../../sessions/session-workspace.ts'
import { applyLocalWorkspacePath } from '../../workspace/local-switch.ts'
import { sendMessage } from '../send-message.ts'
import { showUnasked } from '../unasked-view.ts'

/** A send that has not failed by then counts as dispatched: its turn may run for minutes. */
const SESSION_NEW_DISPATCH_PROBE_MS = 800
const NOT_DISPATCHED = 'prompt 未派发成功'

/** The warning for the model, or nothing when the prompt is on its way. */
function dispatchPrompt(prompt: string, sessionId: string): Promise<string | undefined> {
  const outcome = sendMessage(prompt, { sessionId }).then(
    (sent) => (sent === false ? NOT_DISPATCHED : undefined),
    (error: unknown) => [NOT_DISPATCHED, messageOf(error)].filter(Boolean).join('：'),
  )
  return withTimeout(outcome, SESSION_NEW_DISPATCH_PROBE_MS, { mode: 'null' }).then((warning) => warning ?? undefined)
}

/** A session that was created stays, whatever fails after that. */
export async function createSessionFromTool(args: ToolArgs, callerId: string) {
  const asked = isGiven(args.workspacePath) ? trimmed(args.workspacePath) : undefined
  if (asked === '') return { error: 'workspacePath 不能是空字符串；想沿用当前工作空间就省略该参数' }
  // The view may show another conversation by now, with another folder and another model.
  const inherits = { title: trimmed(args.title), parentId: callerId }
  const sessionId = await showUnasked(() => createNewSession(asked, inherits))
  if (!sessionId)
    return {
      error:
        '新建对话失败：会话 id 没有变化。常见原因是 workspacePath 无法识别（远端须写成 ssh://user@host/path）或工作空间不可用',
    }

  if (asked && !(await bindCurrentSessionWorkspace(sessionId, asked, { bindOnly: true }))) {
    await applyLocalWorkspacePath(null)
    const warning = `已新建对话，但工作空间 ${asked} 不存在或不可用，未挂上；确认路径后可用工作空间选择器重设`
    return { ok: true, sessionId, workspacePath: null, warning }
  }
  const workspacePath = asked ? await resolveSessionWorkspacePath(sessionId) : null
  const prompt = trimmed(args.prompt)
  const warning = prompt ? await dispatchPrompt(prompt, sessionId) : undefined
  return { ok: true, sessionId, workspacePath, dispatched: Boolean(prompt) && !warning, warning }
}
