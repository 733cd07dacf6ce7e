// The rule modules that the pages share with the main process load in a browser: no Node.js import, no `process`.
import { join } from 'node:path'
import { createContext, runInContext } from 'node:vm'
import { build } from 'esbuild'
import { beforeAll, expect, test } from 'vitest'

/**
 * Paths below `src`. Each serves both as an import in the generated entry and as the key under
 * which the tests find the module.
 */
const PAGE_MODULES = [
  'foundation/settings/agent-limits.ts',
  'foundation/settings/model-api-config.ts',
  'foundation/settings/model-runtime-by-tier.ts',
  'foundation/llm/token-estimate.ts',
]
const src = join(import.meta.dirname, '../src')
const storage = new Map<string, string>()
let pageModules: Record<string, unknown>

beforeAll(async () => {
  // The entry exists only in memory. It imports the modules as `m0`, `m1` and so on, and puts them
  // on `globalThis` under their paths, because an `iife` bundle has no exports to read.
  const { outputFiles, warnings } = await build({
    stdin: {
      contents: `${PAGE_MODULES.map((name, index) => `import * as m${index} from './${name}'`).join('\n')}
        globalThis.pageModules = { ${PAGE_MODULES.map((name, index) => `'${name}': m${index}`)} }`,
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
  // A new context has the language's own globals and nothing else, so what a page would offer is
  // passed in by name. `process` and `require` are absent, and code that uses them while loading
  // throws in `runInContext`.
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
  // Makes `window.localStorage` and plain `localStorage` the same object, as in a browser.
  page.window = page
  page.dispatchEvent = () => true
  page.localStorage = {
    // A browser answers null, not undefined, for a missing key.
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, text: string) => storage.set(key, text),
  }
  runInContext(outputFiles[0]?.text ?? '', page)
  pageModules = page.pageModules
})

test('limits, estimates and routes work in the page', () => {
  const limits = pageModules[
    'foundation/settings/agent-limits.ts'
  ] as typeof import('../src/foundation/settings/agent-limits.ts')
  // 99 is above the limit and comes back as 10. The stored text below also has 10, so the value is
  // limited before it is saved, under its tier.
  expect(limits.setAgentLimits({ peerMaxHops: 99 }, { tierId: 'ctx-32k' }).peerMaxHops).toBe(10)
  expect(limits.getAgentLimits({ tierId: 'ctx-32k' }).peerMaxHops).toBe(10)
  expect([...storage.values()]).toEqual(['{"ctx-32k":{"peerMaxHops":10}}'])

  const estimate = pageModules[
    'foundation/llm/token-estimate.ts'
  ] as typeof import('../src/foundation/llm/token-estimate.ts')
  expect(estimate.estimateTextTokens('三个字abc')).toBe(3)

  const routes = pageModules[
    'foundation/settings/model-api-config.ts'
  ] as typeof import('../src/foundation/settings/model-api-config.ts')
  // An empty route falls back to the text model.
  expect(routes.resolveApiConfigForRoute({ textModel: 'm', baseUrl: 'u', apiKey: 'k' }, '').model).toBe('m')
})

test('files are out of reach in the page: reads find nothing and writes fail', () => {
  const runtime = pageModules[
    'foundation/settings/model-runtime-by-tier.ts'
  ] as typeof import('../src/foundation/settings/model-runtime-by-tier.ts')
  // With no file to read, the tier's own default remains: 32 × 1024 = 32768.
  expect(runtime.applyTierRuntime({}, '/data', { tierId: 'ctx-32k' })).toMatchObject({ contextWindow: 32768 })
  // Saving throws, so a page cannot take a lost setting for a stored one.
  expect(() => runtime.saveRuntimeByTierToMain('/data', {})).toThrow('主进程')
})
