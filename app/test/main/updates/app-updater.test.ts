import { spawn } from 'node:child_process'
import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { claimSessionTurn } from '../../../src/agent/turn/session-turns.ts'
import type { UpdateUiState } from '../../../src/bridge/channels/updates.ts'
import { APP_VERSION } from '../../../src/foundation/base/app-version.ts'
import { loadAppConfig } from '../../../src/main/app-config.ts'
import { type AppUpdaterDeps, createAppUpdater } from '../../../src/main/updates/app-updater.ts'
import { activeShellChildren } from '../../../src/services/commands/process-handles.ts'
import { createAutoUpdater } from '../../../src/services/update/auto-updater.ts'
import * as linux from '../../../src/services/update/linux-deb-install.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { PUBLIC_KEY, SYSTEM, startFeed } from '../../fixtures/servers/update-feed.ts'

vi.mock('../../../src/services/update/linux-deb-install.ts', { spy: true })

const MINUTE = 60_000

function createUpdater([primaryUrl, fallbackUrl]: string[], given: Partial<AppUpdaterDeps> = {}, env = {}) {
  const states: UpdateUiState[] = []
  const cacheDir = join(tempDir(), 'updates')
  const autoUpdater = createAutoUpdater({
    currentVersion: APP_VERSION,
    system: SYSTEM,
    cacheDir,
    publicKey: PUBLIC_KEY,
  })
  const calls = { quit: vi.fn(), notifyUpdateTray: vi.fn<AppUpdaterDeps['notifyUpdateTray']>() }
  const updater = createAppUpdater({
    autoUpdater,
    config: loadAppConfig({ deployCfg: { monitor: {}, updates: { primaryUrl, fallbackUrl } }, env }),
    log: { info() {}, warn() {}, error() {} },
    platform: 'linux',
    installedExecutable: '/opt/app',
    getMainWindow: () => ({ readStored: async () => 'dark' }),
    mayQuit: async () => true,
    pushState: (state) => states.push(state),
    refreshTrayContextMenu() {},
    ...calls,
    ...given,
  })
  const last = () => states.at(-1)
  const reaches = (phase: string) => expect.poll(() => last()?.phase).toBe(phase)
  return { ...updater, ...calls, autoUpdater, states, last, reaches }
}

async function withDownload(given?: Partial<AppUpdaterDeps>) {
  const updater = createUpdater([(await startFeed()).url], given)
  updater.checkForUpdatesNow()
  await updater.reaches('ready')
  return { ...updater, path: updater.getPendingUpdateInfo()!.path }
}

/** The outcome of each install is the test's to give. */
function withSystemd() {
  const install = Promise.withResolvers<linux.InstallResult>()
  vi.mocked(linux.resolveSystemdRun).mockReturnValue('/bin/true')
  vi.mocked(linux.installDebInCleanTree).mockClear().mockReturnValue(install.promise)
  return install.resolve
}

test('a feed whose download fails gives way to the second, whose update is downloaded and offered', async () => {
  const [first, second] = [await startFeed('98.0.0'), await startFeed()]
  first.sendPackage = (response) => response.end(first.bytes.subarray(1))
  const updater = createUpdater([first.url, ` ${second.url.slice(0, -1)} `])
  expect(await updater.installPendingUpdate()).toBe(false)
  updater.checkForUpdatesNow()
  await updater.reaches('ready')

  const steps = updater.states.filter(({ phase }, at, all) => phase !== all[at + 1]?.phase)
  expect(steps.map(({ phase, version, total }) => [phase, version, total])).toEqual([
    ['checking', undefined, undefined],
    ['downloading', '98.0.0', first.bytes.length],
    ['error', '98.0.0', first.bytes.length],
    ['checking', undefined, undefined],
    ['downloading', '99.0.0', second.bytes.length],
    ['ready', '99.0.0', second.bytes.length],
  ])
  expect(updater.notifyUpdateTray.mock.calls).toEqual([
    ['Zolvar Agent', '新版本 v99.0.0 已就绪，点击安装', updater.installPendingUpdate],
  ])
  updater.checkForUpdatesNow()
  expect([updater.last()?.message, second.requests.length]).toEqual(['新版本 v99.0.0 已下载，可安装并重启', 2])
})

test('checks come after the delay, at each interval and once after a failure; the fallback stays', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const env = { UPDATE_CHECK_DELAY_SEC: '60', UPDATE_CHECK_INTERVAL_MIN: '5', UPDATE_RETRY_MIN: '0.5' }
  const { autoUpdater, setupAutoUpdater, stop } = createUpdater(['a', 'b'], {}, env)
  const asked: string[] = []
  const start = Date.now()
  vi.spyOn(autoUpdater, 'checkForUpdates').mockImplementation(async (url) => {
    if (asked.push(`${url} ${(Date.now() - start) / MINUTE}`) < 4) autoUpdater.events.emit('failed', new Error('down'))
  })
  setupAutoUpdater()
  vi.advanceTimersByTime(32 * MINUTE)
  expect(asked).toEqual(['a/ 1', 'b/ 1', 'b/ 2', 'b/ 3', 'b/ 16', 'b/ 31'])
  await stop()
  expect(vi.getTimerCount()).toBe(0)

  for (const [updater, messages] of [
    [createUpdater([' ']), ['未配置更新源（UPDATE_URL 或 deploy.json → updates）']],
    [createUpdater(['a'], { installedExecutable: null }), []],
  ] as const) {
    updater.setupAutoUpdater()
    updater.checkForUpdatesNow()
    expect([updater.states.map(({ message }) => message), vi.getTimerCount()]).toEqual([messages, 0])
  }
})

test('one install at a time; its failure stays in view until the next attempt, whose success ends the program', async () => {
  const updater = await withDownload()
  let finish = withSystemd()
  expect(await Promise.all([updater.installPendingUpdate(), updater.installPendingUpdate()])).toEqual([true, true])
  updater.checkForUpdatesNow()
  updater.showRestartUpdateDialog(updater.getPendingUpdateInfo()!)
  await updater.installPendingUpdate()
  expect(updater.last()).toMatchObject({ phase: 'installing', percent: null })
  expect(linux.installDebInCleanTree).toHaveBeenCalledOnce()

  finish({ exitCode: 126, reason: 'dismissed' })
  await updater.reaches('error')
  updater.checkForUpdatesNow()
  const manualCommand = `sudo dpkg -i '${updater.path}'`
  const failure = {
    message: `自动安装失败（dismissed）；可手动安装：${manualCommand}。装好后请重启本程序`,
    manualCommand,
  }
  expect(updater.states.slice(-2)).toMatchObject([failure, failure])

  const [server, training] = [spawn('true'), spawn('true')]
  onTestFinished(() => activeShellChildren.clear())
  activeShellChildren.add(server) // given up with the request, it holds nothing up
  finish = withSystemd()
  vi.mocked(linux.resolveSystemdRun).mockReturnValueOnce('/bin/false')
  await updater.installPendingUpdate()
  activeShellChildren.add(training)
  finish({ exitCode: 0, reason: '' })
  await expect.poll(() => updater.last()?.message).toContain('任务结束后重启')
  activeShellChildren.delete(training)
  await expect
    .poll(() => updater.last()?.message, { timeout: 10_000 })
    .toMatch(/^安装已完成，但自动重启失败；可手动启动：\/bin\/false --user/)
  expect(updater.quit).not.toHaveBeenCalled()

  const turn = claimSessionTurn('begun-while-the-password-was-asked', { asker: { kind: 'user' }, start() {} })
  vi.mocked(linux.relaunchInCleanTree).mockClear()
  await updater.installPendingUpdate()
  await expect
    .poll(updater.last)
    .toMatchObject({ phase: 'installing', message: expect.stringContaining('任务结束后重启') })
  expect(linux.relaunchInCleanTree).not.toHaveBeenCalled()
  turn[Symbol.dispose]()
  await expect.poll(() => updater.quit, { timeout: 10_000 }).toHaveBeenCalledOnce()
})

test('a package that has changed since its download is neither installed nor recommended, but fetched again', async () => {
  const updater = await withDownload()
  const finish = withSystemd()
  const refused = { phase: 'error', message: expect.stringMatching(/被改动.*重新检查更新$/), manualCommand: null }
  appendFileSync(updater.path, '!')
  expect(await updater.installPendingUpdate()).toBe(false)
  expect(updater.last()).toMatchObject(refused)
  expect(linux.installDebInCleanTree).not.toHaveBeenCalled()

  updater.checkForUpdatesNow()
  await updater.reaches('ready')
  finish({ exitCode: linux.EXIT_FILE_CHANGED, reason: '' })
  expect(await updater.installPendingUpdate()).toBe(true)
  await expect.poll(updater.last).toMatchObject(refused)
  expect(updater.getPendingUpdateInfo()).toBeNull()
})

test('no install begins against the wish of a user who would lose work, or where no rights can be had', async () => {
  const updater = await withDownload({ mayQuit: vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true) })
  expect([await updater.installPendingUpdate(), updater.last()?.phase]).toEqual([false, 'ready'])
  vi.mocked(linux.resolveSystemdRun).mockReturnValue(null)
  vi.mocked(linux.getSelfNoNewPrivs).mockReturnValueOnce(1)
  expect(await updater.installPendingUpdate()).toBe(false)
  expect(updater.last()?.message).toMatch(/^本进程 NoNewPrivs=1.*；可手动安装：sudo dpkg -i/)
})

test("on Windows the runner gets the window's theme, a failure is told once, and the quit installs nothing twice", async () => {
  const temp = tempDir()
  const updater = await withDownload({ platform: 'win32' })
  vi.stubEnv('TMPDIR', temp).stubEnv('PATH', temp)
  await expect(updater.stop(), 'it tries the file, which is no program here').rejects.toThrow('EACCES')
  expect(await updater.installPendingUpdate()).toBe(false)
  expect(updater.last()).toMatchObject({ phase: 'error', message: '无法启动更新引导程序（explorer.exe）' })
  updater.checkForUpdatesNow()
  expect(updater.last()?.phase).toBe('ready')

  writeFileSync(join(temp, 'explorer.exe'), '#!/bin/sh\n', { mode: 0o755 })
  expect(await updater.installPendingUpdate()).toBe(true)
  const runner = readdirSync(temp).find((name) => name.endsWith('.ps1'))!
  expect(readFileSync(join(temp, runner), 'utf8')).toContain('$backgroundColor = [Drawing.Color]::FromArgb(0, 0, 0)')
  await expect.poll(() => updater.quit).toHaveBeenCalledOnce()
  await updater.stop()

  const atLogOff = await withDownload({ platform: 'win32' })
  atLogOff.leaveForNextStart()
  await atLogOff.stop()
})
