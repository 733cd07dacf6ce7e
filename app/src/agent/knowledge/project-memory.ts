// What the agent has learned about one project: a Markdown file inside it, one entry a line, the newest first.

import { oneLine } from '../../foundation/base/unknown-value.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'

/** Relative to the project's root. */
export const PROJECT_MEMORY_REL_PATH = '.zolvar/memory.md'
const FILE_MAX_BYTES = 96_000
const ENTRY_MAX_CHARS = 300

/** The file's text; `scope` names the session and the workspace that the gateway reads it in. */
export async function readProjectMemory(
  invokeRpc: InvokeRpc,
  scope: { sessionId?: string; runWorkspaceRoot?: string },
): Promise<string> {
  const request = { ...scope, filePath: PROJECT_MEMORY_REL_PATH, maxBytes: FILE_MAX_BYTES }
  const file = await invokeRpc('fs.read_file', request)
  return file && file.encoding !== 'base64' ? String(file.data ?? '') : ''
}

/** People edit the file too: every other line is theirs and no entry. */
export function parseProjectMemoryEntries(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line.startsWith('- '))
    .map((line) => oneLine(line.slice(2)).slice(0, ENTRY_MAX_CHARS))
    .filter(Boolean)
}

/** What the user marked as secret or private never enters a prompt or a file by itself, and never leaves the machine. */
export function isShareableKind(kind?: string | null): boolean {
  return !['secret', 'private'].includes((kind ?? '').toLowerCase())
}

const BLOCK_DEFAULT_CHARS = 2400
const BLOCK_MIN_CHARS = 400 // room for the longest entry

/** The newest entries that fit; '' when there is none. */
export function formatProjectMemoryBlock(
  text: string,
  { maxChars, workspacePath }: { maxChars?: number; workspacePath?: string | null } = {},
): string {
  const entries = parseProjectMemoryEntries(text)
  const budget = Math.max(BLOCK_MIN_CHARS, Number(maxChars) || BLOCK_DEFAULT_CHARS)
  const lines: string[] = []
  let chars = 0
  for (const entry of entries) {
    const line = `- ${entry}`
    chars += line.length + 1
    if (chars > budget) break
    lines.push(line)
  }
  if (!lines.length) return ''
  const left = entries.length - lines.length
  return [
    `【项目记忆 · ${PROJECT_MEMORY_REL_PATH} · 跨会话沉淀，非本轮对话记录】`,
    ...(workspacePath ? [`绑定工作空间：${workspacePath}`] : []),
    '与当前任务相关时优先遵守；与用户最新输入或【本会话近期对话】冲突时以会话对话为准。手改该文件即时生效。',
    ...lines,
    ...(left
      ? [`（还有 ${left} 条更早的条目未注入，需要时用 memory_recall 或直接读 ${PROJECT_MEMORY_REL_PATH}）`]
      : []),
  ].join('\n')
}
