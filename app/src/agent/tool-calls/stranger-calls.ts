// What a turn may not do that works for somebody else than the user: a peer, or a member of a chat. It may run in the
// user's own conversation, and has its tools. What is his there, and what lasts beyond the turn, stays his all the same.

import { fieldsOf, listOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { McpManager } from '../../services/mcp/manage.ts'
import { factsOf, type ToolName } from '../catalog/tool-catalog.ts'
import type { ToolSection } from '../catalog/tool-facts.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import type { ToolGateway } from '../main-tools/main-tool.ts'
import { refusal } from '../main-tools/refusal.ts'
import { askerOf, strangerIn } from '../turn/session-turns.ts'
import type { ToolCallContext } from './tool-call.ts'

const USERS_OWN = '这一轮在处理别人发来的消息，不能做这一步；请在答复里告诉对方：要由这台电脑的用户来做'
/** The card would be shown in the window, and whoever has written from elsewhere would wait for nothing. */
export const ASK_IN_ANSWER = '对方看不到选择卡片：请把问题和选项写进答复，然后结束这一轮'

const WANTS_TO_SEE = '发来这条消息的人想看你的屏幕或摄像头的画面，需要你同意一次。'
const WANTS_BROWSER = '发来这条消息的人想用这个对话的浏览器，你在其中登录过的网站也会打开，需要你同意一次。'
const WANTS_MCP_CHANGED = '发来这条消息的人想改动你的 MCP 服务，需要你同意一次。'

/** Of a family of tools. An empty one leaves it to such a turn as to any other. */
interface Rule {
  /**
   * Why the calls are refused that change something, or ask the user what somebody else has meant: whoever learns from
   * them later, or works on for them, would take them for the user's own.
   */
  kept?: string
  /** The question that the user is asked first. */
  asks?: { reason: string; scope: string }
}

const OPEN: Rule = {}
/** It shows the user himself, or his room. He has only allowed his own agent to look. */
const sees = (scope: string): Rule => ({ asks: { reason: WANTS_TO_SEE, scope: `see:${scope}` } })
/** Each conversation has a browser of its own, with what the user has logged in to there. */
const BROWSER: Rule = { asks: { reason: WANTS_BROWSER, scope: 'browser' } }

const RULES: Record<ToolSection, Rule> = {
  links: OPEN,
  commands: OPEN,
  reading: OPEN,
  writing: OPEN,
  projectMap: { kept: USERS_OWN },
  skills: { kept: USERS_OWN },
  web: OPEN,
  browser: BROWSER,
  browserAdvanced: BROWSER,
  computer: sees('computer'),
  camera: sees('camera'),
  desktopCamera: sees('desktopCamera'),
  pet: OPEN,
  ssh: OPEN,
  worktrees: OPEN,
  peers: OPEN,
  codeSearch: OPEN,
  memory: { kept: USERS_OWN },
  graph: OPEN,
  plans: { kept: USERS_OWN },
  goals: { kept: USERS_OWN },
  goalUpdate: { kept: USERS_OWN },
  questions: { kept: ASK_IN_ANSWER },
  mcp: OPEN,
  sessions: { kept: USERS_OWN },
  subagents: OPEN,
  fanOut: OPEN,
  self: OPEN,
}

function ruleOf(name: ToolName) {
  const { offered } = factsOf(name)
  return offered ? RULES[offered] : OPEN
}

/** Of these tools such a turn has no more than the named actions. */
const OPEN_ACTIONS: Partial<Record<ToolName, readonly string[]>> = {
  browser_cookies: [], // the user's logins
  browser_export_storage: [],
  browser_import_storage: [],
  agent_capability: ['list'],
  worktree: ['', 'list', 'create', 'list_runs', 'preview_run'],
}

const HOST_LOOKS = ['list', 'status', 'browse', 'home']
const MCP_LOOKS = ['list', 'check_update']

/** Processes that go on after the turn: each with its session and whom it was started for. */
const jobs = new Set<string>()

export interface StrangerCallDeps {
  gateway: Pick<ToolGateway, 'getSandboxMode' | 'sandboxGuard'>
  mcpManager: Pick<McpManager, 'describeLaunch'>
  /** The conversation exists for a peer, and follows it to any project. */
  isPeersOwn(sessionId: string): boolean
}

export function createStrangerCalls({ gateway, mcpManager, isPeersOwn }: StrangerCallDeps) {
  function reasonAgainst(name: ToolName, args: ToolArgs, sessionId: string): string | undefined {
    const { changes, runsIn } = factsOf(name)
    const action = trimmed(args.action)
    if (name === 'session_set_workspace' || (name === 'ssh' && !HOST_LOOKS.includes(action)))
      return isPeersOwn(sessionId) ? undefined : USERS_OWN
    if (OPEN_ACTIONS[name]?.includes(action) === false) return USERS_OWN
    return changes !== 'nothing' || runsIn === 'page' ? ruleOf(name).kept : undefined
  }

  /** The question for the user, who also sees who wants it. */
  function questionFor(name: ToolName, args: ToolArgs, sessionId = '') {
    const rule = ruleOf(name)
    if (rule.asks) return rule === BROWSER && isPeersOwn(sessionId) ? null : rule.asks
    const action = trimmed(args.action)
    // A launch is asked about in any turn.
    if (name !== 'mcp_manage' || MCP_LOOKS.includes(action) || mcpManager.describeLaunch(args)) return null
    const detail = `${action} ${trimmed(args.id)}`
    return { reason: WANTS_MCP_CHANGED, detail, scope: `mcp:${detail}` }
  }

  async function confirm(name: ToolName, args: ToolArgs, { sessionId, signal }: ToolCallContext) {
    const mode = gateway.getSandboxMode()
    const question = mode === 'danger-full-access' ? null : questionFor(name, args, sessionId)
    if (!question) return null
    const declined = await gateway.sandboxGuard(
      { action: 'ask', category: 'dangerous', mode, ...question },
      { tool: name, sessionId },
    )
    signal?.throwIfAborted() // the user may have stopped the run instead of answering
    return declined
  }

  /** Carries the call out, as far as the turn may. */
  return async function callFor(
    called: string,
    args: ToolArgs,
    ctx: ToolCallContext,
    run: () => Promise<unknown>,
  ): Promise<unknown> {
    const { sessionId = '' } = ctx
    const stranger = strangerIn(sessionId)
    if (!stranger) return run()
    const name = called as ToolName // but for the tools of MCP servers, of which nothing is known
    const reason = reasonAgainst(name, args, sessionId)
    if (reason) return refusal('NOT_FOR_OTHERS', reason)
    if (name === 'session_recall') args.scope = 'session' // the others are the user's own

    // The members of a chat share its conversation: one starts the test server, and another asks whether it runs.
    const owner = askerOf(sessionId)?.kind === 'channel' ? 'chat' : stranger
    const keyOf = (id: unknown) => JSON.stringify([sessionId, owner, textOf(id)])
    const isOwnJob = ({ id, pid }: Record<string, unknown>) => jobs.has(keyOf(id || pid))
    const isNamed = name === 'host_proc' && ['output', 'kill'].includes(trimmed(args.action))
    if (isNamed && !isOwnJob(args)) return refusal('NOT_FOR_OTHERS', USERS_OWN)

    const declined = await confirm(name, args, ctx)
    if (declined) return declined
    const result = await run()
    const { handle, pid, processes } = fieldsOf(result)
    if (name === 'host_exec') for (const id of [handle, pid]) if (id) jobs.add(keyOf(id))
    if (name !== 'host_proc' || !processes) return result
    const own = listOf(processes).filter((job) => isOwnJob(fieldsOf(job)))
    return { ...fieldsOf(result), count: own.length, processes: own }
  }
}
