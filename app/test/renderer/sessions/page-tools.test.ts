/*
 * Drives a desktop window whose model is scripted, and checks what happens when that model moves
 * its session to another workspace or opens a new session. A test hands a call to `callTool`, a
 * typed message starts the turn, and the script replies with that call. The tool's outcome comes
 * back in the model's next request, and there it settles the promise that `callTool` waits for.
 * Script and helper share one pending call and one pending result, so calls have to go one after
 * another. The outcome is then compared with the ledger, the composer and local storage.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ScriptedCall } from '../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { ledger, seedSession } from '../../fixtures/desktop/window-ledger.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, questions, reload, send, started, view, viewedSession } from './session-steps.ts'

/** A window whose model makes the next call that the test names, and then ends its turn. */
async function startWithTools() {
  // `next` is used up by the first request that arrives after it is set, and `result` is replaced
  // at the start of a call. Two overlapping calls would overwrite each other's state.
  let next: { call: ScriptedCall; holdStart?: Promise<void> } | undefined
  let result = Promise.withResolvers<string>()
  const app = await startDesktop(({ body }) => {
    const { call, holdStart } = next ?? {}
    // Cleared before replying, so that the follow-up request with the tool's result falls through
    // to the text answer instead of making the same call again.
    next = undefined
    if (call) return { toolCalls: [call], holdStart }
    // Results of earlier calls are still in the conversation, so the last tool message is the one
    // that belongs to this call. A request without one, such as the first of a newly opened
    // session, leaves the promise pending.
    const answer = body.messages.findLast(({ role }) => role === 'tool')
    if (answer) result.resolve(String(answer.content))
    return { text: '好了' }
  })
  await started(app.page)

  /** What the model is told. */
  async function callTool(name: string, args: object, holdStart?: Promise<void>) {
    next = { call: { name, args }, holdStart }
    // Has to be replaced before the message is sent: the old promise is already settled and would
    // hand back the previous call's result.
    result = Promise.withResolvers()
    await send(app.page, '动手')
    const told = await result.promise
    // The model hears the result before its turn is over. Waiting until no row is thinking and no
    // answer is loading keeps the next message out of a running turn.
    await app.page.waitForSelector('.history-row.thinking', { state: 'detached' })
    await app.page.waitForSelector('.msg.assistant.loading', { state: 'detached' })
    return told
  }
  return { ...app, callTool }
}

test('the model moves its session to a known project, and to an unknown folder only when the user agrees', async () => {
  const { page, home, project, callTool, model } = await startWithTools()
  const unknown = join(home, 'unknown')
  mkdirSync(unknown)
  const other = await seedSession(page, 'other', { workspacePath: project })
  const sessionId = await seedSession(page, 'mover')
  await reload(page)
  const move = (workspace: string, hold?: Promise<void>) => callTool('session_set_workspace', { workspace }, hold)
  // The ledger tells what is stored and the label what the window shows, so a change that reaches
  // just one of them is noticed.
  const bound = async () => (await ledger(page, 'memory.session_get', { sessionId }))?.workspacePath
  const label = () => page.innerText('#composer-workspace')
  const card = page.locator('#sandbox-approval-host')

  expect(await move('nowhere')).toContain(`找不到工作空间「nowhere」。本机用过的项目：project（${project}）`)
  // A part of the name is enough to find a known project, and the call ends without a click on the
  // approval card.
  expect(await move('proj')).toContain('已把当前对话的工作空间切过去')
  expect([await bound(), await label()]).toEqual([project, project])

  // Not awaited yet, because the call cannot end until the card has been answered below.
  const refused = move('/')
  await card.getByRole('button', { name: '拒绝' }).click()
  expect(await refused).toContain('SANDBOX_DECLINED')
  expect(await bound()).toBe(project)

  const allowed = move(unknown)
  await card.getByText(unknown).first().waitFor()
  await card.getByRole('button', { name: '允许' }).click()
  await allowed
  expect([await bound(), await label()]).toEqual([unknown, unknown])

  // The path exists but is a file. The card still comes up, and the move fails after the user has
  // agreed, so the binding stays on the folder set before.
  const noFolder = join(home, 'file')
  writeFileSync(noFolder, '')
  const refusedFile = move(noFolder)
  await card.getByRole('button', { name: '允许' }).click()
  expect(await refusedFile).toContain(`找不到工作空间文件夹 ${noFolder}`)
  expect([await bound(), await label()]).toEqual([unknown, unknown])

  // From the background only the session's own binding changes.
  const left = Promise.withResolvers<void>()
  // Taken before the message goes out, so that the request cannot slip by. The count so far plus
  // one is the request that the move will cause.
  const asked = model.received(model.requests.length + 1)
  const inBackground = move('DEFAULT', left.promise)
  await asked
  // The other session is listed under this folder, which has to be open before its row can be
  // clicked.
  await page.getByRole('button', { name: 'project', exact: true }).click()
  await view(page, other)
  left.resolve()
  expect(await inBackground).toContain('它不在前台')
  // The asking session is unbound, hence null, while the label still shows the folder of the
  // session in view.
  expect([await bound(), await label()]).toEqual([null, project])

  await page.click('#composer-workspace-trigger')
  await page.getByRole('menuitem', { name: '默认' }).click()
  await until(label).toBe('~/.zolvar/workspace')
  // The user has now unbound the other session as well, so the project's group is gone and one
  // group holds both.
  await until(() => page.locator('.history-folder-name').allInnerTexts()).toEqual(['未绑定工作区'])
})

test('the model opens a new session and hands it a task', async () => {
  const { page, home, project, callTool, model } = await startWithTools()
  const elsewhere = join(home, 'elsewhere')
  mkdirSync(elsewhere)
  const other = await seedSession(page, 'other', { workspacePath: elsewhere })
  const first = await seedSession(page, 'first', { workspacePath: project })
  const picksKey = 'zolvar.composer.modelBySession.v1'
  // The two sessions get different choices, so an inherited one shows where it came from.
  const picks = { [first]: { autoMode: false, selection: 'custom:test-model' }, [other]: { autoMode: true } }
  await page.evaluate(([key, value]) => localStorage.setItem(key!, value!), [picksKey, JSON.stringify(picks)])
  await reload(page)

  expect(await callTool('session_new', { workspacePath: ' ' })).toContain('workspacePath 不能是空字符串')
  expect(await viewedSession(page)).toBe(first)

  expect(await callTool('session_new', { workspacePath: project, title: '分身', prompt: '去查日志' })).toMatch(
    /"dispatched":\s*true/,
  )
  await answered(page, '好了')
  expect(await questions(page)).toEqual(['去查日志'])
  const workspaceInView = async () =>
    (await ledger(page, 'memory.session_get', { sessionId: await viewedSession(page) }))?.workspacePath
  expect(await workspaceInView()).toBe(project)

  // Whatever the user looks at meanwhile, it inherits the folder and the model of the conversation that asked.
  const left = Promise.withResolvers<void>()
  const asked = model.received(model.requests.length + 1)
  // The call names no folder. The session asking is the one opened above, so the model choice
  // checked below has been handed on twice, starting from `first`.
  const inBackground = callTool('session_new', {}, left.promise)
  await asked
  await page.getByRole('button', { name: 'elsewhere', exact: true }).click()
  await view(page, other)
  left.resolve()
  expect(await inBackground).toMatch(/"ok":\s*true/)
  expect(await viewedSession(page)).not.toBe(other)
  expect(await workspaceInView()).toBe(project)
  const stored = await page.evaluate((key) => localStorage.getItem(key), picksKey)
  expect(JSON.parse(stored!)[await viewedSession(page)]).toMatchObject({ selection: 'custom:test-model' })

  const missing = callTool('session_new', { workspacePath: join(home, 'missing'), prompt: '不该发出' })
  await page.locator('#sandbox-approval-host').getByRole('button', { name: '允许' }).click()
  expect(await missing).toContain('不存在或不可用，未挂上')
  // The asking session holds at least the message that started this turn, so an empty list means
  // that a new session is in view and the prompt was not sent to it.
  expect(await questions(page)).toEqual([])
})
