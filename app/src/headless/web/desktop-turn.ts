// Answers what the window's pages ask when they run in a browser: their turns, and the calls around those.

import { buildPrepSystemPromptDeps } from '../../agent/context/system-prompt-prep-main.ts'
import { createSharedMemoryActions } from '../../agent/knowledge/shared-memory-actions.ts'
import { createChatSegments } from '../../agent/turn/chat-segment.ts'
import type { ChatTurnCancel, ChatTurnRequest, RunPlace } from '../../agent/turn/chat-turn.ts'
import { apiConfigOf, createSessionRuns } from '../../agent/turn/session-runs.ts'
import { beginPageTurn, endPageTurn } from '../../agent/turn/session-turns.ts'
import type { WebHandlers } from '../../bridge/channel.ts'
import type { CHANNELS } from '../../bridge/channels.ts'
import { CHECK_UPDATE_CALL, LIST_DIRS_CALL } from '../../bridge/web/web-protocol.ts'
import type { AgentService } from '../../entrances/agent-service.ts'
import { createPeerActions } from '../../entrances/peer/actions.ts'
import type { PeerCoordinator } from '../../entrances/peer/coordinator.ts'
import type { Services } from '../../entrances/services.ts'
import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { ensureAgentHomeDirs } from '../../foundation/home/agent-home.ts'
import { detectModelsFromPayload, withoutKey } from '../../foundation/settings/model-list.ts'
import { applyModelSettings, loadModelSettings } from '../../foundation/settings/model-settings.ts'
import { checkUpdateFromBrowser } from '../../services/update/apt-check.ts'
import { type Caller, createConnectedPages } from './connected-pages.ts'
import { assertUsableDir, listServerDirs, resolveDirInput } from './server-dirs.ts'

/**
 * A method such as `peer.abc` skips the handler table and reaches the peer actions as `abc`.
 */
const PEER_CALL = 'peer.'

export interface DesktopTurnDeps extends Services {
  /** The default one, to which an empty path returns. */
  workspacePath: string
  agentService: AgentService
  peer: PeerCoordinator | null
  mobileBridge: { broadcast(event: object): void }
}

/**
 * Each group of calls below is checked as a part of this table, and the two together as the whole,
 * so a channel that nobody answers fails the type check.
 */
type Calls = WebHandlers<typeof CHANNELS, Caller>

/**
 * Starting and stopping share one `runs`: a stop finds its turn there by the `cancelToken`,
 * whichever connection it comes over.
 */
function createTurnCalls(deps: DesktopTurnDeps) {
  const { userData, gateway, sharedMemory, log } = deps
  const runs = createSessionRuns(deps)
  // Here a session without a folder works in the server's. Its turn stays there when another page picks another.
  const resolveRunWorkspacePath = async (place: RunPlace) =>
    (await runs.resolveRunWorkspacePath(place)) || (gateway.getWorkspace().workspacePath ?? '')
  // The resolver stands after the spread, so it replaces the one in `runs` for the segments. All
  // else in `runs` stays shared with the stop call.
  const segments = createChatSegments(deps, { ...runs, resolveRunWorkspacePath })

  /** Nothing waits before the run is registered: a stop that follows on the same socket finds it. */
  async function runTurn(request: ChatTurnRequest, { emit, gone }: Caller) {
    // This check and the next come before `segments.run`, so a turn that they refuse has not begun
    // and the page gets the error as the answer to its call.
    runs.requireCore()
    // The settings are read anew for each turn, so a model saved a moment ago counts without a
    // restart.
    if (!apiConfigOf(request, loadModelSettings(userData)).model) throw new Error('未选择模型')
    // `turnEndSynthesis` stands before the spread: it is a default, which a value in the request
    // replaces.
    const reply = await segments.run(
      { turnEndSynthesis: true, ...request },
      {
        toolBridge: deps.createToolBridge(),
        onPhase: emit,
        // Phases go out bare, while titles and subagent traces are wrapped with a channel name so
        // that the page can tell them apart. All three use the page's `emit`, which keeps events
        // while the connection is away.
        onTitle: (event) => emit({ channel: 'session-title', event }),
        onSubagentTrace: (event) => emit({ channel: 'subagent-trace', event }),
        gone,
      },
    )
    // An aborted turn gets its closing phase from here, under the token of its request, and ahead
    // of the reply itself.
    if (reply.aborted) emit({ cancelToken: request.cancelToken, phase: 'done', data: { aborted: true } })
    return reply
  }

  async function stopTurn(request: ChatTurnCancel) {
    // Asked before the cancel, which may change the answer. In the result `stopped` comes last, so
    // it wins over a field of that name from `cancel`.
    const stopped = runs.isRunning(request.cancelToken)
    if (stopped) log.info(`桌面界面停止本轮：${request.cancelToken}`)
    return { ...(await runs.cancel(request)), stopped }
  }

  return {
    'desktop.prep_system_prompt'({ snapshot = {} }) {
      const listMcpServers = deps.mcp.listServers
      // The same snapshot, empty when the page sends none, goes into the building of the
      // dependencies and into the prompt call.
      const prep = buildPrepSystemPromptDeps({ gateway, userData, snapshot, listMcpServers, sharedMemory })
      return prep.prepSystemPrompt(snapshot, prep.deps)
    },
    'desktop.loop_run': ({ payload }, caller) => runTurn({ ...payload }, caller),
    'desktop.loop_cancel': stopTurn,
    'desktop.begin_turn': (request, { gone }) => beginPageTurn(request, gone),
    'desktop.end_turn': endPageTurn,
  } satisfies Partial<Calls>
}

/**
 * Permissions are asked of the gateway and model settings read from `userData` at each call. No
 * copy is kept here, so pages open side by side get the same values.
 */
function createSettingsCalls(deps: DesktopTurnDeps) {
  const { userData, gateway, log, mobileBridge, agentService } = deps
  const sharedMemory = createSharedMemoryActions(deps)

  async function setWorkspace({ path }: { path?: string | null }) {
    // Empty input gives an empty string, which skips the check and ends at the default workspace.
    // With a home of `/home/u`, `~/work` becomes `/home/u/work`.
    const folder = resolveDirInput(path)
    // Checked before the gateway is told: a folder that cannot be used throws here, and the
    // current workspace stays.
    if (folder) await assertUsableDir(folder)
    const view = gateway.setLocalWorkspace(folder || deps.workspacePath)
    // The workspace has been switched by now, so a failure here is only logged and the page still
    // gets the new view.
    try {
      ensureAgentHomeDirs(userData)
    } catch (error) {
      log.info(`切工作空间后初始化 Agent 目录失败：${messageOf(error)}`)
    }
    log.info(`浏览器版切工作空间：${folder || '(默认)'}`)
    return view
  }

  return {
    'desktop.set_workspace': setWorkspace,
    'desktop.get_permissions': () => gateway.getPermissions(),
    'desktop.set_permissions'({ permissions }) {
      // Read before the change, as the log line shows the old mode beside the new one.
      const before = gateway.getPermissions().sandboxMode
      const saved = gateway.setPermissions(fieldsOf(permissions))
      // Taken from what the gateway returned, not from what the page asked for, so the log tells
      // what was saved. Anything but a plain `true` is logged as false.
      const unrestricted = saved.unrestrictedPaths === true
      log.info(`浏览器版改路径权限：${before} -> ${saved.sandboxMode}（unrestrictedPaths=${unrestricted}）`)
      return saved
    },

    'desktop.get_model_settings': () => loadModelSettings(userData),
    'desktop.save_model_settings'({ settings }) {
      const result = applyModelSettings({ userData, settings, gateway, mobileBridge, agentService, log: log.info })
      // A failed save does not throw here: the page gets the result either way and has to look at
      // `ok`.
      log.info(result.ok ? `浏览器版保存模型设置：saved=${result.saved}` : '浏览器版保存模型设置失败')
      return result
    },
    async 'desktop.fetch_models'({ payload }) {
      const found = await detectModelsFromPayload(payload)
      // The error text may repeat the key that the page sent, so it passes through `withoutKey` on
      // its way to the log.
      if (!found.ok) log.info(`浏览器版模型检测失败：${withoutKey(found.error, payload?.apiKey)}`)
      return found
    },

    'desktop.shm_status': () => sharedMemory.status(),
    'desktop.shm_save': ({ patch = {} }) => sharedMemory.save(patch),
    'desktop.shm_test': ({ patch = {} }) => sharedMemory.test(patch),
    'desktop.shm_probe': () => sharedMemory.probe(),
    'desktop.shm_consolidate': () => sharedMemory.consolidate(),
  } satisfies Partial<Calls>
}

export function createDesktopTurn(deps: DesktopTurnDeps) {
  // A name found in both groups would be answered by the settings group, which is spread last.
  const rowCalls = { ...createTurnCalls(deps), ...createSettingsCalls(deps) } satisfies Calls
  const calls = {
    ...rowCalls,
    // These two calls exist only for a browser, so they stand outside the channel table and its
    // type check. Without a path the listing starts at the home folder.
    [LIST_DIRS_CALL]: ({ path }: { path?: string }) => listServerDirs(path),
    [CHECK_UPDATE_CALL]: () => checkUpdateFromBrowser(deps.log),
  }
  // The parameters come from our own page, which the same table types.
  const handlers = new Map(Object.entries(calls) as [string, (params: object, caller: Caller) => unknown][])
  const peerActions = createPeerActions(deps.peer)
  /** Only the page that began a turn would store its answer, so a page that is closed leaves none running. */
  const { connect, disconnect, answer } = createConnectedPages()

  // Runs inside the async function of `answer`, so even a plain throw reaches the page as a
  // rejected call. Peer calls are not given the caller.
  function carryOut(method: string, params: object, caller: Caller) {
    if (method.startsWith(PEER_CALL)) return peerActions.handle(method.slice(PEER_CALL.length), params)
    // A Map finds nothing but its own entries: a method named `constructor` is unknown here, where
    // a lookup in a plain object would find one.
    const handler = handlers.get(method)
    if (!handler) throw new Error(`未知方法: ${method}`)
    return handler(params, caller)
  }

  return {
    connect,
    disconnect,
    // Needs a `connect` for the same connection first, as `answer` looks the page up by it. An id
    // that the page repeats while its answer is kept gets that answer, and `carryOut` does not run
    // again. A null id is never kept.
    handleCall: (connection: object, id: unknown, method: string, params: object) =>
      answer(connection, id, (caller) => carryOut(method, params, caller)),
  }
}
