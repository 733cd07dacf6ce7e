// The embedding configuration that the core is given: the active remote endpoint and what lies on this machine.
// Which of the two serves a request is the core's decision.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { trimmed } from '../base/unknown-value.ts'
import { buildLlmHeadersFromConfig, type HeaderMap } from '../llm/llm-request.ts'
import { LOCAL_MODEL_NAME } from './local-model-name.ts'
import type { ModelSettingsInput } from './model-api-config.ts'
import { getEmbeddingConfig } from './model-request-config.ts'
import { DEFAULT_EMBEDDING_DIMENSIONS } from './model-settings-embedding.ts'

export interface EmbeddingCoreConfig {
  disabled: boolean
  provider: 'auto' | 'local' | 'remote'
  baseUrl: string
  apiKey: string
  model: string
  dimensions: number
  headers: HeaderMap
  authMode: string
  localModelDir?: string
  localRuntimeLib?: string
}

export interface BuildEmbeddingCoreConfigOptions {
  userData?: string
  /** False for another host: whether a model lies there is that host's business. */
  allowLocal?: boolean
  env?: NodeJS.ProcessEnv
}

function ortLibName(platform: NodeJS.Platform = process.platform): string {
  if (platform === 'win32') return 'onnxruntime.dll'
  return platform === 'darwin' ? 'libonnxruntime.dylib' : 'libonnxruntime.so'
}

function modelsRoot(userData?: string | null, env: NodeJS.ProcessEnv = process.env): string {
  return trimmed(env.ZOLVAR_MODELS_DIR) || (userData ? join(userData, 'models') : '')
}

function resolveLocalModelDir(userData?: string | null, env: NodeJS.ProcessEnv = process.env): string {
  const root = modelsRoot(userData, env)
  if (!root) return ''
  const named = join(root, LOCAL_MODEL_NAME)
  const dir = existsSync(named) ? named : root
  const hasModel = ['model_quantized.onnx', 'model.onnx'].some((name) => existsSync(join(dir, 'onnx', name)))
  return hasModel && existsSync(join(dir, 'tokenizer.json')) ? dir : ''
}

function resolveLocalRuntimeLib(userData?: string | null, env: NodeJS.ProcessEnv = process.env): string {
  const named = trimmed(env.ZOLVAR_ORT_LIB)
  if (named) return named
  const root = modelsRoot(userData, env)
  const lib = root && join(root, 'onnxruntime', ortLibName())
  return lib && existsSync(lib) ? lib : ''
}

function normalizeProvider(value: unknown): EmbeddingCoreConfig['provider'] {
  const provider = trimmed(value).toLowerCase()
  return provider === 'local' || provider === 'remote' ? provider : 'auto'
}

export function buildEmbeddingCoreConfig(
  settings: ModelSettingsInput,
  { userData, allowLocal = true, env = process.env }: BuildEmbeddingCoreConfigOptions = {},
): EmbeddingCoreConfig {
  const remote = getEmbeddingConfig(settings)
  const localModelDir = allowLocal ? resolveLocalModelDir(userData, env) : ''
  const localRuntimeLib = allowLocal ? resolveLocalRuntimeLib(userData, env) : ''
  const config: EmbeddingCoreConfig = {
    disabled: settings?.embeddingDisabled === true,
    provider: normalizeProvider(settings?.embeddingProvider),
    baseUrl: remote.baseUrl,
    apiKey: remote.apiKey,
    model: remote.model,
    dimensions: remote.dimensions || DEFAULT_EMBEDDING_DIMENSIONS,
    headers: buildLlmHeadersFromConfig(remote),
    authMode: trimmed(remote.authMode),
    ...(localModelDir && { localModelDir }),
    ...(localRuntimeLib && { localRuntimeLib }),
  }
  // Another host's configuration says nothing of the core here, which serves whoever asks.
  if (allowLocal) setEmbeddingCoreConfig(config)
  return config
}

/**
 * An SSH host would find another service under this address, or somebody else's, and send it the project's text and the
 * key.
 */
export const isOnlyOfThisMachine = ({ baseUrl }: Pick<EmbeddingCoreConfig, 'baseUrl'>) =>
  /^(localhost|.*\.localhost|127\.[\d.]+|0\.0\.0\.0|\[::1?\])$/.test(URL.parse(baseUrl)?.hostname ?? '')

let current: EmbeddingCoreConfig | undefined

export function setEmbeddingCoreConfig(config: EmbeddingCoreConfig | null | undefined) {
  current = config && typeof config === 'object' ? config : undefined
}

/** What this machine's core was given last, for whoever has to know whether an embedding request can succeed. */
export const currentEmbeddingCoreConfig = () => current

/** Leans towards true: it only saves a request in every turn where no channel can exist. */
export function embeddingChannelLikelyAvailable(config: Partial<EmbeddingCoreConfig> | null | undefined): boolean {
  if (!config || config.disabled) return false
  return Boolean(config.localModelDir || (trimmed(config.model) && trimmed(config.baseUrl)))
}
