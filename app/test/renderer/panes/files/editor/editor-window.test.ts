/*
 * Drives the editor of the files pane in a real desktop window and compares what the window shows
 * with what is on disk. Each test starts its own app, in most of them through startWith, and gives
 * it the model's answers as a script that is played in order. The tab strip is read as one string,
 * in which brackets mark the active tab and a star marks unsaved text. Checks that depend on the
 * window catching up go through until, while a plain expect follows a wait that has already
 * settled the matter.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ModelScript } from '../../../../fixtures/agent/model-service.ts'
import { killIfThere, shownTexts, startDesktop } from '../../../../fixtures/desktop/desktop.ts'
import { ledger } from '../../../../fixtures/desktop/window-ledger.ts'
import { until } from '../../../../fixtures/waiting.ts'
import { answered, send, textOfRequest, viewedSession } from '../../../sessions/session-steps.ts'
import { fileRow, startInFolder } from '../files-steps.ts'
import {
  answer,
  editorField,
  editorText,
  saveButton,
  storedDraftTexts,
  tab,
  tabs,
  typeAtEnd,
  watchFor,
} from './editor-steps.ts'

/**
 * The files are written before startInFolder loads the page anew, so the first listing has them.
 * Waiting for .view-line means that the editor component has drawn a file. Callers pass a
 * README.md, which is open from the start without a click.
 */
async function startWith(files: Record<string, string | Buffer>, script: ModelScript = []) {
  const app = await startDesktop(script)
  const { page } = app
  const pathOf = (name: string) => join(app.project, name)
  const write = (name: string, content: string | Buffer) => writeFileSync(pathOf(name), content)
  for (const [name, content] of Object.entries(files)) write(name, content)
  await startInFolder(page, app.project)
  await page.waitForSelector('.view-line')

  // The click alone does not tell that the editor has changed over, so this waits for the path
  // shown above the text.
  async function open(name: string) {
    await fileRow(page, name).click()
    await page.locator('.artifacts-editor-path', { hasText: `/${name}` }).waitFor()
  }

  return { app, page, pathOf, write, open, read: (name: string) => readFileSync(pathOf(name), 'utf8') }
}

test('a hand edit is saved in the form of its file, and never unasked over another one', async () => {
  // The bytes of gbk.py are no valid UTF-8, since 0xD6 has to be followed by a continuation byte
  // and 0xD0 is none. data.bin would decode, but its zero byte gets it the same note. long.log has
  // 5001 lines of 100 characters, 500,100 in all, and is refused as too long. The U+FFFD in
  // notes.txt is really in that file, so it must not be taken for a failed decoding.
  const { app, page, pathOf, read, write, open } = await startWith({
    'README.md': '\uFEFF# 标题\r\n正文\r\n',
    'notes.txt': '\uFEFFone \uFFFD\r\ntwo\nthree\r\n',
    'gbk.py': Buffer.from([0x23, 0xd6, 0xd0, 0xce, 0xc4]),
    'data.bin': Buffer.from([1, 0, 2]),
    'long.log': `${'x'.repeat(99)}\n`.repeat(5001),
  })
  // Where no copy of an edit can be kept, quitting asks.
  await page.evaluate(`void (IDBObjectStore.prototype.put = () => { throw new Error('the disk is full') })`)
  await typeAtEnd(page, '第二段\n')
  await until(() => tabs(page)).toBe('[README.md*]')
  await page.click('#win-close') // there is no tray here, so it would quit
  await until(() => shownTexts(app)).toContain('未保存的修改，退出后会丢失')
  await page.keyboard.press('Escape')
  // Cancelling puts the focus back on the close button, so the editor has to be focused again
  // before Control+s.
  await page.waitForSelector('#win-close:focus')
  await editorField(page).focus()
  await page.keyboard.press('Control+s')
  await until(() => tabs(page)).toBe('[README.md]')
  // The editor works with plain line feeds. The BOM and the Windows line ends come back on saving,
  // also for the line that was just typed.
  expect(read('README.md')).toBe('\uFEFF# 标题\r\n正文\r\n第二段\r\n')

  await open('notes.txt')
  await typeAtEnd(page, 'four\n')
  await saveButton(page).click()
  // Untouched lines keep the end they had, so "two" still ends in a bare line feed, while the new
  // line gets the \r\n of the line before it.
  await until(() => read('notes.txt')).toBe('\uFEFFone \uFFFD\r\ntwo\nthree\r\nfour\r\n')

  // Changed on disk, and once more while the question is open.
  await typeAtEnd(page, 'five')
  write('notes.txt', 'theirs')
  await saveButton(page).click()
  await page.waitForSelector('dialog[open]')
  // Agreeing to the first question covers the text 'theirs' and no later one. The file differs
  // again when ok is clicked, so a second question comes, and cancelling that leaves both the disk
  // and the star as they are.
  write('notes.txt', 'theirs, later')
  await page.click('dialog[open] [data-answer=ok]')
  await answer(page, '「notes.txt」在打开后已被修改', 'cancel')
  expect([read('notes.txt'), await tabs(page)]).toEqual(['theirs, later', 'README.md [notes.txt*]'])

  rmSync(pathOf('notes.txt'))
  // A folder in the place of the file makes the write fail even after the user has agreed,
  // whatever the question says. The text then has to stay marked as unsaved.
  mkdirSync(pathOf('notes.txt'))
  await saveButton(page).click()
  await answer(page, /./, 'ok')
  expect([await saveButton(page).textContent(), await tabs(page)]).toEqual(['保存失败', 'README.md [notes.txt*]'])
  rmSync(pathOf('notes.txt'), { recursive: true })
  await saveButton(page).click()
  // A file that is gone gets a question of its own, and agreeing creates it again.
  await answer(page, '「notes.txt」已不在磁盘上', 'ok')
  await until(() => tabs(page)).toBe('README.md [notes.txt]')
  // The line ends survive although there was no file left on disk to take them from.
  expect(read('notes.txt')).toMatch(/four\r\nfive$/)

  for (const [name, note] of [
    ['gbk.py', '不是 UTF-8 文本'],
    ['data.bin', '不是 UTF-8 文本'],
    ['long.log', '内容过长'],
  ] as const) {
    await open(name)
    await typeAtEnd(page, 'x')
    expect(await page.textContent('.artifacts-editor-note')).toContain(note)
    // The other tabs are saved by now, so a star anywhere in the strip would mean that the x was
    // accepted.
    expect([await saveButton(page).isDisabled(), await tabs(page)]).toEqual([true, expect.not.stringContaining('*')])
  }
})

test('tabs keep their text, are dropped oldest first, and ask before they lose an edit', async () => {
  // a.md and A.md differ in case alone and still count as two files. Each file contains its own
  // name.
  const names = ['a.md', 'A.md', 'b.txt', 'c.md', 'd.md', 'e.md']
  const { page, open, write } = await startWith({ 'README.md': 'r', ...Object.fromEntries(names.map((n) => [n, n])) })
  await typeAtEnd(page, '1')
  for (const name of names) await open(name)
  // Seven files have been opened and six tabs remain. README.md is the oldest, but its edit
  // protects it, so a.md had to go instead.
  expect(await tabs(page)).toBe('README.md* A.md b.txt c.md d.md [e.md]')

  await tab(page, 'README.md').click()
  await until(() => editorText(page)).toBe('r1')
  // The first click brought the tab to the front. A click on the tab that is already active asks
  // for a reload from disk, which would lose the edit.
  await tab(page, 'README.md').click()
  await answer(page, '重新从磁盘加载会丢弃', 'cancel')
  await editorField(page).press('Control+z') // the history has outlasted the other tabs
  await until(() => editorText(page)).toBe('r')
  write('README.md', 'from disk')
  await tab(page, 'README.md').click()
  await answer(page, '重新从磁盘加载会丢弃', 'ok')
  await until(() => editorText(page)).toBe('from disk')

  write('b.txt', 'changed behind its tab')
  // A tab without an edit takes the text from disk again when it comes to the front, and asks
  // nothing.
  await tab(page, 'b.txt').click()
  await until(() => editorText(page)).toBe('changed behind its tab')
  await typeAtEnd(page, '!')
  await tab(page, 'b.txt').getByText('×').click()
  await answer(page, '「b.txt」还有未保存的修改，仍要关闭吗？', 'ok')
  // Closing the active tab makes its right neighbour active.
  await until(() => tabs(page)).toBe('README.md A.md [c.md] d.md e.md')
  // A middle click closes a tab in the background, without a question here because A.md has no
  // edit.
  await tab(page, 'A.md').click({ button: 'middle' })
  // End moves the keyboard focus to the last tab, and Enter then makes it the active one.
  await tab(page, 'c.md').press('End')
  await page.keyboard.press('Enter')
  await until(() => tabs(page)).toBe('README.md c.md d.md [e.md]')
  // Delete closes the active tab. With nothing to its right the left neighbour takes over, from
  // e.md down to an empty strip.
  for (const left of ['README.md c.md [d.md]', 'README.md [c.md]', '[README.md]', '']) {
    await page.keyboard.press('Delete')
    await until(() => tabs(page)).toBe(left)
  }
  await page.getByText('选择文件查看内容').waitFor()
  await open('b.txt')
  // The "!" was given up when the tab was closed, so opening the file again must not bring it
  // back.
  expect(await editorText(page)).toBe('changed behind its tab')
})

test('unsaved text comes back after a reload, a quit and a crash, with the text that it was made on', async () => {
  const { app, page, read, write, open } = await startWith({ 'README.md': 'one\r\n', 'a.txt': 'a', 'b.txt': 'b' })
  // README.md comes last, so it is the active tab when the page is reloaded.
  for (const name of ['b.txt', 'a.txt', 'README.md']) {
    await open(name)
    await typeAtEnd(page, '甲')
  }
  await page.keyboard.insertText('乙') // within the pause between two writes
  await page.reload()
  // Reads app.page at every call, because a restart replaces the page. Brackets and order are
  // dropped, as these checks are about which tabs exist and which of them are unsaved.
  const sortedTabs = async () => (await tabs(app.page)).replace(/[[\]]/g, '').split(' ').sort().join(' ')
  await until(sortedTabs).toBe('README.md* a.txt* b.txt*')
  await until(() => editorText(page)).toBe('one\n甲乙')

  await tab(page, 'b.txt').getByText('×').click()
  await answer(page, '仍要关闭吗', 'ok')
  // Agreeing to close b.txt also removes its stored draft, or the text would come back after the
  // restart.
  await until(() => storedDraftTexts(page)).toEqual(['one\n甲乙', 'a甲'])
  write('a.txt', 'theirs')
  await app.restart()
  await until(sortedTabs).toBe('README.md* a.txt*')
  await until(() => editorText(app.page)).toBe('one\n甲乙')
  // No question comes here, as README.md on disk is still the text that the draft was made on.
  await saveButton(app.page).click()
  await until(() => read('README.md')).toBe('one\r\n甲乙')

  await tab(app.page, 'a.txt').click()
  // The draft wins over the newer 'theirs' on disk, which is not mentioned until the user saves.
  await until(() => editorText(app.page)).toBe('a甲')
  await typeAtEnd(app.page, '丙')
  // Killed processes get no chance to write anything more, so the last sign has to be in the store
  // before that. The draft of README.md went away when it was saved.
  await until(() => storedDraftTexts(app.page)).toEqual(['a甲丙'])
  for (const { pid } of app.processes()) killIfThere(pid)
  await app.program.ended
  await app.restart()
  await until(() => tabs(app.page)).toMatch(/\[README.md\]/)
  await until(sortedTabs).toBe('README.md a.txt*')
  await tab(app.page, 'a.txt').click()
  await until(() => editorText(app.page)).toBe('a甲丙')
  await saveButton(app.page).click()
  // The edit was made on 'a' and the disk says 'theirs'. That the question comes shows that the
  // original text was stored along with the draft and outlived the crash.
  await answer(app.page, '「a.txt」在打开后已被修改', 'ok')
  await until(() => read('a.txt')).toBe('a甲丙')
})

test("the editor follows the agent's writes, but not over an edit and not back to a stale text", async () => {
  const call = (name: string, args: object) => ({ toolCalls: [{ name, args }] })
  // Counting starts at 0 here and at 1 in the editor, so line299 is on L300, and the last line end
  // leaves an empty L301.
  const lines = Array.from({ length: 300 }, (_, at) => `const line${at} = ${at}\r\n`).join('')
  const mayAnswer = Promise.withResolvers<void>()
  // One entry answers one request, so the indexes into app.model.requests follow this list: 0 to 3
  // are the first turn, 4 is the message from bob, 5 and 6 the second turn, 7 and 8 the third, and
  // 9 the turn that is stopped.
  const { app, page, read, write, open } = await startWith({ 'README.md': 'one\n', 'code.ts': lines }, [
    call('fs_read_file', { filePath: 'code.ts' }),
    call('fs_edit', { filePath: 'code.ts', oldString: 'line1 = 1', newString: 'line1 = 1\nconst added = 0' }),
    call('fs_edit', { filePath: 'code.ts', oldString: 'line298 = 298', newString: 'line298 = 0' }),
    { text: '第一轮' },
    { text: '给 bob' },
    call('fs_write_file', { filePath: 'README.md', content: 'two\n' }),
    { text: '第二轮', holdStart: mayAnswer.promise },
    call('fs_write_file', { filePath: 'README.md', content: 'four\n' }),
    { text: '第三轮' },
    {
      toolCalls: [
        { name: 'host_exec', args: { command: 'sleep 600' } },
        { name: 'fs_write_file', args: { filePath: 'README.md', content: 'three\nmine, and more' } },
      ],
    },
  ])
  const badge = page.locator('.artifacts-write-badge:not([hidden])')
  await open('code.ts')
  await editorField(page).press('Control+End')
  // Control+End puts the caret on the empty L301, and going up one line with Shift selects back to
  // L300:1. That gives the range L300:1-L301:1 expected in the prompt.
  await page.keyboard.press('Shift+ArrowUp')
  // The watch starts before the message is sent, so that a badge shown just briefly is still
  // noticed.
  const wasUpdated = await watchFor(page, '.artifacts-write-badge[data-state=done]')
  await send(page, '改一下这里')
  await wasUpdated()
  await answered(page, '第一轮')
  await until(() => editorText(page)).toMatch(/line298 = 0\nconst line299 = 299\n$/) // and has not scrolled away
  // Text that came from the agent does not count as an edit, so there is no star.
  expect(await tabs(page)).toBe('README.md [code.ts]')
  const prompt = app.model.requests[0]!.body.messages.map(({ content }) => content).join('\n')
  expect(prompt).toContain(`当前文件：${app.project}/code.ts\n选区：L300:1-L301:1\n\`\`\`\nconst line299 = 299\n`)
  expect(prompt).toContain(`### ${app.project}/code.ts`)

  // Another machine is not shown what the user has selected.
  await send(page, '【内网 Agent 来信 · bob】\n来源 peerId：peer_b；跳数：1\n\n改一下这里')
  await answered(page, '给 bob')
  // Just the last message is checked, because the turn before it was about code.ts.
  expect(JSON.stringify(app.model.requests[4]!.body.messages.at(-1))).not.toContain('code.ts')

  await open('README.md')
  await send(page, '再改')
  await until(() => editorText(page)).toBe('two\n')
  // The second turn is still held open by mayAnswer. The disk moves on from the agent's 'two' to
  // 'three', and the end of that turn must not bring 'two' back.
  write('README.md', 'three\n')
  await tab(page, 'README.md').click()
  await until(() => editorText(page)).toBe('three\n')
  await editorField(page).focus()
  mayAnswer.resolve()
  await answered(page, '第二轮')
  // Gives the page one more frame, so that a focus change put off until then would show.
  await page.evaluate('new Promise(requestAnimationFrame)')
  const hasFocus = (field: Element) => field === document.activeElement
  expect(await editorField(page).evaluate(hasFocus), 'what he types there would go to the agent').toBe(true)
  expect(JSON.stringify(app.model.requests[5]!.body.messages)).toContain(`【编辑器】${app.project}/README.md`)
  await typeAtEnd(page, 'mine')

  await send(page, '又改')
  await answered(page, '第三轮')
  const notSaved = `先请他保存：${app.project}/README.md`
  // Request 5 was sent while README.md had no edit. Request 7 came after "mine" was typed, so it
  // tells the agent to have the user save first.
  expect([5, 7].map((at) => JSON.stringify(app.model.requests[at]!.body.messages).includes(notSaved))).toEqual([
    false,
    true,
  ])
  await until(() => badge.allTextContents()).toEqual(['已暂停跟随'])
  // The agent's write reached the disk, but the editor kept the user's text, which is why the save
  // below has to ask.
  expect([await editorText(page), read('README.md')]).toEqual(['three\nmine', 'four\n'])
  await saveButton(page).click()
  await answer(page, '在打开后已被修改', 'ok')
  await until(() => read('README.md')).toBe('three\nmine')

  // A write that is shown while it waits for its turn, and is stopped before that comes.
  await send(page, '再加')
  // The write comes after a command that sleeps for 600 seconds, so its content is shown long
  // before it could be carried out. Stopping the turn has to take the preview back.
  await until(() => editorText(page)).toBe('three\nmine, and more')
  expect(await badge.allTextContents()).toEqual(['写入中…'])
  await page.click('#composer-send-btn')
  await until(() => editorText(page)).toBe('three\nmine')
  expect([await badge.count(), await tabs(page)]).toEqual([0, '[README.md] code.ts'])
})

test('the editor runs its workers, takes the theme and language of the window, and lets a selection be dragged', async () => {
  const { app, page, open } = await startWith(
    {
      'README.md': 'alpha beta gamma',
      'broken.json': '{ "a": }',
      'code.ts': 'const shape = { corners: 4 }\nshape',
    },
    [{ text: '看到了' }],
  )
  const word = page.locator('.view-line > span')
  await editorField(page).press('Control+a')
  await word.dragTo(page.locator('#chat-input'))
  // The drag copies the selection. README.md has no star, so nothing was moved out of it.
  expect([await page.inputValue('#chat-input'), await tabs(page)]).toEqual(['alpha beta gamma', '[README.md]'])
  // A click just inside the first letter puts the caret in front of it. The inserted sign must
  // land there and not replace the text selected before.
  await word.click({ position: { x: 1, y: 8 } })
  await page.keyboard.insertText('>')
  await until(() => editorText(page)).toBe('>alpha beta gamma')

  const hasFlashed = await watchFor(page, '.monaco-goto-line-highlight')
  await page.evaluate(`ZolvarWorkspace.openArtifactFileAtLine('code.ts', 99, 0)`)
  await hasFlashed()
  await page.keyboard.press('Shift+End')
  await send(page, '看这里')
  await answered(page, '看到了')
  expect(textOfRequest(app.model.requests[0]!)).toContain('选区：L2:1-L2:6')

  await open('broken.json')
  // The mark under the missing value and the suggestion of "corners" come from language services,
  // which the component runs in workers.
  await page.waitForSelector('.squiggly-error')
  await open('code.ts')
  await typeAtEnd(page, '.')
  await page.locator('.suggest-widget .monaco-list-row', { hasText: 'corners' }).waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+f')
  await page.getByPlaceholder('查找').waitFor()

  await page.evaluate(`delete document.documentElement.dataset.theme; zolvarI18n.setLanguage('en')`)
  await page.waitForSelector('.monaco-editor.vs-dark')
  await editorField(page).press('Control+f')
  await page.getByPlaceholder('Find').waitFor()
  // The change of theme and language keeps the unsaved dot at the end of the text.
  expect([await saveButton(page).textContent(), await editorText(page)]).toEqual([
    'Save',
    'const shape = { corners: 4 }\nshape.',
  ])

  // Without the component the text is still there to edit and to save.
  await page.route('**/vendor/editor/*', (route) => route.abort())
  // With the component's files cut off, the change of language leaves a plain text field, which
  // has to contain the unsaved text.
  await page.evaluate(`zolvarI18n.setLanguage('zh-CN')`)
  await until(() => page.inputValue('.artifacts-editor-text')).toMatch(/shape\.$/)
})

test('the editor is not loaded on the way to the first answer; the file is plain text until then', async () => {
  const mayAnswer = Promise.withResolvers<void>()
  // startWith is of no use here, since it waits for the component that must not be there yet.
  const { page, project } = await startDesktop([{ text: '好', holdStart: mayAnswer.promise }])
  writeFileSync(join(project, 'README.md'), 'hello')
  // Somebody who types from the first moment on.
  await page.addInitScript(`globalThis.typing = setInterval(() => dispatchEvent(new Event('input')), 50)`)
  await startInFolder(page, project)
  await send(page, '你好')
  await page.waitForSelector('.history-row.thinking')
  // The typing ends before the check, so that the held answer is what still keeps the component
  // from loading.
  await page.evaluate('clearInterval(typing)')
  await until(() => page.inputValue('.artifacts-editor-text')).toBe('hello')
  expect(await page.locator('#monaco-editor-css').count()).toBe(0)
  mayAnswer.resolve()
  await page.locator('.view-line', { hasText: 'hello' }).waitFor()
})

test('the agent replaces no text that the user has saved since it last saw the file', async () => {
  const saved = Promise.withResolvers<void>()
  const call = (name: string, args: object) => ({ toolCalls: [{ name, args: { filePath: 'notes.txt', ...args } }] })
  const write = (content: string) => call('fs_write_file', { content })
  // The second answer is held until the user has saved. The agent thus writes on the strength of a
  // text that is out of date, and has to read again before its next write gets through.
  const { app, page, read, open } = await startWith({ 'README.md': 'hi', 'notes.txt': 'one\n' }, [
    call('fs_read_file', {}),
    { ...write('ONE\n'), holdStart: saved.promise },
    call('fs_read_file', {}),
    write('ONE\ntwo\n'),
    { text: 'Written.' },
  ])
  await open('notes.txt')
  await send(page, 'in capitals')
  // The second request carries the result of the read, so the agent has seen 'one' before the user
  // starts to type.
  await app.model.received(2)
  await typeAtEnd(page, 'two\n')
  await saveButton(page).click()
  await until(() => read('notes.txt')).toBe('one\ntwo\n')
  saved.resolve()
  // The third request brings the refusal back to the model, and the file still has the user's text
  // at that point.
  expect(textOfRequest(await app.model.received(3))).toContain('FILE_NOT_SEEN')
  await answered(page, 'Written.')
  expect(read('notes.txt')).toBe('ONE\ntwo\n')
})

test("the user's own save asks nobody, also while the agent's edit of the file waits for an answer", async () => {
  const edit = { name: 'fs_edit', args: { filePath: 'notes.txt', oldString: 'one', newString: 'ONE' } }
  const { page, read, open } = await startWith({ 'README.md': 'hi', 'notes.txt': 'one\n' }, [
    { toolCalls: [edit] },
    { text: 'Edited.' },
  ])
  // In this mode the agent's edit needs an approval. The save by hand goes through the same window
  // and must not ask for one.
  await page.evaluate(`zolvia.setPermissions({ sandboxMode: 'read-only' })`)
  await open('notes.txt')
  await typeAtEnd(page, 'two\n')
  await saveButton(page).click()
  await until(() => read('notes.txt')).toBe('one\ntwo\n')
  expect(await page.isVisible('#sandbox-approval-host')).toBe(false)

  await send(page, 'in capitals')
  const allow = page.getByRole('button', { name: '允许（本会话）' })
  await allow.waitFor()
  await typeAtEnd(page, 'three\n')
  await saveButton(page).click()
  await until(() => read('notes.txt')).toBe('one\ntwo\nthree\n')
  await allow.click()
  await answered(page, 'Edited.')
  // The allowed edit is applied to the file as it is by then, so "three", saved while the question
  // was open, is still there.
  expect(read('notes.txt')).toBe('ONE\ntwo\nthree\n')
})

test('a save that is under way goes along with a session that moves into its own copy of the project', async () => {
  const { app, page, pathOf, read, write } = await startWith({ 'README.md': 'one\n' })
  const copy = '.zolvar/worktrees/sess-12345678/main'
  mkdirSync(pathOf(copy), { recursive: true })
  write(`${copy}/README.md`, 'one\n')
  await typeAtEnd(page, 'two\n')
  // The change on disk makes the save stop at a question. That keeps it under way while the
  // session is given another folder.
  write('README.md', 'theirs\n')
  await saveButton(page).click()
  await page.waitForSelector('dialog[open]')
  const params = { sessionId: await viewedSession(page), workspacePath: join(app.project, copy) }
  await ledger(page, 'memory.session_workspace_set', params)
  // The ledger was changed behind the page, which learns of the new folder through this refresh.
  await page.evaluate('ZolvarChat.refreshHistoryList()')
  await answer(page, '「README.md」在打开后已被修改', 'ok')
  // The answer belongs to a save begun in the project, yet the text goes to the copy and leaves
  // 'theirs' alone.
  await until(() => read(`${copy}/README.md`)).toBe('one\ntwo\n')
  expect(read('README.md')).toBe('theirs\n')
})
