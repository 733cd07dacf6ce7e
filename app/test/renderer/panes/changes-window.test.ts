// The changes pane, through real turns.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, newChat, send, view, viewedSession } from '../sessions/session-steps.ts'
import { showPane, workIn } from './pane-steps.ts'

/**
 * The name holds markup, a space and brackets. Put into the list as HTML, the tag would become an
 * element and be missing from the text that the tests compare.
 */
const HOSTILE = '<img onerror="alert(1)"> a (1).txt'
const LONG = Array.from({ length: 3000 }, (_, at) => `line ${at};`).join('\n')

const write = (filePath: string, content: string) => ({
  toolCalls: [{ name: 'fs_write_file', args: { filePath, content } }],
})
/** A file that the conversation has not seen is replaced only by the second attempt. */
const replace = (filePath: string, content: string) => [write(filePath, content), write(filePath, content)]
/**
 * The hint of an empty list is read like an entry. The name and the counts of a file run together,
 * as in "long.txt+2 -2".
 */
const listed = (page: Page) =>
  until(async () => (await page.locator('#changes-file-list > *').allTextContents()).map((text) => text.trim()))
/**
 * Reads only removed and added lines, with their signs and in the order of the page; unchanged
 * lines around them are left out.
 */
const changed = (page: Page, where = '#changes-file-view') =>
  until(() => page.locator(`${where} :is(.diff-del, .diff-add)`).allTextContents())
const pick = (page: Page, name: string) => page.locator('#changes-file-list button', { hasText: name }).click()

test('the files of a turn and their diffs, live, after a switch and after a restart', async () => {
  const script = [
    ...replace('long.txt', LONG.replace('line 10;', 'ten').replace('line 2900;', 'late')),
    write('.zolvar/tmp/scratch.py', 'pass'),
    write(HOSTILE, '<b>aa</b>'),
    { text: 'written' },
    write(HOSTILE, '<b>bb</b>'),
    { text: 'again' },
  ]
  const app = await startDesktop(script)
  writeFileSync(join(app.project, 'long.txt'), LONG)
  await workIn(app.page, app.project)
  await showPane(app.page, 'changes')
  await listed(app.page).toEqual(['Agent 修改的文件会显示在这里'])
  await send(app.page, 'write')
  await answered(app.page, 'written')
  // The scratch file was written in the same turn but is not listed. The refused first attempt at
  // long.txt adds nothing to its counts.
  await listed(app.page).toEqual([`${HOSTILE}+1 -0`, 'long.txt+2 -2'])
  await changed(app.page).toEqual(['+<b>aa</b>'])
  expect(await app.page.isVisible('#changes-summary')).toBe(false)

  await send(app.page, 'once more')
  await answered(app.page, 'again')
  // There is no "-<b>aa</b>": the diff goes back to the state before the conversation, when this
  // file did not exist, and not to the previous turn.
  await changed(app.page).toEqual(['+<b>bb</b>'])
  const longChanges = ['-line 10;', '+ten', '-line 2900;', '+late']
  await pick(app.page, 'long.txt')
  await changed(app.page).toEqual(longChanges)

  const session = await viewedSession(app.page)
  await newChat(app.page)
  await showPane(app.page, 'changes')
  await listed(app.page).toEqual(['Agent 修改的文件会显示在这里'])
  expect(await app.page.textContent('#changes-file-view')).toBe('选择文件查看 diff 摘要')
  await view(app.page, session)
  await showPane(app.page, 'changes')
  await changed(app.page).toEqual(['+<b>bb</b>'])

  await app.restart()
  await showPane(app.page, 'changes')
  await listed(app.page).toEqual([`${HOSTILE}+1 -0`, 'long.txt+2 -2'])
  await pick(app.page, 'long.txt')
  await changed(app.page).toEqual(longChanges)

  // Without a folder the session works in the default workspace, which lies in the program's own folder.
  await newChat(app.page)
  await showPane(app.page, 'changes')
  // These paths need the running program's workspace, so the answers are pushed into the script
  // after the start. The file in the temporary folder again stays off the list.
  script.push(write(join(app.workspace, 'note.md'), 'x'), write(join(app.workspace, '.zolvar/tmp/b.py'), 'pass'))
  script.push({ text: 'noted' })
  await send(app.page, 'note')
  await answered(app.page, 'noted')
  await listed(app.page).toEqual(['note.md+1 -0'])
})

test('a conversation that moves to another folder takes none of its files for those of the old one', async () => {
  const { page, project, cwd } = await startDesktop([
    write('a.txt', 'new'),
    { text: 'one' },
    ...replace('a.txt', 'x'),
    { text: 'two' },
  ])
  // A file of the same name already lies in the second folder. If the pane looked up a.txt there
  // after the move, it would show this text in the diff.
  writeFileSync(join(cwd, 'a.txt'), 'foreign')
  await workIn(page, project)
  await send(page, 'write')
  await answered(page, 'one')
  await workIn(page, cwd)
  await showPane(page, 'changes')
  await changed(page).toEqual(['+new'])
  await send(page, 'write here too')
  await answered(page, 'two')
  // The same name stands for two files. The one in the new folder replaced "foreign" and counts +1
  // -1; the one in the old folder was new and keeps +1 -0.
  await listed(page).toEqual(['a.txt+1 -1', 'a.txt+1 -0'])
  await changed(page).toEqual(['-foreign', '+x'])
})
