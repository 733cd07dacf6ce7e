// Range, step, texts and display form of the seven runtime values, with their one clamp and one formatter.
import { MODEL_RUNTIME_DEFAULTS, type ModelRuntimeValues } from './model-runtime-presets.ts'
import { compaction } from './shared-constants.ts'

export { MODEL_RUNTIME_DEFAULTS }

export interface ModelRuntimeSchemaItem {
  key: keyof ModelRuntimeValues
  label: string
  hint?: string
  type: 'number'
  min: number
  max: number
  step: number
  /**
   * Beyond display, this decides rounding: 'temp' and 'ratio' values keep their fraction when
   * clamped, 'tokens' and 'int' values are floored.
   */
  format: 'temp' | 'tokens' | 'ratio' | 'int'
}

export interface ModelRuntimeSchemaGroup {
  group: string
  groupId: string
  items: readonly ModelRuntimeSchemaItem[]
}

/**
 * The largest preset, ctx-2m, sits exactly on this bound; a lower maximum would make the clamp cut
 * that tier's window.
 */
const CONTEXT_WINDOW_MAX = 2000000

/**
 * Each range holds for its value alone. That the reserve must fit into window minus output depends
 * on three values, so normalizeModelSettings enforces it after clamping.
 */
export const MODEL_RUNTIME_SCHEMA: readonly ModelRuntimeSchemaGroup[] = [
  {
    group: '模型与段预算',
    groupId: 'model-runtime',
    items: [
      {
        key: 'temperature',
        label: '温度',
        hint: '越低越稳定，编程推荐 0.3',
        type: 'number',
        min: 0,
        max: 2,
        step: 0.1,
        format: 'temp',
      },
      {
        key: 'contextWindow',
        label: '上下文窗口',
        hint: '按模型文档填写真实值；滑块上限 2M，常见为 32k / 128k / 200k / 1M',
        type: 'number',
        min: compaction.contextWindowFloorTokens,
        max: CONTEXT_WINDOW_MAX,
        step: 1024,
        format: 'tokens',
      },
      {
        key: 'maxOutputTokens',
        label: '最大输出 Tokens',
        type: 'number',
        min: 1024,
        max: 240000,
        step: 1024,
        format: 'tokens',
      },
      {
        key: 'contextReserveTokens',
        label: '系统预留 Tokens',
        hint: '留给系统提示与工具 schema，不可超过窗口 − 输出',
        type: 'number',
        min: 0,
        max: 500000,
        step: 1024,
        format: 'tokens',
      },
      {
        key: 'compactionTriggerRatio',
        label: '压缩触发比例',
        hint: '上下文用量达到该比例时触发压缩',
        type: 'number',
        min: 0.3,
        max: 0.95,
        step: 0.01,
        format: 'ratio',
      },
      {
        key: 'agentToolCallLimit',
        label: '工具调用段上限',
        hint: '每段任务最多调用多少次工具，点「继续」后再给同样额度',
        type: 'number',
        min: 15,
        max: 1200,
        step: 1,
        format: 'int',
      },
      {
        key: 'agentMaxRounds',
        label: 'Agent 轮次段上限',
        hint: '每段任务最多多少轮 LLM↔工具循环，点「继续」后再给同样额度；plan 模式的执行器与勘察轮也读这个值',
        type: 'number',
        min: 15,
        max: 1200,
        step: 1,
        format: 'int',
      },
    ],
  },
]

export const MODEL_RUNTIME_SCHEMA_BY_KEY: ReadonlyMap<string, ModelRuntimeSchemaItem> = new Map(
  MODEL_RUNTIME_SCHEMA.flatMap((group) => group.items.map((item) => [item.key, item])),
)

/**
 * Derived from the schema, so a changed bound or format reaches the sliders' data and the clamp
 * together.
 */
const MODEL_RUNTIME_RANGES: ReadonlyMap<string, { min: number; max: number; isFloat: boolean }> = new Map(
  [...MODEL_RUNTIME_SCHEMA_BY_KEY].map(([key, { min, max, format }]) => [
    key,
    { min, max, isFloat: format === 'temp' || format === 'ratio' },
  ]),
)

/** Holds a value within its key's range; steps serve the sliders only and never snap a stored value. */
export function clampModelRuntimeValue(key: string, value: unknown): number {
  const range = MODEL_RUNTIME_RANGES.get(key)
  const number = value === undefined ? Number.NaN : Number(value)
  // Missing or non-numeric input falls back to the factory value, but null and '' convert to 0 and
  // so end at the range's minimum: null for maxOutputTokens gives 1024, not 32768. For a key
  // outside the seven this lookup yields undefined despite the declared return type.
  if (!Number.isFinite(number)) return MODEL_RUNTIME_DEFAULTS[key as keyof ModelRuntimeValues]
  if (!range) return number
  // Flooring comes before the bounds, so the result can't slip below the minimum: 4096.9 becomes
  // 4096, 1000.5 becomes 1024. A temperature of 2.7 becomes 2, while 0.35 stays as it is.
  return Math.min(range.max, Math.max(range.min, range.isFloat ? number : Math.floor(number)))
}

/**
 * For display only, and without any range check; non-numeric input comes out as the text NaN. A
 * ratio of 0.875 shows as 0.88.
 */
export function formatModelRuntimeValue(item: Pick<ModelRuntimeSchemaItem, 'format'>, value: unknown): string {
  const number = Number(value)
  if (item.format === 'temp') return number.toFixed(1)
  if (item.format === 'ratio') return number.toFixed(2)
  // Rounds to the nearest whole number where the clamp floors, so an unclamped 15.6 shows as 16
  // but would be clamped to 15.
  const whole = Math.round(number)
  return item.format === 'int' ? String(whole) : whole.toLocaleString('zh-CN')
}
