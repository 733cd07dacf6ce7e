/*
 * Checks how a repository's AGENTS.md and its project map become one bounded block for the prompt.
 * A fake RPC serves both texts, and the limits are small enough that short strings already force
 * cuts. The tests follow the block from trimming the repository text, through choosing sections by
 * the open files, to sharing the budget among the chosen sections.
 */
import { expect, test } from 'vitest'
import { allocateAgentSectionQuotas, fetchAgentsMdBlock } from '../../../src/agent/context/agents-md-block.ts'
import type { InvokeRpc } from '../../../src/gateway/methods.ts'

const section = (id: string, body: string, paths = '') =>
  `<!-- zolvar:section:${id} status=stable${paths && ` paths="${paths}"`} -->\n${body}\n\n`

function blockOf(repo: string, map: string, openFilePaths: string[] = []) {
  // Any path other than AGENTS.md is answered with the map.
  const invokeRpc = (async (_: string, { filePath }: { filePath: string }) => ({
    data: filePath === 'AGENTS.md' ? repo : map,
  })) as InvokeRpc
  const limits = { AGENTS_MD_MAX: 2000, AGENTS_MD_REPO_MAX: 20 }
  return fetchAgentsMdBlock({ runWorkspaceRoot: '/w', openFilePaths }, { invokeRpc }, limits)
}

test('the repository’s file is cut on whole lines, and a copy of it is sent once', async () => {
  // The two lines have 22 characters against a limit of 20, so only the first survives. If not
  // even one whole line fits, the block is empty.
  expect(await blockOf('first line\nsecond line', '')).toMatch(/^【仓库约定.*\n\nfirst line\n（已按行裁剪[^\n]*$/s)
  expect(await blockOf('no markers', 'no markers\n')).toMatch(/^【项目地图.*\n\nno markers$/s)
  expect(await blockOf('one line that is far too long', '')).toBe('')
})

test.for([
  [[], true],
  [['D:\\proj\\Tools\\ue\\x.py'], true],
  [['docs/a.md'], true],
  [['docs/deep/a.md', 'mytools/x'], false],
] as const)('a section with paths, in a turn about %j', async ([paths, isInjected]) => {
  const map = `# Map\n${section('commands', 'C')}${section('testing', 'T')}${section('gotchas', 'G', 'tools/**, docs/*.md')}`
  const block = await blockOf('', map, [...paths])
  expect(block.match(/^[CTG]$/gm)).toEqual(isInjected ? ['G', 'C'] : ['C'])
  expect(block).toContain(isInjected ? '本轮注入 2/3 段' : '未注入：gotchas；')
})

test('a map over its budget says so, and each section gets its share', async () => {
  // Each line takes 40 characters with its break, so ten lines fit a share whole and 99 lines
  // exceed the entire budget.
  const lines = (letter: string, count: number) => `- ${letter.repeat(37)}\n`.repeat(count).trim()
  const map =
    section('overview', lines('o', 10)) + section('gotchas', lines('g', 99)) + section('commands', lines('c', 99))
  const block = await blockOf('', map)
  expect(block.length).toBeLessThanOrEqual(2000)
  expect(block).toContain('超出注入预算 2,000 字')
  expect(block).toContain(`${lines('o', 10)}\n\n<!--`)
  expect(block.match(/本段另有 \d+ 行未注入/g)).toHaveLength(2)
  // The first section needs just 100, and the 900 left over are split evenly between the two that
  // want more.
  expect(allocateAgentSectionQuotas([100, 600, 900], [1, 1, 1], 1000)).toEqual([100, 450, 450])
})
