// The way back from a trace row to the arguments and the file of its call.
import { factsOf } from '../../../agent/catalog/tool-catalog.ts'
import type { ToolArgs } from '../../../agent/catalog/tool-names.ts'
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

/** In rows of earlier versions. */
const FORMER_EDIT_NAMES = new Set(['fs.write_file', 'write_file', 'fs.edit_file'])
const MAX_PATH_CHARS = 480

export function isEditToolName(called: string): boolean {
  const name = called.toLowerCase()
  return Boolean(factsOf(name).writes) || FORMER_EDIT_NAMES.has(name)
}

export const isShellToolName = (name: string) => /^host_exec$|shell|terminal/i.test(name)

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
