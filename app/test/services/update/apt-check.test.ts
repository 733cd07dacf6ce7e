// Against the real apt, with a package index of the test's own.
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { APP_VERSION } from '../../../src/foundation/base/app-version.ts'
import { checkUpdateFromBrowser, parseAptUpgradeSimulation } from '../../../src/services/update/apt-check.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const check = () => checkUpdateFromBrowser({ info() {} })

/**
 * Builds a complete apt tree in a scratch folder, with one file for what is installed and one for
 * what the source offers, and then lets the real apt-get read the index.
 */
function prepareApt(installed: string, offered: string) {
  const dir = tempDir()
  for (const name of ['repo', 'etc/apt', 'var/lib/dpkg', 'var/lib/apt/lists/partial', 'var/cache/apt/archives/partial'])
    mkdirSync(join(dir, name), { recursive: true })
  // Without a version the record is empty, so the package is unknown on that side.
  const record = (version: string, more: string) =>
    version && `Package: zolvar-headless\nVersion: ${version}\nArchitecture: all\nDescription: a\n${more}\n`
  writeFileSync(join(dir, 'var/lib/dpkg/status'), record(installed, 'Status: install ok installed'))
  writeFileSync(join(dir, 'repo/Packages'), record(offered, 'Filename: a.deb\nSize: 1'))
  // The scratch index is unsigned, and apt refuses such a source unless it is marked like this.
  writeFileSync(join(dir, 'etc/apt/sources.list'), `deb [trusted=yes] file:${dir}/repo ./\n`)
  // The status file is named on its own, so that the installed version comes from the scratch
  // folder and not from the machine running the test.
  writeFileSync(join(dir, 'apt.conf'), `Dir "${dir}";\nDir::State::status "${dir}/var/lib/dpkg/status";\n`)
  vi.stubEnv('APT_CONFIG', join(dir, 'apt.conf')).stubEnv('LANGUAGE', 'zh_CN').stubEnv('LC_ALL', 'C.UTF-8')
  execFileSync('apt-get', ['update'], { stdio: 'pipe' })
}

// Versions are compared number by number: 0.1.10 is newer than 0.1.9, though as text it sorts
// before it. If nothing is installed, the app's own version is reported as the current one.
test.for([
  ['0.1.9', '0.1.10', '发现新版本 0.1.10（当前 0.1.9）；服务器版升级：sudo apt install zolvar-headless'],
  ['0.1.9', '0.1.9', '已是最新版本（0.1.9，按上次 apt update 的索引）'],
  ['0.1.9', '', '当前 0.1.9；但本机没有配置 zolvar 的 apt 源'],
  ['', '0.1.9', 'zolvar-headless 在本机不是用 dpkg 安装的'],
  ['', '', 'apt 找不到 zolvar-headless 这个包'],
])('installed "%s", offered "%s": %s', async ([installed = '', offered = '', text]) => {
  prepareApt(installed, offered)
  expect(await check()).toMatchObject({
    ok: !!installed,
    upgradable: offered === '0.1.10',
    currentVersion: installed || APP_VERSION,
    [installed ? 'message' : 'error']: expect.stringContaining(text!),
  })
})

test('neither a missing apt nor an answer that is not understood counts as up to date', async () => {
  const dir = tempDir()
  vi.stubEnv('PATH', dir)
  expect(await check()).toMatchObject({ ok: false, error: 'spawn apt-get ENOENT', currentVersion: APP_VERSION })
  // Prints to both streams and fails. The message has to quote the error line, not the harmless
  // 'Reading'.
  writeFileSync(join(dir, 'apt-get'), '#!/bin/sh\necho Reading; echo "E: broken" >&2; exit 100\n', { mode: 0o755 })
  expect((await check()).error).toBe('无法从 apt 结论判定（原话：E: broken）；先 sudo apt update 再试')
})

test('the same version from the archive is no upgrade, and a name is matched literally', () => {
  const line = 'Inst g++.x [0.1.75] (0.1.75 headless:headless [amd64])'
  expect(parseAptUpgradeSimulation(line, 'g++.x')).toMatchObject({ ok: true, upgradable: false, nextVersion: '' })
  // Read as a pattern, 'g....' would match the five characters of 'g++.x'.
  expect(parseAptUpgradeSimulation(line, 'g....').ok).toBe(false)
})
