// A window builds a workspace's indexes when a turn begins, and follows its changes. A turn without a window has
// neither, so it brings an index up to date when a tool first needs it; one that uses none pays nothing.
import type { IndexKind } from '../../gateway/index/index-context.ts'
import { waitForIndexIdle } from '../../gateway/index/wait-for-idle.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { factsOf, type ToolName } from '../catalog/tool-catalog.ts'
import { type ToolCallContext, workspaceOf } from './tool-call.ts'

const INDEXES_OF_TOOL: ReadonlyMap<string, IndexKind[]> = new Map<ToolName, IndexKind[]>([
  ['codebase_search', ['codebase', 'graph']],
  ['graph', ['graph']],
  ['read_symbol', ['graph']],
])

/** Gives the step that comes before each tool call of one turn. It never fails: the tool says what is missing. */
export function createIndexOnDemand(gateway: GatewayCaller) {
  const updates = new Map<string, Promise<unknown>>()

  async function update(kind: IndexKind, scope: { sessionId?: string | null; runWorkspaceRoot: string }) {
    const isGraph = kind === 'graph'
    await gateway.invokeRpc(isGraph ? 'graph.index.start' : 'codebase.index.start', {
      ...scope,
      force: false,
      skipIfReady: false,
    })
    await waitForIndexIdle(async () => gateway.invokeRpc(isGraph ? 'graph.status' : 'codebase.status', scope))
  }

  return async function prepareIndexesFor(tool: string, ctx: ToolCallContext) {
    const { changes, runsCommand } = factsOf(tool)
    if (changes === 'computer' || runsCommand) updates.clear()
    const { sessionId } = ctx
    const runWorkspaceRoot = workspaceOf(ctx)
    if (!runWorkspaceRoot) return
    const updateOnce = (kind: IndexKind) =>
      updates.getOrInsertComputed(`${kind}:${runWorkspaceRoot}`, () => update(kind, { sessionId, runWorkspaceRoot }))
    await Promise.allSettled((INDEXES_OF_TOOL.get(tool) ?? []).map(updateOnce))
  }
}
