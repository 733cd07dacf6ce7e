// The one record that every namespace of the gateway's methods is built from.
import type { CallDeps } from './call-deps.ts'
import type { IndexAccess } from './index/index-access.ts'

/** A map from full dotted method names to handlers. Each handler states the parameters that it reads. */
export type RpcHandlers = Record<string, (params: never) => Promise<unknown>>

export interface RpcHandlerDeps extends CallDeps, IndexAccess {}
