/*
 * Puts a session's messages and one trace straight into the ledger, reloads the desktop page, and
 * checks what the turn list makes of them. The text and meta of each message are packed together
 * by packMessageMeta, so the page has to rebuild attachments, triggers and footers from the stored
 * form alone. The reload must come after the writes. The same replies are then looked for again
 * after leaving the session and returning to it.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { packMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { ledger } from '../../fixtures/desktop/window-ledger.ts'
import { until } from '../../fixtures/waiting.ts'
import { newChat, reload, started, view, viewedSession } from '../sessions/session-steps.ts'

test('stored turns come back with their attachments, triggers and footers', async () => {
  const { page, workspace } = await startDesktop()
  // One of the two files gets written. gone.png stays a mere path, which gives the "no longer
  // there" text below.
  const [there, gone] = [join(workspace, 'there.svg'), join(workspace, 'gone.png')]
  writeFileSync(there, '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"/>')
  // The second and third entries share a missing path and differ in size alone: with 16 MiB
  // stored, the page says "too large" rather than "gone".
  const attachments = [
    { path: there, originalName: '<b>图.svg' },
    { path: gone },
    { path: gone, size: 16 * 1024 * 1024 },
    { path: 'a.pdf', originalName: '<img src=x>.pdf' },
  ]
  // Built from local time, so the footers and the trigger read 09:05 in whatever time zone the
  // test runs. Months count from 0, so 2 is March.
  const ts = new Date(2026, 2, 14, 9, 5).getTime()
  await started(page)
  const sessionId = await viewedSession(page)
  for (const [role, content, meta] of [
    ['user', '检查备份', { trigger: { kind: 'schedule', planName: '每日', at: new Date(ts).toJSON() } }],
    ['assistant', '都在', { modeLabel: '定时 Agent', modelId: 'deep-v3.1', ts }],
    ['user', '看图\n[附件]', { inputText: '看图', attachments }],
    ['assistant', '看了', { modelId: 'big-4o-mini', ts, traceRunId: 'a run that is gone' }],
    ['assistant', '坏的', { traceRunId: 'damaged' }],
  ] as const)
    await ledger(page, 'memory.message_append', { sessionId, role, content: packMessageMeta(content, meta, { role }) })
  // A trace whose single entry is null. The reply that points to it must still show its text, and
  // so must the one whose run has no stored trace.
  const damaged = { runId: 'damaged', sessionId, trace: [null as never], traceFrom: 0, phase: 'assistant' }
  await ledger(page, 'agent.trace_save', { ...damaged, status: 'completed' })
  await reload(page)

  await until(() => page.locator('.msg-user-attachments > *').allInnerTexts()).toEqual([
    '<b>图.svg',
    '图片已不在（可能已被清理）',
    '图片过大，未预览',
    '<img src=x>.pdf',
  ])
  // 40 is the width written into the SVG, so the picture was really loaded and not just given a
  // place.
  await until(() => page.getByAltText('图.svg').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(40)
  // Three replies but two footers: the damaged one was stored without label, model or time.
  expect(await page.locator('.msg-turn-meta').allInnerTexts()).toEqual([
    '定时 Agent · Deep V3 1 · 09:05',
    'Agent · Big 4o Mini · 09:05',
  ])
  const replies = () => page.locator('.msg.assistant').allInnerTexts()
  await until(replies).toEqual(['都在', '看了', '坏的'])
  await newChat(page)
  await view(page, sessionId)
  await until(replies).toEqual(['都在', '看了', '坏的'])

  expect(await page.isVisible('.msg-trigger-body')).toBe(false)
  await page.getByRole('button', { name: '定时任务触发 · 每日 09:05' }).click()
  expect(await page.innerText('.msg-trigger.is-open .msg-trigger-body')).toBe('检查备份')

  // What arrives is the inputText of the message, without the attachment line that its stored
  // content has.
  await page.locator('[data-action=copy]').last().click()
  await page.locator('.agent-toast', { hasText: '已复制' }).waitFor()
  await page.press('#chat-input', 'Control+v')
  await until(() => page.inputValue('#chat-input')).toBe('看图')
})
