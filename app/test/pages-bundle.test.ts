// The rule modules that the pages share with the main process load in a browser: no Node.js import, no `process`.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createContext, runInContext } from 'node:vm'
import { build } from 'esbuild'
import { beforeAll, expect, test } from 'vitest'

const PAGE_MODULES = [
  'agent/agent-limits.ts',
  'agent/agent-limits-by-tier.ts',
  'agent/agent-limits-schema.ts',
  'agent/alive-tool-tiers.ts',
  'agent/capabilities.ts',
  'agent/catalog/agents-md-tool.ts',
  'agent/catalog/browser-tools.ts',
  'agent/catalog/camera-tools.ts',
  'agent/catalog/code-search-tools.ts',
  'agent/catalog/computer-tools.ts',
  'agent/catalog/goal-tools.ts',
  'agent/catalog/host-tools.ts',
  'agent/catalog/mcp-tools.ts',
  'agent/catalog/memory-tools.ts',
  'agent/catalog/peer-tools.ts',
  'agent/catalog/pet-tools.ts',
  'agent/catalog/plan-tools.ts',
  'agent/catalog/self-tools.ts',
  'agent/catalog/session-tools.ts',
  'agent/catalog/skill-tools.ts',
  'agent/catalog/ssh-tool.ts',
  'agent/catalog/subagent-tools.ts',
  'agent/catalog/web-tools.ts',
  'agent/catalog/worktree-tool.ts',
  'agent/completion-fold.ts',
  'agent/computer-args.ts',
  'agent/context-signals.ts',
  'agent/context-tier.ts',
  'agent/llm-channel.ts',
  'agent/llm-request.ts',
  'agent/message-meta.ts',
  'agent/model-api-config.ts',
  'agent/model-request-config.ts',
  'agent/model-runtime-by-tier.ts',
  'agent/model-runtime-presets.ts',
  'agent/model-runtime-schema.ts',
  'agent/model-settings-embedding.ts',
  'agent/outbound-images.ts',
  'agent/progress-flush.ts',
  'agent/reasoning-backfill.ts',
  'agent/run-events.ts',
  'agent/schema-rules.ts',
  'agent/session-transcript.ts',
  'agent/session-workspace-bind.ts',
  'agent/shared-constants.ts',
  'agent/system-prompt-pack.ts',
  'agent/system-prompt.ts',
  'agent/task-tier.ts',
  'agent/thinking-effort.ts',
  'agent/token-estimate.ts',
  'agent/tool-args-rules.ts',
  'agent/tool-args.ts',
  'agent/tool-catalog.ts',
  'agent/tool-guardrails.ts',
  'agent/tool-names.ts',
  'agent/tool-result-summary.ts',
  'agent/tool-sets.ts',
  'agent/turn-delivery.ts',
  'agent/workspace-candidates.ts',
  'gateway/host-local.ts',
  'gateway/line-diff.ts',
  'llm-reconnect-retry.ts',
  'llm-usage-stats.ts',
  'tool-call-fallback.ts',
  'with-timeout.ts',
  'workspace/target.ts',
]

const src = join(import.meta.dirname, '../src')
const storage = new Map<string, string>()
let pageModules: Record<string, unknown>

beforeAll(async () => {
  const modules = PAGE_MODULES.filter((name) => existsSync(join(src, name)))
  const { outputFiles, warnings } = await build({
    stdin: {
      contents: `${modules.map((name, index) => `import * as m${index} from './${name}'`).join('\n')}
        globalThis.pageModules = { ${modules.map((name, index) => `'${name}': m${index}`)} }`,
      resolveDir: src,
    },
    bundle: true,
    platform: 'browser',
    format: 'iife',
    target: 'es2024',
    write: false,
    logLevel: 'silent', // a failed build throws with the module and the import that it could not have
  })
  expect(warnings).toEqual([])

  const { URL, TextEncoder, TextDecoder, AbortController, Event, CustomEvent, setTimeout, clearTimeout, crypto } =
    globalThis
  const page = createContext({
    URL,
    TextEncoder,
    TextDecoder,
    AbortController,
    Event,
    CustomEvent,
    setTimeout,
    clearTimeout,
    crypto,
  })
  page.window = page
  page.dispatchEvent = () => true
  page.localStorage = {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, text: string) => storage.set(key, text),
  }
  runInContext(outputFiles[0]?.text ?? '', page)
  pageModules = page.pageModules
})

test('limits, estimates and routes work in the page', () => {
  const limits = pageModules['agent/agent-limits.ts'] as typeof import('../src/agent/agent-limits.ts')
  expect(limits.setAgentLimits({ peerMaxHops: 99 }, { tierId: 'ctx-32k' }).peerMaxHops).toBe(10)
  expect(limits.getAgentLimits({ tierId: 'ctx-32k' }).peerMaxHops).toBe(10)
  expect([...storage.values()]).toEqual(['{"ctx-32k":{"peerMaxHops":10}}'])

  const estimate = pageModules['agent/token-estimate.ts'] as typeof import('../src/agent/token-estimate.ts')
  expect(estimate.estimateTextTokens('三个字abc')).toBe(3)

  const routes = pageModules['agent/model-api-config.ts'] as typeof import('../src/agent/model-api-config.ts')
  expect(routes.resolveApiConfigForRoute({ textModel: 'm', baseUrl: 'u', apiKey: 'k' }, '').model).toBe('m')
})

test('files are out of reach in the page: reads find nothing and writes fail', () => {
  const runtime = pageModules[
    'agent/model-runtime-by-tier.ts'
  ] as typeof import('../src/agent/model-runtime-by-tier.ts')
  expect(runtime.applyTierRuntime({}, '/data', { tierId: 'ctx-32k' })).toMatchObject({ contextWindow: 32768 })
  expect(() => runtime.saveRuntimeByTierToMain('/data', {})).toThrow('主进程')
})
