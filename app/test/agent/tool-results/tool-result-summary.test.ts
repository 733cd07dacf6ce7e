/*
 * Pins the one-line summaries of tool results, written in Chinese for the most part.
 * summarizeToolResult puts a failure first, then picks a format by tool name and joins the facts
 * it finds with a middle dot. Tools it does not know and results that are not objects give a plain
 * word for done. summarizeHostExecResult shares the input but words an error in its own, shorter
 * way.
 */
import { expect, test } from 'vitest'
import { summarizeHostExecResult, summarizeToolResult } from '../../../src/agent/tool-results/tool-result-summary.ts'

/**
 * The frame {"a":""} takes 8 characters, so 72 more make 80, the longest JSON output that is shown
 * as it is. At 81 its length is given instead.
 */
const json80 = JSON.stringify({ a: 'x'.repeat(72) })
const json81 = JSON.stringify({ a: 'x'.repeat(73) })

// Zeros are facts and must show: display 0, epoch 0 and 0 typed characters appear, while an
// unknown height becomes a question mark. A failing command is described by stderr, or by stdout
// when stderr is missing; a successful one prefers stdout. `constructor` is a name that plain
// objects inherit, so a lookup by tool name must not take it for a format. Of 3 requests, a 404
// and a failed one count as 2 abnormal, and 3 assertions with 1 failure read as 2/3.
test.each<[tool: string, result: unknown, summary: string]>([
  // failures, and what is no result
  [
    'grep',
    { error: 'x'.repeat(200), errorCode: 'REPEAT_BLOCK', suggestedFix: '换参数' },
    `失败：[REPEAT_BLOCK] ${'x'.repeat(120)} · 换参数`,
  ],
  ['host_exec', { error: '命令过长' }, '失败：命令过长'],
  ['grep', null, '完成'],
  ['grep', 'text', '完成'],
  ['unheard_of', { ok: true }, '完成'],
  ['constructor', { ok: true }, '完成'],

  // files
  ['fs_edit', { path: 'src\\a.ts', diff: { created: true, added: 3 }, replacements: 1 }, 'a.ts · 新建 · +3 -0 · 1 处'],
  [
    'fs_edit',
    { path: '/w/a.ts', diff: { created: false, added: 1, removed: 2 }, replacements: 2 },
    'a.ts · 已替换 · +1 -2 · 2 处',
  ],
  ['fs_write_file', { path: 'a.png', diff: null }, 'a.png · 已写入'],
  ['fs_list_dir', [{ name: 'a' }, { name: 'b' }], '2 项'],
  ['fs_list_dir', { entries: [] }, '0 项'],

  // commands
  ['host_exec', { code: 2, stdout: 'partly', stderr: ' no such file\n' }, 'exit 2 · no such file'],
  ['host_exec', { code: 0, stdout: 'done\n', stderr: 'a warning' }, 'done'],
  ['host_exec', { code: 0, stderr: 'a warning' }, 'a warning'],
  ['host_exec', { stdout: json81 }, 'exit 0 · 输出 81 字'],
  ['host_exec', { code: 0, stdout: json80 }, json80],
  ['host_exec', { code: 0, stdout: `<HTML>${'x'.repeat(90)}` }, 'exit 0 · 输出 96 字'],
  ['host_exec', { code: 0, stdout: 'y'.repeat(101) }, `${'y'.repeat(100)}…`],
  ['host_exec', { code: 0, stdout: 'true\n' }, 'exit 0 · true'],
  ['host_exec', { exitCode: 1 }, 'exit 1'],
  ['host_exec', { code: 1, stdout: '2 {failed}\n' }, 'exit 1 · 2 {failed}'],
  ['host_exec', {}, '命令成功（无输出）'],
  ['host_exec', { detached: true, pid: 123 }, '已后台启动（PID 123）'],
  ['host_exec', { detached: true, pid: 123, handle: 'l-1' }, '已后台启动（l-1）'],
  ['host_exec', { timedOut: true, stillRunning: true }, '已转后台继续运行'],
  ['host_proc', { stdout: ' ready ' }, 'ready'],
  ['host_proc', { stdout: '', exitCode: 3 }, 'exit 3'],

  // searches, the web, questions
  ['grep', { matches: [1, 2], truncated: true }, '2 处匹配 · 已截断'],
  ['grep', { matches: [], countOnly: true, count: 37 }, '37 处匹配'],
  ['glob', { files: ['a'] }, '1 个文件'],
  ['codebase_search', { results: [1], vectorSearch: true }, '1 个代码片段 · 向量'],
  ['lsp', { kind: 'hover', hover: null }, '无 hover'],
  [
    'web_search',
    { resultCount: 5, pages: [{ ok: true }, {}], length: 900, truncated: true },
    '5 个结果 · 正文 1/2 篇 · 900 字（已截断）',
  ],
  ['web_search', { text: 'four' }, '4 字'],
  ['agent_clarify', { selectedIds: ['a', 'b'], labels: ['甲', '乙'], freeText: ' 快 ' }, '已选：甲、乙 · 补充：快'],
  ['agent_clarify', { selectedIds: [] }, '已确认'],

  // browser and screen
  ['browser_navigate', { url: 'http://a', title: 'A', engine: 'cdp', channel: 'chrome' }, 'A · cdp/chrome'],
  ['browser_back', { url: 'http://a' }, 'back → http://a'],
  ['browser_snapshot', { title: 'A' }, '完成'],
  [
    'browser_snapshot',
    { elements: [1], title: 'A', refEpoch: 0, blockedIframes: [1] },
    '1 个元素 · A · epoch 0 · 1 个跨域 iframe',
  ],
  [
    'browser_network',
    { entries: [{ status: 404 }, { failed: true }, { status: 200 }], count: 3 },
    '3 条请求 · 2 条异常',
  ],
  ['browser_visual_diff', { changed: true, changedPercent: 12.5 }, '画面有变化 · 12.5% 像素'],
  ['browser_expect', { total: 3, failed: 1 }, '断言 2/3 通过 · 1 条未通过'],
  ['browser_screenshot', { base64Omitted: true, width: 800, path: 'C:\\x\\a.png' }, '截图 800×? · 已存 a.png'],
  [
    'browser_import_storage',
    { cookies: { applied: 3 }, localStorage: { applied: 0 } },
    '已导入 · Cookie 3 · localStorage 0',
  ],
  ['browser_export_storage', { cookieCount: 0, localStorageCount: 2 }, '已导出 Cookie 0 条 · localStorage 2 项'],
  [
    'browser_route',
    { action: 'add', added: { id: 'r1', type: 'block', urlPattern: '*.png' } },
    '已加规则 r1 · block *.png',
  ],
  ['browser_downloads', { downloads: [{ fileName: 'a' }, { status: 'done', path: '/b' }] }, 'done · /b'],
  ['browser_status', { browserview: {}, activeEngine: 'cdp' }, '空闲 · cdp'],
  [
    'computer',
    { action: 'wait', display: 0, screen: { width: 8, height: 6 }, typed: 0, waitedMs: 2000 },
    'wait · 屏 0 · 8×6 · 输入 0 字 · 等了 2s',
  ],
  ['computer', { waitedMs: 1234, stable: false }, '动作 · 画面仍在变 · 等了 1.2s'],
])('%s: %j', (tool, result, summary) => {
  // The whole string is compared, so the order of the parts and the separators are fixed too.
  expect(summarizeToolResult(tool, result)).toBe(summary)
})

test('a separate error comes first, with the code and the advice of the result', () => {
  // The output looks successful and there is no `error` field, so the failure can come from the
  // third argument alone.
  const result = { stdout: 'fine', errorCode: 'E', suggestedFix: 'retry' }
  expect(summarizeToolResult('host_exec', result, 'broken')).toBe('失败：[E] broken · retry')
  // The command summary leaves out both the code and the advice.
  expect(summarizeHostExecResult(result, 'broken')).toBe('错误: broken')
})
