// Runs the page's gateway calls in this process, and tells it what the gateway and the core are.

import type { Handlers } from '../../bridge/channel.ts'
import type { GATEWAY_CHANNELS } from '../../bridge/channels/gateway.ts'
import { failureOf } from '../../foundation/base/coded-error.ts'
import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'
import { resolveZolvarCoreBinary } from '../../foundation/core-client/core-bridge-path.ts'
import { invokeByName } from '../../gateway/methods.ts'
import type { MainServices } from '../main-services.ts'

export function createGatewayHandlers({ gateway, coreBridge, remoteGatewayRuntime }: MainServices) {
  return {
    /** A failure is an answer: the page decides by its code and hints whether to try again. */
    async 'gateway:rpc'(_page, request) {
      const { method, params, timeoutMs } = fieldsOf(request)
      if (!method) return { ok: false, error: { code: 'BAD_METHOD', message: 'method 不能为空' } }
      const limit = typeof timeoutMs === 'number' && timeoutMs > 0 ? { timeoutMs } : {}
      try {
        return {
          ok: true,
          data: await invokeByName(gateway, textOf(method), fieldsOf(params), { ...limit, byUser: true }),
        }
      } catch (error) {
        return { ok: false, error: failureOf(error) }
      }
    },

    'gateway:get-info'() {
      const local = gateway.getInfo()
      const ready = coreBridge?.isReady() ?? false
      const rustCore = { enabled: ready, agentLoop: ready, planner: ready, binary: resolveZolvarCoreBinary() }
      return { ...local, local, remote: remoteGatewayRuntime.getActiveRemoteGatewayWireInfo(), rustCore }
    },

    'permissions:get': () => gateway.getPermissions(),
    'permissions:set': (_page, change) => gateway.setPermissions(change),
  } satisfies Handlers<typeof GATEWAY_CHANNELS>
}
