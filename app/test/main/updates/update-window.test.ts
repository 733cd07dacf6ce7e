/*
 * Plays one update through a real desktop window, against a local feed whose package is held back
 * partway. The promise `rest` controls the download: until it is resolved the window stays at 40%,
 * and afterwards the install is offered. The page is then reloaded over a spoilt file, so that the
 * install fails, and one more click has to lead back to a finished download. Each step builds on
 * the state left by the one before, so their order matters.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { pageReady } from '../../fixtures/desktop/desktop-program.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { PUBLIC_KEY, startFeed } from '../../fixtures/servers/update-feed.ts'
import { until } from '../../fixtures/waiting.ts'

test('an installed program finds an update on its second feed, shows the download, and offers the install', async () => {
  const feed = await startFeed()
  const rest = Promise.withResolvers<void>()
  feed.sendPackage = async (response) => {
    response.write(feed.bytes.subarray(0, 160 * 1024))
    await rest.promise
    response.end(feed.bytes.subarray(160 * 1024))
  }
  const installed = join(tempDir(), 'installed.cjs')
  // Preloaded through NODE_OPTIONS, this sets a property that plain Node.js does not have.
  writeFileSync(installed, 'process.resourcesPath = __dirname')
  const updates = { primaryUrl: `${feed.url}gone`, fallbackUrl: feed.url, publicKey: PUBLIC_KEY }
  const { page, userData } = await startDesktop([], {
    env: { NODE_OPTIONS: `--require ${installed}` },
    prepare: ({ home }) => writeFileSync(join(home, '.zolvar/deploy.json'), JSON.stringify({ updates })),
  })
  const indicator = page.locator('#titlebar-update-progress-wrap')
  const [button, line] = [page.locator('#help-update-check'), page.locator('#help-update-state')]

  // 160 KB of 400 KB is 40%, and 0.4 × 14 blocks is 5.6, drawn as 6 filled ones.
  await until(() => indicator.innerText()).toMatch(/^update: ██████▒▒▒▒▒▒▒▒ 40% · \S+ KB \/ 400.0 KB$/)
  await page.click('#menu-help-trigger')
  await page.click('button[data-help-tab=about]')
  expect(await line.innerText()).toMatch(/^正在下载 v99.0.0… 40%（/)
  expect(await button.isDisabled()).toBe(true)
  rest.resolve()
  await until(() => button.innerText()).toBe('安装并重启')

  // A page that is loaded later asks for the state. The file is spoilt, so that nobody is asked for a password.
  writeFileSync(join(userData, 'updates', feed.entry.file), feed.bytes.toReversed())
  await page.reload()
  await pageReady(page)
  await until(() => indicator.getAttribute('title')).toBe('新版本 v99.0.0 已下载，点击安装')
  await page.getByRole('button', { name: 'update', exact: true }).press('Enter')
  await until(() => line.textContent()).toMatch(/^失败：安装包在下载之后被改动/)

  await page.click('#menu-help-trigger')
  await page.click('button[data-help-tab=about]')
  // `rest` stays resolved, so a package requested again arrives without a pause.
  await button.click()
  await until(() => line.innerText()).toBe('v99.0.0 已下载，可以安装并重启')
})
