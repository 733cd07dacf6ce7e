// The indexes in the window: a turn starts them, the next one is served by them, and the pane shows, builds and searches.
import { expect, test } from 'vitest'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, send, started, textOfRequest } from '../sessions/session-steps.ts'
import { showPane, workIn } from './pane-steps.ts'

/**
 * The first file gives three symbols: the class and its two methods. The NUL character makes the
 * second one binary, so it is counted as left out.
 */
const FILES = {
  'Cart.java': 'class Cart {\n  int addPrices() { return 1; } // <b>sum</b>\n  void pay() { addPrices(); }\n}\n',
  'Blob.java': '\0',
}

test('a turn starts both indexes, which then serve the prompt, the tools and the pane', async () => {
  // All three calls go out in one turn, and their results are compared in this order further down.
  const toolCalls = [
    { name: 'codebase_search', args: { query: 'add prices' } },
    { name: 'graph', args: { operation: 'callers', name: 'addPrices' } },
    { name: 'read_symbol', args: { name: 'pay' } },
  ]
  const { page, model, project } = await startDesktop([{ text: 'first' }, { toolCalls }, { text: 'second' }], {
    prepare: (user) => writeFiles(user.project, FILES),
  })
  const shown = (id: string) => until(() => page.textContent(`#${id}`))
  async function search(query: string) {
    await page.fill('#index-panel-query', query)
    await page.press('#index-panel-query', 'Enter')
  }
  await started(page)
  await showPane(page, 'index')
  await shown('graph-panel-state').toBe('请先选择工作空间')
  expect(await page.isDisabled('#graph-panel-rebuild')).toBe(true)
  await workIn(page, project)
  // `workIn` reloads the window, so the pane has to be opened again.
  await showPane(page, 'index')
  await shown('codebase-panel-state').toBe('未建立')
  await search(' ')
  await shown('graph-panel-results').toBe('请输入搜索词')
  await search('pay')
  // The two searches report on their own: one says that it has no index yet, the other just finds
  // no symbol.
  await shown('codebase-panel-results').toContain('片段通道不可用：本工作区还没有可检索的代码索引')
  await shown('graph-panel-results').toBe('无命中符号')

  await send(page, '@Codebase addPrices')
  await answered(page, 'first')
  // The first message starts the indexes but does not wait for them, so its request carries no
  // search results.
  expect(textOfRequest(model.requests[0]!)).not.toContain('【Codebase 检索】')
  // The second message may go out only once both indexes are ready, otherwise it could miss them
  // as the first did.
  await shown('codebase-panel-state').toBe('已就绪（可检索）')
  await shown('graph-panel-summary').toBe('3 符号')
  await shown('graph-panel-skipped').toBe('未收录：1 个二进制文件')
  await page.waitForSelector('#side-tab-index:not(.is-busy)')

  await send(page, '@Codebase addPrices')
  await answered(page, 'second')
  expect(textOfRequest(model.requests[1]!)).toMatch(/【Codebase 检索】.*Cart\.java:2-2.*【仓库结构图】/)
  // Request 1 asked for the tools, so request 2 is the one that brings their results back.
  const results = model.requests[2]!.body.messages.filter(({ role }) => role === 'tool').map(({ content }) => content)
  expect(results).toEqual(
    ['int addPrices()', '"callerSymbol":"pay"', '3|   void pay()'].map((text) => expect.stringContaining(text)),
  )

  await search('addPrices')
  // The tags appear as plain text, so the source was not put into the page as markup.
  await shown('codebase-panel-results').toContain('// <b>sum</b>')
  // The line range and the full name run together because `textContent` puts no space between
  // neighbouring elements.
  await shown('graph-panel-results').toContain('method addPrices Cart.java · L2–2Cart.addPrices')

  writeFiles(project, { 'notes.md': 'more' })
  await page.click('#codebase-panel-rebuild')
  // `notes.md` joins `Cart.java`, and the binary file still does not count.
  await shown('codebase-panel-files').toBe('2')
  await page.click('#menu-app-trigger')
  await page.getByRole('button', { name: '权限', exact: true }).click()
  expect(await page.isChecked('#index-switch-graphAutoIncremental')).toBe(true)
  await page.check('#index-switch-indexSemanticSearch')
  // No vector channel is set up here, so the switch leads to a failure that says which half was
  // built.
  await shown('codebase-panel-state').toBe('失败：未配置向量通道：片段已建，向量未建')
})
