/*
 * Checks the signals that decide whether a turn gets code context, and the text that search
 * results become. A path, a mention or an editor selection speaks for code, while a blank message,
 * a remote workspace or content already at hand speaks against it. The last test turns the files
 * named by a task into a tier, which can switch the automatic search off.
 */
import { expect, test } from 'vitest'
import {
  extractCodebasePathsFromBlock,
  extractPathHintsFromText,
  formatCodebaseBlock,
  shouldAutoCodebaseSearch,
  shouldInjectCodeContext,
  textHasCodebaseMention,
} from '../../../src/agent/context/context-signals.ts'
import { inferTaskTierFromStructure, skipAutoCodebaseForTaskTier } from '../../../src/agent/context/task-tier.ts'

test('a message points at code by a path or by the mention', () => {
  // A full stop glued to the path, a `.md` file or a Chinese character right before the path
  // yields no hint. A path named twice is listed once, and the list ends at six, so `a/7.c` is
  // left out.
  for (const [text, hints] of [
    ['fix src/a.py please', ['src/a.py']],
    ['look at ./src/app.cpp', ['./src/app.cpp']],
    ['open C:\\my repo\\src\\main.py, then x.md', ['C:\\my repo\\src\\main.py']],
    ['`a/b.ts` "a/b.ts" (c/d.ts x', ['a/b.ts', 'c/d.ts']],
    ['fix src/a.py.', []],
    ['(src/x.md) done', []],
    ['see /abs/path.md now', []],
    ['改a/b.ts', []],
    ['a/1.c a/2.c a/3.c a/4.c a/5.c a/6.c a/7.c', ['a/1.c', 'a/2.c', 'a/3.c', 'a/4.c', 'a/5.c', 'a/6.c']],
  ] as const)
    expect(extractPathHintsFromText(text), text).toEqual(hints)
  // Case doesn't matter, but the mention must begin a word and not run on into more letters,
  // though a Chinese character may follow it directly.
  const mentions = ['@codebase find it', 'see @CODEBASE,', '@codebase里', 'x@Codebase', '@Codebases'].map(
    textHasCodebaseMention,
  )
  expect(mentions).toEqual([true, true, true, false, false])
})

test('the editor points at code too, and content that is there already is not searched for', () => {
  const selected = { editor: { hasActiveFile: true, hasSelection: true } }
  expect(shouldInjectCodeContext('why?', selected)).toBe(true)
  expect(shouldInjectCodeContext('why?', { ...selected, includeEditor: false })).toBe(false)
  expect(shouldInjectCodeContext('why?', { editor: { hasActiveFile: true } })).toBe(false)
  expect(shouldInjectCodeContext(' ', { forceCodeContext: true })).toBe(false)

  const local = { workspacePath: '/w', kind: 'local' }
  // Three characters are too short and four are enough; the mention is turned down here despite
  // its length.
  expect(['abc', 'abcd', '@codebase x'].map((query) => shouldAutoCodebaseSearch(query, local))).toEqual([
    false,
    true,
    false,
  ])
  expect(shouldAutoCodebaseSearch('abcd', null)).toBe(false)
  expect(shouldAutoCodebaseSearch('abcd', { workspacePath: 'ssh://a@b/c', kind: 'ssh' })).toBe(false)
  expect(shouldAutoCodebaseSearch('abcd', local, { hasArtifact: true })).toBe(false)
})

test('the search block shows hits, or says which kind of nothing was found', () => {
  // With a snippet limit of 3 the first text becomes `let`, so trimming comes before the cut; the
  // other order would leave a space and `le`. A hit without line numbers reads as 1-1.
  const results = [{ path: 'a.ts', startLine: 3, endLine: 9, snippet: ' let x \n' }, { path: 'b/c.ts' }]
  const block = formatCodebaseBlock('q', { results, totalCandidates: 0 }, 3, '【L】')
  expect(block).toBe('【L】\n查询：q\n模式：子串\n候选：0\n\n### 1. a.ts:3-9\nlet\n### 2. b/c.ts:1-1\n')
  expect(extractCodebasePathsFromBlock(block)).toEqual(['a.ts', 'b/c.ts'])
  const pasted = formatCodebaseBlock('a pasted table '.repeat(9000), { results })
  expect(pasted.length).toBeLessThan(500)
  expect(pasted).toContain('b/c.ts')
  expect(formatCodebaseBlock('q', { vectorSearch: true })).toBe('')
  expect(formatCodebaseBlock('q', { needsIndex: true })).toContain('还没有可检索的代码索引')
  expect(formatCodebaseBlock('q', null)).toContain('0 命中')
})

test('a task that names one or two files gets no automatic search', () => {
  // Both paths of the first row are one file once the slashes agree, hence trivial. Three files, a
  // mention, or no file at all give normal.
  for (const [input, taskTier, suggestedFiles] of [
    [{ pathHints: ['a\\b.ts'], editorPath: 'a/b.ts' }, 'trivial', ['a/b.ts']],
    [{ pathHints: ['a', 'b'], artifactPath: 'c' }, 'normal', ['a', 'b', 'c']],
    [{ pathHints: ['a'], codebaseMention: true }, 'normal', ['a']],
    [{}, 'normal', []],
  ] as const) {
    const result = inferTaskTierFromStructure(input)
    expect(result).toMatchObject({ taskTier, suggestedFiles })
    expect(skipAutoCodebaseForTaskTier(result)).toBe(taskTier === 'trivial')
    expect(skipAutoCodebaseForTaskTier(result, false)).toBe(false)
  }
})
