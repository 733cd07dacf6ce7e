// The page's one road to the gateway. There is no socket to lose: connecting means learning once that the gateway exists.

import type { CoreInfo } from '../../bridge/channels/gateway.ts'
import type { Failure } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { GatewayMethod, GatewayParams, GatewayResult, InvokeOptions } from '../../gateway/methods.ts'
import { bridge } from './bridge.ts'
import { setGatewayMeta, updateHelpStatsGatewayStatus } from './gateway-status.ts'
import { gatewayCallTimeoutMs } from './gateway-timeouts.ts'

const INFO_ATTEMPTS = 5
const INFO_WAIT_STEP_MS = 200

export const gwState = {
  /** Calls can be sent. Never set back. */
  authed: false,
  transport: null as string | null,
  port: null as number | null,
  /** As it was at the last connect. */
  rustCore: null as CoreInfo | null,
}

let connectLock: Promise<unknown> = Promise.resolve()

export const isLocalGatewayReady = () => gwState.authed

/** The window can be up before the main process has built its gateway. */
async function waitForGatewayInfo() {
  for (let attempt = 0; attempt < INFO_ATTEMPTS; attempt++) {
    if (attempt) await new Promise((resolve) => setTimeout(resolve, attempt * INFO_WAIT_STEP_MS))
    const info = await bridge.getGatewayInfo()
    const local = info.local ?? (info.transport && info) // a browser is told the endpoint alone
    if (local) return { local, rustCore: info.rustCore }
  }
  setGatewayMeta('未启动')
  throw new Error('本地 Gateway 未启动')
}

async function connect() {
  const { local, rustCore } = await waitForGatewayInfo()
  gwState.authed = true
  gwState.transport = local.transport ?? 'ipc'
  gwState.port = local.port || null
  gwState.rustCore = rustCore
  updateHelpStatsGatewayStatus()
}

/** Attempts run one after the other, and a failed one does not hold up the next. */
export function connectGateway() {
  const attempt = connectLock.then(connect, connect)
  connectLock = attempt
  return attempt
}

export const showGatewayFailure = (error: unknown) => setGatewayMeta(`未连接 (${messageOf(error)})`)

export async function reconnectGateway() {
  try {
    await connectGateway()
  } catch (error) {
    showGatewayFailure(error)
    throw error
  }
}

export async function ensureLocalGatewayReady() {
  if (!isLocalGatewayReady()) await connectGateway()
}

/** Callers decide by `code`, `retryable` and `suggestedFix`, so all three are carried over. */
function gatewayRpcError({ message, ...fields }: Failure) {
  return Object.assign(new Error(message || 'RPC 失败'), fields)
}

export async function gatewayCall<M extends GatewayMethod>(
  method: M,
  params: GatewayParams<M>,
  options: InvokeOptions = {},
) {
  await ensureLocalGatewayReady()
  const timeoutMs = gatewayCallTimeoutMs(method, options.timeoutMs)
  const reply = await bridge.gatewayRpc({ method, params, timeoutMs }).catch((cause: unknown) => {
    throw new Error(`本地 Agent 通道不可用：${messageOf(cause)}`, { cause })
  })
  if (!reply.ok) throw gatewayRpcError(reply.error)
  return reply.data as GatewayResult<M>
}
