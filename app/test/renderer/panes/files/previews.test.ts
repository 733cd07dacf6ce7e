/*
 * Opens documents of many kinds in the files pane and checks what is shown in place of the text
 * editor. The first test uses sound files, made on the spot by helpers, by ffmpeg or by the
 * spreadsheet library. The second uses damaged ones and ones that try to run code in the page. In
 * both, startWith writes the files, startInFolder then lists them, and open clicks a row and waits
 * until the view contains a given text.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { utils } from '@e965/xlsx'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type DesktopOptions, startDesktop } from '../../../fixtures/desktop/desktop.ts'
import { tempDir } from '../../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../../fixtures/files/write-files.ts'
import { until } from '../../../fixtures/waiting.ts'
import { fileRow, fileView, shownText, startInFolder } from './files-steps.ts'
import { paragraph, pdfFile, wordFile, workbook } from './sample-documents.ts'

/**
 * The picture cannot be loaded, so wherever this is taken as markup its error handler sets a
 * global, which is checked at the end.
 */
const HOSTILE = '<img src=x onerror=hacked=1>'

/**
 * The browser's own PDF viewer runs in an extension frame and keeps its progress there. The result
 * is undefined until that frame exists, so callers poll it.
 */
const pdfState = (page: Page) =>
  page
    .frames()
    .find((frame) => frame.url().startsWith('chrome-extension:'))
    ?.evaluate(`document.querySelector('pdf-viewer')?.loadState_`)

async function startWith(files: Record<string, string | Buffer>, options: DesktopOptions = {}) {
  const { page, project } = await startDesktop([], options)
  writeFiles(project, files)
  // Has ffmpeg generate the picture, sound or film from a synthetic source. It returns after the
  // file is complete.
  const make = (source: string, name: string, ...more: string[]) =>
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', source, ...more, join(project, name)])
  async function open(name: string, text: string) {
    // The text is looked for in the markup, so a caller can also ask for tags, as the Word file
    // does with '<p>'.
    await fileRow(page, name).click()
    await until(() => fileView(page).innerHTML()).toContain(text)
  }
  return { page, project, make, open, view: fileView(page) }
}

test('a picture, a PDF, a Word file, spreadsheets, a sound and a video are shown, and open in their own program', async () => {
  const bin = tempDir()
  // Stands in for the system's opener and notes the path it is given. Its folder comes first in
  // PATH, so the app finds it before the real one.
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${bin}/opened'\n`, { mode: 0o755 })
  const sheet = utils.aoa_to_sheet([
    ['客户', '金额'],
    ['张三', 12.5],
  ])
  const files = {
    'a.pdf': pdfFile('Monthly report'),
    'a.docx': wordFile(paragraph('季度报告')),
    'empty.docx': wordFile(''),
    'a.xlsx': workbook(sheet),
    'old.XLS': workbook(sheet, 'xls'),
    'long.xlsx': workbook(utils.aoa_to_sheet(Array.from({ length: 2500 }, (_, at) => [at]))),
    'huge.png': Buffer.alloc(17 * 1024 * 1024),
    '合同.wps': 'PK',
    '演示.pptx': 'PK',
  }
  const env = { PATH: `${bin}:${process.env.PATH}` }
  const { page, project, make, open, view } = await startWith(files, { env })
  make('testsrc=size=320x200', 'a.png', '-frames:v', '1')
  make('sine=duration=1', 'a.wav')
  make('testsrc=duration=20:size=160x100:rate=5', '片 #1.WEBM')
  // Comes after the media files are made, so that the listing includes them.
  await startInFolder(page, project)

  await open('a.png', '图片只读预览')
  await until(() => page.evaluate(`document.querySelector('#artifacts-file-view img').naturalWidth`)).toBe(320)
  const pictureUrl = await view.locator('img').getAttribute('src')

  await open('a.pdf', 'PDF 只读预览')
  await until(() => pdfState(page)).toBe('success')
  const isHeld = `Object.assign(new Image(), { src: '${pictureUrl}' }).decode().then(() => true, () => false)`
  // Once another file is shown, the picture's address must no longer load, or each picture looked
  // at would stay in memory.
  expect(await page.evaluate(isHeld)).toBe(false)

  await open('a.docx', '<p>季度报告</p>')
  expect(await view.innerText()).toContain('修订一律按已接受显示')
  await open('empty.docx', '（空文档）')
  // The older format has its extension in capitals, which must make no difference.
  for (const name of ['a.xlsx', 'old.XLS']) {
    await open(name, name)
    expect(await view.locator('td').allTextContents()).toEqual(['客户', '金额', '张三', '12.5'])
    expect(await view.innerText()).toContain('还有其他工作表')
  }
  await open('long.xlsx', '仅加载部分内容')
  // The sheet has 2500 rows, of which the first part is shown together with a note.
  expect(await view.locator('tr').count()).toBe(2000)
  await open('huge.png', '图片过大，无法在应用内预览')
  for (const name of ['合同.wps', '演示.pptx']) await open(name, '这里显示不了这种文件')
  await view.getByRole('button', { name: '用默认程序打开' }).click()
  // The whole path has to arrive as one argument, and exactly once.
  await until(() => existsSync(join(bin, 'opened')) && readFileSync(join(bin, 'opened'), 'utf8')).toBe(
    `${join(project, '演示.pptx')}\n`,
  )

  const player = (code: string) =>
    page.evaluate(`(player => ${code})(document.querySelector('#artifacts-file-view :is(video, audio)'))`)
  await open('a.wav', '音频只读预览')
  await until(() => player('player.duration')).toBe(1)
  await open('片 #1.WEBM', '视频只读预览')
  await until(() => player('player.duration')).toBe(20)
  // The handler is assigned before currentTime, so it is in place when the jump to second 17
  // begins. Landing there shows that the film can be read from the middle.
  const seek =
    'new Promise((done) => Object.assign(player, { onseeked: () => done(player.currentTime), currentTime: 17 }))'
  expect(await player(seek)).toBe(17)

  // Showing the pane again reads the folder anew, and leaves the film where it is.
  writeFiles(project, { 'later.txt': '' })
  await page.click('#side-tab-context')
  await page.click('#side-tab-files')
  await fileRow(page, 'later.txt').waitFor()
  // A player built anew would start from 0 again.
  expect(await player('player.currentTime')).toBe(17)
})

test('damaged files give a plain message, and hostile ones can neither run nor link nor pose as the page', async () => {
  const hostileSheet = utils.aoa_to_sheet([[HOSTILE, 'link', '</td></table><style>body{display:none}</style>']])
  // A link that would run code when followed, next to a cell that tries to close the table and
  // hide the page.
  hostileSheet.B1.l = { Target: 'javascript:hacked=1' }
  const gbk = Buffer.from([0xd6, 0xd0, 0xce, 0xc4, 0x0a])
  // Maps each broken file to the message expected for it. The names also serve to create the files
  // below.
  const damaged = {
    'bad.png': '当前环境无法解码此图片格式',
    'bad.pdf': '读取失败: 文件已损坏或不是 PDF 格式',
    'bad.docx': '读取失败: 文件已损坏或不是 Word 格式',
    'bad.xlsx': '读取失败: 文件已损坏或不是 Excel 格式',
    'bad.mp4': '应用内播不了这个文件',
  }
  // The bookmark in evil.docx bears the id of an element of the page itself, which must not turn
  // up twice. The last odd name is a folder with a file in it. Its "$&" would be replaced by the
  // matched text if the name were used as a replacement pattern.
  const { page, project, open, view } = await startWith({
    ...Object.fromEntries(Object.keys(damaged).map((name) => [name, 'no such format'])),
    'half.pdf': pdfFile('cut').slice(0, 200),
    'half.xlsx': workbook(hostileSheet).subarray(0, 900),
    'evil.xlsx': workbook(hostileSheet),
    'evil.docx': wordFile(
      `<w:p><w:bookmarkStart w:id="1" w:name="agent-toast-stack"/><w:hyperlink r:id="link"><w:r><w:t>click</w:t></w:r></w:hyperlink></w:p>`,
    ),
    'evil.pdf': pdfFile('evil', 'app.alert(1)'),
    'evil.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9" onload="top.hacked=1"/>',
    [`"'>${HOSTILE}/$& ${HOSTILE}.txt`]: 'harmless',
    'gbk.txt': gbk,
    'gone.txt': '',
  })
  await startInFolder(page, project)

  for (const [name, message] of Object.entries(damaged)) await open(name, message)
  await open('half.pdf', damaged['bad.pdf'])
  await open('half.xlsx', damaged['bad.xlsx'])

  // Counts whatever could link, carry an id, load or style within the shown document.
  const unwanted = () => view.locator('.artifacts-document :is([href], [id], img, style, script)').count()
  await open('evil.docx', 'click')
  expect(await unwanted()).toBe(0)
  await open('evil.xlsx', 'evil.xlsx')
  // The first cell shows the markup as plain characters, so it was not read as HTML.
  expect(await view.locator('td').first().textContent()).toBe(HOSTILE)
  expect(await unwanted()).toBe(0)
  const alerts: string[] = []
  // Listens before evil.pdf is opened, so that an alert from its script would be recorded.
  page.on('dialog', (dialog) => alerts.push(dialog.message()))
  await open('evil.pdf', 'evil.pdf')
  await until(() => pdfState(page)).toBe('success')
  await open('evil.svg', '图片只读预览')

  await open('gbk.txt', 'gbk.txt')
  // Clicks whichever is there, the plain field or the component, as either may show the text.
  await view.locator('textarea:visible, .view-lines:visible').first().click()
  await page.keyboard.type('x')
  await page.keyboard.press('Control+s')
  expect(await view.getByRole('button', { name: '保存' }).isDisabled()).toBe(true)

  // The file goes after it was listed, so the click meets a row with nothing behind it. That row
  // has to disappear as well.
  rmSync(join(project, 'gone.txt'))
  await open('gone.txt', '文件已删除，无法预览：')
  expect(await fileRow(page, 'gone.txt').count()).toBe(0)

  // Opens the folder first, then the file in it, so both names pass through the list and the
  // second through the view.
  await fileRow(page, `"'>${HOSTILE}`).click()
  await fileRow(page, `$& ${HOSTILE}.txt`).click()
  await until(() => shownText(page)).toContain(`$& ${HOSTILE}.txt`)
  expect(await page.evaluate('globalThis.hacked')).toBeUndefined()
  expect(alerts).toEqual([])
  // The bytes are compared, because decoding and saving this text as UTF-8 would have changed
  // them.
  expect(readFileSync(join(project, 'gbk.txt'))).toEqual(gbk)
})
