// Carries out the tool calls of one model round in the order in which the model asked for them. Reads that stand together
// run side by side, and so do writes to different files; everything else that changes something runs alone.

import { normalize } from 'node:path'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { LoopDelegate, ToolResultInput } from '../../foundation/core-client/core-protocol.ts'
import {
  type AbortSignalLike,
  isAbortError,
  raceAbortable,
  throwIfAborted,
} from '../../foundation/llm/llm-reconnect-retry.ts'
import { withoutSecrets } from '../../foundation/messages/secret-arguments.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import { isMutatingAgentTool, normalizeAgentToolName, type ToolArgs, writtenFileOf } from '../catalog/tool-names.ts'
import type { LoopPhaseListener } from './loop-runner.ts'

/** A failed call answers with a record that says so; what is thrown reaches the model as an error text. */
export type ToolExecutor = (name: string, args: ToolArgs) => unknown

interface BatchCall {
  /** Its place in the list of results. */
  index: number
  id: string
  name: string
  args: ToolArgs
  /** What it comes to once aliases are read: the order goes by this. */
  meant: { name: string; args: ToolArgs }
}

const namesOf = (calls: BatchCall[]) => calls.map(({ name }) => name)

function kindOf({ meant: { name } }: BatchCall) {
  if (!isMutatingAgentTool(name)) return 'reading'
  return factsOf(name).writes ? 'writing' : 'alone'
}

/** Equal for two spellings of one path; a write without a path has a key of its own. */
function mutationFileKey({ id, meant: { name, args } }: BatchCall): string {
  const path = writtenFileOf(name, args)
  if (!path.trim()) return `__missing_${id || 'file'}`
  return normalize(path).replaceAll('\\', '/').toLowerCase()
}

/** One row for each call, in their order. Only a cancellation fails the batch, and then at once. */
export async function executeDelegateBatch(
  delegates: readonly LoopDelegate[],
  delegateTool: ToolExecutor,
  onPhase?: LoopPhaseListener | null,
  runId = '',
  signal?: AbortSignalLike | null,
): Promise<ToolResultInput[]> {
  const calls: BatchCall[] = (Array.isArray(delegates) ? (delegates as readonly LoopDelegate[]) : []).map(
    ({ id, name, arguments: args }, index) => ({
      index,
      id,
      name,
      args: args ?? {},
      meant: normalizeAgentToolName(name, args),
    }),
  )
  const rows = new Array<ToolResultInput>(calls.length)

  async function runCall({ index, id, name, args }: BatchCall): Promise<void> {
    throwIfAborted(signal)
    let outcome: { result: unknown } | { error: string }
    try {
      outcome = { result: await raceAbortable(delegateTool(name, args), signal) }
    } catch (error) {
      if (isAbortError(error)) throw error
      outcome = { error: messageOf(error) }
    }
    throwIfAborted(signal)
    onPhase?.('delegate_result', { runId, id, name, arguments: withoutSecrets(name, args), ...outcome })
    rows[index] = { id, result: {}, ...outcome }
  }

  async function runInTurn(group: BatchCall[]): Promise<void> {
    for (const call of group) await runCall(call)
  }

  async function runReads(reads: BatchCall[]): Promise<void> {
    onPhase?.('delegate_parallel', { runId, count: reads.length, names: namesOf(reads) })
    await Promise.all(reads.map(runCall))
  }

  async function runFileMutationGroups(writes: BatchCall[]): Promise<void> {
    const groups = [...Map.groupBy(writes, mutationFileKey).values()]
    onPhase?.('delegate_file_parallel', {
      runId,
      files: groups.length,
      count: writes.length,
      names: namesOf(writes),
    })
    await Promise.all(groups.map(runInTurn))
  }

  throwIfAborted(signal)
  const carryOut = { reading: runReads, writing: runFileMutationGroups, alone: runInTurn }
  for (let rest = calls; rest[0]; ) {
    const kind = kindOf(rest[0])
    const end = rest.findIndex((call) => kindOf(call) !== kind)
    await carryOut[kind](rest.slice(0, end < 0 ? undefined : end))
    rest = end < 0 ? [] : rest.slice(end)
  }
  return rows
}
