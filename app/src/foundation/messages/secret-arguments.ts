// The arguments of a tool call that are secrets. Only the tool gets them: no transcript, trace or report of a run does.
import { isRecord } from '../base/unknown-value.ts'

export const HIDDEN_ARGUMENT = '[已隐藏]'

const hide = (value: unknown): unknown =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, hide(inner)]))
    : value && HIDDEN_ARGUMENT

/** The very same record when it holds none. */
export function withoutSecrets(toolName: string, args: Record<string, unknown>): Record<string, unknown> {
  if (toolName !== 'mcp_manage' || !(args.token || args.env)) return args
  return { ...args, token: hide(args.token), env: hide(args.env) }
}
