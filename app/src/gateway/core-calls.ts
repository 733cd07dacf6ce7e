// Calls of the handlers to the core: one form for what only the core can do, one for optional fast paths.

import { codedError } from '../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../foundation/base/unknown-value.ts'
import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import type { CoreMethod, CoreParams, CoreResult } from '../foundation/core-client/core-protocol.ts'
import { requireReady } from '../foundation/core-client/ready-core.ts'

const MISSING_FILE = /os error [23]|找不到|no such file|not found/i

/** The core checks for itself what a handler passes on unchecked. */
type Fields<M extends CoreMethod> = { [K in keyof CoreParams<M>]?: CoreParams<M>[K] | null }
export type CoreCalls = ReturnType<typeof createCoreCalls>

export function createCoreCalls(getCore: () => CoreBridge | null) {
  async function requireCore<M extends CoreMethod>(
    method: M,
    params: Fields<M>,
    timeoutMs?: number,
  ): Promise<CoreResult<M>> {
    const core = requireReady(getCore())
    try {
      return await core.invoke(method, params as CoreParams<M>, timeoutMs)
    } catch (error) {
      const { code, message } = describe(error)
      throw codedError(code, message, { cause: error })
    }
  }

  /** Null on any failure: the caller has another way. */
  async function invokeCore<M extends CoreMethod>(
    method: M,
    params: Fields<M>,
    timeoutMs?: number,
  ): Promise<CoreResult<M> | null> {
    const core = getCore()
    if (!core?.isReady()) {
      console.warn('[zolvar:core]', 'RUST_CORE_UNAVAILABLE', method)
      return null
    }
    try {
      return await core.invoke(method, params as CoreParams<M>, timeoutMs)
    } catch (error) {
      const { code, message } = describe(error)
      if (method !== 'fs.read_file' || !MISSING_FILE.test(message)) console.warn('[zolvar:core]', code, method, message)
      return null
    }
  }

  return { requireCore, invokeCore }
}

function describe(error: unknown): { code: string; message: string } {
  return { code: codeOf(error) || 'RUST_CORE_ERROR', message: messageOf(error) }
}
