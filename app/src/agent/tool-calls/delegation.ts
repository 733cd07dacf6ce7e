// The form of a rule that turns one tool's call into a call of the gateway.
import type { GatewayMethod } from '../../gateway/methods.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import type { ToolCallContext } from './tool-call.ts'
import type { CallPaths } from './worker-write-scope.ts'

/** What the gateway is asked, or the tool's answer when there is nothing to ask. */
export type Delegation = GatewayCall | { answer: object }
interface GatewayCall {
  method: GatewayMethod
  params: ToolArgs
  /** Goes without workspace and session. */
  unscoped?: true
}
export interface CallParts {
  args: ToolArgs
  ctx: ToolCallContext
  paths: CallPaths
}
export type Row = (call: CallParts) => Delegation

/** The arguments that pass unchanged. */
export function pick(args: ToolArgs, keys: readonly string[]): ToolArgs {
  const picked: ToolArgs = {}
  for (const key of keys) if (args[key] !== undefined) picked[key] = args[key]
  return picked
}

/** Numbers that a model leaves at 0 and texts that it leaves empty fall back to the other spelling. */
export const firstFilled = (args: ToolArgs, ...keys: string[]) => args[keys.find((key) => args[key]) ?? keys.at(-1)!]
