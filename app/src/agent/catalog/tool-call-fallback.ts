// Recovers tool calls that a model wrote as text markup, and removes such markup from what the user sees.

import { changeOutsideCode } from '../../foundation/base/fenced-text.ts'
import { isRecord } from '../../foundation/base/unknown-value.ts'
import { ALL_STATIC_TOOLS } from './tool-catalog.ts'
import { TOOL_NAME_ALIASES } from './tool-names.ts'
import { BROWSER_TOOL_FORMS } from './tools/browser-tools.ts'

type ToolArgs = Record<string, unknown>

export interface RecoveredToolCall {
  id: string
  name: string
  arguments: ToolArgs
}

/** What a block of markup says; without a name it is no call. */
interface ParsedCall {
  name: string
  arguments: ToolArgs
}

/** A tool call as an endpoint or the core returns it: nested under `function`, or flat. */
export interface StructuredToolCall {
  name?: unknown
  arguments?: unknown
  function?: { name?: unknown; arguments?: unknown } | null
  [field: string]: unknown
}

/** The name of the tool that is really meant; a name without an alias stays as written. */
function normalizeToolName(name: unknown): string {
  const trimmed = String(name ?? '').trim()
  const alias = trimmed.toLowerCase()
  return Object.hasOwn(TOOL_NAME_ALIASES, alias) ? TOOL_NAME_ALIASES[alias]! : trimmed
}

const TOOL_PARAM_NAMES: ReadonlySet<string> = new Set([
  ...ALL_STATIC_TOOLS.map((tool) => tool.function.name.trim()).filter(Boolean),
  ...BROWSER_TOOL_FORMS.keys(),
])

const isToolParameterName = (name: string) =>
  TOOL_PARAM_NAMES.has(normalizeToolName(name)) || TOOL_PARAM_NAMES.has(name)

// ---- Normalised markup -------------------------------------------------------------------------------------------
// Every step below expects text that has passed here once: wrappers are then exactly <tool_call> and <tool_calls>.

const BARS = String.raw`(?:[|｜]\s*){1,2}`
const DSML_PREFIX_RE = new RegExp(String.raw`<(?:(/)\s*|\s*)${BARS}DSML\s*${BARS}`, 'gi')
const WRAPPER_RE = /<(\/?)(?:\s*calls|tool[\s_]+(calls?))>/gi
const BARE_FUNCTION_RE = /<\/?function\s*>/gi

function normalizeToolCallMarkup(text: string): string {
  if (!text.includes('<')) return text
  return text
    .replace(DSML_PREFIX_RE, (_tag, slash: string | undefined) => `<${slash ?? ''}`)
    .replace(WRAPPER_RE, (_tag, slash: string, word = 'calls') => `<${slash}tool_${word.toLowerCase()}>`)
    .replace(BARE_FUNCTION_RE, '')
}

const CALL_OPEN = '<tool_call>'
const CALL_CLOSE = '</tool_call>'
const CALLS_OPEN = '<tool_calls>'
const INVOKE_START_RE = /<invoke\s+name="/i
const NAMED_PARAMETER_START_RE = /<parameter\s+name="/i
const FUNCTION_START_RE = /<function=/i

const INVOKE_TAG_RE = /<invoke\s+name="([^"]+)"[^>]*>/i
const INVOKE_ELEMENT_RE = /<invoke\s+name="[^"]*"[^>]*>.*?(?:(<\/invoke>)|(?=<invoke\s+name=")|$)/gis
const FUNCTION_TAG_RE = /<function=([^>/\r\n]+)(?:\s*\/)?>\s*/i
const KEYED_PARAMETER_RE =
  /<parameter=([^>/\r\n]+)(?:\s*\/)?>(.*?)(?=<\/parameter>|<parameter=|<\/?tool_call>|<function=|<\/function>|$)/gis
const PAIRED_PARAMETER_RE = /<parameter\s+name="([^"]+)"([^>]*)(?<!\/)>(.*?)<\/parameter>/gis
const SINGLE_PARAMETER_RE = /<parameter\s+name="([^"]+)"([^>]*)\/>/gi

/** The text up to the last closed parameter. Beyond it, each open tag would be searched to the end in vain. */
const closedParametersOf = (text: string) => /^.*<\/parameter>/is.exec(text)?.[0] ?? ''

// ---- Arguments ---------------------------------------------------------------------------------------------------

/** Models give the command of a shell call under many names. */
function normalizeHostExecArgs(name: string, given: ToolArgs): ToolArgs {
  const args = { ...given }
  if (normalizeToolName(name) !== 'host_exec' || args.command) return args
  for (const key of ['host_exec', 'exec']) {
    if (!args[key]) continue
    args.command = args[key]
    delete args[key]
    return args
  }
  const [only, ...others] = Object.keys(args).filter((key) => key !== 'timeoutMs' && key !== 'timeout')
  if (only !== undefined && !others.length && typeof args[only] === 'string') {
    const command = args[only]
    delete args[only]
    args.command = command
  }
  if ('timeout' in args && !('timeoutMs' in args)) {
    const timeoutMs = Number(args.timeout)
    if (Number.isFinite(timeoutMs)) args.timeoutMs = timeoutMs
    delete args.timeout
  }
  return args
}

/** Compact JSON text, or undefined for arguments that are cut off: they must never turn into an empty object. */
function normalizeCompleteToolCallArgumentsJson(raw: unknown): string | undefined {
  try {
    if (typeof raw === 'object' && raw !== null) return JSON.stringify(raw)
    const text = String(raw ?? '').trim()
    return text ? JSON.stringify(JSON.parse(text)) : '{}'
  } catch {
    return undefined
  }
}

/** Drops calls without a name and calls whose arguments are not complete. */
export function filterCompleteFunctionToolCalls(toolCalls: unknown): StructuredToolCall[] {
  if (!Array.isArray(toolCalls)) return []
  return (toolCalls.filter(isRecord) as StructuredToolCall[]).flatMap((call): StructuredToolCall[] => {
    const nested = isRecord(call.function) ? call.function : undefined
    const name = String(nested?.name || call.name || '').trim()
    const json = normalizeCompleteToolCallArgumentsJson(nested ? nested.arguments : call.arguments)
    if (!name || json === undefined) return []
    return nested
      ? [{ ...call, function: { ...nested, name, arguments: json } }]
      : [{ ...call, name, arguments: JSON.parse(json) }]
  })
}

// ---- The forms of one call ---------------------------------------------------------------------------------------

function parseJsonToolCallBlock(block: string): ParsedCall | undefined {
  const start = block.indexOf(CALL_OPEN) + CALL_OPEN.length
  const end = block.indexOf(CALL_CLOSE, start)
  const inner = block.slice(start, end < 0 ? undefined : end).trim()
  if (!inner.startsWith('{')) return undefined
  try {
    const call = JSON.parse(inner) as Record<string, unknown>
    const written = [call.name, call.function, call.tool].find((value) => typeof value === 'string' && value)
    const name = normalizeToolName(written)
    const args = call.arguments ?? call.parameters ?? call.args
    return name ? { name, arguments: normalizeHostExecArgs(name, isRecord(args) ? args : {}) } : undefined
  } catch {
    return undefined
  }
}

interface ParameterElement {
  name: string
  /** The text between the tags; a self-closing element has its `value` here. */
  text: string
  /** What a time-out is read from. */
  number: number
  single: boolean
}

const valueAttribute = (attributes: string) => /\bvalue="([^"]*)"/i.exec(attributes)?.[1] ?? ''

/** The `<parameter name="…">` elements: the paired ones first, then the self-closing ones. */
function readParameterElements(text: string): ParameterElement[] {
  const paired = closedParametersOf(text).matchAll(PAIRED_PARAMETER_RE)
  return [
    ...[...paired].map(([, name = '', attributes = '', body = '']) => ({
      name: name.trim(),
      text: body.trim(),
      number: Number(body.trim() || valueAttribute(attributes)),
      single: false,
    })),
    ...[...text.matchAll(SINGLE_PARAMETER_RE)].map(([, name = '', attributes = '']) => {
      const value = valueAttribute(attributes)
      return { name: name.trim(), text: value, number: value ? Number(value) : Number.NaN, single: true }
    }),
  ]
}

const isTimeoutName = (name: string) => name === 'timeout' || name === 'timeoutMs'

/** The form in which a parameter is named after the tool and holds its command. */
function parseNamedParameterToolCallBlock(block: string): ParsedCall | undefined {
  if (!NAMED_PARAMETER_START_RE.test(block)) return undefined
  let tool = ''
  const args: ToolArgs = {}
  for (const { name, text, number, single } of readParameterElements(block)) {
    if (isTimeoutName(name)) {
      if (Number.isFinite(number)) args.timeoutMs = number
    } else if (isToolParameterName(name)) {
      if (single && (tool || !text)) continue
      tool = normalizeToolName(name)
      args.command = text
    } else if (text && !single) {
      args[name] = text
    }
  }
  return tool ? { name: tool, arguments: normalizeHostExecArgs(tool, args) } : undefined
}

function parseXmlToolCallBlock(block: string): ParsedCall | undefined {
  const tag = FUNCTION_TAG_RE.exec(block)
  if (!tag) return undefined
  const name = normalizeToolName(tag[1])
  const args: ToolArgs = {}
  const parameters = [...block.matchAll(KEYED_PARAMETER_RE)]
  for (const [, key = '', value = ''] of parameters) if (key.trim()) args[key.trim()] = value.trim()
  if (!parameters.length) {
    const command = block.replace(FUNCTION_TAG_RE, '').replaceAll(CALL_OPEN, '').replaceAll(CALL_CLOSE, '').trim()
    if (command && !command.includes('<')) args.command = command
  }
  return { name, arguments: normalizeHostExecArgs(name, args) }
}

function parseInvokeInnerParameters(name: string, inner: string): ToolArgs {
  const args: ToolArgs = {}
  for (const { name: key, text, number } of readParameterElements(inner)) {
    if (isTimeoutName(key)) {
      if (Number.isFinite(number)) args.timeoutMs = number
    } else if (text) {
      args[key] = text
    }
  }
  return normalizeHostExecArgs(name, args)
}

function parseInvokeToolCallBlock(block: string): ParsedCall | undefined {
  const tag = INVOKE_TAG_RE.exec(block)
  const name = normalizeToolName(tag?.[1])
  if (!tag || !name) return undefined
  const inner = block.slice(tag.index + tag[0].length).replace(/<\/invoke>.*$/is, '')
  const args = parseInvokeInnerParameters(name, inner)
  if (Object.keys(args).length) return { name, arguments: args }
  const other = parseNamedParameterToolCallBlock(inner) ?? parseXmlToolCallBlock(inner)
  if (other?.name) return other
  const command = inner.replace(/<[^>]*>/g, '').trim()
  return { name, arguments: normalizeHostExecArgs(name, command ? { command } : {}) }
}

function parseToolCallBlock(block: string): ParsedCall | undefined {
  const call =
    parseJsonToolCallBlock(block) ??
    parseNamedParameterToolCallBlock(block) ??
    parseXmlToolCallBlock(block) ??
    parseInvokeToolCallBlock(block)
  return call?.name ? call : undefined
}

// ---- All calls of a text -----------------------------------------------------------------------------------------

function withIds(calls: ParsedCall[]): RecoveredToolCall[] {
  const now = Date.now().toString(36)
  return calls.map((call, index) => ({ id: `call_fallback_${now}_${index}`, ...call }))
}

function withoutRepeats(calls: ParsedCall[]): ParsedCall[] {
  const seen = new Set<string>()
  return calls.filter((call) => {
    const key = `${call.name}\0${JSON.stringify(call.arguments)}`
    return !seen.has(key) && seen.add(key)
  })
}

function extractInvokeToolCalls(text: string): ParsedCall[] {
  if (!INVOKE_START_RE.test(text)) return []
  const calls: ParsedCall[] = []
  for (const [element, close] of text.replace(/<\/?tool_calls>/g, '\n').matchAll(INVOKE_ELEMENT_RE)) {
    const call = parseInvokeToolCallBlock(element)
    // Without arguments and without its end, the element was cut off before they came.
    if (call && (close || Object.keys(call.arguments).length)) calls.push(call)
  }
  return withoutRepeats(calls)
}

const hasCallStart = (text: string) => FUNCTION_START_RE.test(text) || NAMED_PARAMETER_START_RE.test(text)

/** One stretch for each call outside the invoke form, each beginning with its <tool_call>. */
function splitToolCallSegments(text: string): string[] {
  const [before = '', ...blocks] = text.split(CALL_OPEN)
  return (hasCallStart(before) ? [before, ...blocks] : blocks).map((segment) => CALL_OPEN + segment)
}

/** Each stretch from a <tool_call> to the nearest end after it, other starts included. */
function completeBlocks(text: string): string[] {
  const blocks: string[] = []
  let start = text.indexOf(CALL_OPEN)
  while (start >= 0) {
    const close = text.indexOf(CALL_CLOSE, start)
    if (close < 0) break
    const end = close + CALL_CLOSE.length
    blocks.push(text.slice(start, end))
    start = text.indexOf(CALL_OPEN, end)
  }
  return blocks
}

const parseBlocks = (blocks: string[]) => blocks.map(parseToolCallBlock).filter((call) => call !== undefined)

function extractToolCallsFromNormalized(text: string): RecoveredToolCall[] {
  if (!text.includes('<')) return []
  const invoked = extractInvokeToolCalls(text)
  if (invoked.length) return withIds(invoked)
  const calls = withoutRepeats(parseBlocks(splitToolCallSegments(text)))
  return withIds(calls.length ? calls : parseBlocks(completeBlocks(text)))
}

const hasToolCallMarkupHint = (text: string) =>
  text.includes(CALL_OPEN) || text.includes(CALLS_OPEN) || INVOKE_START_RE.test(text) || hasCallStart(text)

export const extractToolCallsFromContent = (content: unknown): RecoveredToolCall[] =>
  extractToolCallsFromNormalized(normalizeToolCallMarkup(String(content ?? '')))

/** The text carries markup of a call, but no call can be read from it. */
export function hasIncompleteToolCallMarkup(content: unknown): boolean {
  const text = normalizeToolCallMarkup(String(content ?? ''))
  return hasToolCallMarkupHint(text) && !extractToolCallsFromNormalized(text).length
}

// ---- Display -----------------------------------------------------------------------------------------------------

const STRAY_END_RE = /<\/(?:tool_calls?|invoke)>/gi
const FUNCTION_TAGS_RE = /<function=[^>/\r\n]+>\s*/gi
const PAIRED_KEYED_PARAMETER_RE = /<parameter=[^>/\r\n]+(?:\s*\/)?>.*?<\/parameter>/gis
const OPEN_KEYED_PARAMETER_RE =
  /<parameter=[^>/\r\n]+(?:\s*\/)?>.*?(?=<parameter=|<function=|<tool_call>|<invoke|<\/tool_calls>|$)/gis

const tidyLineBreaks = (text: string) => text.replace(/(?:\r?\n){3,}/g, '\n\n').trim()

/** Nothing that follows the first call is meant for the user, closing prose included. */
function stripToolCallMarkupFromNormalized(text: string): string {
  // A sentence may speak of such a tag: then words or a stop follow it, which no call begins with.
  const firstCall = text.search(
    /<tool_calls?>(?![ \t]*(?:[,.;:)，。、；：）]|\p{Script=Han}|\p{L}+[ ,.]))|<invoke\s+name="[^"]*"[^>]*>/iu,
  )
  const prose = (firstCall < 0 ? text : text.slice(0, firstCall))
    .replace(STRAY_END_RE, '')
    .replace(FUNCTION_TAGS_RE, '')
  const closed = closedParametersOf(prose)
  const kept =
    closed.replace(PAIRED_PARAMETER_RE, '').replace(SINGLE_PARAMETER_RE, '').replace(PAIRED_KEYED_PARAMETER_RE, '') +
    prose.slice(closed.length).replace(SINGLE_PARAMETER_RE, '')
  return tidyLineBreaks(kept.replace(OPEN_KEYED_PARAMETER_RE, ''))
}

const stripProse = (prose: string) =>
  prose.includes('<') ? stripToolCallMarkupFromNormalized(normalizeToolCallMarkup(prose)) : tidyLineBreaks(prose)

/**
 * What stands in a code block or span is the answer's own. Called with the whole text so far for every piece that
 * arrives, so text without markup costs next to nothing.
 */
export const stripToolCallMarkup = (content: unknown): string => changeOutsideCode(String(content ?? ''), stripProse)

// ---- A whole response --------------------------------------------------------------------------------------------

export interface ModelResponse {
  content?: unknown
  toolCalls?: unknown
  incompleteJsonToolCalls?: unknown
}

export type EnrichedResponse<T> = Omit<T, keyof ModelResponse> & {
  content: string
  toolCalls: StructuredToolCall[]
  incompleteToolMarkup: boolean
  incompleteJsonToolCalls: boolean
}

/** The response with complete calls only; calls written as text count when there are no structured ones. */
export function enrichLlmToolCalls<T extends ModelResponse>(response: T): EnrichedResponse<T> {
  const content = String(response.content ?? '')
  const normalized = normalizeToolCallMarkup(content)
  const given = Array.isArray(response.toolCalls) ? response.toolCalls.length : 0
  let toolCalls = filterCompleteFunctionToolCalls(response.toolCalls)
  if (!toolCalls.length) toolCalls = filterCompleteFunctionToolCalls(extractToolCallsFromNormalized(normalized))
  const incompleteToolMarkup = !toolCalls.length && hasToolCallMarkupHint(normalized)
  return {
    ...response,
    content: toolCalls.length ? stripToolCallMarkupFromNormalized(normalized) : content,
    toolCalls,
    incompleteToolMarkup,
    incompleteJsonToolCalls:
      !toolCalls.length && !incompleteToolMarkup && (response.incompleteJsonToolCalls === true || given > 0),
  }
}
