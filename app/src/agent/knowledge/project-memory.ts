// What the agent has learned about one project: a Markdown file inside it, one entry a line, the newest first.

import { oneLine } from '../../foundation/base/unknown-value.ts'
import { BACKUP_DIR } from '../../foundation/workspace/own-folder.ts'
import { projectWorkspacePath } from '../../foundation/workspace/target.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import { lineEndOf, linesOf, type WorkspaceFiles, workspaceFiles } from './workspace-files.ts'

/** Relative to the project's root. */
export const PROJECT_MEMORY_REL_PATH = '.zolvar/memory.md'
/** Where the oldest entries of a full file go: a person may have written them. */
const PROJECT_MEMORY_OVERFLOW_PATH = `${BACKUP_DIR}/memory-overflow.md`
const ENTRY_MAX_CHARS = 300
const FILE_MAX_ENTRIES = 200
const HEADER = `# 项目记忆

> 本文件由Zolvar Agent 维护（自动归纳会合并新增条目），也可以直接手改：注入时按字符预算读最前面的条目。
> 一行一条、\`- \` 开头，最新的放最前面；不要写密钥/口令类内容。
`

/**
 * The text of the file in the project itself, where the upkeep writes it: a copy of the project, as each session on an SSH
 * host has one, holds at most what was committed when it was made.
 */
export const readProjectMemory = (invokeRpc: InvokeRpc, workspacePath: string) =>
  projectFiles(invokeRpc, workspacePath).readStart(PROJECT_MEMORY_REL_PATH)

/** Fails where the other gives ''. */
export const readWholeProjectMemory = (invokeRpc: InvokeRpc, workspacePath: string) =>
  projectFiles(invokeRpc, workspacePath).readWhole(PROJECT_MEMORY_REL_PATH)

const projectFiles = (invokeRpc: InvokeRpc, workspacePath: string) =>
  workspaceFiles(invokeRpc, { runWorkspaceRoot: projectWorkspacePath(workspacePath) })

const asEntry = (text: string) => oneLine(text).slice(0, ENTRY_MAX_CHARS).toWellFormed()

/** People edit the file too: every other line is theirs and no entry, for which this gives ''. */
const entryOf = (line: string) => (line.trim().startsWith('- ') ? asEntry(line.trim().slice(2)) : '')

export const parseProjectMemoryEntries = (text: string) => linesOf(text).map(entryOf).filter(Boolean)

/** Whether somebody has taken out or changed any. The oldest ones leave a full file by themselves. */
export function hasLostEntries(before: string, now: string): boolean {
  const [known, left] = [parseProjectMemoryEntries(before), parseProjectMemoryEntries(now)]
  const mayBeOverflow = left.length >= FILE_MAX_ENTRIES && !left.includes(known.at(-1)!)
  return !mayBeOverflow && known.some((entry) => !left.includes(entry))
}

/** Entries with one key are the same. Finding those that are only alike is the model's work. */
const entryKey = (entry: string) => entry.toLowerCase().replace(/[。．.；;，,！!？?、~～"'“”‘’()（）[\]【】:：]/g, '')

/** The text with the unknown ones of `incoming` as its first entries. Every line that stays, stays as it is. */
export function mergeProjectMemoryEntries(text: string, incoming: readonly string[]) {
  const known = new Set(['', ...parseProjectMemoryEntries(text).map(entryKey)])
  const fresh = incoming.map(asEntry).filter((entry) => !known.has(entryKey(entry)) && known.add(entryKey(entry)))
  const lineEnd = lineEndOf(text)
  const byteOrderMark = text.startsWith('\ufeff') ? '\ufeff' : ''
  const lines = linesOf(text.trim() ? text.slice(byteOrderMark.length) : HEADER)
  const first = lines.findIndex(entryOf)
  if (first < 0 && !lines.at(-1)?.endsWith('\n')) lines.push(lineEnd)
  lines.splice(first < 0 ? lines.length : first, 0, ...fresh.map((entry) => `- ${entry}${lineEnd}`))

  let entries = 0
  const { kept = [], overflow = [] } = Object.groupBy(lines, (line) =>
    entryOf(line) && ++entries > FILE_MAX_ENTRIES ? 'overflow' : 'kept',
  )
  return { text: byteOrderMark + kept.join(''), added: fresh.length, overflow: overflow.join('') }
}

/** How many were new. A file that can't be read whole is left alone, and this fails. */
export async function appendProjectMemoryToFile(files: WorkspaceFiles, incoming: readonly string[]): Promise<number> {
  const before = await files.readWhole(PROJECT_MEMORY_REL_PATH)
  const { text, added, overflow } = mergeProjectMemoryEntries(before, incoming)
  if (!added) return 0
  if (overflow) {
    const earlier = await files.readWhole(PROJECT_MEMORY_OVERFLOW_PATH)
    await files.write(PROJECT_MEMORY_OVERFLOW_PATH, `${earlier}${overflow.trimEnd()}\n`)
    // Its owner may have saved the file meanwhile.
    if ((await files.readWhole(PROJECT_MEMORY_REL_PATH)) !== before) return appendProjectMemoryToFile(files, incoming)
  }
  await files.write(PROJECT_MEMORY_REL_PATH, text)
  return added
}

/** Whatever a person has changed since is theirs, and stays. */
export async function removeFromProjectMemoryFile(files: WorkspaceFiles, entries: readonly string[]) {
  const before = await files.readWhole(PROJECT_MEMORY_REL_PATH)
  const removed = new Set(entries.map(asEntry).filter(Boolean))
  const text = linesOf(before)
    .filter((line) => !removed.has(entryOf(line)))
    .join('')
  if (text !== before) await files.write(PROJECT_MEMORY_REL_PATH, text)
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
    // A conversation may go on months later: the account in its last letter is then the old one.
    '与当前任务相关时优先遵守；与用户最新输入或【本会话近期对话】冲突时以会话对话为准（先前答复照旧记忆写的账号等除外）。手改该文件即时生效。新的在前，互相矛盾时以前面的为准。',
    ...lines,
    ...(left
      ? [`（还有 ${left} 条更早的条目未注入，需要时用 memory_recall 或直接读 ${PROJECT_MEMORY_REL_PATH}）`]
      : []),
  ].join('\n')
}
