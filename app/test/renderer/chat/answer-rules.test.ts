/*
 * Pins the exact strings and path lists produced between an agent's trace and the answer bubble:
 * repaired diagram source, media worth showing or copying, and the short texts that stand for tool
 * runs. The functions are called directly on literal input, without a window. Traces come from one
 * helper that puts the given tools into a single round, and the tests share no mutable state.
 */
import { expect, test } from 'vitest'
import { describeToolSteps, shortenToolSummaryForReply } from '../../../src/agent/turn/turn-account.ts'
import type { TraceEntry, TraceTool } from '../../../src/foundation/messages/run-events.ts'
import {
  collectDeliverableMediaPaths,
  rewriteDeliverableMediaPaths,
} from '../../../src/renderer/chat/answer/deliverable-media.ts'
import { sanitizeMermaidCode } from '../../../src/renderer/chat/answer/diagram-repair.ts'
import { answerMediaPathsForTrace, isRenderableAnswerMediaPath } from '../../../src/renderer/chat/answer/media-paths.ts'
import { formatAgentContinueHint } from '../../../src/renderer/chat/bubbles/continue-row.ts'
import { buildToolTraceFallbackReply } from '../../../src/renderer/chat/bubbles/tool-summary-reply.ts'

const traceOf = (...tools: TraceTool[]): TraceEntry[] => [{ round: 1, thought: '', fullThought: '', tools }]
const shots = (count: number) => Array.from({ length: count }, (_, at) => `${at + 1}.png`)

// Labels are quoted because brackets inside them would otherwise be read as node shapes, and inner
// quotes then become #quot;. A node called end is renamed, since Mermaid takes the bare word as
// the close of a subgraph. Source without a header gets flowchart TB, and nothing but blanks and
// zero-width characters gives an empty string.
test.each([
  ['graph TD\nA-->B[中文]', 'flowchart TD\nA-->B["中文"]'],
  ['A((中文)) --> B[(db)] --> C((start))', 'flowchart TB\nA(("中文")) --> B[(db)] --> C((start))'],
  ['graph LR\nA [path/to] -->|是/否| B{a "b"}', 'flowchart LR\nA["path／to"] -->|"是／否"| B{"a #quot;b#quot;"}'],
  ['graph LR\nA[调用 run(a, b)] --> B>旗 子]', 'flowchart LR\nA["调用 run(a, b)"] --> B>"旗 子"]'],
  ['graph LR\nsubgraph 前端 (UI)\nend[结束]\nend', 'flowchart LR\nsubgraph sg1["前端 (UI)"]\nendNode["结束"]\nend'],
  ['```mermaid\nA[“x<br/><b>y</b>”]\nclick A x\nstyle A fill:red\n```', 'flowchart TB\nA["x y"]'],
  ['\u200B \n', ''],
])('the diagram %j is repaired', (written, repaired) => expect(sanitizeMermaidCode(written)).toBe(repaired))

test('only files are shown in place, never addresses', () => {
  // A drive letter must not be taken for an address scheme, extensions count in either case, and
  // the filter hands back the untrimmed string.
  const files = ['shots/a.png', 'C:\\a.JPG', 'local:C:/a.png', 'LOCAL:/tmp/a.MP4', ' a.flac ']
  const others = ['https://h/a.png', 'data:a.png', 'file:///a.png', '//h/a.png', 'local://h/a.png', 'local:', 'a.txt']
  expect([...files, ...others].filter(isRenderableAnswerMediaPath)).toEqual(files)
})

test('the strip shows the last media that finished tools produced, each once', () => {
  const trace = traceOf(
    { name: 'x', imagePaths: ['failed.png'], failed: true },
    { name: 'x', imagePaths: ['pending.png'], pending: true },
    { name: 'fs_write_file', toolArgs: { filePath: 'written.png' } },
    { name: 'x', imagePaths: ['d\\A.png'], result: { savePath: 'd/a.png', path: 'notes.txt' } },
    { name: 'Browser_Screenshot', toolArgs: { filePath: 'page.png' } },
    { name: 'fs_read_file', toolArgs: { filePath: 'read.png', encoding: 'BASE64' } },
    { name: 'fs_read_file', toolArgs: { filePath: 'scan.TIF', encoding: 'base64' }, result: { path: '/scan.TIF' } },
  )
  // d\A.png and d/a.png are one file once slashes and case are levelled, and the first spelling
  // stays. A file that was merely written is not shown, nor is scan.TIF, although it was read as
  // base64.
  expect(answerMediaPathsForTrace(trace)).toEqual({ paths: ['d\\A.png', 'page.png', 'read.png'], hidden: 0 })
  const many = traceOf({ name: 'x', imagePaths: shots(30) })
  // Of 30 paths 24 are counted: the last three of those are shown, and 24 - 3 = 21 are reported as
  // hidden.
  expect(answerMediaPathsForTrace(many)).toEqual({ paths: ['22.png', '23.png', '24.png'], hidden: 21 })
})

test('a delivered answer points at the copies of exactly those files that were pinned', () => {
  const trace = traceOf({ name: 'x', imagePaths: ['d/a.png', 'gone.png'] })
  const content = '![a]( d/a.png "t") ![](my d/a 1.png ) ![](d\\a.png) ![](local:/b.png) ![](https://h/c.png)'
  expect(collectDeliverableMediaPaths(trace, content)).toEqual(['d/a.png', 'gone.png', 'my d/a 1.png'])
  expect(collectDeliverableMediaPaths([], `![](${shots(9).join(') ![](')})`)).toEqual(shots(8))
  // A trace path without a copy is dropped, while an unmatched figure in the text stays as
  // written. The $1 in the target proves that it is inserted literally and not as a replacement
  // pattern.
  expect(
    rewriteDeliverableMediaPaths({ trace, content }, { 'd/a.png': '/lib/$1.png', 'my d/a 1.png': '/lib/2.png' }),
  ).toEqual({
    trace: traceOf({ name: 'x', imagePaths: ['/lib/$1.png'] }),
    content: '![a](/lib/$1.png "t") ![](/lib/2.png) ![](d\\a.png) ![](local:/b.png) ![](https://h/c.png)',
  })
})

test('a turn without a text is answered by what its tools did', () => {
  const read = (summary: string) => ({ name: 'fs_read_file', summary })
  const edits = ['+3 -1', '+2  -2'].map((summary, at) => ({
    name: 'fs_edit',
    toolArgs: { filePath: `${at}.ts` },
    summary,
  }))
  // Seven calls are counted, but the repeated c gives one line, so the last five distinct steps
  // begin at b. The change total takes the edits alone, 3 + 2 added and 1 + 2 removed; the +9 -9
  // is only text that a read returned.
  const trace = traceOf(...['a', 'b', 'c', 'c', '+9 -9'].map(read), ...edits)
  expect(buildToolTraceFallbackReply(trace).split('\n')).toEqual([
    '本轮 Agent 已执行 7 次工具，但未能生成最终文字总结。',
    '详细过程见上方「思考」折叠区；最近几步摘要：',
    ...['- fs_read_file：b', '- fs_read_file：c', '- fs_read_file：+9 -9', '- fs_edit：+3 -1', '- fs_edit：+2 -2'],
    ...['', '变更：2 个文件 · +5 -3', '', '如需说明，可在输入框发送：「总结一下刚才做了什么」。'],
  ])
  expect(buildToolTraceFallbackReply(traceOf())).toBe('')
})

test('after a crash nobody is told that a command which ran then has ended', () => {
  const command = { name: 'host_exec', argsBrief: 'npm run migrate' }
  const told = (tool: object) => describeToolSteps(traceOf({ ...command, ...tool })).includes('可能仍在运行')
  expect([{ pending: true }, { summary: '已停止' }, { summary: 'exit 0' }].map(told)).toEqual([true, true, false])
})

test('an account names every letter that was sent, and says how many it leaves out', () => {
  const send = (argsBrief: string) => ({ name: 'host_exec', argsBrief, summary: 'exit 0' })
  const letters = (count: number) =>
    Array.from({ length: count }, (_, at) => send(`mail -s "Your order of last week is on its way" ann-${at}@x.org`))
  const accountOf = (count: number) =>
    describeToolSteps(traceOf(...letters(count)))
      .split('\n')
      .slice(2)

  expect(accountOf(60)).toHaveLength(60)
  const many = accountOf(900)
  expect(many.join('\n').length).toBeLessThan(6100)
  // The notice is itself a line, so many.length - 1 steps are listed: with 50 lines, 49 are listed
  // and 851 left out.
  expect(many[0]).toBe(`- 另有更早的 ${900 - many.length + 1} 项没有列出，重做之前先核对`)
  expect(many.at(-1)).toBe('- host_exec（mail -s "Your order of last week is on its way" ann-899@x.org）：exit 0')
})

// Unreadable output leaves only the exit code, or 已执行 when there is none. Long text with a code is
// replaced by its length; 89 characters without one are cut to 88 and an ellipsis.
test.each([
  ['\uFFFD \n', '已执行'],
  ['import x exit 0 '.padEnd(200, 'y'), 'exit 0 · 输出 200 字'],
  [`Exit -1 ${'Ð'.repeat(50)}`, 'exit -1'],
  ['字'.repeat(89), `${'字'.repeat(88)}…`],
])('a command’s output is shortened for the reply: %#', (output, short) =>
  expect(shortenToolSummaryForReply('host_exec', output)).toBe(short),
)

test('the continue row says which budget ran out', () => {
  // 130 calls against a budget of 120 are told as 120/120.
  const limitInfo = { toolCallsUsed: 130, maxToolCalls: 120, maxRounds: 30 }
  expect(formatAgentContinueHint({ reason: 'tool_limit', limitInfo })).toBe(
    '本段预算用完（工具 120/120，最多 30 轮），点击「继续」从断点恢复。',
  )
})
