/*
 * Checks the layer between a gateway call and the machine it acts on: which folder and SSH session
 * a call gets, which permission gate stops it, and how kept files and the log are read back. The
 * scope tests share one context whose window, sessions and hosts deliberately disagree, so a wrong
 * fallback shows up as a wrong folder or host. The gate test builds a new context per row, and the
 * file tests work on real temporary folders.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createGatewayFileLogger } from '../../src/foundation/logs/gateway-file-log.ts'
import { flushLog } from '../../src/foundation/logs/rotating-log.ts'
import { parseWorkspaceInput } from '../../src/foundation/workspace/target.ts'
import { createCallScope } from '../../src/gateway/call-scope.ts'
import { DEFAULTS, type HostPermissions } from '../../src/gateway/sandbox/host-permissions.ts'
import { createPermissionGates } from '../../src/gateway/sandbox/permission-gates.ts'
import { listSidecarDirAt, readSidecarFileAt } from '../../src/gateway/sidecar-files.ts'
import type { BrowserService } from '../../src/services/browser/browser-service.ts'
import type { ComputerService } from '../../src/services/computer/computer-service.ts'
import type { SshSession } from '../../src/services/ssh/ssh-session-manager.ts'
import { handlerContext } from '../fixtures/agent/handler-context.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'

/**
 * The cast hides that just these two methods exist; code under test that calls another one fails
 * with a TypeError.
 */
const session = (host: string, connected = true) =>
  ({ status: () => ({ connected, host, port: 22, username: 'ann' }), getHomeDir: () => '' }) as unknown as SshSession

/** The window shows the host "shown"; session "a" works on "other", "l" in a folder, "down" on a host that is gone. */
function createContext() {
  // An id without an entry, such as "none", passes undefined to the parser; the test below expects
  // the default folder then.
  const workspaces: Record<string, string> = { a: 'ssh://ann@other/srv/a', l: '/work/l', down: 'ssh://ann@down/srv' }
  const sessions: Record<string, SshSession> = { other: session('other'), down: session('down', false) }
  return handlerContext({
    defaultCwd: '/work/default',
    ssh: session('shown'),
    getWorkspaceTarget: () => parseWorkspaceInput('ssh://ann@shown/srv/shown'),
    getSessionWorkspaceTarget: (id) => parseWorkspaceInput(workspaces[id]),
    // A disconnected session is still returned for "down", while an unlisted host such as
    // "elsewhere" gives null. Callers therefore have to look at the status as well.
    getSshManagerForTarget: (target) => (target.kind === 'ssh' && sessions[target.host]) || null,
  })
}

test('every call works where its scope says, however calls interleave', async () => {
  const scope = createCallScope(createContext())
  // Asks for the session only after the connection check, so a null host stands both for a local
  // folder and for a remote one without a connection.
  const look = () => ({
    cwd: scope.cwdForCall(),
    host: scope.isSshConnectedForCall() ? scope.requireSshForCall().status().host : null,
  })
  const cases = [
    [{}, '/srv/shown', 'shown', 'no scope: what the window shows'],
    [{ sessionId: '  ' }, '/srv/shown', 'shown', 'blanks are no session'],
    [{ sessionId: 'a' }, '/srv/a', 'other', 'a session on another host'],
    [{ sessionId: 'l' }, '/work/l', null, 'a session in a folder'],
    [{ sessionId: 'none' }, '/work/default', null, 'a session without a workspace'],
    [{ sessionId: 'down' }, '/srv', null, 'a session whose host is gone'],
    [{ sessionId: 'a', runWorkspaceRoot: '/work/run' }, '/work/run', null, 'a workspace of the call itself'],
    [{ sessionId: 'a', runWorkspaceRoot: 'ssh:ann@x:/srv' }, '/work/default', null, 'one that is none'],
    [{ runWorkspaceRoot: 'ssh://ann@elsewhere/srv' }, '/srv', null, 'never the session of the host shown'],
  ] as const
  // All cases are started together and wake after 0, 1 or 2 ms, so their scopes overlap. A scope
  // kept in one shared variable would be overwritten by a neighbour during the sleep.
  await Promise.all(
    cases.map(([given, cwd, host, why], i) =>
      scope.runWithCallContext(given, async () => {
        await sleep(i % 3)
        expect(look(), why).toEqual({ cwd, host })
        // The inner scope replaces the outer one instead of adding to it: the session id is null
        // inside even when the outer call had one. The check after it shows that the outer scope
        // is back.
        await scope.runWithCallContext({ runWorkspaceRoot: '/work/inner' }, async () => {
          await sleep(i % 2)
          expect(scope.getActiveCallSessionId()).toBeNull()
          expect(look().cwd).toBe('/work/inner')
        })
        expect(look(), why).toEqual({ cwd, host })
      }),
    ),
  )
})

test('a path marked as one of this machine needs no connection', async () => {
  const scope = createCallScope(createContext())
  const file = join(tempDir(), 'a.log')
  // The inner function is async so that a throw from the resolver arrives as a rejection, which
  // the test can await.
  const resolveIn = (sessionId: string, path: string) =>
    scope.runWithCallContext({ sessionId }, async () => scope.resolveFsTarget(path))
  expect(await resolveIn('down', `local:${file}`)).toMatchObject({ remote: null, path: file, explicitLocal: true })
  // The same path without the prefix belongs to the session's host, so it must fail rather than
  // quietly reach the local file.
  await expect(resolveIn('down', file)).rejects.toMatchObject({ code: 'SSH_NOT_CONNECTED' })
  expect(await resolveIn('l', 'a.log')).toEqual({ remote: null, path: 'a.log', base: '/work/l', explicitLocal: false })
})

test('each gate names the first thing that is missing', () => {
  const allowed = { browser: {} as BrowserService, computer: {} as ComputerService }
  // Rows with several things missing fix the order: host control is reported before browser
  // automation, and a missing service last. The explicit undefined values overwrite the defaults
  // in the spread below; that still lets the browser through to the service check, but blocks OS
  // control.
  for (const [gate, permissions, services, code] of [
    ['assertHostEnabled', { hostControl: false }, allowed, 'HOST_DISABLED'],
    ['assertWebFetchEnabled', { hostControl: false }, allowed, null],
    ['assertWebFetchEnabled', { webFetch: false }, allowed, 'WEB_FETCH_DISABLED'],
    ['assertBrowserEnabled', { hostControl: false, browserAutomation: false }, {}, 'HOST_DISABLED'],
    ['assertBrowserEnabled', { browserAutomation: false }, {}, 'BROWSER_DISABLED'],
    ['assertBrowserEnabled', { browserAutomation: undefined }, {}, 'BROWSER_UNAVAILABLE'],
    ['assertOsControlEnabled', { osControl: undefined }, allowed, 'OS_CONTROL_DISABLED'],
    ['assertOsControlEnabled', {}, {}, 'COMPUTER_UNAVAILABLE'],
    ['assertOsControlEnabled', {}, allowed, null],
  ] as const) {
    const { browser, computer }: Partial<typeof allowed> = services
    const context = handlerContext({
      getBrowser: () => browser ?? null,
      getComputer: () => computer ?? null,
      permissions: { ...DEFAULTS, ...permissions } as HostPermissions,
    })
    const run = () => createPermissionGates(context)[gate]()
    if (code) expect(run).toThrow(expect.objectContaining({ code }))
    else expect(run).not.toThrow()
  }
})

test('kept output is read in windows, and a folder that was never made is no empty one', async () => {
  const dir = tempDir()
  const file = join(dir, 'out.txt')
  writeFileSync(file, '0123456789')
  mkdirSync(join(dir, 'sub'))
  // Offset 2 with 3 bytes gives "234" and leaves "56789" unread, hence truncated. An offset past
  // the end yields empty data, not an error, and size stays that of the whole file.
  for (const [window, data, truncated] of [
    [{ offset: 2, maxBytes: 3 }, '234', true],
    [{ offset: 7 }, '789', false],
    [{ offset: 99 }, '', false],
  ] as const)
    expect(await readSidecarFileAt(file, undefined, window)).toMatchObject({ data, truncated, size: 10, sidecar: true })
  // The window is cut before encoding: the 3 bytes "012" become 4 base64 characters.
  expect((await readSidecarFileAt(file, 'base64', { maxBytes: 3 })).data).toBe('MDEy')

  const rows = await listSidecarDirAt(dir)
  expect(rows.map(({ name, isDirectory }) => [name, isDirectory]).sort()).toEqual([
    ['out.txt', false],
    ['sub', true],
  ])
  const missing = join(dir, 'terminals')
  await expect(listSidecarDirAt(missing)).rejects.toMatchObject({ code: 'FS_LIST_FAILED', path: missing })
})

test('the gateway log keeps each line with its time', async () => {
  const dir = tempDir()
  const forwarded: string[] = []
  createGatewayFileLogger(dir, (line) => forwarded.push(line))('SANDBOX_DENY tool=x')
  const path = join(dir, 'gateway.log')
  // The line has to be on disk before it is read back. The forwarded copy carries no time; the one
  // in the file does.
  flushLog(path)
  expect(forwarded).toEqual(['SANDBOX_DENY tool=x'])
  expect((await readSidecarFileAt(path, undefined)).data).toMatch(/^\[\d{4}-.*Z\] SANDBOX_DENY tool=x\n$/)
})
