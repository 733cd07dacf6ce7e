// How a tool is written down, and the parameter texts that several tools share.
import type { JsonSchema } from '../../../foundation/llm/tool-def.ts'
import type { Tool, ToolFacts } from '../tool-facts.ts'

type Rules = Pick<JsonSchema, 'required' | 'allOf' | 'anyOf' | 'additionalProperties'>

export function tool<const Name extends string>(
  name: Name,
  facts: ToolFacts,
  description: string,
  properties: Record<string, JsonSchema>,
  rules: Rules = {},
): Tool<Name> {
  const parameters = { type: 'object', properties, ...rules }
  const schema = { type: 'function' as const, function: { name, description, parameters } }
  return Object.defineProperty(schema, 'facts', { value: facts }) as Tool<Name>
}

const property =
  (type: string) =>
  (description?: string, rest: JsonSchema = {}): JsonSchema => ({
    type,
    ...(description === undefined ? {} : { description }),
    ...rest,
  })
export const string = property('string')
export const number = property('number')
export const boolean = property('boolean')
export const object = property('object')

export function array(items: JsonSchema, description: string): JsonSchema {
  return { type: 'array', items, description }
}

/** A condition: when it holds for the arguments, the clause must hold as well. */
export function when(condition: JsonSchema, clause: JsonSchema): JsonSchema {
  // biome-ignore lint/suspicious/noThenProperty: the schema's keyword; nothing awaits a schema
  return { if: condition, then: clause }
}

/** Condition that a field is given and satisfies a schema such as `{ const: 'kill' }`. */
export function given(field: string, schema: JsonSchema): JsonSchema {
  return { properties: { [field]: schema }, required: [field] }
}

export const LOCAL_PATH_HINT =
  '路径写 local: 前缀 = 本机（跑Zolvar这台机器）的文件，例 local:C:\\Users\\me\\AppData\\Roaming\\zolvaragent\\auth.json；不带前缀的路径一律指当前会话工作空间（SSH 会话里就是远端主机）。'

export const FRAME_PARAM = string(
  '目标 frame。省略或 "main" = 顶层文档；"0"、"0.1" 这类 = frame 路径（按文档顺序的 iframe 序号链）；"/正则/" = 用正则匹配 frame 的 URL；含 "/" 或 "://" 的值 = frame URL 的子串；其它值 = frame 的 name。先用 browser_frames 看 frame 树。',
)

export const FORCE_PARAM = boolean('目标被遮挡时仍强制点击/输入（默认 false：会先重试到超时，再明确回报被谁遮挡）')

export const SNAPSHOT_MODE_PARAM = string(
  'interactive（默认，语义化可交互元素）| all（额外含无 role 但 cursor:pointer 的可点容器，如 Vue @click 的 div、菜单项）| dom（所有可见元素，纯结构视图）',
)

export const ANNOTATE_PARAM = boolean(
  'true 时在截图上叠加 ref 编号方框，便于像素级核对元素位置（截完自动清除，不污染页面）',
)
