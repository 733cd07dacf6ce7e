// Whether a turn gets code context, judged by the form of the message and the editor's state, and the code search block.
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'

const PATH_HINTS_MAX = 6
/** Shorter messages hold no term that the index could search for. */
const AUTO_SEARCH_MIN_CHARS = 4
/** The message itself stands beside the block: repeated whole, a pasted text would leave no room for what was found. */
const SHOWN_QUERY_CHARS = 300

const MENTION_RE = /(?:^|\s)@codebase(?![a-z0-9_])/i
// The shortest Windows path wins: its segments may hold blanks, and a sentence with a second file name may follow.
const PATH_HINT_RE = new RegExp(
  String.raw`(?<=^|[\s"'\x60(])` +
    String.raw`(?:(?:[\w.-]+/)+[\w.-]+\.\w{1,8}|[A-Za-z]:\\(?:[^\\:\n"]+\\)*?[^\\:\n"]+?\.\w{1,8})` +
    String.raw`(?=[\s"'\x60,]|$)`,
  'g',
)
const HIT_LINE_RE = /^###[^\S\n]+\d+\.[^\S\n]+([^:\n]*):/gm

export interface EditorSignals {
  hasActiveFile?: boolean
  hasSelection?: boolean
  hasArtifact?: boolean
}

export interface CodeContextSnapshot {
  forceCodeContext?: boolean
  /** Only false switches the editor's signals off. */
  includeEditor?: boolean
  editor?: EditorSignals | null
}

export interface SearchableWorkspace {
  workspacePath?: string | null
  kind?: string
  sshConnected?: boolean
}

export interface CodebaseAnswer {
  results?: { path?: string; startLine?: number; endLine?: number; snippet?: string }[]
  /** Vectors took part in the search. */
  vectorSearch?: boolean
  needsIndex?: boolean
  totalCandidates?: number | null
}

export const textHasCodebaseMention = (text?: string | null) => MENTION_RE.test(text ?? '')

export function extractPathHintsFromText(text?: string | null): string[] {
  const hints = new Set<string>()
  for (const [path] of (text ?? '').matchAll(PATH_HINT_RE)) {
    hints.add(path.trim())
    if (hints.size === PATH_HINTS_MAX) break
  }
  return [...hints]
}

/** Whether the user points at code: the turn then gets the git diff, the recent changes and the open files. */
export function shouldInjectCodeContext(userQuery?: string | null, snapshot?: CodeContextSnapshot | null): boolean {
  const query = (userQuery ?? '').trim()
  if (!query) return false
  if (textHasCodebaseMention(query) || extractPathHintsFromText(query).length > 0) return true
  const { forceCodeContext, includeEditor, editor } = snapshot ?? {}
  if (forceCodeContext === true) return true
  return includeEditor !== false && !!((editor?.hasActiveFile && editor.hasSelection) || editor?.hasArtifact)
}

/** Whether to search the index unasked. Who names no file needs it most. */
export function shouldAutoCodebaseSearch(
  userQuery?: string | null,
  workspaceInfo?: SearchableWorkspace | null,
  editor?: EditorSignals | null,
): boolean {
  if (!workspaceInfo?.workspacePath) return false
  if (workspaceInfo.kind === 'ssh' && !workspaceInfo.sshConnected) return false
  const query = (userQuery ?? '').trim()
  if (query.length < AUTO_SEARCH_MIN_CHARS || textHasCodebaseMention(query)) return false
  return !editor?.hasActiveFile && !editor?.hasArtifact // that content is in the context already
}

/** Says which kind of nothing was found: from a bare gap the model would conclude that there is no such code. */
export function formatCodebaseBlock(
  query: string,
  data?: CodebaseAnswer | null,
  snippetMax?: number,
  label?: string,
): string {
  const results = Array.isArray(data?.results) ? data.results : []
  const shownQuery = query.length > SHOWN_QUERY_CHARS ? `${query.slice(0, SHOWN_QUERY_CHARS).toWellFormed()}…` : query
  const head = [label || '【相关代码 · 自动检索】', `查询：${shownQuery}`]
  if (!results.length) {
    if (data?.needsIndex) head.push('状态：本工作区还没有可检索的代码索引，改用 grep / host_exec 直接查。')
    else if (data?.vectorSearch) return ''
    else
      head.push('状态：0 命中。本工作区索引未建向量，中文自然语言查询在子串通道上基本不会命中，改用 grep / host_exec。')
    return head.join('\n')
  }
  const cap = Number(snippetMax) || AGENT_LIMITS_DEFAULTS.codebaseSnippetMax
  return [
    ...head,
    `模式：${data?.vectorSearch ? '向量+子串' : '子串'}`,
    `候选：${data?.totalCandidates ?? results.length}`,
    '',
    ...results.map(({ path = '', startLine = 1, endLine = startLine, snippet = '' }, index) =>
      [`### ${index + 1}. ${path}:${startLine}-${endLine}`, snippet.trim().slice(0, cap)].join('\n'),
    ),
  ].join('\n')
}

/** The files that a code search block shows, in order. */
export function extractCodebasePathsFromBlock(block?: string | null): string[] {
  return [...(block ?? '').matchAll(HIT_LINE_RE)].map(([, path]) => path!.trim())
}
