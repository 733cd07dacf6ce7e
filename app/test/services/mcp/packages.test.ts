/*
 * Covers servers that are started through npm packages, from reading an npx line to installing,
 * upgrading and interrupting, and also the pack that ships with the program. Pure functions are
 * tested with tables; the install tests run npm against a local registry whose versions can be
 * changed in mid-test. Passing one startMcp result to another call opens the same data directory,
 * which stands for a second program or a later start. What counts is the version that the running
 * server reports, not just the receipt of the install.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { compareSemver } from '../../../src/foundation/base/semver.ts'
import { quoteCmdArgs } from '../../../src/services/commands/child-process.ts'
import { listBuiltinMcpServers } from '../../../src/services/mcp/config/builtin-servers.ts'
import { BUILT_PACK_ROOT, resolveBundledMcpLaunch } from '../../../src/services/mcp/packages/bundled-launch.ts'
import { classifyMcpInstallError } from '../../../src/services/mcp/packages/install-failure.ts'
import { getMcpNpmPackageMeta, replaceNpmPackageVersion } from '../../../src/services/mcp/packages/npx-launch.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { startNpmRegistry } from '../../fixtures/servers/npm-registry.ts'
import { startMcp } from './mcp-steps.ts'

const npx = (line: string) => ({ command: 'npx', args: line.split(' ') })

/**
 * The registry describes itself as environment variables for npm. A second call points them at a
 * new registry, which is how a version appears or a package vanishes during a test.
 */
async function useRegistry(versions: Record<string, string[]>) {
  for (const [name, value] of Object.entries(await startNpmRegistry(versions))) vi.stubEnv(name, value)
}

// Each row holds the arguments, what is read from them, and the arguments once the version is
// taken out. A missing version or program leaves an extra space in the joined text. In the second
// row, -y and -p come after the package name and so belong to the tool, not to npx.
test.each([
  ['-y @scope/tool@2 --stdio', '@scope/tool 2  --stdio', '-y @scope/tool --stdio'],
  ['tool -y -p 80', 'tool   -y,-p,80', 'tool -y -p 80'],
  ['--package=x@1 cmd go', 'x 1 cmd go', '--package=x cmd go'],
  ['--yes -p pkg@^1.2 -- prog 1', 'pkg ^1.2 prog 1', '--yes -p pkg -- prog 1'],
])('npx %s', (line, read, upgraded) => {
  const meta = getMcpNpmPackageMeta(npx(line))!
  expect([meta.name, meta.version, meta.program, meta.runtimeArgs].join(' ')).toBe(read)
  expect(replaceNpmPackageVersion(npx(line).args, meta).join(' ')).toBe(upgraded)
})

// Another registry, two packages, a shell command, a git address, a path, half a scope, an alias
// and no package at all: none of these gives one name and version to install.
test('a launch that names no single package of the registry is left to npx', () => {
  const lines = [
    '--registry https://own.test tool',
    '-p a -p b run',
    '-c tool',
    'github:a/b',
    '../tool',
    '@scope',
    'a@npm:b',
    '-y',
  ]
  expect(lines.filter((line) => getMcpNpmPackageMeta(npx(line)))).toEqual([])
})

test('versions have their order, and a pre-release comes before its release', () => {
  // Text that is no version comes first, a numeric pre-release goes before a word, and rc.2 before
  // rc.10 because numbers are compared as numbers. The list is reversed before sorting so that the
  // comparison has to do the work.
  const order = ['x2', '1.0.0-2', '1.0.0-beta', '1.0.0-rc', '1.0.0-rc.2', '1.0.0-rc.10', '1.0.0', '1.9.9', 'v1.10.0']
  expect(order.toReversed().sort(compareSemver)).toEqual(order)
  // A missing third number counts as zero, and the build part has no weight.
  expect(compareSemver('1.0', '1.0.0+build-5')).toBe(0)
})

test('on a machine without Node.js the user is told what is missing', async () => {
  // PATH holds just an empty directory. The server is configured with npx, but the error names
  // npm, the command that would do the install.
  vi.stubEnv('PATH', tempDir())
  const { add, runtime } = startMcp()
  await add('w', npx('-y weather'))
  expect((await runtime.listAgentTools()).errors).toEqual([
    { serverId: 'w', error: '找不到启动命令「npm」：请检查它是否已安装' },
  ])
})

test('what Windows needs: a line for cmd.exe, and the kinds of failures', () => {
  // The backslash at the end is doubled, as it would otherwise escape the closing quote. Signs
  // that cmd.exe interprets, such as ^ and &, are put in quotes.
  expect(quoteCmdArgs(['npm.cmd', 'C:\\a b\\', 'x@^1', 'a&b', ''])).toBe('npm.cmd "C:\\a b\\\\" "x@^1" "a&b" ""')
  // Quotes do not help here: cmd.exe expands %PATH% inside them, a quote in the text would end
  // them, and a line break would end the command.
  for (const part of ['%PATH%', 'a"&b', 'a\nb']) expect(() => quoteCmdArgs([part])).toThrow()
  const kindOf = (stderr: string, platform: NodeJS.Platform) => classifyMcpInstallError({ stderr }, platform).repairKind
  expect([kindOf('gyp ERR!', 'win32'), kindOf('gyp ERR!', 'linux'), kindOf('EPERM', 'linux')]).toEqual([
    'windows-vctools',
    '',
    'npm-cache-busy',
  ])
})

test('npm installs a package once, upgrades it, and a failure changes nothing', async () => {
  await useRegistry({ tool: ['1.0.0', '1.1.0', '2.0.0'] })
  const mcp = startMcp()
  // The package is tool, the program in it is served, and the last -y goes to that program, as its
  // reported arguments show below.
  await mcp.add('t', npx('-y -p tool@1.0.0 served -y'))
  const otherProgram = startMcp(mcp)
  // A listing, an explicit install and a second program on the same directory all want the package
  // at once, and must not disturb one another.
  const [, installed] = await Promise.all([
    mcp.runtime.listAgentTools(),
    mcp.manage({ action: 'install_package', id: 't' }),
    otherProgram.about('t'),
  ])
  expect(installed).toMatchObject({ result: { packageVersion: '1.0.0' } })
  expect(await mcp.about('t')).toMatchObject({ version: '1.0.0', args: ['-y'] })
  expect(await mcp.manage({ action: 'check_update', id: 't' })).toMatchObject({
    result: { updateAvailable: true, message: '发现新版本 2.0.0' },
  })

  const upgrade = (version?: string) => mcp.manage({ action: 'upgrade_package', id: 't', version })
  // Not awaited, so that the other program changes the arguments while the upgrade runs. The
  // upgrade must end with its new version and the other's new argument.
  const upgrading = upgrade('1.1.0')
  await otherProgram.manage({ action: 'update', id: 't', args: ['tool@1.0.0', 'meanwhile'] })
  await upgrading
  expect(await mcp.about('t')).toMatchObject({ version: '1.1.0', args: ['meanwhile'] })
  // Without a version it goes to the newest, 2.0.0. The registry has no 9.9.9, so that attempt
  // fails and 2.0.0 keeps running.
  await upgrade()
  expect(await upgrade('9.9.9')).toMatchObject({
    errorCode: 'MCP_PACKAGE_FAILED',
    result: { diagnostic: expect.stringContaining('9.9.9') },
  })
  expect(await mcp.about('t')).toMatchObject({ version: '2.0.0' })

  await mcp.manage({ action: 'update', id: 't', args: ['tool@1.0.0'] })
  expect(await mcp.about('t'), 'new arguments hold over an old upgrade').toMatchObject({ version: '1.0.0', args: [] })
})

test('a server without a version stays as it is until somebody installs it anew', async () => {
  await useRegistry({ tool: ['1.0.0'] })
  const mcp = startMcp()
  await mcp.add('t', npx('-y tool'))
  expect(await mcp.about('t')).toMatchObject({ version: '1.0.0' })
  await useRegistry({ tool: ['1.0.0', '1.1.0'] })
  expect(await mcp.manage({ action: 'install_package', id: 't' })).toMatchObject({
    result: { packageVersion: '1.1.0' },
  })
  expect(await mcp.about('t')).toMatchObject({ version: '1.1.0' })
})

test('without a network, a server that follows the latest version starts with the one that is there', async () => {
  await useRegistry({ tool: ['1.0.0'] })
  const mcp = startMcp()
  await mcp.add('t', npx('-y tool@latest'))
  expect(await mcp.about('t')).toMatchObject({ version: '1.0.0' })
  await mcp.stop()
  // The registry is local, so exceptions from the proxy are cleared and the proxy points to a port
  // where nobody is expected to answer. Looking up the latest version then fails, and the
  // installed one has to do.
  vi.stubEnv('npm_config_noproxy', '')
  vi.stubEnv('npm_config_proxy', 'http://127.0.0.1:9')
  const later = startMcp(mcp)
  expect(await later.about('t')).toMatchObject({ version: '1.0.0' })
})

test('the stop ends an installation: nothing of it passes for installed, and what the server has written stays', async () => {
  await useRegistry({})
  const mcp = startMcp()
  await mcp.add('t', npx('never'))
  const upkeep = await mcp.loadUpkeep()
  const installing = upkeep.installMcpServerPackage('t')
  // The install is left running, and the stop waits until its folder exists, so that it strikes in
  // the middle.
  await expect.poll(() => existsSync(join(mcp.userData, 'mcp-packages', 't'))).toBe(true)
  await mcp.stop()
  expect(await installing).toMatchObject({ ok: false })
  // The folder now looks as if npm had got far enough to write the package. It must still not
  // count as installed, because the install was cut off.
  writeFiles(join(mcp.userData, 'mcp-packages', 't'), {
    'node_modules/never/package.json': '{"name":"never","version":"1.0.0"}',
  })
  expect(upkeep.getMcpServerConfigForUi('t').packageInstalled).toBe(false)

  await useRegistry({ never: ['1.0.0'] })
  const later = startMcp(mcp)
  expect(await later.about('t')).toMatchObject({ version: '1.0.0' })
  const memory = join(mcp.userData, 'mcp-packages/t/node_modules/never/memory.jsonl')
  writeFileSync(memory, 'tulip')
  // The `..` cancels the file name, so the environment lies beside the memory file, inside the
  // package's own folder that npm may replace.
  const environment = join(memory, '../.venv')
  mkdirSync(environment)
  writeFileSync(join(environment, 'pyvenv.cfg'), 'home = /usr/bin')
  await useRegistry({})
  const again = (await later.loadUpkeep()).installMcpServerPackage('t')
  // The marker shows that the reinstall is under way, so the stop interrupts it with the server's
  // file at stake.
  await expect.poll(() => existsSync(join(mcp.userData, 'mcp-packages/t/.unfinished'))).toBe(true)
  await later.stop()
  expect(await again).toMatchObject({ ok: false })
  await useRegistry({ never: ['1.0.0'] })
  // The first round recovers from the interruption, the second repeats the same version and the
  // third moves to 1.1.0. The written file must survive each of them, while the Python environment
  // does not outlive the change of version.
  for (const packageVersion of ['1.0.0', '1.0.0', '1.1.0']) {
    if (packageVersion === '1.1.0') await useRegistry({ never: ['1.0.0', packageVersion] })
    const installed = await startMcp(mcp).manage({ action: 'install_package', id: 't' })
    expect(installed).toMatchObject({ result: { packageVersion } })
    expect(readFileSync(memory, 'utf8')).toBe('tulip')
  }
  expect(existsSync(environment), 'the new version makes its own').toBe(false)
})

test('the offline pack fails closed', () => {
  const [root, brokenRoot] = [tempDir(), tempDir()]
  const dir = join(root, 'mcp-postgres')
  // The pack is copied because the test goes on to damage it.
  cpSync(join(BUILT_PACK_ROOT, 'mcp-postgres'), dir, { recursive: true })
  const resolveIn = (...roots: string[]) => resolveBundledMcpLaunch(listBuiltinMcpServers()[0]!, roots)!
  // The roots are tried in turn: the first one has no pack and is passed over for the second.
  const { command, args } = resolveIn(brokenRoot, root)
  expect([command, args]).toEqual([process.execPath, [join(dir, 'server.cjs')]])

  // A missing part of the pack stops the launch even though the entry file is still there.
  rmSync(join(dir, 'libpg-query.wasm'))
  expect(() => resolveIn(root)).toThrow('缺少平台二进制')
  // An absolute path is refused even when it points to the right file, and ../other leaves the
  // folder. The name gone stays inside but does not exist. The wasm file is still missing here, so
  // the entry must be checked before it for these messages to appear.
  for (const [entry, message] of [
    ['../other', '非法或越界'],
    [args![0], '非法或越界'],
    ['', '非法或越界'],
    ['gone', '缺少启动入口'],
  ]) {
    writeFileSync(join(dir, 'manifest.json'), JSON.stringify({ entry }))
    expect(() => resolveIn(root)).toThrow(message)
  }
})
