// The page's road to the gateway: its methods, its events, its description and the host's permissions.

import type { Failure } from '../../foundation/base/coded-error.ts'
import type { GatewayEvent, LocalGateway } from '../../gateway/local-gateway.ts'
import type { HostPermissions } from '../../gateway/sandbox/host-permissions.ts'
import type { RemoteAgentWireInfo } from '../../services/remote/remote-agent-client.ts'
import { push, request } from '../channel.ts'

export interface GatewayRpcRequest {
  method: string
  params?: object
  /** Only a number above 0 is a limit. */
  timeoutMs?: number
}

export type GatewayRpcReply = { ok: true; data: unknown } | { ok: false; error: Failure }

/** The three switches are one: the core is ready. */
export interface CoreInfo {
  enabled: boolean
  agentLoop?: boolean
  planner?: boolean
  binary?: string | null
}

export type LocalGatewayInfo = ReturnType<LocalGateway['getInfo']>

/** In a browser the transport is "web" and `local` is absent. */
export interface GatewayInfo extends Partial<Omit<LocalGatewayInfo, 'transport'>> {
  transport?: LocalGatewayInfo['transport'] | 'web'
  local?: LocalGatewayInfo
  remote?: RemoteAgentWireInfo | null
  rustCore: CoreInfo | null
}

export const GATEWAY_CHANNELS = {
  gatewayRpc: request<GatewayRpcRequest, GatewayRpcReply>()('gateway:rpc', { web: 'gateway' }),
  getGatewayInfo: request<void, GatewayInfo>()('gateway:get-info', { web: 'page' }),
  onGatewayEvent: push<GatewayEvent>()('gateway:event', { web: 'gateway' }),
  getPermissions: request<void, HostPermissions>()('permissions:get', { web: { call: 'desktop.get_permissions' } }),
  setPermissions: request<Partial<HostPermissions>, HostPermissions>()('permissions:set', {
    web: { call: 'desktop.set_permissions', as: 'permissions' },
  }),
}
