// The context tiers with their factory values, and the fold that moves stored per-tier records onto current ids.
import { isRecord } from '../base/unknown-value.ts'

export interface ModelRuntimeValues {
  temperature: number
  contextWindow: number
  maxOutputTokens: number
  contextReserveTokens: number
  compactionTriggerRatio: number
  agentToolCallLimit: number
  agentMaxRounds: number
}

export type ContextTierId =
  'default' | 'ctx-16k' | 'ctx-32k' | 'ctx-64k' | 'ctx-128k' | 'ctx-200k' | 'ctx-512k' | 'ctx-1m' | 'ctx-2m'

export interface ModelRuntimePreset {
  id: ContextTierId
  label: string
  hint: string
  values: ModelRuntimeValues
}

// The two loop limits do not scale with the window: every tier has the same.
const AGENT_TOOL_CALL_LIMIT_ALL_TIERS = 600
const AGENT_MAX_ROUNDS_ALL_TIERS = 500

function tierValues(
  contextWindow: number,
  maxOutputTokens: number,
  contextReserveTokens: number,
  compactionTriggerRatio: number,
): ModelRuntimeValues {
  return {
    temperature: 0.3,
    contextWindow,
    maxOutputTokens,
    contextReserveTokens,
    compactionTriggerRatio,
    agentToolCallLimit: AGENT_TOOL_CALL_LIMIT_ALL_TIERS,
    agentMaxRounds: AGENT_MAX_ROUNDS_ALL_TIERS,
  }
}

const TIER_SHARED_512K_VALUES: Readonly<ModelRuntimeValues> = Object.freeze(tierValues(524288, 32768, 32768, 0.88))

export const MODEL_RUNTIME_PRESETS: readonly ModelRuntimePreset[] = [
  {
    id: 'default',
    label: '默认',
    hint: '等同 512K 档：512k 长窗口，大项目编程通用',
    values: { ...TIER_SHARED_512K_VALUES },
  },
  {
    id: 'ctx-16k',
    label: '16K',
    hint: '最小档：短对话、轻量问答、旧中转 16k（8K 档已删除）',
    values: tierValues(16384, 4096, 4096, 0.75),
  },
  {
    id: 'ctx-32k',
    label: '32K',
    hint: '常见中转/开源 32k：留足历史，适合中等规模任务',
    values: tierValues(32768, 8192, 8192, 0.8),
  },
  {
    id: 'ctx-64k',
    label: '64K',
    hint: '64k 中等窗口：介于 32k 与 128k，适合较大仓库单会话',
    values: tierValues(65536, 12288, 12288, 0.82),
  },
  {
    id: 'ctx-128k',
    label: '128K',
    hint: '128k 大窗口 + 长输出：多轮改码、大段生成',
    values: tierValues(128000, 24576, 24576, 0.85),
  },
  {
    id: 'ctx-200k',
    label: '200K',
    hint: 'Claude 200k 等超长上下文模型',
    values: tierValues(200000, 32768, 32768, 0.88),
  },
  {
    id: 'ctx-512k',
    label: '512K',
    hint: '512k 长窗口：介于 200k 与 1M',
    values: { ...TIER_SHARED_512K_VALUES },
  },
  {
    id: 'ctx-1m',
    label: '1M',
    hint: '百万上下文：Gemini 1.5/2.x、GPT-4.1 等',
    values: tierValues(1000000, 32768, 65536, 0.9),
  },
  {
    id: 'ctx-2m',
    label: '2M',
    hint: '两百万窗口：部分 Gemini 长上下文接口',
    values: tierValues(2000000, 32768, 65536, 0.9),
  },
]

export const MODEL_RUNTIME_DEFAULTS: Readonly<ModelRuntimeValues> = Object.freeze({ ...TIER_SHARED_512K_VALUES })

const LEGACY_CONTEXT_TIER_ALIASES: ReadonlyMap<string, ContextTierId> = new Map([['ctx-8k', 'ctx-16k']])

/** The current id of a retired tier; any other id comes back trimmed, known or not. */
export function remapLegacyContextTierId(id: unknown): string {
  const text = String(id ?? '').trim()
  return LEGACY_CONTEXT_TIER_ALIASES.get(text) ?? text
}

export function getModelRuntimePresetById(id: unknown): ModelRuntimePreset | undefined {
  const current = remapLegacyContextTierId(id)
  return MODEL_RUNTIME_PRESETS.find((preset) => preset.id === current)
}

/** Copies a record keyed by tier id onto current ids; an entry under its current id wins over one of a retired id. */
export function foldLegacyContextTierRecord(
  record: unknown,
  isKnownId?: (id: string) => boolean,
): Record<string, Record<string, unknown>> {
  const folded: Record<string, Record<string, unknown>> = {}
  if (!record || typeof record !== 'object') return folded
  for (const [key, value] of Object.entries(record)) {
    if (!isRecord(value)) continue
    const id = remapLegacyContextTierId(key)
    if (isKnownId && !isKnownId(id)) continue
    if (!Object.hasOwn(folded, id) || key === id) folded[id] = { ...value }
  }
  return folded
}
