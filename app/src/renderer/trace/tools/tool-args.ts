// The one-line brief of a tool call, and the way back from a trace row to the arguments and the file of its call.
import {
  fieldsOf,
  isGiven,
  isRecord,
  parseJsonOrUndefined,
  textOf,
  trimmed,
} from '../../../foundation/base/unknown-value.ts'
import type { TraceTool } from '../../../foundation/messages/run-events.ts'
import { isLocalPathRef } from '../../../foundation/workspace/host-local.ts'

export type ToolArgs = Record<string, unknown>

const EDIT_TOOL_NAMES = new Set(['fs_write_file', 'fs.write_file', 'write_file', 'fs_edit', 'fs.edit_file'])
const BRIEF_CHARS = 120
const JSON_BRIEF_CHARS = 80
const MAX_PATH_CHARS = 480

export const isEditToolName = (name: string) => EDIT_TOOL_NAMES.has(name.toLowerCase())

export const isShellToolName = (name: string) => /^host_exec$|shell|terminal/i.test(name)

// ---- Briefs ------------------------------------------------------------------------------------------------------

const firstText = (...values: unknown[]) => textOf(values.find(Boolean))
const behind = (sign: string, value: unknown) => (value ? sign + textOf(value) : '')
const cut = (value: unknown, chars = BRIEF_CHARS) => textOf(value).slice(0, chars)
const fileOf = (args: ToolArgs) => firstText(args.filePath, args.file_path, args.path)
const pointOf = (value: unknown) => Array.isArray(value) && `(${textOf(value[0])}, ${textOf(value[1])})`

function webSearchBrief({ query, site, page, engine, fetchTop }: ToolArgs): string {
  return [
    textOf(query),
    behind(' site:', site),
    Number(textOf(page)) > 1 ? ` p${page}` : '',
    engine ? ` [${textOf(engine)}]` : '',
    Number(textOf(fetchTop)) > 0 ? ` +${fetchTop}篇` : '',
  ].join('')
}

function computerBrief({ action, coordinate, to, text, key, direction }: ToolArgs): string {
  const detail = firstText(cut(text, 40), key, direction)
  return (textOf(action) + behind(' ', pointOf(coordinate)) + behind('→', pointOf(to)) + behind(' ', detail)).trim()
}

export function formatToolArgsBrief(name: string, args: ToolArgs): string {
  switch (name) {
    case 'host_exec':
      return cut(args.command, 100)
    case 'fs_read_file':
    case 'fs_write_file':
    case 'fs_edit':
    case 'fs_list_dir':
      return firstText(args.filePath, args.dirPath)
    case 'read_symbol':
      return cut((firstText(args.name, args.symbol, args.query) + behind(' @ ', fileOf(args))).trim())
    case 'grep':
    case 'glob':
      return cut(args.pattern)
    case 'lsp':
      return cut(`${textOf(args.operation)} ${fileOf(args)}:${textOf(args.line)}`.trim())
    case 'host_open_url':
      return textOf(args.url)
    case 'web_fetch':
      return cut(args.url)
    case 'web_search':
      return cut(webSearchBrief(args))
    case 'codebase_search':
      return cut(args.query)
    case 'host_print_image':
      return textOf(args.filePath)
    case 'computer':
      return cut(computerBrief(args))
    default: {
      const json = JSON.stringify(args)
      return json.length > JSON_BRIEF_CHARS ? `${cut(json, JSON_BRIEF_CHARS)}…` : json
    }
  }
}

// ---- Paths -------------------------------------------------------------------------------------------------------

/** For comparing only; never the path that is shown or opened. */
export const normWritePath = (path: string) => path.trim().replaceAll('\\', '/').toLowerCase()

export const lastPathSegment = (path: string) => path.split(/[/\\]/).findLast(Boolean) ?? path

/**
 * A relative path matches the absolute one that ends with it, unless that one is marked as a file of this machine: the
 * relative path may be one on an SSH host. Equal names in different folders do not match.
 */
export function pathsMatch(a: string, b: string): boolean {
  if (isLocalPathRef(a) !== isLocalPathRef(b)) return false
  const [one, other] = [normWritePath(a), normWritePath(b)]
  return Boolean(one && other) && (one === other || one.endsWith(`/${other}`) || other.endsWith(`/${one}`))
}

export function isPlausibleArtifactPath(text: string): boolean {
  const path = text.trim()
  if (path.length > MAX_PATH_CHARS || /[\r\n]|^[-+>@]/.test(path)) return false
  // A folder may well be called "export", and a file "class.ts".
  if (/^(?:const|let|var|function|import|export|class|return)[\s({]/.test(path)) return false
  if ((path.match(/\s/g)?.length ?? 0) > 2) return false
  return /[/\\]/.test(path) || /^[\p{L}\p{N}_.-]+\.[a-z\d]{1,16}$/iu.test(path)
}

/** The path in "(path) → summary", as older rows hold it. */
export function barePath(text: string): string {
  const head = text.trim().replace(/\s→.*$/s, '')
  return head
    .trim()
    .replace(/^\((.*)\)$/s, '$1')
    .trim()
}

// ---- Arguments of a row ------------------------------------------------------------------------------------------

/** Works on JSON that was cut, as long as the path itself is whole. */
export function extractPathFieldsFromArgsBrief(brief: string): { filePath?: string; path?: string } {
  const fields = ['filePath', 'path'].flatMap((key) => {
    const value = new RegExp(String.raw`"${key}"\s*:\s*"((?:[^"\\]|\\.)*)"`).exec(brief)?.[1]
    return value === undefined ? [] : [[key, value.replace(/\\(["\\])/g, '$1')]]
  })
  return Object.fromEntries(fields)
}

function withFilePath(args: ToolArgs, ...otherKeys: string[]): ToolArgs {
  const filePath = args.filePath || otherKeys.map((key) => args[key]).find(Boolean)
  return filePath ? { ...args, filePath } : { ...args }
}

export function resolveToolArgsFromTrace(tool: TraceTool): ToolArgs {
  const kept = [tool.toolArgs, tool.args].find((args) => args && Object.keys(args).length)
  if (kept) return withFilePath(kept, 'path', 'file', 'filename')

  const brief = trimmed(tool.argsBrief)
  if (/^[{[]/.test(brief)) {
    const parsed = parseJsonOrUndefined(brief)
    return parsed === undefined ? extractPathFieldsFromArgsBrief(brief) : withFilePath(fieldsOf(parsed), 'path')
  }
  const filePath = isEditToolName(tool.name) ? barePath(brief) : ''
  return filePath && !/[\r\n]/.test(filePath) ? { filePath } : {}
}

/** Some models wrap the content of a write in the JSON of the call once more. */
export function parseWriteToolContentArg(content: unknown): string {
  const text = textOf(content)
  const wrapper = text.startsWith('{') && text.includes('"content"') && parseJsonOrUndefined(text)
  return isRecord(wrapper) && isGiven(wrapper.content) ? textOf(wrapper.content) : text
}
