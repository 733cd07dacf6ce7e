// Where the results of a consolidation go. A part that fails is logged and costs only itself.
import { fieldsOf, messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import type { MemoryRow } from '../../../foundation/core-client/core-protocol.ts'
import { isShareableKind } from '../../../foundation/messages/memory-kind.ts'
import { projectWorkspacePath } from '../../../foundation/workspace/target.ts'
import { AGENTS_MD_PATH } from '../map/agents-md.ts'
import { executeAgentsMdProposeMain } from '../map/propose-tool.ts'
import {
  appendProjectMemoryToFile,
  PROJECT_MEMORY_REL_PATH,
  parseProjectMemoryEntries,
  removeFromProjectMemoryFile,
} from '../project-memory.ts'
import type { KnowledgeAnswer, KnowledgeMemoryItem } from './answer.ts'
import type { KnowledgeContext } from './context.ts'
import { isAgentsMdEnabled, projectFilesOf } from './corpus.ts'
import { hasWritten, noteLearned, noteWritten, takeLearned } from './written-entries.ts'

const MAX_AGENTS_UPDATES = 6
const SEED_MIN_ROWS = 40
const SEED_MIN_IMPORTANCE = 3

type Fate = 'saved' | 'merged' | 'skipped'

export interface MemoryOrigin {
  source: string
  metadata?: { questionId?: number; [field: string]: unknown }
}

const warnOf = (ctx: KnowledgeContext, what: string) => (error: unknown) =>
  void ctx.log.warn(`[zolvar:memory] ${what} failed: ${messageOf(error)}`)

/** Whoever only looks at a project is not asked about a write that they never called for. */
async function isProjectReadOnly({ gateway, workspacePath }: KnowledgeContext) {
  const state = await gateway.invokeRpc('permissions.sandbox_state', { runWorkspaceRoot: workspacePath })
  return state.mode === 'read-only'
}

/** The scope alone decides: a project's memories go to its file, the others to the user's store. */
export async function applyMemoryItems(ctx: KnowledgeContext, items: KnowledgeMemoryItem[], origin: MemoryOrigin) {
  const { project = [], global = [] } = Object.groupBy(items.slice(0, ctx.limits.knowledgeMemoryItemsMax), (item) =>
    ctx.workspacePath ? item.scope : 'global',
  )
  const fates: (Fate | undefined)[] = []
  for (const item of project) fates.push(await writeProjectMemory(ctx, item, origin).catch(warnOf(ctx, 'memory add')))
  fates.push(...((await writeGlobalMemories(ctx, global, origin).catch(warnOf(ctx, 'memory add'))) ?? []))
  const count = (wanted: Fate) => fates.filter((fate) => fate === wanted).length
  return { memorySaved: count('saved'), memoryMerged: count('merged'), memorySkipped: count('skipped') }
}

async function writeProjectMemory(
  ctx: KnowledgeContext,
  { kind, content }: KnowledgeMemoryItem,
  { metadata }: MemoryOrigin,
): Promise<Fate> {
  if (!isShareableKind(kind) || (await isProjectReadOnly(ctx))) return 'skipped'
  const files = projectFilesOf(ctx)
  const added = await appendProjectMemoryToFile(files, [content])
  noteWritten(ctx, 'memory', [content], parseProjectMemoryEntries(await files.readStart(PROJECT_MEMORY_REL_PATH)))
  const { userData, sessionId, workspacePath } = ctx
  const questionId = metadata?.questionId
  if (added && questionId !== undefined) noteLearned(userData, { sessionId, questionId, workspacePath, content })
  return added ? 'saved' : 'merged'
}

/** For messages that were taken back. The ledger forgets by itself what the user's own store has of them. */
export async function forgetLearnedInProjects(ctx: KnowledgeContext, messageIds: readonly number[]) {
  const learned = Map.groupBy(takeLearned(ctx.userData, ctx.sessionId, messageIds), (entry) => entry.workspacePath)
  for (const [workspacePath, entries] of learned) {
    const contents = entries.map(({ content }) => content)
    await removeFromProjectMemoryFile(projectFilesOf({ ...ctx, workspacePath }), contents).catch(
      warnOf(ctx, 'memory removal'),
    )
  }
}

/** In one batch: each call costs a request to the embedding service, behind which a turn's recall would wait. */
async function writeGlobalMemories(
  ctx: KnowledgeContext,
  items: KnowledgeMemoryItem[],
  { source, metadata }: MemoryOrigin,
): Promise<Fate[]> {
  const { results } = await ctx.gateway.invokeRpc('memory.long_add_many', {
    items: items.map(({ content, kind, importance }) => ({ content, kind, importance, metadata })),
    source,
    scope: 'global',
    sessionId: ctx.sessionId,
  })
  const fates = results.map(({ skipped, duplicate }): Fate => (skipped ? 'skipped' : duplicate ? 'merged' : 'saved'))
  const stored = items.filter((_, at) => fates[at] === 'saved' || fates[at] === 'merged')
  await ctx.sharedMemory.mirrorItems(stored, source).catch(warnOf(ctx, 'shared memory upload'))
  return fates
}

/** One that the model has written again, word for word, is the one that was to remain. */
export async function archiveMemories(ctx: KnowledgeContext, answer: KnowledgeAnswer, shown: readonly MemoryRow[]) {
  const isWrittenAgain = (text: string) => answer.memories.some(({ content }) => content === text)
  const archiving = shown
    .filter(({ id, content }) => answer.archive_memory_ids.includes(String(id)) && !isWrittenAgain(content))
    .map(({ id }) => ctx.gateway.invokeRpc('memory.long_status_set', { memoryId: id, status: 'archived' }))
  return (await Promise.allSettled(archiving)).filter(({ status }) => status === 'fulfilled').length
}

/** How many were applied. A draft holds one proposal, so the first is the last. */
export async function applyAgentsUpdates(ctx: KnowledgeContext, updates: readonly unknown[]): Promise<number> {
  if (!isAgentsMdEnabled(ctx) || !updates.length || (await isProjectReadOnly(ctx))) return 0
  const files = projectFilesOf(ctx)
  let applied = 0
  for (const { section, action, anchor, content } of updates.slice(0, MAX_AGENTS_UPDATES).map(fieldsOf)) {
    const proposing = executeAgentsMdProposeMain(ctx.gateway, { section, action, anchor, content }, ctx, ctx.userData)
    const result = await proposing.catch(warnOf(ctx, 'agents.md update'))
    if (!result?.ok) continue
    // Of a longer text nobody could tell what has become of it.
    if (result.applied && !textOf(content).includes('\n'))
      noteWritten(ctx, 'map', [textOf(content)], parseProjectMemoryEntries(await files.readStart(AGENTS_MD_PATH)))
    applied += result.applied
    if (result.draft) break
  }
  return applied
}

/** Once, a project's file without an entry is given the important memories that the store holds of the project. */
export async function materializeProjectMemoryFile(ctx: KnowledgeContext) {
  if (!ctx.workspacePath || hasWritten(ctx, 'memory') || (await isProjectReadOnly(ctx))) return
  const { invokeRpc } = ctx.gateway
  const files = projectFilesOf(ctx)
  if (parseProjectMemoryEntries(await files.readWhole(PROJECT_MEMORY_REL_PATH)).length) return
  const { scope } = await invokeRpc('memory.project_scope', { workspacePath: projectWorkspacePath(ctx.workspacePath) })
  if (!scope) return
  const limit = Math.max(SEED_MIN_ROWS, ctx.limits.knowledgeCorpusMemoryRows)
  const rows = await invokeRpc('memory.long_recent', { scope, limit })
  const valued = rows
    .filter(({ kind, importance }) => isShareableKind(kind) && importance >= SEED_MIN_IMPORTANCE)
    .map(({ content }) => content)
  await appendProjectMemoryToFile(files, valued)
  noteWritten(ctx, 'memory', valued, valued)
}
