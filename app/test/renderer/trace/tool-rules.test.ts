/*
 * Checks, mostly through tables of cases, the functions that turn an agent's tool call into what a
 * trace shows: a one-line brief, the path of the file concerned, counts of changed lines, and diff
 * markup. diffOf builds the compact diffs that the merging and drawing tests feed on, edit builds
 * tool rows, and linesIn reduces markup to its visible text, so that the expectations do not
 * depend on tags. The tests share no state and need no order.
 */
import { expect, test } from 'vitest'
import { compactDiffForTrace } from '../../../src/agent/tool-results/compact-diff.ts'
import { formatToolArgsBrief } from '../../../src/agent/tool-results/tool-brief.ts'
import { stoppedToolRow } from '../../../src/agent/tool-results/tool-row.ts'
import type { TraceTool } from '../../../src/foundation/messages/run-events.ts'
import {
  formatAgentsMdSideBySideDiffHtml,
  formatInlineUnifiedDiffHtml,
} from '../../../src/renderer/trace/tools/diff-markup.ts'
import {
  canonicalArtifactPathFromTool,
  collectFileChanges,
  resolveToolDiffBody,
} from '../../../src/renderer/trace/tools/file-changes.ts'
import { buildThinkingInlineDiffHtml } from '../../../src/renderer/trace/tools/inline-diff.ts'
import { pathsMatch } from '../../../src/renderer/trace/tools/tool-args.ts'
import { mergeEditDiffs } from '../../../src/services/files/changed-lines.ts'

/**
 * The assertion only quiets the type: fields that yield no diff would fail later, at the first use
 * of the result.
 */
const diffOf = (fields: object) => compactDiffForTrace(fields)!
/**
 * Fields given replace the defaults whole and are not merged into them, so a case that passes its
 * own toolArgs has to repeat the filePath.
 */
const edit = (filePath: string, fields: Partial<TraceTool> = {}) => ({
  name: 'fs_edit',
  toolArgs: { filePath },
  ...fields,
})
const numbered = (count: number) => Array.from({ length: count }, (_, at) => `line ${at + 1}`).join('\n')
/**
 * Takes what stands between a > and the next <. Entities stay as written, and an element without
 * any text gives no entry.
 */
const linesIn = (markup: object) => [...String(markup).matchAll(/>([^<]+)</g)].map(([, text]) => text!)

// The fallback is cut JSON: the 9 characters of {"text":" and 71 of the value make 80 before the
// ellipsis. In the last case toString is no function, so turning the pattern into a string throws,
// and the brief has to come out empty instead.
test.each([
  ['host_exec', { command: 'x'.repeat(130) }, 'x'.repeat(100)],
  ['fs_list_dir', { dirPath: 'src' }, 'src'],
  ['read_symbol', { symbol: 'run', path: 'a.ts' }, 'run @ a.ts'],
  ['lsp', { operation: 'hover', filePath: 'a.ts', line: 3 }, 'hover a.ts:3'],
  ['web_search', { query: 'q', site: 'a.org', page: 2, engine: 'bing', fetchTop: 3 }, 'q site:a.org p2 [bing] +3篇'],
  ['computer', { action: 'drag', coordinate: [10, 20], to: [1, 2], key: 'shift' }, 'drag (10, 20)→(1, 2) shift'],
  ['other', { text: 'y'.repeat(90) }, `{"text":"${'y'.repeat(71)}…`],
  ['grep', { pattern: { toString: 1 } }, ''],
])('the brief of %s', (name, args, brief) => expect(formatToolArgsBrief(name, args)).toBe(brief))

// A relative path matches the end of an absolute one whatever the case and the slashes, but only
// by whole segments: pp.md is not the end of app.md. A blank path matches nothing, not even
// itself.
test.each([
  ['src/App.md', String.raw`D:\work\proj\src\app.md`, true],
  ['src/a/config.json', 'lib/b/config.json', false],
  ['pp.md', 'app.md', false],
  ['app.md', 'local:/work/app.md', false],
  [' ', ' ', false],
])('%s and %s are one file: %s', (a, b, same) => expect(pathsMatch(a, b)).toBe(same))

// The same line of code is refused as a brief and as a pending argument, while a finished call may
// have an odd name such as "a (1).txt".
test.each<[string, Omit<TraceTool, 'name'>, string]>([
  ['the result wins', { result: { path: 'real/a.md' }, argsBrief: 'b.md' }, 'real/a.md'],
  ['arguments under another key', { toolArgs: { file: 'a.md' } }, 'a.md'],
  ['an old brief', { argsBrief: '(docs/a.md) → 已写入' }, 'docs/a.md'],
  ['cut JSON', { argsBrief: String.raw`{"filePath":"d\\a.md","content":"ab…` }, String.raw`d\a.md`],
  ['only a summary', { summary: 'a.md · 已写入 +3 -1' }, 'a.md'],
  ['a folder named like a keyword', { toolArgs: { filePath: 'export/账单.ts' } }, 'export/账单.ts'],
  ['an odd name that was written', { toolArgs: { filePath: 'a (1).txt' } }, 'a (1).txt'],
  ['code that is still to be refused', { toolArgs: { filePath: 'const a=b/2' }, pending: true }, ''],
  ['a line of code', { argsBrief: 'const a=b/2' }, ''],
  ['a word', { argsBrief: 'README' }, ''],
])('the file of an edit: %s', (_why, fields, path) =>
  expect(canonicalArtifactPathFromTool({ name: 'fs_write_file', ...fields })).toBe(path),
)

test('a file stands where it was first edited, with the counts of all its good edits', () => {
  const changes = collectFileChanges([
    edit('src/a.ts', { summary: 'a.ts · +1 -1' }),
    edit('b.ts', { pending: true }),
    edit('/w/src/a.ts', { diff: diffOf({ added: 4, removed: 2 }) }),
    edit('src/a.ts', { summary: '+9 -9', failed: true }),
    stoppedToolRow(edit('c.ts', { pending: true, toolArgs: { filePath: 'c.ts', content: 'x' } })),
  ])
  // The relative and the absolute path fall into one entry, which keeps the first position but
  // takes the longer path. Its counts are 1 + 4 and 1 + 2; the failed +9 -9 is left out. A pending
  // edit has null counts, not zeros, and the stopped one gives no entry.
  expect(changes).toEqual([
    { path: '/w/src/a.ts', name: 'a.ts', added: 5, removed: 3, pending: false },
    { path: 'b.ts', name: 'b.ts', added: null, removed: null, pending: true },
  ])
})

test('the edits of a file come to its text before the first against that after the last', () => {
  // The counts are taken anew from the outer texts: from "a" to "a\nw * h" one line is added,
  // where a sum over both edits would say 2 added and 1 removed.
  const [added, fixed] = [diffOf({ beforeText: 'a', afterText: 'a\nw + h' }), diffOf({ afterText: 'a\nw * h' })]
  expect(
    mergeEditDiffs([
      { ...added, added: 1 },
      { ...fixed, added: 1, removed: 1 },
    ]),
  ).toEqual({
    ...{ created: false, beforeText: 'a', afterText: 'a\nw * h' },
    ...{ added: 1, removed: 0 },
  })
  // Without whole texts there is nothing to compare, so here the counts are summed, 2 + 2, and the
  // snippets follow each other with a 0 between them.
  const part = (afterSnippet: string) => ({ ...diffOf({ textTruncated: true, afterSnippet }), added: 2 })
  expect(mergeEditDiffs([part('one'), part('two')])).toMatchObject({ added: 4, lines: ['-', '+one', 0, '-', '+two'] })
  // The content is itself JSON around a content field and has to be unwrapped. The newline at its
  // end does not count as a second line.
  const written = resolveToolDiffBody({ name: 'fs_write_file', toolArgs: { content: '{"content":"hi\\n"}' } })
  expect(written).toMatchObject({ afterText: 'hi\n', created: true, added: 1, removed: 0 })
})

test('a trace keeps whole texts or none, never cut ones', () => {
  // The limit is inclusive: 120,000 characters are kept, and one more drops the text altogether.
  // Only the snippet may be shortened.
  const [fits, long] = ['x'.repeat(120_000), 'x'.repeat(120_001)]
  const diff = diffOf({ beforeText: fits, afterText: long, afterSnippet: long })
  expect([diff.beforeText?.length, diff.afterText, diff.afterSnippet?.length]).toEqual([120_000, undefined, 12_000])
  expect(diffOf({ textTruncated: true, beforeText: 'a' })).not.toHaveProperty('beforeText')
})

test('a diff shows its changes, escaped, with three lines around them', () => {
  const shown = linesIn(formatInlineUnifiedDiffHtml(numbered(30), numbered(30).replace('line 10', '<b>')))
  expect(shown.join('|')).toBe('…| line 7| line 8| line 9|-line 10|+&lt;b&gt;| line 11| line 12| line 13')
  // The left side gets a no-break space opposite the added line, so both sides have two rows.
  const { beforeHtml, afterHtml } = formatAgentsMdSideBySideDiffHtml('a', 'a\nb')
  expect([...linesIn(beforeHtml), ...linesIn(afterHtml)]).toEqual(['a', '\u00a0', 'a', 'b'])
})

test('a long file shows just its changes, and only a very long diff is cut', () => {
  const beforeText = numbered(9000)
  const drawn = (afterText: string) => linesIn(buildThinkingInlineDiffHtml(diffOf({ beforeText, afterText })))
  const changes = drawn(`!${beforeText}!`).filter((line) => /^[+-]/.test(line))
  expect(changes).toEqual(['-line 1', '+!line 1', '-line 9000', '+line 9000!'])
  expect(drawn(beforeText)).toEqual(['无 diff 内容'])
  expect(drawn(beforeText.replaceAll('line', 'row')).at(-1)).toBe('（diff 过长，其余 6001 行未显示）')
})
