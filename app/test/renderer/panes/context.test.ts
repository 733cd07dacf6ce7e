// @vitest-environment happy-dom
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { joinMarkup } from '../../../scripts/build-pages.ts'
import { emptyUsageStats } from '../../../src/foundation/llm/llm-usage-stats.ts'
import { initSidePanel, openSidePanel } from '../../../src/renderer/frame/side-panel.ts'
import { noteContextCompaction, refreshContextProgress } from '../../../src/renderer/panes/context/context-estimate.ts'
import { formatMemoryAuditCell } from '../../../src/renderer/panes/context/memory-injection.ts'
import {
  noteComposerSessionRunEnd,
  noteComposerSessionRunStart,
  noteComposerSessionUsage,
} from '../../../src/renderer/panes/context/session-usage.ts'
import { PANES } from '../../../src/renderer/panes/panes.ts'
import { chatInput, currentSessionId, initChatState, messages } from '../../../src/renderer/sessions/chat-state.ts'
import { $ } from '../../../src/renderer/ui/dom.ts'

/**
 * Hoisted above the imports, so that the global bridge is there by the time the renderer's modules
 * load.
 */
const { zolvia: bridge } = vi.hoisted(() => {
  const host = { zolvia: { compactionEstimateTokens: vi.fn() } }
  Object.assign(globalThis, host)
  return host
})

const page = joinMarkup(path.resolve(import.meta.dirname, '../../../src/renderer/index.html'))
const texts = (...ids: string[]) => ids.map((id) => $(id).textContent)

// The markup has to be in place before the state and the panel are set up on it. The message array
// is shared with the renderer, so it is emptied in place and not replaced.
beforeEach(() => {
  vi.useFakeTimers()
  document.body.innerHTML = page.slice(page.indexOf('<body>'), page.lastIndexOf('<script'))
  messages.length = 0
  initChatState()
  initSidePanel(PANES.filter(({ tab }) => tab === 'context'))
  openSidePanel()
})

// The first request goes out after 900 ms and hangs. The second refresh makes it stale, so its 55
// must not be painted. The pause starts again: at 899 ms the window's own estimate still stands,
// and one millisecond later the 77 arrives.
test("typing paints at once; the core's count follows after a pause, unless more was typed meanwhile", async () => {
  const late = Promise.withResolvers()
  bridge.compactionEstimateTokens.mockReturnValueOnce(late.promise).mockResolvedValue({ tokens: 77 })
  chatInput.value = 'a draft'
  refreshContextProgress()
  const own = texts('context-history', 'context-inflight')
  expect(own[1]).not.toBe('0')
  await vi.advanceTimersByTimeAsync(900)
  refreshContextProgress()
  late.resolve({ tokens: 55 })
  await vi.advanceTimersByTimeAsync(899)
  expect(texts('context-history', 'context-inflight')).toEqual(own)
  await vi.advanceTimersByTimeAsync(1)
  expect(texts('context-history', 'context-inflight')).toEqual(['77', '0'])
})

test('a compacted history counts at its compacted size, until it has become shorter than that', () => {
  const ring = $('side-tab-context')
  messages.push({ role: 'user', content: '字'.repeat(1_000_000) })
  // A compaction of another session must not count here: the million characters still fill the
  // whole window and leave 0%.
  noteContextCompaction({ tokensBefore: 200_000, tokensAfter: 10 }, 'another session')
  expect([ring.dataset.level, ring.title]).toEqual(['warn', expect.stringContaining('剩余 0%')])

  noteContextCompaction({ tokensBefore: 200_000, tokensAfter: 4000 }, currentSessionId)
  expect(ring.title).toMatch(/^预计发送 4,000 \/ .*\n历史已攒约 [\d,]+ tokens · 含压缩后估算$/)
  expect([ring.dataset.level, $('context-history-note').textContent]).toEqual([
    'ok',
    expect.stringContaining('请求前会压缩'),
  ])

  // The emptied history is now shorter than the 4,000 tokens of the compaction. The estimate goes
  // back to the messages themselves, and the mark of the compaction disappears.
  messages[0]!.content = ''
  refreshContextProgress()
  expect([ring.dataset.compacted, ring.title]).toEqual([undefined, expect.stringMatching(/^预计发送 6 \//)])
})

test('usage is summed by model, and the hit rate counts only responses that reported on caching', () => {
  // The first entry has only cached tokens, so it is no request and its 500 stay out of the rate.
  // The total is 1,000 + 5 + 3,000 = 4,005. The third reports nothing on caching, so the rate is
  // 400 of 1,000 and not of 4,000.
  for (const usage of [
    { cachedTokens: 500, cacheTelemetry: true },
    { promptTokens: 1000, completionTokens: 5, cachedTokens: 400, cacheTelemetry: true },
    { totalTokens: 3000, promptTokens: 3000, modelUsage: { 'atlas-large': 2500, '<i>': 500 } },
  ])
    noteComposerSessionUsage(currentSessionId, { ...emptyUsageStats(), ...usage })
  expect(texts('usage-requests', 'usage-total', 'usage-hit-rate')).toEqual(['2', '4,005', '40%'])
  expect($('usage-hit-rate-row').title).toBe('缓存 400 / 输入 1,000 tokens（1 次请求返回缓存字段）')
  const groups = [...$('usage-models').querySelectorAll('h4')].map((title) => title.textContent)
  // Tokens without a model get a group of their own, and a name that looks like markup is shown as
  // text.
  expect(groups).toEqual(['Atlas Large', '未知模型', '<i>'])
})

// The second start comes while the run is still going and must not reset its beginning. 3,600 s
// and 61 s add up to 1h 1m, with the last second dropped.
test('coming back to a running session loses none of its run time', () => {
  for (const ms of [3_600_000, 61_000]) {
    noteComposerSessionRunStart(currentSessionId)
    vi.setSystemTime(Date.now() + ms)
  }
  noteComposerSessionRunEnd(currentSessionId)
  expect(texts('usage-runtime')).toEqual(['1h 1m'])
})

// The last row has five ids: all are counted, but only four are written out before the dots. The
// excluded ones are named apart and are not part of the five.
test.each([
  [undefined, '未注入'],
  [{ mode: 'none', ids: [] }, '未命中 · 0 条'],
  [{ mode: 'file', ids: [], entries: 3 }, '文件 · 3 条'],
  [{ mode: 'semantic', ids: [3, 8, 12, 15, 21], excluded: 2 }, '语义 · 5 条 · #3 #8 #12 #15 …（按 kind 隐去 2）'],
])('injected memories %j read %s', (block, text) => expect(formatMemoryAuditCell(block)).toBe(text))
