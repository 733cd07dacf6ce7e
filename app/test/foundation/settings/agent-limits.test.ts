import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  getAgentLimits,
  loadLimitsByTierFromDisk,
  readLimitsForDeletion,
  resolveAgentLoopSpec,
  saveAgentLimitsToDisk,
} from '../../../src/foundation/settings/agent-limits.ts'
import {
  AGENT_LIMITS_DEFAULTS,
  formatAgentLimitValue,
  normalizeAgentLimits,
  SCHEMA_BY_KEY,
} from '../../../src/foundation/settings/agent-limits-schema.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

let dir: string
beforeEach(() => {
  dir = tempDir()
})
afterEach(() => {
  vi.unstubAllGlobals()
})

const write = (name: string, data: unknown) => writeFileSync(join(dir, name), JSON.stringify(data))
const stored = () => JSON.parse(readFileSync(join(dir, 'agent-limits-by-tier.json'), 'utf8'))

test('every tunable default is a valid value of its own item', () => {
  expect(normalizeAgentLimits(AGENT_LIMITS_DEFAULTS)).toEqual(AGENT_LIMITS_DEFAULTS)
  expect(SCHEMA_BY_KEY.size).toBe(70)
})

test.each([
  ['peerMaxHops', 0, 1],
  ['peerMaxHops', 25, 10],
  ['peerMaxHops', 3.5, 4],
  ['peerMaxHops', '7', 7],
  ['peerMaxHops', 'abc', 4],
  ['peerMaxHops', {}, 4],
  ['peerMaxHops', null, 1],
  ['taskTierEnabled', '', false],
  ['taskTierEnabled', 1, true],
  ['writeSmellHintMaxChars', 45, 45],
  ['toolStallMs', 1, AGENT_LIMITS_DEFAULTS.toolStallMs],
] as const)('a stored %s of %j reads as %j', (key, value, expected) => {
  expect(normalizeAgentLimits({ [key]: value })[key]).toBe(expected)
})

test.each([
  ['llmReconnectMaxWaitMs', 90000, '2 分钟'],
  ['peerReplyTimeoutMs', 120000, '120000 ms'],
  ['chatImagePreviewMaxMb', 15, '15 MB'],
  ['fsReadDefaultMaxBytes', 65536, '65,536 B'],
  ['taskTierEnabled', 0, '关'],
])('%s of %j shows as %s', (key, value, text) => {
  const item = SCHEMA_BY_KEY.get(key)
  expect(item && formatAgentLimitValue(item, value)).toBe(text)
})

test('the main process reads each tier from the file and knows retired and unknown tiers', () => {
  write('agent-limits-by-tier.json', {
    'ctx-16k': { toolResultMaxJson: 5000 },
    'ctx-8k': { toolResultMaxJson: 6000 },
    default: { toolResultMaxJson: 99999 },
    'ctx-9k': { toolResultMaxJson: 7000 },
  })
  expect(getAgentLimits(dir, 'ctx-8k').toolResultMaxJson).toBe(5000)
  expect(getAgentLimits(dir, 'ctx-9k').toolResultMaxJson).toBe(30000)
  expect(getAgentLimits(dir, 'ctx-32k').toolResultMaxJson).toBe(14000)
  expect(getAgentLimits().toolResultMaxJson).toBe(14000)
  expect(getAgentLimits('custom/id').toolResultMaxJson).toBe(14000)
})

test('saving keeps explicit overrides only and shows at once in reads', () => {
  expect(getAgentLimits(dir).peerMaxHops).toBe(4)
  saveAgentLimitsToDisk(dir, { 'ctx-8k': { peerMaxHops: 6, toolStallMs: 1 }, default: { peerMaxHops: 4 } })
  expect(stored()).toEqual({ 'ctx-16k': { peerMaxHops: 6 } })
  expect(getAgentLimits(dir, 'ctx-16k').peerMaxHops).toBe(6)
  saveAgentLimitsToDisk(dir, { peerMaxHops: 7 })
  expect(stored()).toEqual({ 'ctx-16k': { peerMaxHops: 6 }, default: { peerMaxHops: 7 } })
  saveAgentLimitsToDisk(dir, null)
  expect(getAgentLimits(dir).peerMaxHops).toBe(7)
  saveAgentLimitsToDisk(dir, {})
  expect(stored()).toEqual({})
})

test('a flat file of an older version moves into the default tier once', () => {
  write('agent-limits.json', { peerMaxHops: 9, openFilesMax: 12 })
  expect(loadLimitsByTierFromDisk(dir)).toEqual({ default: { peerMaxHops: 9 } })
  saveAgentLimitsToDisk(dir, {})
  expect(loadLimitsByTierFromDisk(dir)).toEqual({})
})

test('a run starts with the limits of its tier', () => {
  expect(resolveAgentLoopSpec({}, dir)).toEqual({
    maxToolCalls: 600,
    maxRounds: 500,
    llmMaxRetries: 3,
    llmRetryBaseMs: 800,
    llmMaxRetryDelayMs: 60000,
    llmReconnectMaxWaitMs: 1800000,
  })
  saveAgentLimitsToDisk(dir, { 'ctx-32k': { llmReconnectMaxWaitMs: 0 } })
  expect(resolveAgentLoopSpec({ agentMaxRounds: 5000 }, dir, 'ctx-32k')).toMatchObject({
    maxRounds: 1200,
    llmReconnectMaxWaitMs: 0,
  })
})

test('the page keeps overrides in its storage, sends them and tells its listeners', async () => {
  const storage = new Map<string, string>()
  const sent: unknown[] = []
  const events: CustomEvent[] = []
  vi.stubGlobal('window', {
    localStorage: {
      getItem: (key: string) => storage.get(key) ?? null,
      setItem: (key: string, text: string) => storage.set(key, text),
    },
    dispatchEvent: (event: CustomEvent) => events.push(event),
  })
  vi.stubGlobal('zolvia', {
    syncAgentLimits: (record: unknown) => {
      sent.push(record)
      throw new Error('the main process could not save')
    },
  })
  vi.resetModules()
  const page = await import('../../../src/foundation/settings/agent-limits.ts')
  const runtime = await import('../../../src/foundation/settings/model-runtime-by-tier.ts')
  runtime.setEditingContextTierId('ctx-64k')

  expect(page.setAgentLimits({ peerMaxHops: 40 }, { tierId: 'no-such-tier', editing: true }).peerMaxHops).toBe(10)
  expect(sent).toEqual([{ 'ctx-64k': { peerMaxHops: 10 } }])
  expect(events[0]?.type).toBe('zolvar:agent-limits-change')
  expect(events[0]?.detail).toMatchObject({ contextTierId: 'ctx-64k', peerMaxHops: 10 })

  vi.resetModules()
  const reopened = await import('../../../src/foundation/settings/agent-limits.ts')
  expect(reopened.getAgentLimits({ tierId: 'ctx-64k' }).peerMaxHops).toBe(10)
  vi.stubGlobal('resolveContextTierId', () => 'ctx-64k')
  expect(reopened.getAgentLimit('peerMaxHops', { sessionId: 's' })).toBe(10)
  const { hydrateLimitsByTier } = await import('../../../src/foundation/settings/agent-limits-by-tier.ts')
  hydrateLimitsByTier({ peerMaxHops: 4 })
  expect(reopened.getAgentLimit('peerMaxHops')).toBe(10)
  hydrateLimitsByTier({ default: { peerMaxHops: 5 } })
  expect(reopened.getAgentLimit('peerMaxHops')).toBe(4)
  expect(sent).toHaveLength(1)
})

test('what deletes by the limits takes them as they are stored now, and none from a damaged file', () => {
  const days = () => readLimitsForDeletion(dir).defaultWorkspaceRetentionDays
  expect(days()).toBe(30)
  write('agent-limits-by-tier.json', { default: { defaultWorkspaceRetentionDays: 365 } })
  expect(days()).toBe(365)
  writeFileSync(join(dir, 'agent-limits-by-tier.json'), '{"default": {"defaultWorkspaceRetentionDays": 365')
  expect(days).toThrow('agent-limits-by-tier.json')
})
