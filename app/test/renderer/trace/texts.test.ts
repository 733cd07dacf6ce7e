/*
 * Checks the wording of the trace, from data alone and without a window. It covers previews of
 * reasoning, labels of rounds, start-up steps and replies as they are stored. The two helpers fill
 * in the fields that a case does not care about, so each case shows just what matters to it.
 */
import { expect, test } from 'vitest'
import type { TraceEntry, TraceTool } from '../../../src/foundation/messages/run-events.ts'
import {
  bootStepDone,
  bootStepSkip,
  bootStepStart,
  createBootSteps,
} from '../../../src/renderer/trace/rounds/boot-steps.ts'
import { bootStepText, prepStepText } from '../../../src/renderer/trace/rounds/step-strips.ts'
import {
  compactReasoningPreviewText,
  thinkingRoundSummaryParts,
} from '../../../src/renderer/trace/rounds/summary-labels.ts'
import {
  normalizeAssistantReplyForStorage,
  splitPersistedAssistantTrace,
} from '../../../src/renderer/trace/stored-reply.ts'

const round = (fields: Partial<TraceEntry>): TraceEntry => ({
  round: 1,
  thought: '',
  fullThought: '',
  tools: [],
  ...fields,
})
const call = (name: string, argsBrief = '', pending = false): TraceTool => ({ name, argsBrief, pending })

// Fenced code goes, inline code keeps its words. In the third case the cut moves back to the space
// after 90 letters; in the last, the comma is the 110th character and is dropped before the mark.
test.each([
  ['code is left out', '```js\nx\n```\nUse `run` now.', 'Use run now.'],
  ['also a block longer than the head', `\`\`\`\n${'x'.repeat(3000)}\`\`\` Then this.`, 'Then this.'],
  ['cut at a late space', `${'a'.repeat(90)} ${'b'.repeat(100)}`, `${'a'.repeat(90)}…`],
  ['no comma before the mark', `${'字'.repeat(109)}，后面`, `${'字'.repeat(109)}…`],
])('preview of reasoning: %s', (_why, text, preview) => expect(compactReasoningPreviewText(text)).toBe(preview))

// Two reads of the same file name count once, whatever the folder or case. A placeholder shows the
// pending tool instead of the thought. Beyond three tools the rest is a number: five give "+2". A
// long path keeps its last 32 characters, where the name is, while other arguments keep their
// first 28.
test.each<[Partial<TraceEntry>, string, string]>([
  [{ thought: '想', tools: [call('fs_read_file', 'a/X.md'), call('fs_read_file', 'b/x.md')] }, '想', 'Read X.md'],
  [{ thought: '等', placeholder: true, tools: [call('host_exec', 'ls', true)] }, 'Shell …', ''],
  [{ tools: ['a', 'b', 'c', 'd', 'e'].map((name) => call(name)) }, 'a, b, c +2', ''],
  [{ tools: [call('fs_write_file', 'x'.repeat(40))] }, `Write …${'x'.repeat(32)}`, ''],
  [{ tools: [call('grep', 'x'.repeat(33))] }, `grep ${'x'.repeat(28)}…`, ''],
  [{}, '思考', ''],
])('label of a round: %#', (fields, primary, suffix) =>
  expect(thinkingRoundSummaryParts(round(fields))).toEqual({ primary, suffix }),
)

// Done after skipped and start after done both change nothing: the first final state stands.
test('a settled start-up step stays as it is, and each state has its wording', () => {
  const steps = createBootSteps()
  bootStepSkip(steps, 'compact_preflight', '未触发')
  bootStepDone(steps, 'compact_preflight', 'too late')
  bootStepStart(steps, 'ipc_start')
  bootStepDone(steps, 'loop_init', '好')
  bootStepStart(steps, 'loop_init')
  expect(steps.slice(0, 3).map(bootStepText)).toEqual([
    '— 再次压缩上下文（未触发）',
    '… IPC → Main → agent.loop.start…',
    '✓ Rust loop 初始化 · 好',
  ])
  const states = ['active', 'failed', 'skipped', 'done'] as const
  // The detail follows a colon while a step is active or failed, goes into brackets when skipped,
  // and is left out when done.
  const texts = states.map((status) => prepStepText({ id: 'i', label: '索引', status, detail: '慢' }))
  expect(texts).toEqual(['索引：慢', '索引：慢', '索引（慢）', '索引'])
})

test('the thinking that older versions stored in front of a reply becomes a trace again', () => {
  // Tool lines before any round or without an arrow are dropped. The text before the heading of
  // round 2 becomes round 1, with its first line as the title. In the grep line, the arrow inside
  // the brackets belongs to the arguments.
  const block = '【思考过程】\n  · lost → x\n标题\n更多\n第 2 轮\n一\n\n二\n  · grep(a → b) → 3 处\n  · no arrow'
  expect(splitPersistedAssistantTrace(`${block}\n\n---\n\n好了\n\n---\n\n附`)).toEqual({
    content: '好了\n\n---\n\n附',
    thinkingRaw: block,
    trace: [
      round({ phase: '标题', thought: '更多' }),
      round({ round: 2, thought: '一\n二', tools: [{ name: 'grep', argsBrief: 'a → b', summary: '3 处' }] }),
    ],
  })
  // Without the heading of a stored trace, a rule in the text is just part of the reply.
  expect(splitPersistedAssistantTrace('上\n\n---\n\n下')).toMatchObject({ content: '上\n\n---\n\n下', trace: null })
})

// A reply that is a bare tool call, empty or the marker for an empty response gets a substitute,
// made from the thought or the number of tools where there are any.
test.each([
  [' 答案 ', { thought: '想' }, '答案'],
  ['<tool_call>{"name":"grep"}</tool_call>', { thought: '想', tools: [call('grep')] }, '本轮未成文）\n\n想'],
  ['', { tools: [call('grep')] }, '本轮 Agent 已执行 1 次工具'],
  ['(空响应)', {}, '（模型未生成文字答复。）'],
])('the reply %j', (reply, row, shown) =>
  expect(normalizeAssistantReplyForStorage(reply, [round(row)])).toContain(shown),
)
