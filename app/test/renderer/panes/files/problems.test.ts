/*
 * Drives one desktop window through a scripted conversation and follows the diagnostics from the
 * language servers to the editor marks, the list, the note below the answer and the next request
 * to the model. The scripted answers are used up in order: the first turn writes two errors, the
 * second mends them, the third only looks. After that come unsaved text, a write from outside, a
 * server that cannot start and the setting switched off. All steps share one window and one
 * project, so each relies on the state that the step before has left.
 */
import { expect, test } from 'vitest'
import { type Desktop, startDesktop } from '../../../fixtures/desktop/desktop.ts'
import { writeFiles } from '../../../fixtures/files/write-files.ts'
import { INSTALLED_SERVERS, installCheckers, useLanguageServers } from '../../../fixtures/servers/language-servers.ts'
import { until } from '../../../fixtures/waiting.ts'
import { answered, send } from '../../sessions/session-steps.ts'
import { openSettings } from '../../settings/settings-steps.ts'
import { typeAtEnd } from './editor/editor-steps.ts'
import { fileRow, startInFolder } from './files-steps.ts'

const write = (filePath: string, content: string) => ({ name: 'fs_write_file', args: { filePath, content } })
/**
 * The newest request may end with a tool result, so the search goes backwards to the last message
 * with the role `user`.
 */
const lastQuestion = ({ model }: Desktop) =>
  JSON.stringify(model.requests.at(-1)!.body.messages.findLast(({ role }) => role === 'user'))

test('an error of the agent is marked, listed, noted and told to the next turn, until it is mended', async () => {
  // Keeps the end of the first answer back, so marks and list are checked while the turn still
  // runs.
  const writtenErrors = Promise.withResolvers<void>()
  const app = await startDesktop(
    [
      { toolCalls: [write('a.ts', '\nexport const count: number = "<b>"\n'), write('b.py', 'count = one\n')] },
      { text: '写好了', holdEnd: writtenErrors.promise },
      { toolCalls: [write('a.ts', 'export const count: number = 2\n'), write('b.py', 'count = 2\n')] },
      { text: '改好了' },
      { toolCalls: [{ name: 'lsp', args: { operation: 'documentSymbol', filePath: 'a.ts' } }] },
      { text: '看过了' },
    ],
    {
      prepare({ userData, project }) {
        // The command for clangd does not exist, so `c.c` can later show what a server that fails
        // to start leads to.
        useLanguageServers(userData, { ...INSTALLED_SERVERS, clangd: { command: '/no/such/server', shell: false } })
        installCheckers(project, 'typescript', 'pyright')
        writeFiles(project, {
          'tsconfig.json': '{}',
          'a.ts': 'export const count = 1\n',
          'c.c': '',
        })
      },
    },
  )
  const { page } = app
  const list = () => page.locator('.problems-list').innerText()
  const marks = () => page.locator('.squiggly-error').count()
  const lastAnswer = () => page.locator('#chat-list .msg.assistant').last().innerText()
  await startInFolder(page, app.project)
  await fileRow(page, 'a.ts').click()
  await page.waitForSelector('.monaco-editor')

  await send(page, '请修改 a.ts 和 b.py')
  await until(marks).toBe(1)
  // The text starts with an empty line and `export const ` takes 13 characters, hence 2:14.
  await until(list).toMatch(/^错误\s+a\.ts:2:14 2322\s+Type 'string' is not assignable to type 'number'\.$/)
  await page.click('.problems-row')
  await page.waitForSelector('.monaco-goto-line-highlight')
  await fileRow(page, 'b.py').click()
  await until(list).toContain('b.py:1:9 reportUndefinedVariable')
  await until(marks).toBe(1)
  writtenErrors.resolve()
  await answered(page, '写好了')
  // Each file has one error, which makes 2. Either may be named first, as the servers answer in no
  // fixed order.
  expect(await lastAnswer()).toMatch(/error 级静态诊断（共 2 处，首条：.*(a\.ts:2|b\.py:1)/)

  await send(page, '把错误修好')
  await until(lastAnswer).toContain('改好了')
  await answered(page, '改好了')
  // The first turn took requests 0 and 1, the tool calls and the text, so request 2 opens the
  // second turn.
  const told = JSON.stringify(app.model.requests[2]!.body.messages)
  for (const text of ['【工作区诊断 · Diagnostic Store】', '### a.ts\\n- [error] L2:14 2322 — Type', '### b.py'])
    expect(told).toContain(text)
  expect(await lastAnswer()).not.toContain('静态诊断')
  await until(list).toBe('当前文件无诊断')
  await until(marks).toBe(0)
  await fileRow(page, 'a.ts').click()
  await until(list).toBe('当前文件无诊断')

  await send(page, '再看看 a.ts')
  await answered(page, '看过了')
  expect(lastQuestion(app)).not.toContain('工作区诊断')
  // The last message is the result of the `lsp` call, which must name the symbol `count`.
  expect(app.model.requests.at(-1)!.body.messages.at(-1)?.content).toContain('count')

  await typeAtEnd(page, 'missing;')
  await until(list).toContain("Cannot find name 'missing'")
  const checkSaved = `ZolvarGateway.gatewayCall('workspace.diagnostics', { files: ['a.ts'], listedOnly: true })`
  // The typed text is not saved, so the check of the file on disk finds nothing while the list
  // shows the error.
  expect(await page.evaluate(checkSaved)).toMatchObject({ items: [] })
  // Listens before the write below, otherwise the event could pass unheard. It is awaited only
  // after the write.
  const redraw = page.evaluate(`new Promise((start) => zolvia.onGatewayEvent(
    ({ event }) => event === 'diagnostics.store_updated' && start()))`)
  writeFiles(app.project, { 'b.py': 'count = 3\n' })
  await redraw
  await page.evaluate(`ZolvarGateway.gatewayCall('workspace.diagnostics_store', {})`) // after the list's own read
  // The redraw for `b.py` must not replace the error of the unsaved text with the clean result
  // from disk.
  expect(await list()).toContain("Cannot find name 'missing'")

  await page.evaluate(`zolvia.gatewayRpc({ method: 'workspace.diagnostics', params: { files: ['c.c'] } })`)
  await fileRow(page, 'c.c').click()
  // A check that failed must not read like a file without errors.
  await until(list).toContain('诊断未完成：language server unavailable')

  await openSettings(page, 'perms')
  await page.uncheck('#perm-lsp-diagnostics')
  await until(() => page.locator('#perms-hint').innerText()).toBe('LSP 诊断已关闭 ✓')
  await until(() => page.locator('.problems-list').textContent()).toBe('LSP 未启用')

  await app.program.quit()
  // The language servers must end with the program. Polling gives them time to go.
  await until(app.processes).toEqual([])
})
