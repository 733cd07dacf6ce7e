import { expect, test, vi } from 'vitest'
import { createTrayNotify } from '../../src/main/tray-notify.ts'

const [TITLE, BODY] = ['t'.repeat(64), 'b'.repeat(256)]

test.for([
  ['', '', 'Zolvar Agent', 'Zolvar Agent', 'Zolvar Agent'],
  [`${TITLE}x`, `${BODY}x`, TITLE, BODY, `${TITLE} — ${BODY}`],
])('a notice is filled in and cut, and stays in the tooltip when it cannot be shown: %#', async (row) => {
  const [givenTitle, content, title, body, line] = row
  const [notify, setTooltip] = [vi.fn(() => Promise.reject(new Error('refused'))), vi.fn()]
  const { notifyUpdateTray } = createTrayNotify({
    desktop: { notify },
    getTray: () => ({ setTooltip }),
    getComputerId: () => 'pc-1',
    showMainWindow() {},
    inWindowLanguage: (text) => text,
    log: { info() {}, warn() {} },
  })
  expect(await notifyUpdateTray(givenTitle, content)).toBe('tooltip-only')
  expect(notify).toHaveBeenCalledWith(expect.objectContaining({ title, body }))
  expect(setTooltip).toHaveBeenCalledWith(`ZolvarAgent · pc-1\n${line}`)
})
