// What the tests of the editor do in the window.
import type { Page } from 'playwright-core'
import { until } from '../../../../fixtures/waiting.ts'

export const tab = (page: Page, name: string) =>
  page.locator('.artifacts-tab', { has: page.getByText(name, { exact: true }) })

/** The active one in brackets, an unsaved one with a star. */
export const tabs = (page: Page): Promise<string> =>
  page.evaluate(`[...document.querySelectorAll('.artifacts-tab')].map((tab) => {
    const name = tab.firstElementChild.textContent + (tab.querySelector('.artifacts-tab-dirty') ? '*' : '')
    return tab.matches('.active') ? '[' + name + ']' : name
  }).join(' ')`)

/** What is on screen, so the whole of a short file whose lines do not wrap. */
export const editorText = (page: Page): Promise<string | null> =>
  page.evaluate(`(() => {
    const area = document.querySelector('.artifacts-editor-text:not([hidden])')
    const lines = [...document.querySelectorAll('.artifacts-code-host .view-lines > .view-line')]
    if (!lines.length) return area?.value ?? null
    return lines.sort((a, b) => a.offsetTop - b.offsetTop).map((line) => line.textContent).join('\\n').replaceAll('\\u00a0', ' ')
  })()`)

export const editorField = (page: Page) =>
  page.locator('.artifacts-editor-text:not([hidden]), .artifacts-code-host .native-edit-context')

export async function typeAtEnd(page: Page, text: string) {
  // The code editor may take the place of the plain text just before that gets the focus.
  const focus = (field: HTMLElement) => {
    field.focus()
    return field === document.activeElement
  }
  await until(() => editorField(page).evaluate(focus)).toBe(true)
  await page.keyboard.press('Control+End')
  await page.keyboard.insertText(text)
}

export const saveButton = (page: Page) => page.locator('.artifacts-editor-save')

export async function answer(page: Page, question: string | RegExp, choice: 'ok' | 'cancel') {
  const dialog = page.locator('dialog[open]', { hasText: question })
  await dialog.locator(`[data-answer=${choice}]`).click()
  await dialog.waitFor({ state: 'detached' })
}

/** In the order of their paths. */
export const storedDraftTexts = (page: Page): Promise<string[]> =>
  page.evaluate(`(async () => {
    const resultOf = (request) => new Promise((resolve) => (request.onsuccess = () => resolve(request.result)))
    const database = await resultOf(indexedDB.open('zolvar.editor.v1'))
    return (await resultOf(database.transaction('drafts').objectStore('drafts').getAll())).map(({ text }) => text)
  })()`)

/** For what shows only for a moment. Answers the function that waits until it has been there. */
export async function watchFor(page: Page, selector: string) {
  await page.evaluate(`new MutationObserver(() => (globalThis.seen ||= !!document.querySelector('${selector}')))
    .observe(document.body, { subtree: true, childList: true, attributes: true })`)
  return () => until(() => page.evaluate('globalThis.seen')).toBe(true)
}
