// What the model sees of a server's tool: a short description and a small schema. Calls are checked against the full one.

import { clipped } from '../../foundation/base/clipped.ts'
import { fieldsOf, isRecord } from '../../foundation/base/unknown-value.ts'
import type { JsonSchema, ToolDef } from '../../foundation/llm/tool-def.ts'

/** One tool as the MCP runtime lists it. */
export interface McpToolEntry {
  agentName: string
  serverId: string
  /**
   * The server's own name for the tool, which a call to the server must use. The model knows only
   * `agentName`.
   */
  toolName: string
  description?: string
  inputSchema?: unknown
}

export interface ToolRecallCandidate {
  id: string
  name: string
  description: string
  source: string
  serverId: string
}

const TOOL_DESCRIPTION_MAX = 96
const PROPERTY_DESCRIPTION_MAX = 120
const ENUM_MAX = 16
const ITEMS_DEPTH_MAX = 2

/**
 * Joins a text of several lines into one: "Read\n  a file " becomes "Read a file". Anything but a
 * string becomes ''.
 */
const fold = (value: unknown) => (typeof value === 'string' ? value : '').replace(/\s+/g, ' ').trim()
const isFilledList = (value: unknown): value is string[] => Array.isArray(value) && value.length > 0

export const JSON_TYPES: ReadonlySet<unknown> = new Set([
  'string',
  'number',
  'integer',
  'boolean',
  'array',
  'object',
  'null',
])

/**
 * Model services refuse a whole request for one word that is no type, a required field that is not described, or a list
 * without `items`.
 */
function typeOf({ type }: Record<string, unknown>) {
  // Unknown words are dropped: ['string', 'date'] leaves ['string'], while 'date' alone leaves
  // undefined, and the property then gets no type.
  const known = (Array.isArray(type) ? type : [type]).filter((word) => JSON_TYPES.has(word)) as string[]
  return Array.isArray(type) && known.length ? known : known[0]
}

/**
 * Gives an object to spread, so that no empty `required` appears. With ['a', 'b'] required and
 * only `a` described, ['a'] remains.
 */
function requiredOf({ required, properties }: Record<string, unknown>) {
  const known = isFilledList(required) ? required.filter((name) => Object.hasOwn(fieldsOf(properties), name)) : []
  return known.length ? { required: known } : {}
}

/**
 * `depth` is 0 for a tool's own parameters and grows by one with each step into `items` or
 * `properties`.
 */
function slimProperty(raw: unknown, depth: number): JsonSchema {
  if (!isRecord(raw)) return { type: 'string' }
  const slim: JsonSchema = {}
  const type = typeOf(raw)
  if (type) slim.type = type
  if (raw.description) slim.description = clipped(fold(raw.description), PROPERTY_DESCRIPTION_MAX)
  // A longer list is left out whole, since a shortened one would tell the model that valid values
  // are not allowed.
  if (isFilledList(raw.enum) && raw.enum.length <= ENUM_MAX) slim.enum = raw.enum
  // Flattening treats a single type and a list alike, so ['array', 'null'] gets its `items` too.
  if ([type].flat().includes('array')) {
    // For lists within lists, `items` is followed from depth 0 and 1. At depth 2 it becomes {},
    // which keeps the key present.
    slim.items = raw.items && depth < ITEMS_DEPTH_MAX ? slimProperty(raw.items, depth + 1) : {}
  } else if (raw.type === 'object' || isRecord(raw.properties)) {
    // Only an object that is itself a parameter shows its fields. Deeper ones, also those in a
    // list, get a pointer to the full schema instead.
    if (depth === 0) {
      slim.properties = slimProperties(raw.properties, depth + 1)
      Object.assign(slim, requiredOf(raw))
    } else {
      slim.type ??= 'object'
      // Added after clipping, so a long description can't cut the pointer off.
      slim.description = `${slim.description || '对象'}（嵌套字段见 mcp_tool_schema）`
    }
  }
  return slim
}

function slimProperties(raw: unknown, depth: number): Record<string, JsonSchema> {
  return Object.fromEntries(Object.entries(fieldsOf(raw)).map(([key, p]) => [key, slimProperty(p, depth)]))
}

/**
 * The result is an object schema whatever comes in. `additionalProperties` is kept only when it is
 * false, and a schema given there is dropped.
 */
export function slimMcpInputSchema(schema: unknown): JsonSchema {
  const raw = fieldsOf(schema)
  return {
    type: 'object',
    properties: slimProperties(raw.properties, 0),
    ...requiredOf(raw),
    ...(raw.additionalProperties === false ? { additionalProperties: false } : {}),
  }
}

export function mcpToolDescription(item: Partial<McpToolEntry>): string {
  return `[MCP · ${item.serverId || 'mcp'}] ${fold(item.description || item.toolName || item.agentName)}`.trim()
}

export function mcpCandidate(item: McpToolEntry): ToolRecallCandidate {
  return {
    id: item.agentName,
    name: item.agentName,
    description: mcpToolDescription(item),
    source: 'mcp',
    serverId: item.serverId || '',
  }
}

/** Makers often write "ask the user first" or "can't be undone" behind what a tool does. */
function slimTool(name: string, description: unknown, schema: unknown): ToolDef {
  const parameters = slimMcpInputSchema(schema)
  // The text already carries the server's prefix, which therefore counts towards the 96.
  const whole = fold(description)
  const seeWhole = whole.length > TOOL_DESCRIPTION_MAX ? '（全文见 mcp_tool_schema）' : ''
  // A tool without listed parameters gets its own note even when the text was cut, as both notes
  // lead to the same tool.
  const note = Object.keys(parameters.properties ?? {}).length ? seeWhole : '（无列出参数时用 mcp_tool_schema）'
  return {
    type: 'function',
    function: { name, description: clipped(whole, TOOL_DESCRIPTION_MAX) + note, parameters },
  }
}

/**
 * Null for an entry without an agent name, which the model would have no way to call.
 */
export function mcpAgentTool(item: McpToolEntry): ToolDef | null {
  return item?.agentName ? slimTool(item.agentName, mcpToolDescription(item), item.inputSchema) : null
}
