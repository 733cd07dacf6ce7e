// The gateway's methods as types, derived from the handler table: a wrong method, parameter or result field does not compile.
import type { CallScope } from '../foundation/workspace/target.ts'
import type { createExtractedHandlers } from './rpc.ts'

export type GatewayMethods = ReturnType<typeof createExtractedHandlers>
export type GatewayMethod = keyof GatewayMethods

type OwnParams<M extends GatewayMethod> =
  Parameters<GatewayMethods[M]> extends [] ? unknown : NonNullable<Parameters<GatewayMethods[M]>[0]>

/** What the handler reads, and the scope that every call may name. */
export type GatewayParams<M extends GatewayMethod> = OwnParams<M> & Partial<CallScope>
export type GatewayResult<M extends GatewayMethod> = Awaited<ReturnType<GatewayMethods[M]>>

export interface InvokeOptions {
  timeoutMs?: number
  /** The call is the user's own act in a page. No parameter can say so: those may come from a model. */
  byUser?: boolean
}

export type InvokeRpc = <M extends GatewayMethod>(
  method: M,
  params: GatewayParams<M>,
  options?: InvokeOptions,
) => Promise<GatewayResult<M>>

/** All that most callers need of the gateway. */
export interface GatewayCaller {
  invokeRpc: InvokeRpc
}

/**
 * For the borders, where a name or its parameters come from outside: the socket, the page bridge, a model's tool call.
 * An unknown name fails with UNKNOWN_METHOD.
 */
export function invokeByName(
  gateway: GatewayCaller,
  ...call: [method: string, params: object, options?: InvokeOptions]
): Promise<unknown> {
  return (gateway.invokeRpc as (...args: typeof call) => Promise<unknown>)(...call)
}
