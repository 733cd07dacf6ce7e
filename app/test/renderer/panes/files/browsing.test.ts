/*
 * Drives the file list, the open file and the list of products in the real window, and checks them
 * by the text they show. Each test lays out folders on disk, starts the desktop and then puts a
 * session into a folder, because what the panes show depends on that folder. The first test
 * browses by hand, the second follows a scripted turn up to its withdrawal, and the third opens
 * foreign paths over SSH. As the panes catch up with the disk in their own time, most checks poll
 * until the text fits.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startDesktop } from '../../../fixtures/desktop/desktop.ts'
import { seedSession } from '../../../fixtures/desktop/window-ledger.ts'
import { writeFiles } from '../../../fixtures/files/write-files.ts'
import { startSshServer, testSsh } from '../../../fixtures/ssh/ssh-server.ts'
import { until } from '../../../fixtures/waiting.ts'
import { answered, reload, rowOf, send, view } from '../../sessions/session-steps.ts'
import { fileRow, fileView, listedNames, shownText, startInFolder } from './files-steps.ts'

const listText = (page: Page) => page.locator('#artifacts-file-list').innerText()
/**
 * Group headings are entries like the products. White space is folded, and an age in minutes is
 * turned into "just now", so a slow run reads the same as a fast one.
 */
const products = async (page: Page) =>
  (await page.locator('#products-list > *').allInnerTexts()).map((text) =>
    text.replace(/\s+/g, ' ').replace(/\d+ 分钟前/, '刚刚'),
  )
const write = (filePath: string, content: string) => ({ name: 'fs_write_file', args: { filePath, content } })

/**
 * The row may be hidden in a folded group of another folder, which has to be opened before the row
 * can be clicked.
 */
async function viewInOtherFolder(page: Page, sessionId: string) {
  if (!(await rowOf(page, sessionId).isVisible()))
    await page.click('.history-folder-group.is-collapsed .history-folder-toggle')
  await view(page, sessionId)
}

test('a workspace opens on its first file, and is browsed by pointer and keys', async () => {
  const { page, project, workspace } = await startDesktop()
  // The numbers are padded to three digits, so the order of the names is that of the numbers, from
  // f000 to f499.
  const many = Array.from({ length: 500 }, (_, at) => [`many/f${String(at).padStart(3, '0')}.js`, `file_${at}`])
  // Names that mislead: a folder that looks like a document, and a file that is called like a
  // build folder. The list has to go by what they are.
  writeFiles(project, {
    ...Object.fromEntries(many),
    'AGENTS.md/inside.md': '',
    'README.md': 'read_me',
    'b.js': '',
    dist: 'a file, not a folder',
    'node_modules/x.js': '',
    '~$lock.docx': '',
  })
  for (const name of ['empty', 'doomed']) mkdirSync(join(project, name))
  writeFiles(workspace, { 'other.js': '' })

  await page.click('#side-tab-files')
  await until(() => listText(page)).toBe('未设置工作空间')
  const other = await seedSession(page, 'other', { workspacePath: workspace })
  const session = await startInFolder(page, project)
  await until(() => shownText(page)).toContain('read_me')
  // Folders come first, then files, each without regard to case. The contents of node_modules and
  // the lock file are left out, and the README is opened although b.js stands above it.
  expect(await listedNames(page)).toEqual(['AGENTS.md', 'doomed', 'empty', 'many', 'b.js', 'dist', 'README.md'])

  await fileRow(page, 'empty').click()
  await until(() => listText(page)).toContain('此文件夹为空')
  expect(await fileRow(page, '..').getAttribute('title')).toBe('工作区根目录')
  await fileRow(page, '..').click()
  await fileRow(page, 'doomed').waitFor()
  // The folder disappears from the disk while its row is still listed, so the click runs into an
  // error that the list has to show.
  rmSync(join(project, 'doomed'), { recursive: true })
  await fileRow(page, 'doomed').click()
  await until(() => listText(page)).toContain('加载失败：')
  await page.keyboard.press('Enter') // the focus has moved on to the way up
  await fileRow(page, 'many').click()
  await fileRow(page, 'f000.js').waitFor()
  expect(await shownText(page)).toContain('read_me')
  // Only a part of the 500 rows is in the page at one time. The keys still reach the rest: End
  // goes to f499, ArrowUp to f498, and Enter opens it.
  expect((await listedNames(page)).length).toBeLessThan(60)
  for (const key of ['End', 'ArrowUp', 'Enter']) await page.keyboard.press(key)
  await until(() => shownText(page)).toContain('file_498')

  await viewInOtherFolder(page, other)
  await page.click('#side-tab-files')
  await until(() => listedNames(page)).toContain('other.js')
  // The file opened in the first folder must not stay in view here. It comes back with its own
  // session.
  expect(await shownText(page)).toBe('选择文件查看内容')
  await viewInOtherFolder(page, session)
  await until(() => shownText(page)).toContain('file_498')

  await page.press('#artifacts-inner-resizer', 'ArrowRight')
  // With nothing stored the value would be 0, so this also proves that the width was saved.
  expect(Number(await page.evaluate(`localStorage.getItem('zolvia.ui.artifactsListWidth.v1')`))).toBeGreaterThan(38)
})

test("the panes follow a turn's writes and commands, a reload of the page, and the turn's withdrawal", async () => {
  // The text to replace is not in old.js, so the edit fails, and the file must not turn up among
  // the products.
  const failingEdit = { name: 'fs_edit', args: { filePath: 'old.js', oldString: 'absent', newString: 'x' } }
  // Makes files without a write tool, so the panes have to find these changes on the disk.
  const command = 'echo a,b > made.csv; echo by_command > README.md'
  // Holds the command back until the files of the first answer have been looked at.
  const hold = Promise.withResolvers<void>()
  const { page, project, workspace } = await startDesktop([
    { toolCalls: [write('notes.md', 'one\ntwo'), write('docs/notes.md', 'deep'), failingEdit] },
    { toolCalls: [{ name: 'host_exec', args: { command } }], holdStart: hold.promise },
    { text: 'all made' },
  ])
  writeFiles(project, { 'README.md': 'read_me', 'old.js': 'old' })
  writeFiles(workspace, { '报告.docx': 'by a script' })
  await page.click('#side-tab-artifacts')
  await until(async () => String(await products(page))).toContain('报告.docx') // no folder was chosen
  await startInFolder(page, project)
  await page.click('#side-tab-artifacts')
  await until(() => products(page)).toEqual([expect.stringContaining('本会话还没有产物')])
  await page.click('#side-tab-files')
  await fileRow(page, 'docs').waitFor({ state: 'detached' })

  await send(page, 'make them')
  await until(() => fileRow(page, 'notes.md').innerText()).toMatch(/\+2 -0/)
  await fileRow(page, 'docs').click() // the open file is followed outside the browsed folder too
  hold.resolve()
  await until(() => shownText(page)).toContain('by_command')
  await answered(page, 'all made')

  await page.click('#side-tab-artifacts')
  const written = ['notes.md MD +1 -0 刚刚 docs/notes.md', 'notes.md MD +2 -0 刚刚 notes.md']
  // Both sides are sorted, because the order of products of the same age is not what is tested.
  // Files made by the command have no line counts.
  await until(async () => (await products(page)).toSorted()).toEqual(
    ['文档', 'README.md MD 刚刚 README.md', ...written, '表格', 'made.csv CSV 刚刚 made.csv'].toSorted(),
  )
  expect(await page.getAttribute('#products-panel-summary', 'title')).toBe('4 项 · 文档 3 表格 1')
  await page.locator('.products-row', { hasText: 'docs/notes.md' }).click()
  await until(() => shownText(page)).toContain('deep')

  // Gone from the disk, the file can still be read from its product, under a notice. Both rows are
  // called notes.md, so the line counts pick the right one.
  rmSync(join(project, 'notes.md'))
  await page.click('#side-tab-artifacts')
  await page.locator('.products-row', { hasText: '+2 -0' }).click()
  await until(() => shownText(page)).toMatch(/文件已不在磁盘上.*two/s)

  await reload(page)
  await until(() => shownText(page)).toContain('by_command')
  await page.click('#side-tab-artifacts')
  // After the reload only the files written by tools are left. Those of the command are gone, and
  // with made.csv the heading of its group.
  await until(async () => (await products(page)).toSorted()).toEqual([...written, '文档'])

  await page.locator('.msg-turn').last().hover()
  await page.locator('.msg-turn').last().locator('[data-action=withdraw]').click()
  await page.getByText('已恢复文件').first().waitFor()
  await until(async () => String(await products(page))).not.toContain('notes.md')
})

testSsh('on an SSH host a foreign path is searched for by name, and the user chooses among several files', async () => {
  const server = await startSshServer()
  onTestFinished(() => server[Symbol.asyncDispose]())
  const { page, project } = await startDesktop()
  writeFiles(project, { 'a/twice.js': 'in_a', 'b/twice.js': 'in_b', 'b/once.js': 'only_one' })
  const { hostname: host, port, username, privateKeyPath } = server.login
  const login = { host, port, username, privateKeyPath, authType: 'key' }
  // The login is repeated with the host key accepted, since the key of a server just started is
  // not known yet.
  for (const more of [{}, { acceptNewHostKey: true }])
    await page.evaluate(`zolvia.sshConnect(${JSON.stringify({ ...login, ...more })})`)
  // The server reads the disk of this machine, so the files written above are found under the same
  // path.
  await startInFolder(page, `ssh://${username}@${host}:${port}${project}`)
  expect(await listedNames(page)).toEqual(['a', 'b'])
  const open = (path: string) => page.evaluate(`ZolvarWorkspace.openArtifactFileAtLine(${JSON.stringify(path)})`)

  // A Windows path cannot exist on this host, so only its last part is searched for. Two folders
  // have a twice.js and the user has to choose; once.js exists once and opens directly.
  await open('C:\\work\\twice.js')
  await fileView(page).getByRole('button', { name: 'b/twice.js' }).click()
  await until(() => shownText(page)).toMatch(/已打开文件名匹配到的文件.*in_b/s)

  await open('C:\\work\\once.js')
  await until(() => shownText(page)).toContain('only_one')
  // The file was only matched by its name and may be a different one, so saving brings up a
  // message that says so.
  await fileView(page).getByRole('button', { name: '保存' }).click()
  await page.getByText('这个文件是按文件名匹配打开的').waitFor()
})
