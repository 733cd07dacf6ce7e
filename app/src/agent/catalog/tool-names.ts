// The names of tools: aliases that models invent, the arguments that go with them, and the classes that callers decide by.
import { fieldsOf, isFilled, isRecord, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { factsOf } from './groups.ts'

export type ToolArgs = Record<string, unknown>

export const TOOL_NAME_ALIASES: Readonly<Record<string, string>> = Object.freeze({
  exec: 'host_exec',
  shell: 'host_exec',
  bash: 'host_exec',
  terminal: 'host_exec',
  run_terminal_cmd: 'host_exec',
  run_command: 'host_exec',
  rg: 'grep',
  ripgrep: 'grep',
  read_file: 'fs_read_file',
  write_file: 'fs_write_file',
  list_dir: 'fs_list_dir',
  edit: 'fs_edit',
  str_replace: 'fs_edit',
  str_replace_editor: 'fs_edit',
  search_replace: 'fs_edit',
})

/** Former tools that are now one operation of `graph`. */
export const GRAPH_LEGACY_OPS: Readonly<Record<string, string>> = Object.freeze({
  graph_module_deps: 'module_deps',
  graph_find_symbol: 'find_symbol',
  graph_callers: 'callers',
  graph_callees: 'callees',
  graph_impact: 'impact',
  graph_lsp_callers: 'lsp_callers',
})

export const GRAPH_OPERATIONS: ReadonlySet<string> = new Set([
  'find_symbol',
  'module_deps',
  'callers',
  'callees',
  'impact',
  'lsp_callers',
])

const HOST_EXEC_VALIDATION_RE = new RegExp(
  [
    String.raw`\b(?:npm|pnpm|yarn|bun)\s+(?:run\s+)?(?:test|check|lint|typecheck|build)\b`,
    String.raw`\b(?:cargo|go)\s+(?:test|check|build)\b`,
    String.raw`\b(?:pytest|ruff|mypy|tsc|eslint|vitest|jest)\b`,
    String.raw`workspace\.diagnostics`,
  ].join('|'),
  'i',
)

const ARG_TEXT_MAX = 500

/** The value of the first key that holds something, else the last key's value. */
function takeFrom(args: ToolArgs, ...keys: string[]): unknown {
  let value: unknown
  for (const key of keys) if ((value = args[key])) return value
  return value
}

function rewriteArgs(name: string, args: ToolArgs): void {
  const isSet = (key: string) => args[key] !== undefined && args[key] !== null
  const fileKey = name === 'fs_read_file' ? 'filePath' : factsOf(name).writes
  if (fileKey && !args[fileKey]) args[fileKey] = takeFrom(args, 'path', 'file', 'filename')
  switch (name) {
    case 'codebase_search':
      if (!args.query) {
        const query = takeFrom(args, 'pattern', 'q', 'search', 'path', 'filePath') || 'codebase_search'
        args.query = textOf(query).slice(0, ARG_TEXT_MAX)
      }
      break
    case 'grep':
      if (!args.pattern) args.pattern = textOf(takeFrom(args, 'query', 'q', 'search') || '').slice(0, ARG_TEXT_MAX)
      break
    case 'glob':
      if (!args.pattern) args.pattern = textOf(takeFrom(args, 'glob', 'query', 'q') || '').slice(0, ARG_TEXT_MAX)
      break
    case 'lsp':
      if (!args.operation) args.operation = takeFrom(args, 'op', 'method')
      // A workspace symbol is found by name alone; a path given with it may be the workspace folder.
      if (!args.filePath && args.operation !== 'workspaceSymbol') {
        args.filePath = takeFrom(args, 'file_path', 'path', 'file')
      }
      if (!isSet('character')) {
        if (isSet('column')) args.character = args.column
        else if (isSet('col')) args.character = args.col
      }
      break
    case 'read_symbol':
      if (!args.filePath && (args.file_path || args.path)) args.filePath = takeFrom(args, 'file_path', 'path')
      if (!args.name) args.name = takeFrom(args, 'symbol', 'symbolName', 'symbol_name', 'query')
      if (!isSet('maxLines')) args.maxLines = args.max_lines
      break
    case 'fs_edit':
      if (!isSet('oldString')) args.oldString = args.old_string
      if (!isSet('newString')) args.newString = args.new_string
      if (!isSet('replaceAll')) args.replaceAll = args.replace_all
      break
    case 'fs_list_dir':
      if (!args.dirPath) args.dirPath = takeFrom(args, 'path', 'dir', 'directory')
      break
  }
}

/** The catalog's name for a tool call and a copy of its arguments under the catalog's keys. */
export function normalizeAgentToolName(toolName: unknown, toolArgs?: unknown): { name: string; args: ToolArgs } {
  const raw = trimmed(toolName)
  const key = raw.toLowerCase()
  const name = Object.hasOwn(TOOL_NAME_ALIASES, key) ? TOOL_NAME_ALIASES[key]! : raw
  const args: ToolArgs = isRecord(toolArgs) ? { ...toolArgs } : {}
  rewriteArgs(name, args)
  if (Object.hasOwn(GRAPH_LEGACY_OPS, key)) {
    if (!args.operation) args.operation = args.op || GRAPH_LEGACY_OPS[key]
    return { name: 'graph', args }
  }
  if (name === 'graph' && !args.operation) args.operation = args.op
  return { name, args }
}

/** Which of the two forms of an edit the arguments of `fs_edit` carry. */
export function fsEditArgsPresent(toolArgs: unknown) {
  const args = fieldsOf(toolArgs)
  const oldString = args.oldString ?? args.old_string
  const newString = args.newString ?? args.new_string
  const hasLegacy = typeof oldString === 'string' && oldString !== '' && typeof newString === 'string'
  const hasEdits = isFilled(args.edits)
  return { ok: hasLegacy || hasEdits, hasLegacy, hasEdits, oldString, newString }
}

/** As the call names it, under the catalog's keys; '' for a call that writes no text file. */
export const writtenFileOf = (name: string, args: ToolArgs = {}): string => textOf(args[factsOf(name).writes ?? ''])

/** Whether a call waits for the others that change something. */
export function isMutatingAgentTool(toolName: unknown): boolean {
  const { changes } = factsOf(textOf(toolName))
  return changes === 'computer' || changes === 'agent'
}

function hostExecCommand(args: unknown): string {
  return isRecord(args) ? trimmed(args.command) : ''
}

function commandText(commandOrArgs: unknown): string {
  return typeof commandOrArgs === 'string' ? commandOrArgs : hostExecCommand(commandOrArgs)
}

/** Whether a command is a test, lint, type check or build; the model's own `verify` flag decides before any word list. */
export function hostExecLooksValidation(commandOrArgs: unknown): boolean {
  if (isRecord(commandOrArgs) && typeof commandOrArgs.verify === 'boolean') return commandOrArgs.verify
  return HOST_EXEC_VALIDATION_RE.test(commandText(commandOrArgs))
}
