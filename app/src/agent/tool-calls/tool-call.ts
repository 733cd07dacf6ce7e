// One tool call of an agent as it passes the checks and the harness, what its run says about it, and how it fails.

import { join } from 'node:path'
import { textOf } from '../../foundation/base/unknown-value.ts'
import { PERMISSIONS_FILE } from '../../foundation/home/user-data-dir.ts'
import { readTextArgs } from '../../foundation/llm/typed-args.ts'
import { loadPermissions } from '../../gateway/sandbox/host-permissions.ts'
import { getToolByName } from '../catalog/tool-catalog.ts'
import { normalizeAgentToolName, type ToolArgs } from '../catalog/tool-names.ts'
import type { ToolHarnessSession } from './tool-harness.ts'
import { recordToolTelemetry } from './tool-telemetry.ts'

/** What the caller tells the tool bridge about a call. */
export interface ToolCallContext {
  runId?: string
  sessionId?: string
  /** A folder of this machine or an `ssh://` address. */
  workspacePath?: string
  /** The run's own copy of the workspace. Writes go there, and calls of other copies don't wait for it. */
  worktreePath?: string
  signal?: AbortSignal | null
  model?: string
  modelRoute?: string
  contextTierId?: string
  taskTier?: string
  /** The run's model takes images. */
  browserVision?: boolean
  undoTurnId?: string
  /** Set on runs of a goal plan. */
  planId?: string
  /** No page drives the turn. */
  isWindowless?: boolean
  subagentDepth?: number
  userDataPath?: string

  // Turns that the heartbeat starts while the user is away.
  readOnly?: boolean
  senses?: WakeSenses | null
  wakePower?: string
  wakeRoot?: string
  wakeBudget?: WakeBudget | null

  // Sub-agents that only look things up.
  allowedToolNames?: readonly string[] | null
  /** Gives a sub-agent its own repeat guard under its parent's run. */
  harnessRunKey?: string
}

/** The workspace that a call works for. What a worker sees of it in its own copy, `createCallPaths` says. */
export const workspaceOf = ({ workspacePath, worktreePath }: ToolCallContext) => workspacePath || worktreePath || ''

export interface WakeSenses {
  eyes?: boolean
  cameraDevice?: string
  [sense: string]: unknown
}

/** Shared by all calls of one wake turn; the checks count it up. */
export interface WakeBudget {
  writes: number
  execs: number
  maxWrites: number
  maxExecs: number
  /** Ceiling for one command; 0 for none. */
  timeoutMs: number
}

export interface ToolFailure {
  retryable: boolean
  /** Nobody has declared it retryable: its words look so. */
  isGuess?: boolean
  errorCode: string
  error: string
  suggestedFix?: string
  /** Structured details of the failing tool, carried through as they are. */
  diagnostics?: unknown
}

/** What the model receives for a call that was refused or failed. */
export interface StructuredError {
  ok: false
  error: string
  errorCode: string
  retryable: boolean
  suggestedFix?: string
  diagnostics?: unknown
  /** How often the tool ran; absent when a check refused the call. */
  attempts?: number
  /** The repeat guard refused it. */
  repeated?: true
}

const TOOL_GATE_STAGES = Object.freeze(['before', 'after'] as const)

export interface ToolGateHook {
  id: string
  stage: (typeof TOOL_GATE_STAGES)[number]
  /** Before the tool runs, `call.block` refuses it; afterwards `call.result` may be rewritten. */
  run(call: ToolCall): void | Promise<void>
}

export interface ToolCall {
  readonly __toolCall: true
  /** As the model wrote it: for tracing, never for decisions. */
  readonly rawName: string
  readonly name: string
  args: ToolArgs
  harness: ToolHarnessSession | null
  /** The switches of the permissions when the call was made; null when the caller did not know them. */
  permissions: Readonly<Record<string, unknown>> | null
  extraAfterHooks: ToolGateHook[]
  startedAt: number
  /** Null while it waits for the calls before it; 0 when it waits for none. */
  begunAt: number | null
  /** Counts from 0. */
  attempt: number
  failure: ToolFailure | null
  result: unknown
  block: StructuredError | null
}

export interface ToolCallDescription {
  name?: unknown
  args?: unknown
  harness?: ToolHarnessSession | null
  permissions?: object | null
  extraAfterHooks?: readonly ToolGateHook[]
}

/** The only place where a name and its arguments are normalised: everything after it reads `name` and `args`. */
export function createToolCall({ name, args, harness, permissions, extraAfterHooks }: ToolCallDescription): ToolCall {
  const call = normalizeAgentToolName(name, args)
  return {
    __toolCall: true,
    rawName: textOf(name),
    name: call.name,
    args: readTextArgs(call.args, getToolByName(call.name)?.function.parameters),
    harness: harness ?? null,
    permissions: typeof permissions === 'object' ? (permissions as Record<string, unknown> | null) : null,
    extraAfterHooks: [...(extraAfterHooks ?? [])],
    startedAt: Date.now(),
    begunAt: 0,
    attempt: 0,
    failure: null,
    result: null,
    block: null,
  }
}

export function isToolCall(value: unknown): value is ToolCall {
  return typeof value === 'object' && value !== null && (value as ToolCall).__toolCall === true
}

/** The facts that the checks decide by, complete and of the right types. */
export function callContext(call: ToolCall) {
  const ctx: ToolCallContext = call.harness?.ctx ?? {}
  return {
    runId: textOf(ctx.runId),
    sessionId: textOf(ctx.sessionId),
    model: textOf(ctx.model),
    contextTierId: textOf(ctx.contextTierId) || 'default',
    workspacePath: textOf(ctx.workspacePath),
    userDataPath: textOf(ctx.userDataPath),
    readOnly: ctx.readOnly === true,
    senses: ctx.senses ?? null,
    wakePower: textOf(ctx.wakePower),
    wakeRoot: textOf(ctx.wakeRoot),
    wakeBudget: ctx.wakeBudget ?? null,
    allowedToolNames: ctx.allowedToolNames ?? null,
  }
}

export function wrapStructuredError(
  failure: ToolFailure,
  extra: Partial<Pick<StructuredError, 'suggestedFix' | 'attempts' | 'repeated'>> = {},
): StructuredError {
  const { error, errorCode, retryable, suggestedFix = extra.suggestedFix, diagnostics } = failure
  return {
    ok: false,
    error,
    errorCode,
    retryable: Boolean(retryable),
    ...(suggestedFix !== undefined && { suggestedFix }),
    ...(diagnostics !== undefined && { diagnostics }),
    ...extra,
  }
}

/** How a check refuses a call: this is the call's only telemetry row, since nothing runs after it. */
export function refuseCall(
  call: ToolCall,
  refusal: Omit<ToolFailure, 'retryable'>,
  extra?: Parameters<typeof wrapStructuredError>[1],
) {
  recordCall(call, { ok: false, errorCode: refusal.errorCode, durationMs: 0, attempt: 0 })
  call.block = wrapStructuredError({ ...refusal, retryable: false }, extra)
}

export function recordCall(
  call: ToolCall,
  outcome: { ok: boolean; errorCode: string; durationMs: number; attempt: number },
) {
  const { userDataPath, model, sessionId } = callContext(call)
  const { ok, errorCode, durationMs, attempt } = outcome
  recordToolTelemetry(userDataPath, { tool: call.name, ok, errorCode, model, sessionId, durationMs, attempt })
}

const BRIEF_CHARS = 80

/** The arguments of a call, short enough for a message. */
export function formatArgsBrief(name: string, args: unknown): string {
  if (typeof args !== 'object' || args === null) return ''
  if (name === 'host_exec') return textOf((args as ToolArgs).command).slice(0, BRIEF_CHARS)
  try {
    const json = JSON.stringify(args)
    return json.length > BRIEF_CHARS ? `${json.slice(0, BRIEF_CHARS)}…` : json
  } catch {
    return '' // a circle has no short form
  }
}

/** Null when nobody knows: the gate doesn't refuse on a guess, and the gateway has its own checks. */
export function permissionSnapshot(call: ToolCall): Readonly<Record<string, unknown>> | null {
  const { userDataPath } = callContext(call)
  return call.permissions ?? (userDataPath ? loadPermissions(join(userDataPath, PERMISSIONS_FILE)) : null)
}
