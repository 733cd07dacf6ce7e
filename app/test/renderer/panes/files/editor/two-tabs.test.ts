/*
 * Opens the same folder in several browser tabs and checks that each gets its own unsaved text
 * back after a reload. The tabs share one browser context, and so one storage, where their drafts
 * lie side by side. Saving, sending or closing in one tab must therefore touch just what belongs
 * to that tab.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { onTestFinished, test } from 'vitest'
import { findBrowser } from '../../../../../src/services/shell/browser/find-browser.ts'
import { pageReady } from '../../../../fixtures/desktop/desktop-program.ts'
import { skipWithoutBrowser } from '../../../../fixtures/desktop/needs-browser.ts'
import { startWebServer } from '../../../../fixtures/desktop/web-server.ts'
import { until } from '../../../../fixtures/waiting.ts'
import { newChat } from '../../../sessions/session-steps.ts'
import { startInFolder } from '../files-steps.ts'
import { editorText, saveButton, storedDraftTexts, typeAtEnd } from './editor-steps.ts'

test('a tab keeps its unsaved and unsent text over a reload, whatever another one does in the same place', async () => {
  skipWithoutBrowser()
  const server = await startWebServer()
  const file = join(server.project, 'README.md')
  writeFileSync(file, 'one\n')
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(() => browser.close())
  const context = await browser.newContext()
  const [first, second] = [await context.newPage(), await context.newPage()]
  await first.goto(server.pagesUrl)
  await pageReady(first)
  await startInFolder(first, server.project)
  // startInFolder has stored the active session, so the second tab lands in the same one without
  // any steps of its own.
  await second.goto(`${server.origin}/app/`)
  for (const page of [first, second]) await until(() => editorText(page)).toBe('one\n')

  await typeAtEnd(first, 'long work')
  await typeAtEnd(second, 'a word')
  // Sorted, because the order of the two drafts depends on which tab wrote first.
  await until(async () => (await storedDraftTexts(first)).sort()).toEqual(['one\na word', 'one\nlong work'])
  await saveButton(second).click()
  await until(() => readFileSync(file, 'utf8')).toBe('one\na word')
  // Saving in the second tab removes its own draft and leaves the other, though both are for the
  // same file.
  await until(() => storedDraftTexts(first)).toEqual(['one\nlong work'])

  // The same for what is typed into the composer, while the other tab sends from it, or clears it.
  const storedQuestion = () => first.evaluate(`localStorage.getItem('zolvar.composer-drafts.v1')`)
  await first.fill('#chat-input', 'a long question')
  await until(storedQuestion).toContain('a long question')
  // Both tabs write to the same storage key. First 'hi' pushes out the long question, then the
  // empty text pushes out 'hi', so the first tab has to get its text back in spite of both.
  for (const text of ['hi', '']) {
    await second.fill('#chat-input', text)
    await until(storedQuestion).not.toContain(text ? 'a long question' : 'hi')
  }
  await first.reload()
  await until(() => first.inputValue('#chat-input')).toBe('a long question')
  await until(() => editorText(first)).toBe('one\nlong work')

  // A tab that is opened later leaves that text to the first, until that one is closed.
  const third = await context.newPage()
  await third.goto(`${server.origin}/app/`)
  // The draft 'long work' is in the store, but its tab is still open, so the third one starts from
  // the saved file.
  await until(() => editorText(third)).toBe('one\na word')
  await typeAtEnd(third, '!')
  await until(async () => (await storedDraftTexts(third)).sort()).toEqual(['one\na word!', 'one\nlong work'])
  await newChat(third) // the second one does not follow there
  await first.close()
  await second.reload()
  // With the first tab closed its draft is free, and the next tab to load that folder's session
  // takes it over.
  await until(() => editorText(second)).toBe('one\nlong work')
})
