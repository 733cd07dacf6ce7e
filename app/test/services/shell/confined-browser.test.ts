// The desktop program with the browser that Ubuntu brings.
import { existsSync, realpathSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { confinedBrowser } from '../../fixtures/desktop/confined-browser.ts'
import { testWithMounts } from '../../fixtures/files/small-disk.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { until } from '../../fixtures/waiting.ts'
import { ENGINES, startBrowserDesk } from '../browser/browser-steps.ts'

testWithMounts(
  'a browser that sees no hidden folder shows the window, and the agent can load files up and down',
  async () => {
    const { app, on } = await startBrowserDesk([], {
      env: { ZOLVAR_BROWSER: confinedBrowser() },
      prepare: ({ userData, workspace }) => {
        // This lies in the profile folder before the first start and must be carried along when
        // the profile moves to where the confined browser can reach it.
        writeFiles(userData, { 'browser/Default/stored': 'by another browser' })
        writeFiles(workspace, { 'notes.txt': '内容' })
      },
    })
    for (const engine of ENGINES) {
      const { open, call, said } = on(engine)
      await open('/files')
      await call('click', { selector: '#get' })
      expect(await call('downloads', { action: 'wait' })).toMatchObject({ download: { status: 'completed' } })
      // The path is relative to the workspace, a place the browser itself may not see.
      await call('upload_file', { selector: '#pick', filePath: 'notes.txt' })
      await until(said).toBe('内容;')
    }

    // The folder in the user data is a link, and resolving it shows where the profile really
    // lives.
    const logins = realpathSync(join(app.userData, 'browser'))
    expect(logins).toContain(join(app.home, 'snap/chromium/common'))
    const filePath = join(logins, 'Default/stored')
    expect(existsSync(filePath)).toBe(true)
    // The file is asked for by its resolved path, so the refusal must hold there too and not only
    // under the user data.
    const request = { method: 'fs.read_file', params: { filePath } }
    expect(await app.page.evaluate((request) => zolvia.gatewayRpc(request), request)).toMatchObject({
      error: { code: 'CREDENTIAL_FILE' },
    })

    await app.program.quit()
    // This takes away the target of the profile link, and the next start has to cope with a link
    // that leads nowhere.
    rmSync(join(app.home, 'snap'), { recursive: true }) // as uninstalling the browser does
    await app.restart()
  },
)
