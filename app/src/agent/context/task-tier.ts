// How wide a task is, judged before the turn by what the user points at. A narrow one gets no automatic code search.
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'

const TASK_TIERS = ['trivial', 'normal', 'heavy'] as const
export type AgentTaskTier = (typeof TASK_TIERS)[number]

const SUGGESTED_FILES_MAX = 6
const SCOPED_FILES_MAX = 2

export interface AgentTaskTierResult {
  taskTier: AgentTaskTier
  reason: string
  readyToWrite: boolean
  /** With forward slashes. */
  suggestedFiles: string[]
  useFastPath: false
  source: 'structure'
}

export interface TaskTierInput {
  /** File paths found in the user's text. */
  pathHints?: readonly string[] | null
  editorPath?: string | null
  artifactPath?: string | null
  codebaseMention?: boolean
}

export function inferTaskTierFromStructure(input: TaskTierInput = {}): AgentTaskTierResult {
  const paths = [...(input.pathHints ?? []), input.editorPath, input.artifactPath]
    .map((path) => (path ?? '').trim().replaceAll('\\', '/'))
    .filter(Boolean)
  const suggestedFiles = [...new Set(paths)].slice(0, SUGGESTED_FILES_MAX)
  const isScoped = suggestedFiles.length > 0 && suggestedFiles.length <= SCOPED_FILES_MAX && !input.codebaseMention
  return {
    taskTier: isScoped ? 'trivial' : 'normal',
    reason: isScoped ? '路径或编辑器选区已限定，按小 diff 处理' : '',
    readyToWrite: isScoped,
    suggestedFiles,
    useFastPath: false,
    source: 'structure',
  }
}

export function isTaskTierFeatureEnabled(): boolean {
  try {
    return getAgentLimits().taskTierEnabled !== false
  } catch {
    return true // a page that is still starting
  }
}

/** `enabled` comes from limits that the caller has read already; without it they are read here. */
export function skipAutoCodebaseForTaskTier(
  result?: Partial<AgentTaskTierResult> | null,
  enabled?: boolean | null,
): boolean {
  if (result?.taskTier !== 'trivial' || !(enabled ?? isTaskTierFeatureEnabled())) return false
  return result.readyToWrite === true || !!result.suggestedFiles?.length
}
