/*
 * Checks when two wordings count as the same remembered fact. withoutForgotten drops a fact that
 * merely rewords a forgotten one but keeps one with another name, port, address or tool, and
 * hasLostEntries tells whether entries were taken out of a project memory text.
 */
import { expect, test } from 'vitest'
import { withoutForgotten } from '../../../src/agent/knowledge/forgotten.ts'
import { hasLostEntries, mergeProjectMemoryEntries } from '../../../src/agent/knowledge/project-memory.ts'
import type { InvokeRpc } from '../../../src/gateway/methods.ts'

test.for([
  ['The cat of the user is called Tom', 'The cat of the user is named Tom.', 'The cat of the user is called Jerry'],
  [
    'The staging server listens on port 3000',
    'the staging server listens on Port 3000',
    'The staging server listens on port 4000',
  ],
  ['项目部署服务器地址是 10.0.0.5', '项目的部署服务器地址是 10.0.0.5。', '项目部署服务器地址是 10.0.0.8'],
  ['用户偏好用 npm 安装依赖', '用户偏好使用 npm 安装依赖', '用户偏好用 pnpm 安装依赖'],
] as const)(
  'what was forgotten as “%s” stays so, and what puts it right is learned',
  async ([known, again, corrected]) => {
    // Answers every call with the one forgotten text, whatever method is asked for.
    const invokeRpc = (async () => [known]) as unknown as InvokeRpc
    const facts = [again, corrected].map((content) => ({ content }))
    expect(await withoutForgotten(invokeRpc, facts)).toEqual([{ content: corrected }])
  },
)

test('nobody has taken out what a full project memory has no more room for', () => {
  // With 200 entries the memory is full, so "new" can only enter by pushing one out. That doesn't
  // count as a loss, but a reworded entry does.
  const full = Array.from({ length: 200 }, (_, at) => `- entry ${at}\n`).join('')
  const { text } = mergeProjectMemoryEntries(full, ['new'])
  expect(hasLostEntries(full, text)).toBe(false)
  expect(hasLostEntries(full, full.replace('entry 7\n', 'entry 7a\n'))).toBe(true)
})
