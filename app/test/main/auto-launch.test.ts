import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createAutoLaunch } from '../../src/main/auto-launch.ts'
import { createAutostart } from '../../src/services/shell/linux/autostart.ts'
import { startDesktop } from '../fixtures/desktop/desktop.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'
import { until } from '../fixtures/waiting.ts'
import { openSettings } from '../renderer/settings/settings-steps.ts'

function setUp(installedExecutable: string | null) {
  const userData = tempDir()
  vi.stubEnv('XDG_CONFIG_HOME', userData)
  const send = vi.fn(() => true)
  const ask = vi.fn(async () => 0)
  const page = { send, isDestroyed: () => false, gone: new AbortController().signal }
  const autoLaunch = createAutoLaunch({
    userData,
    installedExecutable,
    loginItem: createAutostart(),
    log: { info() {}, warn() {}, error() {} },
    getMainWindow: () => ({ page, ask, show() {} }),
    refreshTrayContextMenu() {},
  })
  function start() {
    autoLaunch.migrateAutoLaunchRegistration()
    autoLaunch.ensureAutoLaunchEnabled()
    return autoLaunch.getAutoLaunchState()
  }
  const [entry, prefs] = [join(userData, 'autostart/zolvar-agent.desktop'), join(userData, 'auto-launch-prefs.json')]
  return { ...autoLaunch, start, entry, prefs, send, ask }
}

test('an installed program registers itself at every start, until the user says no', () => {
  const { start, toggleAutoLaunch, entry, prefs, send } = setUp('/opt/my $app/100%')
  writeFileSync(prefs, '{"userOptOut":"true"}')
  expect(start()).toEqual({ available: true, enabled: true, userOptOut: false })
  const registered = readFileSync(entry, 'utf8')
  expect(registered).toContain('TryExec=/opt/my $app/100%\n') // the entry ends with the package
  expect(registered).toContain(String.raw`Exec="/opt/my \\$app/100%%" "--open-at-login" "--hidden"`)

  writeFileSync(entry, '[Desktop Entry]\nExec=old --hidden\n')
  start()
  expect(readFileSync(entry, 'utf8')).toBe(registered)

  toggleAutoLaunch()
  const off = { available: true, enabled: false, userOptOut: true }
  expect(send).toHaveBeenCalledExactlyOnceWith('app:auto-launch-changed', off)
  expect([start(), readFileSync(prefs, 'utf8'), existsSync(entry)]).toEqual([off, '{"userOptOut":true}', false])
})

test('a registration that fails is shown, and nothing is saved', () => {
  const { setAutoLaunchEnabled, entry, prefs, ask } = setUp('/opt/app')
  writeFileSync(dirname(entry), 'a file in the way')
  expect(setAutoLaunchEnabled(true)).toMatchObject({ ok: false, enabled: false })
  expect(ask).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ title: expect.arrayContaining(['开机自启']) }))
  expect(existsSync(prefs)).toBe(false)
})

test('a run from the sources leaves the entry of an installed program alone', () => {
  const { start, setAutoLaunchEnabled, entry, ask } = setUp(null)
  mkdirSync(dirname(entry))
  writeFileSync(entry, 'theirs')
  expect(start()).toEqual({ available: false, enabled: false, userOptOut: false })
  expect([setAutoLaunchEnabled(false, { silent: true }).ok, setAutoLaunchEnabled(false).ok]).toEqual([false, false])
  expect(ask).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ text: expect.arrayContaining(['开机自启仅支持安装版']) }),
  )
  expect(readFileSync(entry, 'utf8')).toBe('theirs')
})

test('the switch in the settings of an installed program removes and writes its entry', async () => {
  const packaged = join(tempDir(), 'packaged.cjs')
  writeFileSync(packaged, 'process.resourcesPath = __dirname')
  const app = await startDesktop([], { env: { NODE_OPTIONS: `--require ${packaged}` } })
  const entry = join(app.home, '.config/autostart/zolvar-agent.desktop')
  const entryText = () => (existsSync(entry) ? readFileSync(entry, 'utf8') : null)
  const program = join(packaged, '../../zolvaragent')
  const exec = `TryExec=${program}\nExec="${program}" "--open-at-login" "--hidden"`
  const registered = `[Desktop Entry]\nType=Application\nName=Zolvar Agent\n${exec}\n`
  await until(entryText).toBe(registered)

  await openSettings(app.page, 'perms')
  await app.page.click('#theme-auto-launch:checked:enabled')
  await until(entryText).toBeNull()
  await app.page.click('#theme-auto-launch:not(:checked):enabled')
  await until(entryText).toBe(registered)
})
