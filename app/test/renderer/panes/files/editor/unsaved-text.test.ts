// Random use of the real window, against a model that knows only which texts are unsaved and what they were made on.
// ZOLVAR_TEST_SEED plays another sequence.
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, onTestFailed, test } from 'vitest'
import type { ScriptedAnswer } from '../../../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../../../fixtures/desktop/desktop.ts'
import { seedSession } from '../../../../fixtures/desktop/window-ledger.ts'
import { until } from '../../../../fixtures/waiting.ts'
import { answered, send, view } from '../../../sessions/session-steps.ts'
import { fileRow, startInFolder } from '../files-steps.ts'
import { answer, editorText, saveButton, tab, tabs, typeAtEnd } from './editor-steps.ts'

const STEPS = 40
const NAMES = ['a.md', 'b.txt', 'c.ts']

// Each step plays one random action in the window and records in the unsaved map what the user
// should still have. The stars in the tab strip are then compared with that map.
test('unsaved text is lost by nothing but the word of the user', async () => {
  let seed = Number(process.env.ZOLVAR_TEST_SEED ?? 1)
  function pick<T>(choices: readonly T[]) {
    // Keeps the seed within 32 bits. The low bits of such a generator repeat quickly, so the
    // choice is made from the higher ones. Seed 1 becomes 1,015,568,748, which shifted by 12 is
    // 247,941. Modulo the 13 entries of the action list that is 5, so the first action is
    // changeOnDisk.
    seed = (Math.imul(seed, 1_664_525) + 1_013_904_223) >>> 0
    return choices[(seed >>> 12) % choices.length]!
  }

  // letAgentWrite puts the answers in before it sends, and each request of the model takes the
  // next one out.
  const answers: ScriptedAnswer[] = []
  const app = await startDesktop(() => answers.shift()!)
  const { page } = app
  const folders = [app.project, app.cwd]
  for (const folder of folders) for (const name of NAMES) writeFileSync(join(folder, name), `${name}\n`)
  // Two of the sessions share the project folder and thus its unsaved texts, while the third has
  // files of the same names in another folder.
  const sessions = [
    { folder: app.cwd, id: await seedSession(page, 'elsewhere', { workspacePath: app.cwd }) },
    { folder: app.project, id: await seedSession(page, 'same folder', { workspacePath: app.project }) },
    { folder: app.project, id: await startInFolder(page, app.project) },
  ]
  await page.waitForSelector('.view-line')

  // Keyed by full path, as the names alone occur in both folders. madeOn is the text that the
  // first unsaved edit started from.
  const unsaved = new Map<string, { text: string; madeOn: string }>()
  const played: string[] = []
  onTestFailed(() => console.error(played.join('\n')))
  let session = sessions[2]!
  let count = 0
  const onDisk = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : null)
  const tabOf = (file: string) => tab(page, basename(file))

  async function show(file: string) {
    // The closing bracket is left out of the search, because a star may stand before it.
    const isActive = (await tabs(page)).includes(`[${basename(file)}`)
    // A click on the active tab would ask to reload the file, so that one is left alone.
    if (!isActive) await (unsaved.has(file) ? tabOf(file) : fileRow(page, basename(file))).click()
    await page.locator('.artifacts-editor-path', { hasText: file }).waitFor()
    // For a file without an edit any text will do, since the agent and the disk may have changed
    // it.
    await until(() => editorText(page)).toEqual(unsaved.get(file)?.text ?? expect.stringMatching(/./))
  }

  async function switchTo(next: typeof session) {
    session = next
    // The folder of another workspace may be closed in the list.
    await page.locator(`[data-session-id="${next.id}"] .history-item-main`).dispatchEvent('click')
    await view(page, next.id)
    if (!(await page.isVisible('#artifacts-panel:not(.is-panel-closing) #artifacts-file-list')))
      await page.click('[data-side-tab=files]')
    await page.locator('#artifacts-root', { hasText: next.folder }).waitFor()
  }

  async function type(file: string) {
    await show(file)
    // The counter makes each mark unique, so finding it proves that this very input has arrived.
    const mark = `#${++count}\n`
    await typeAtEnd(page, mark)
    await until(() => editorText(page)).toContain(mark)
    const text = (await editorText(page))!
    // Further typing keeps the first madeOn. Otherwise it is the text without the mark, for
    // example 'a.md\n' when the editor shows 'a.md\n#1\n'.
    const madeOn = unsaved.get(file)?.madeOn ?? text.replace(mark, '')
    unsaved.set(file, { text, madeOn })
  }

  async function ensureUnsaved(file: string) {
    await (unsaved.has(file) ? show(file) : type(file))
    return unsaved.get(file)!
  }

  // The unsaved map is not touched here: whatever the agent writes, the user's text has to stay.
  // What is passed as meanwhile runs while the turn is under way.
  async function letAgentWrite(file: string, meanwhile?: () => Promise<unknown>) {
    const reply = `done ${++count}.`
    const write = {
      name: 'fs_write_file',
      args: { filePath: pick([file, basename(file)]), content: `agent ${count}\n` },
    }
    answers.push({ toolCalls: [write] }, { text: reply })
    await send(page, 'write')
    await meanwhile?.()
    await answered(page, reply)
  }

  const actions: Record<string, (file: string) => Promise<unknown>> = {
    show,
    type,
    agentWrites: letAgentWrite,
    typeWhileAgentWrites: (file) => letAgentWrite(file, () => type(file)),
    switchSession: () => switchTo(pick(sessions)),
    changeOnDisk: async (file) => writeFileSync(file, `outside ${++count}\n`),

    async undoTurn(file) {
      const before = onDisk(file)
      await letAgentWrite(file)
      await page.locator('.msg-turn').last().hover()
      await page.locator('[data-action=withdraw]').last().click()
      await until(() => onDisk(file)).toBe(before)
      await until(() => page.getByText('已恢复 1 个文件').count()).toBeGreaterThan(0)
      await page.waitForSelector('#chat-input:focus') // the question is back in it
      // Removes the message about the restored file, or the next undo would find this one and not
      // wait for its own.
      await page.evaluate(`document.getElementById('agent-toast-stack').replaceChildren()`)
    },

    async switchPane() {
      await page.click('[data-side-tab=context]')
      await page.click('[data-side-tab=files]')
    },

    async save(file) {
      const { text, madeOn } = await ensureUnsaved(file)
      const before = onDisk(file)
      // A question is expected just when the disk no longer has the text that the edit was made
      // on.
      const choice = before === madeOn ? null : pick(['ok', 'cancel'] as const)
      await saveButton(page).click()
      if (choice) await answer(page, '在打开后已被修改', choice)
      await until(() => saveButton(page).textContent()).not.toBe('保存中…')
      expect(onDisk(file)).toBe(choice === 'cancel' ? before : text)
      if (choice !== 'cancel') unsaved.delete(file)
    },

    async failToSave(file) {
      await ensureUnsaved(file)
      // The real file waits outside the project while a folder takes its place. It is put back
      // afterwards, so the failed save changes neither the disk nor the map.
      const aside = join(app.home, 'aside')
      renameSync(file, aside)
      mkdirSync(file)
      await saveButton(page).click()
      await answer(page, /./, 'ok')
      rmSync(file, { recursive: true })
      renameSync(aside, file)
    },

    async closeOrReload(file) {
      await ensureUnsaved(file)
      // Cancel is listed twice, so that about two in three tries keep the edit and the texts live
      // long enough to meet other actions.
      const choice = pick(['ok', 'cancel', 'cancel'] as const)
      // The cross closes the tab, and a click on the name of the active tab reloads it. Either one
      // loses the edit on ok.
      await pick([tabOf(file).getByText('×'), tabOf(file).locator('.artifacts-tab-name')]).click()
      await answer(page, '未保存的修改', choice)
      if (choice === 'ok') unsaved.delete(file)
    },
  }

  const unsavedHere = () => [...unsaved.keys()].filter((file) => dirname(file) === session.folder).sort()
  // Takes the names that are followed by a star and adds the folder, so that they compare with the
  // keys of the map.
  const markedTabs = async () =>
    ((await tabs(page)).match(/[\w.]+(?=\*)/g) ?? []).map((name) => join(session.folder, name)).sort()

  for (let step = 0; step < STEPS; step++) {
    // With two extra entries, typing and changing the session are twice as likely as the other
    // actions.
    const action = pick([...Object.keys(actions), 'type', 'switchSession'])
    const file = join(session.folder, pick(NAMES))
    played.push(`${action} ${file}`)
    await actions[action]!(file)
    await until(markedTabs).toEqual(unsavedHere())
  }
  // The stars tell nothing about the content, so at the end each unsaved text is shown once more
  // and compared.
  for (const next of sessions) {
    await switchTo(next)
    await until(markedTabs).toEqual(unsavedHere())
    for (const file of unsavedHere()) await show(file)
  }
})
