// The bridge object in a browser: the rows of the table that have a road there. The others are absent, never stand-ins,
// so that the page leaves out what only a desktop can do.
import { codedError } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { fieldsOf, messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { WorkspaceView } from '../../gateway/workspaces.ts'
import type { PackageCheck } from '../../services/update/apt-check.ts'
import type { AnyRow, OffWeb, OnWeb, Shaped } from '../channel.ts'
import type { ServerDirListing } from '../channels/workspace.ts'
import { type Bridge, CHANNELS } from '../channels.ts'
import { WEB_LLM_METHODS } from './llm.page.ts'
import { createCallSocket } from './socket.page.ts'
import { createWebUpdateMethods } from './updates.page.ts'
import { CHECK_UPDATE_CALL, GATEWAY_SOCKET_PATH, LIST_DIRS_CALL, type ShimInputs } from './web-protocol.ts'

/**
 * Two sockets to the server carry the calls, and their events are spread by topic to whoever has
 * subscribed. `methodOf` turns each table row into a gateway call, a subscription or an agent
 * call, and `buildWebBridge` lays the methods that the page answers itself over these. The
 * workspace and the permissions are mirrored in local variables, filled from the values at load
 * and afterwards from the server's replies.
 */
const SAVE_FAILED = '保存模型设置失败：写服务器上的 model-settings.json 出错（详见服务日志）'

type Rows = typeof CHANNELS
/**
 * Maps every row not marked 'page' to never, which leaves a union of the marked names.
 * `answeredInPage` must therefore implement each of them, or it doesn't compile.
 */
type AnsweredInPage = { [Name in keyof Rows]: Rows[Name] extends OnWeb<'page'> ? Name : never }[keyof Rows]
type WebRow = AnyRow & (OnWeb | OffWeb) & Partial<Shaped<never[], unknown>>
type ServerLink = ReturnType<typeof connectToServer>

const warn = (what: string, error: unknown) => console.warn(`[zolvar-headless] ${what}：${messageOf(error)}`)

function connectToServer(token: string) {
  const subscriptions = new Set<{ topic: string; listener(payload: unknown): void }>()

  function publish(topic: string, payload: unknown) {
    // The loop runs over a copy, so a listener may unsubscribe while it is being called.
    for (const subscription of [...subscriptions]) {
      try {
        if (subscription.topic === topic) subscription.listener(payload)
      } catch (error) {
        warn(topic === 'gateway' ? 'gateway 事件订阅抛错' : '事件订阅抛错', error)
      }
    }
  }

  // Made once and given to both sockets, so the name stays the same when either of them connects
  // again.
  const page = randomSuffix(20)
  const callAgent = createCallSocket({
    path: '/ws',
    idPrefix: 'c',
    token,
    page,
    closed: { code: 'SOCKET_CLOSED', message: '与后端的连接已断开' },
    onEvent({ event }) {
      const marked = fieldsOf(event)
      // An event with a `channel` is unwrapped: { channel: 'a', event: 1 } reaches the listeners
      // of 'a' as 1. One without goes whole to the topic 'phase'.
      if (marked.channel) publish(textOf(marked.channel), marked.event)
      else publish('phase', event)
    },
  })

  return {
    callGateway: createCallSocket({
      path: GATEWAY_SOCKET_PATH,
      idPrefix: 'g',
      token: '', // the cookie has opened it
      page,
      envelope: { v: 1 },
      closed: { code: 'GATEWAY_CLOSED', message: 'Gateway 通道已断开' },
      onEvent: ({ event, data = {} }) => publish('gateway', { event, data }),
    }),
    // Unwraps the result: callers get the bare data or an exception with the server's code, while
    // `callGateway` hands them the result with its `ok` flag.
    async agentCall(method: string, params: unknown = {}) {
      const result = await callAgent({ method, params })
      if (result.ok) return result.data
      const { code, message } = result.error
      throw codedError(code, message || code || '本轮执行失败')
    },
    subscribe(topic: string, listener: (payload: unknown) => void) {
      // Each subscription is a new object, so a listener that is registered twice is called twice,
      // and each returned function removes just its own entry.
      const subscription = { topic, listener }
      subscriptions.add(subscription)
      return () => void subscriptions.delete(subscription)
    },
  }
}

/** Null for a row that is not the server's to answer. */
function methodOf(link: ServerLink, { kind, web, shape }: WebRow) {
  if (!web || web === 'page') return null
  if (web === 'gateway' && kind === 'request') return link.callGateway
  // A push row marked 'gateway' passes the test above and lands here, subscribed to the topic
  // under which the gateway socket publishes.
  if (typeof web === 'string') return link.subscribe.bind(null, web)
  if ('event' in web) return link.subscribe.bind(null, web.event)
  return (...given: never[]) => {
    const payload = shape ? shape(...given) : given[0]
    // With `as`, a bare value is wrapped: `as: 'path'` turns '/a' into { path: '/a' }. Without it,
    // the payload must already have the form that the call expects.
    return link.agentCall(web.call, web.as ? { [web.as]: payload } : payload)
  }
}

async function getVersion(): Promise<string> {
  try {
    const response = await fetch('/api/version', { cache: 'no-store' })
    return trimmed(fieldsOf(await response.json()).version)
  } catch (error) {
    warn('读取版本失败', error)
    return ''
  }
}

export function buildWebBridge({ token, ...atLoad }: ShimInputs): Bridge {
  const link = connectToServer(token)
  const methods = Object.entries(CHANNELS).map(([name, row]) => [name, methodOf(link, row)])
  // The type promises a whole `Bridge`, but rows for which `methodOf` gave null have no key here.
  // Before calling `server.x` below, check that its row has a road to the server.
  const server: Bridge = Object.fromEntries(methods.filter(([, method]) => method))
  let { permissions } = atLoad
  let workspacePath: string | undefined

  /** The server is the one truth: only its answers are mirrored. */
  function applyWorkspace<View extends Pick<WorkspaceView, 'kind' | 'workspacePath'>>(view: View) {
    // Any view that isn't local, or has no path, clears the mirror, and `getWorkspace` then
    // answers null.
    workspacePath = (view.kind === 'local' && view.workspacePath) || undefined
    Object.assign(globalThis, { appDefaultWorkspacePath: workspacePath })
    return view
  }
  // Fills the mirror from the values at load, so `getWorkspace` can answer before the server has
  // been asked.
  applyWorkspace({ kind: 'local', workspacePath: atLoad.workspacePath })

  const answeredInPage: Pick<Bridge, AnsweredInPage> = {
    getVersion,
    getGatewayInfo: async () => ({
      transport: 'web',
      rpcReady: true,
      permissions,
      rustCore: { enabled: true }, // the server does not run without it
    }),
    getWorkspace: async () =>
      workspacePath
        ? { kind: 'local', workspacePath, displayPath: workspacePath, sshConnected: false, activeSessionId: null }
        : null,
    addTokens: async () => undefined, // only a desktop keeps totals
    rendererFreezeBeat() {},
    ...createWebUpdateMethods(() => link.agentCall(CHECK_UPDATE_CALL) as Promise<PackageCheck>),
  }

  // Later spreads win over earlier ones, so the methods written out here replace the table's. They
  // still reach the originals through `server`.
  return {
    ...server,
    ...answeredInPage,
    ...WEB_LLM_METHODS,
    getPathForFile: () => null,
    browseServerDir: (path) => link.agentCall(LIST_DIRS_CALL, { path }) as Promise<ServerDirListing>,
    // The mirror changes only after the server has accepted the path; a rejected call leaves it as
    // it was and reaches the caller.
    setWorkspace: (path) => server.setWorkspace(path ?? '').then(applyWorkspace),
    setLocalWorkspace: (path) => server.setLocalWorkspace(path ?? '').then(applyWorkspace),
    async getPermissions() {
      try {
        permissions = await server.getPermissions()
      } catch (error) {
        warn('读取权限失败，沿用上次值', error)
      }
      return permissions
    },
    async setPermissions(change) {
      // Unlike a failed read, a failed change is passed on to the caller, and the remembered
      // permissions stay as they were.
      permissions = await server.setPermissions(change)
      return permissions
    },
    async syncModelSettings(settings) {
      const result = await server.syncModelSettings(settings)
      // A reply with `ok: false` becomes a rejection, so a caller that only catches errors still
      // learns that nothing was saved.
      if (!result.ok) throw new Error(`${SAVE_FAILED}：${result.error}`)
      return result
    },
  }
}
