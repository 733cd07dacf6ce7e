// Large tool output goes into a file, and the model gets the file's path with the part that it most likely needs.
import { copyFileSync, mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  hostSidecarRoots,
  isVirtualWorkspacePath,
  keepOutOfGit,
  pathWithoutLinks,
  TOOL_OUTPUT_REL,
  workspaceRelativeSpillPath,
} from '../../foundation/home/host-sidecar.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import { isMcpServerToolName } from '../../services/mcp/tool-name.ts'

/** Output of this many characters goes into a file. */
export const SPILL_CHAR_THRESHOLD = AGENT_LIMITS_DEFAULTS.toolSpillCharThreshold
const PREVIEW_LINES = 40
const TOOL_NAME_MAX = 48

export interface SpillOptions {
  /** Names the folder of the run's files. */
  runId?: string
  sessionId?: string
  /** Unique among the run's calls. */
  spillSeq?: number
  workspacePath?: string
  userDataPath?: string
}

type ToolResult = Readonly<Record<string, unknown>>

interface Bulk {
  text: string
  /** Has the text whole, where `text` is only its end. */
  file?: string
  /** The fields that hold the text; the file replaces them. */
  fields?: readonly string[]
  /** What replaces them when some of it stays. */
  excerpt?: () => ToolResult
}

/** The lists of search tools: their first entries stay in the result. */
const LISTS: Readonly<Record<string, { field: string; kept: number } | undefined>> = {
  codebase_search: { field: 'results', kept: 3 },
  grep: { field: 'matches', kept: 8 },
  glob: { field: 'files', kept: 20 },
}

/** Where spilled output lies. An SSH workspace's stays on this machine. */
export function resolveSpillRoot(workspacePath?: string | null, userDataPath?: string | null): string {
  const workspace = workspacePath?.trim()
  const own = workspace && !isVirtualWorkspacePath(workspace) ? pathWithoutLinks(workspace, TOOL_OUTPUT_REL) : null
  return own ?? hostSidecarRoots(userDataPath).toolOutput
}

/** The result to use in place of `payload`: the same one unless its output is large. */
export function spillToolOutputIfLarge(name: string, payload: unknown, opts: SpillOptions = {}): unknown {
  if (typeof payload !== 'object' || payload === null) return payload
  const result = payload as ToolResult
  if (result.error) return payload // the model must see a failure itself
  // Reading is how the model gets at what was written here; it would only ever find the next file.
  if (name === 'fs_read_file') return payload

  const bulk = findBulk(name, result)
  const text = bulk.text.trim()
  if (!text || text.length < SPILL_CHAR_THRESHOLD) return payload

  const runKey = fileNamePart(opts.runId || opts.sessionId || 'run').replace(/^\.+$/, '_')
  const fileName = `${fileNamePart(name).slice(0, TOOL_NAME_MAX)}-${Math.trunc(opts.spillSeq ?? 0)}.log`
  const root = resolveSpillRoot(opts.workspacePath, opts.userDataPath)
  keepOutOfGit(root)
  const dir = join(root, runKey)
  const filePath = join(dir, fileName)
  try {
    mkdirSync(dir, { recursive: true })
    if (bulk.file) {
      copyFileSync(bulk.file, filePath)
      rmSync(bulk.file)
    } else writeFileSync(filePath, text, { mode: 0o600 }) // it may hold secrets, and others may read the project
  } catch (error) {
    return {
      ...result,
      spillFailed: true,
      preview: lastLines(text),
      bytes: text.length,
      note: `输出过大但写入文件失败：${(error as Error).message}`,
    }
  }

  const rest = { ...result }
  for (const field of bulk.fields ?? []) delete rest[field]
  return {
    ...rest,
    ...bulk.excerpt?.(),
    outputFile: isVirtualWorkspacePath(opts.workspacePath)
      ? workspaceRelativeSpillPath(runKey, fileName)
      : pathInWorkspace(filePath, opts.workspacePath),
    outputBytes: bulk.file ? statSync(filePath).size : text.length,
    preview: name === 'read_symbol' ? firstLines(text) : lastLines(text),
    note:
      !bulk.file && name === 'host_exec' && result.truncated === true
        ? `输出过长，最前面的 ${Number(result.droppedChars) || 0} 字符没有保留，其余已写入 outputFile，用 fs_read_file 读取。`
        : '完整输出已写入 outputFile；需要更多内容请 fs_read_file 读取该文件（可指定 offset/maxBytes）。',
  }
}

const textIn = (value: unknown) => (typeof value === 'string' ? value : '')
const fileNamePart = (text: string) => text.replace(/[^A-Za-z0-9_.-]+/g, '_')

function findBulk(name: string, result: ToolResult): Bulk {
  if (name === 'host_exec') {
    const text = [textIn(result.stdout), textIn(result.stderr)].filter(Boolean).join('\n')
    const { outputPath } = result
    if (typeof outputPath !== 'string') return { text, fields: ['stdout', 'stderr'] }
    return { text, file: outputPath, fields: ['stdout', 'stderr', 'outputPath', 'truncated', 'droppedChars'] }
  }
  if (name === 'web_fetch') return { text: textIn(result.text) || textIn(result.content), fields: ['text', 'content'] }
  if (name === 'browser_snapshot')
    return { text: textIn(result.textPreview) || textIn(result.text), fields: ['textPreview', 'text'] }
  if (isMcpServerToolName(name)) return { text: textIn(result.content), fields: ['content', 'raw'] }

  const { field, kept } = (Object.hasOwn(LISTS, name) && LISTS[name]) || { field: '', kept: 0 }
  const list = result[field]
  if (Array.isArray(list)) {
    const excerpt = () => ({ [field]: list.slice(0, kept), [`${field}Truncated`]: list.length > kept })
    return { text: JSON.stringify(list, null, 2), excerpt }
  }
  const { code } = result
  if (name === 'read_symbol' && typeof code === 'string') {
    const excerpt = () => {
      const head = firstLines(code)
      return { code: head, codeTruncated: head.length < code.replaceAll('\r\n', '\n').length }
    }
    return { text: code, excerpt }
  }
  return { text: textIn(result.data), fields: ['data'] }
}

/** Relative when the file lies in the workspace, which is how the model names the workspace's files. */
function pathInWorkspace(filePath: string, workspacePath?: string): string {
  const workspace = workspacePath?.trim()
  if (!workspace || !filePath.startsWith(workspace)) return filePath
  return filePath.slice(workspace.length).replace(/^[\\/]+/, '')
}

// Output may have millions of lines, so only those that are kept are looked for.

function firstLines(text: string): string {
  let end = -1
  for (let line = 0; line < PREVIEW_LINES; line++) {
    end = text.indexOf('\n', end + 1)
    if (end < 0) return text.replaceAll('\r\n', '\n')
  }
  return text.slice(0, end).replace(/\r$/, '').replaceAll('\r\n', '\n')
}

function lastLines(text: string): string {
  let start = text.length
  for (let line = 0; line < PREVIEW_LINES; line++) {
    start = start > 0 ? text.lastIndexOf('\n', start - 1) : -1
    if (start < 0) return text.replaceAll('\r\n', '\n')
  }
  return text.slice(start + 1).replaceAll('\r\n', '\n')
}
