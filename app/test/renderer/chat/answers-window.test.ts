/*
 * Drives the real desktop window with scripted model answers and checks what becomes of diagrams,
 * media figures, links and hostile markup in an answer. A test starts the app with its script,
 * puts files into the workspace where it needs them, sends a message and then waits for the
 * rendered result. Rendering and file loading finish some time after the text, so such results are
 * polled with until or a waiting locator before anything is asserted about them.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, reload, send, started } from '../sessions/session-steps.ts'

const diagram = (code: string) => `\`\`\`mermaid\n${code}\n\`\`\``
const picture = (inside = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="120" height="80"><circle cx="60" cy="40" r="30"/>${inside}</svg>`
/**
 * naturalWidth stays 0 until an image has been decoded, so waiting for a certain width proves that
 * the right file was really loaded.
 */
const widthOf = (image: Locator) => image.evaluate((element: HTMLImageElement) => element.naturalWidth)

test('diagrams are drawn, repaired or shown as text, and can be enlarged', async () => {
  const text = [
    '之前',
    diagram('graph TD\nA[甲] --> B[乙]'),
    diagram('A[调用 run(a, b)] --> end[完]'),
    diagram('pie\n???'),
    '之后',
  ]
  const { page } = await startDesktop([{ text: text.join('\n') }])
  await started(page)
  // The Mermaid global must be absent as long as no diagram has been asked for.
  expect(await page.evaluate('typeof mermaid')).toBe('undefined')
  await send(page, '画图')
  await page.waitForSelector('.msg-mermaid-error')
  await until(() => page.locator('.msg-mermaid-ok').count()).toBe(2)
  const parts = await page.locator('.msg-answer > *').allInnerTexts()
  expect(parts).toEqual([
    '之前',
    expect.stringMatching(/甲\s*乙/),
    expect.stringContaining('run(a, b)'),
    expect.stringMatching(/^流程图语法有误，已按原文显示\n.+\npie\n\?\?\?$/s),
    '之后',
  ])

  // Drawing changes the height of the answer after its text has arrived, and the list must still
  // end up at the bottom, give or take a pixel.
  await until(() =>
    page.locator('#chat-list').evaluate((list) => list.scrollHeight - list.clientHeight - list.scrollTop),
  ).toBeLessThan(1)

  const expand = page.getByRole('button', { name: '放大查看流程图' }).first()
  await expand.press('Enter')
  const lightbox = page.getByRole('dialog', { name: '流程图放大预览' })
  const stage = page.locator('.mermaid-lightbox-stage')
  // The computed fill is compared because an enlarged copy that had lost its styles would still
  // contain the same nodes.
  const fillIn = (box: Locator) =>
    box
      .locator('.node rect')
      .first()
      .evaluate((node) => getComputedStyle(node).fill)
  expect(await fillIn(stage)).toBe(await fillIn(page.locator('#chat-list')))
  for (let clicks = 0; clicks < 5; clicks++) await lightbox.getByRole('button', { name: '缩小' }).click()
  expect(await page.innerText('.mermaid-lightbox-zoom-reset')).toBe('35%')
  for (let clicks = 0; clicks < 8; clicks++) await lightbox.getByRole('button', { name: '放大' }).click()
  // The eight clicks before this make the diagram wider than its stage; otherwise there would be
  // nothing to scroll. Dragging from x 300 to x 200 moves the content by 100.
  await stage.dragTo(stage, { sourcePosition: { x: 300, y: 100 }, targetPosition: { x: 200, y: 100 } })
  expect(await stage.evaluate((element) => element.scrollLeft)).toBe(100)

  await page.evaluate('zolvia.setWindowZoom(1.25)')
  await until(() => stage.evaluate((element) => element.currentCSSZoom)).toBe(1.25)
  await page.keyboard.press('Escape')
  await expand.press('Enter')
  const { x, y, width, height } = (await page.locator('.mermaid-lightbox-panel').boundingBox())!
  await page.mouse.move(x + width - 4, y + height - 10)
  await page.mouse.down()
  await page.mouse.move(x + width - 104, y + height - 10)
  await page.mouse.up()
  // The pointer moved 100 window pixels at zoom 1.25, and the panel's edge must follow it one to
  // one. A precision of -1 accepts a difference below 5, so mixing up zoomed and unzoomed pixels,
  // which gives 80 or 125, would fail.
  expect((await page.locator('.mermaid-lightbox-panel').boundingBox())!.width).toBeCloseTo(width - 100, -1)
  await page.keyboard.press('Escape')
  expect(await lightbox.count()).toBe(0)
  // Closing returns the focus to the button that opened the preview, so a keyboard user goes on
  // from the same place.
  expect(await expand.evaluate((button) => button === document.activeElement)).toBe(true)
})

test('figures show their files or say why not, and outlive the files that they were made from', async () => {
  const text = '![图表](chart.svg) ![](gone.png) ![](huge.png)\n\n![声音](tone.wav) ![](broken.mp4)'
  const read = { name: 'fs_read_file', args: { filePath: 'shot.png', encoding: 'base64' } }
  const { page, workspace } = await startDesktop([{ toolCalls: [read] }, { text }])
  const make = (source: string, name: string, ...more: string[]) =>
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', source, ...more, join(workspace, name)])
  make('testsrc=size=320x200', 'shot.png', '-frames:v', '1')
  make('sine=duration=2', 'tone.wav')
  writeFileSync(join(workspace, 'chart.svg'), picture())
  // One byte more than 3 MiB, to be answered with a message instead of a picture.
  writeFileSync(join(workspace, 'huge.png'), Buffer.alloc(3 * 1024 * 1024 + 1))
  writeFileSync(join(workspace, 'broken.mp4'), 'no film')
  await started(page)
  await send(page, '给我看')
  await answered(page, '图表')

  // With the sources gone before the reload, the widths and the duration below can only come from
  // copies that were kept.
  for (const name of ['shot.png', 'chart.svg', 'tone.wav']) rmSync(join(workspace, name))
  await reload(page)
  await until(() => widthOf(page.locator('.msg-md-figure img').first())).toBe(120)
  await until(() => widthOf(page.locator('.msg-answer-figures img'))).toBe(320)
  await until(() => page.locator('audio').evaluate((audio: HTMLAudioElement) => audio.duration)).toBe(2)
  await page.getByText('gone.png · 文件已不在（可能已被清理）').waitFor()
  await page.getByText('huge.png · 图片未显示').waitFor()
  await page.getByRole('button', { name: '用系统播放器打开' }).waitFor()
  await page.locator('.msg-md-figure.is-clickable').press('Enter')
  await until(() => widthOf(page.locator('#image-lightbox-img'))).toBe(120)
})

test("a link opens in the system's browser, and the window stays where it is", async () => {
  const bin = tempDir()
  const opened = join(bin, 'opened')
  // Stands in for the system's opener by coming first on PATH. It appends a line for each call, so
  // the file shows how often an address was opened and not just that it was.
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 })
  const withoutEnd = '，'.repeat(30_000) // as from a model that has lost its way: the page must not stand still
  const { page } = await startDesktop([{ text: `${withoutEnd}\n\n见[文档](https://docs.test/a?b=1&c=2)` }], {
    env: { PATH: `${bin}:${process.env.PATH}` },
  })
  await started(page)
  const address = page.url()
  await send(page, '在哪')
  await answered(page, '文档')
  await page.getByRole('link', { name: '文档' }).click()
  await page.getByRole('link', { name: '文档' }).press('Enter')
  // The click and the Enter key each give one line, and the & arrives unescaped. Until the file
  // exists the expression is false, which keeps the wait going.
  await until(() => existsSync(opened) && readFileSync(opened, 'utf8')).toBe('https://docs.test/a?b=1&c=2\n'.repeat(2))
  expect(page.url()).toBe(address)
})

test('nothing that a model or a file says runs a script, loads anything or leaves its box', async () => {
  // Two traces give a failure away: a script that runs sets window.pwned, and an address that must
  // not be loaded contains the word bait.
  const run = 'window.pwned=1'
  const fileName = `a"><img src=x onerror=${run}>.svg`
  const text = [
    `# <script>${run}</script><img src=/bait onerror=${run}><iframe src=/bait></iframe><style>body{display:none}</style>`,
    `[a](javascript:${run}) [b](https://h/"onmouseover="${run}) [c](https://h/![d](e.png"onerror="${run}.png))`,
    `![web](http://127.0.0.1:9/bait.png) ![web](//127.0.0.1:9/bait.mp4)`,
    `\`\`\`"><img/src=/bait/onerror=${run}>\n</code></pre><img src=/bait>\n\`\`\``,
    diagram(
      `graph LR\nA["<img src=/bait onerror=${run}>"] --> B[link]\nclick B href "/bait"\nclick A call eval(${run})`,
    ),
    diagram(
      `%%{init: {"securityLevel":"loose","htmlLabels":true,"flowchart":{"htmlLabels":true},"themeCSS":"} body{display:none} *{background:url(/bait)}"}}%%\n` +
        `graph LR\nA["<a href='javascript:${run}'>x</a><img src='/bait'>"]`,
    ),
    diagram('graph LR\nA@{ img: "/bait.png", label: "x" }'),
    diagram('graph LR\nA --> B\nstyle A position:fixed,inset:0,fill:url(/bait)'),
    diagram('sequenceDiagram\nparticipant A\nproperties A: {"icon": "/bait.png"}\nlink A: x @ /bait\nA->>A: hi'),
    `![" onload="${run}](${fileName}) the end`,
  ].join('\n\n')
  const { page, workspace } = await startDesktop([{ text }])
  // Written only now because the workspace is known after the start, but before the message is
  // sent, so that the answer finds the file.
  writeFileSync(join(workspace, fileName), picture(`<script>top.${run}</script><image href="/bait"/>`))
  await started(page)
  const address = page.url()
  const asked: string[] = []
  // The listener has to be in place before the send, or early requests would be missed.
  page.on('request', (request) => asked.push(request.url()))

  await send(page, `<img src=/bait onerror=${run}>`)
  await answered(page, 'the end')
  // A diagram still being drawn could add elements or requests after the checks, so the last one
  // must have finished first.
  await until(() => page.locator('.msg-mermaid-loading').count()).toBe(0)
  await page.waitForSelector('.msg-md-figure.is-clickable')
  await page.press('#chat-list', 'Home')
  await page.hover('.msg-md-link')
  await page.locator('.msg-mermaid-ok').first().getByText('link').click()

  const attributes = await page
    .locator('#chat-list *')
    .evaluateAll((all) => all.flatMap((one) => one.getAttributeNames()))
  expect(attributes.filter((name) => /^on|^xlink:href$|^srcdoc$/.test(name))).toEqual([])
  expect(await page.locator('#chat-list :is(script, iframe, a[href], img:not(.answer-figure-img))').count()).toBe(0)
  expect(asked.filter((url) => url.includes('bait'))).toEqual([])
  expect([await page.evaluate('window.pwned'), page.url()]).toEqual([undefined, address])
  // Playwright clicks only what is visible and not covered, so this fails if a style from the
  // answer hid the page or laid a box over the window.
  await page.click('#chat-input')
})
