// Which entries the upkeep has written into the memory files of projects. One that is gone was taken out by somebody, and
// old conversations must not bring it back.
import { join } from 'node:path'
import { readJsonFile, writeJsonFile } from '../../../foundation/base/json-file.ts'
import { fieldsOf, listOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { projectKey } from '../../../foundation/workspace/project-key.ts'
import { withoutFacts } from '../forgotten.ts'
import { PROJECT_MEMORY_REL_PATH, parseProjectMemoryEntries } from '../project-memory.ts'
import type { KnowledgeMemoryItem } from './answer.ts'
import type { KnowledgeContext } from './context.ts'
import { projectFilesOf } from './corpus.ts'

const KEPT_PER_PROJECT = 300

const pathIn = (userData: string) => join(userData, 'project-memory-written.json')

function readAll({ userData, workspacePath }: KnowledgeContext) {
  const all = fieldsOf(readJsonFile(pathIn(userData)))
  return { all, ofProject: listOf(all[projectKey(workspacePath)]).map(textOf) }
}

export function noteWritten(ctx: KnowledgeContext, content: string) {
  const { all, ofProject } = readAll(ctx)
  const entries = [...new Set([...ofProject, content])].slice(-KEPT_PER_PROJECT)
  writeJsonFile(pathIn(ctx.userData), { ...all, [projectKey(ctx.workspacePath)]: entries })
}

/** A file without any entry is a new one. */
export async function withoutTakenOut(ctx: KnowledgeContext, items: KnowledgeMemoryItem[]) {
  const { ofProject } = readAll(ctx)
  const wanted = items.filter(({ scope }) => scope === 'project')
  if (!ctx.workspacePath || !ofProject.length || !wanted.length) return items
  const entries = parseProjectMemoryEntries(await projectFilesOf(ctx).readWhole(PROJECT_MEMORY_REL_PATH))
  const takenOut = withoutFacts(
    ofProject.map((content) => ({ content })),
    entries,
  ).map(({ content }) => content)
  const kept = entries.length ? withoutFacts(wanted, takenOut) : wanted
  return items.filter((item) => item.scope !== 'project' || kept.includes(item))
}
