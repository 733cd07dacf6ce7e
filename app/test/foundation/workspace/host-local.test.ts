/*
 * Tests how a path given as text is assigned to this machine or to a remote one, and how it is
 * turned into an absolute path. A path starting with the marker local: is meant for this machine
 * and must be absolute in the style of its system; an unmarked one follows the session. Several
 * tests run their POSIX cases first and then call onWindows, which changes the platform for the
 * rest of the test, so that order must be kept.
 */
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  annotateLocalPathMiss,
  decideFsTarget,
  isLocalFlag,
  normalizeFilePathInput,
  procHandleScope,
  splitHostLocalRef,
  splitLocalGlob,
} from '../../../src/foundation/workspace/host-local.ts'

/** As on Windows, where only the named paths exist. */
function onWindows(existing: string[] = []) {
  // The code under test gets its modules through process.getBuiltinModule, so replacing this and
  // the platform is enough to make it work with Windows paths on another system.
  const modules: Record<string, unknown> = {
    'node:path': win32,
    'node:os': { homedir: () => 'C:\\Users\\me' },
    'node:fs': { existsSync: (path: string) => existing.includes(path) },
  }
  vi.stubGlobal('process', { ...process, platform: 'win32', getBuiltinModule: (id: string) => modules[id] })
  // Cleaning up is tied to the running test, so callers need no afterEach and the next test starts
  // on the real platform.
  onTestFinished(() => {
    vi.unstubAllGlobals()
  })
}

/**
 * Gives back either the result or the code of the error thrown, so one table can list successes
 * and failures side by side.
 */
const codeOf = (run: () => unknown) => {
  try {
    return run()
  } catch (error) {
    return (error as { code?: string }).code
  }
}

test('a marked path is an absolute one of this machine', () => {
  // The marker is accepted in capitals and with spaces around it. Only ~ followed by a separator
  // means the home folder; ~ann is not looked up and counts as relative.
  for (const [input, expected] of [
    ['src/a.ts', { local: false, path: 'src/a.ts' }],
    [' LOCAL:/etc/hosts ', { local: true, path: '/etc/hosts' }],
    ['local:~/notes.txt', { local: true, path: posix.join(homedir(), 'notes.txt') }],
    ['local:', 'LOCAL_PATH_REQUIRED'],
    ['local:docs/a.md', 'LOCAL_PATH_NOT_ABSOLUTE'],
    ['local:~ann/x', 'LOCAL_PATH_NOT_ABSOLUTE'],
  ] as const)
    expect(
      codeOf(() => splitHostLocalRef(input)),
      input,
    ).toEqual(expected)

  onWindows()
  // A path with a leading slash but no drive is refused on Windows, while a network share with two
  // backslashes is absolute.
  for (const [input, expected] of [
    ['local:/etc/hosts', 'LOCAL_PATH_WRONG_DIALECT'],
    ['local:~\\Desktop\\a.txt', { local: true, path: 'C:\\Users\\me\\Desktop\\a.txt' }],
    ['local:\\\\server\\share\\a.txt', { local: true, path: '\\\\server\\share\\a.txt' }],
  ] as const)
    expect(
      codeOf(() => splitHostLocalRef(input)),
      input,
    ).toEqual(expected)
})

test('a marked glob is cut behind its fixed folders', () => {
  const cases = (rows: [string, unknown][]) => {
    for (const [glob, expected] of rows)
      expect(
        codeOf(() => splitLocalGlob(glob)),
        glob,
      ).toEqual(expected)
  }
  // The root ends before the first part with a wildcard. Without a wildcard the last part becomes
  // the pattern, so /var/log/ gives /var and log; a bare / has no part left for that and fails.
  cases([
    ['**/*.log', null],
    ['local:/home/me/logs/**/*.log', { root: '/home/me/logs', pattern: '**/*.log' }],
    ['local:/*.log', { root: '/', pattern: '*.log' }],
    ['local:/var/log/', { root: '/var', pattern: 'log' }],
    ['local:/', 'LOCAL_GLOB_NEEDS_DIR'],
  ])
  onWindows()
  // The root of a drive keeps its backslash, since C: alone means the current folder of that drive
  // on Windows.
  cases([
    ['local:C:/u/a/**/*.json', { root: 'C:/u/a', pattern: '**/*.json' }],
    ['local:C:\\*.log', { root: 'C:\\', pattern: '*.log' }],
  ])
})

test('only the marker and the flag choose this machine', () => {
  const remote = { name: 'host' }
  const scope = { remote, defaultCwd: '/home/me', sessionCwd: '/srv/app' }
  // A drive letter does not bring a path to this machine: while a remote is set, it goes there as
  // it stands.
  expect(decideFsTarget('C:\\ws\\main.c', scope)).toEqual({
    remote,
    path: 'C:\\ws\\main.c',
    base: null,
    explicitLocal: false,
  })
  expect(decideFsTarget('local:/ws/main.c', scope)).toEqual({
    remote: null,
    path: '/ws/main.c',
    base: '/home/me',
    explicitLocal: true,
  })
  // Without a remote an unmarked path starts from the session's folder, whereas the marked one
  // above started from defaultCwd.
  expect(decideFsTarget('main.c', { ...scope, remote: null })).toMatchObject({ remote: null, base: '/srv/app' })

  for (const value of [true, 'TRUE', ' yes ', 'local', '1', 1]) expect(isLocalFlag(value), String(value)).toBe(true)
  for (const value of ['false', 0, 'no', undefined, null]) expect(isLocalFlag(value), String(value)).toBe(false)
  expect(['hostproc-1', ' sshproc-2', 'HOSTPROC-1', ''].map(procHandleScope)).toEqual(['local', 'remote', null, null])
})

test('a remote failure reminds of the marker when the path looks like one of Windows', () => {
  const failure = Object.assign(new Error('gone'), { code: 'FILE_NOT_FOUND', suggestedFix: '先看目录。' })
  // The same error object comes back each time. The POSIX path leaves it untouched; the Windows
  // path adds the hint behind the existing advice, which must not be lost.
  expect(annotateLocalPathMiss(failure, '/srv/app/main.c')).toBe(failure)
  expect(failure.suggestedFix).toBe('先看目录。')
  expect(annotateLocalPathMiss(failure, 'C:\\ws\\main.c')).toBe(failure)
  expect(failure).toMatchObject({
    code: 'FILE_NOT_FOUND',
    suggestedFix: expect.stringMatching(/^先看目录。 .*local:C:\\ws\\main.c/),
  })
  expect(annotateLocalPathMiss(null, 'C:\\x')).toMatchObject({ message: '远端操作失败' })
})

test('paths for this machine are cleaned and made absolute', () => {
  // Names that merely begin like a home folder stay ordinary names: ~$a.docx and $HOMEWORK are
  // placed below the base.
  for (const [input, base, expected] of [
    ['/run/media/disk/x', '/ws', '/run/media/disk/x'],
    [' "src/a.ts" ', '/ws', '/ws/src/a.ts'],
    ['../b', '/ws/a', '/ws/b'],
    ['~/Desktop/a.md', '/ws', posix.join(homedir(), 'Desktop/a.md')],
    ['$HOME/a.md', '/ws', posix.join(homedir(), 'a.md')],
    ['~$a.docx', '/ws', '/ws/~$a.docx'],
    ['$HOMEWORK/a', '/ws', '/ws/$HOMEWORK/a'],
    ['  ', '/ws', 'INVALID_PATH'],
  ] as const)
    expect(
      codeOf(() => normalizeFilePathInput(input, base)),
      input,
    ).toBe(expected)

  // C:\ws\src exists, so /src/new/deep/x.c is taken as lying in the workspace although its deeper
  // folders do not exist. /run is refused even though C:\run exists, and /../run/x cannot get
  // round that. Of two quoted paths the last one counts.
  onWindows(['C:\\ws\\src', 'C:\\run'])
  for (const [input, expected] of [
    ['"C:\\a\\b.txt"', 'C:\\a\\b.txt'],
    ['"C:\\a\\b.txt" "D:\\c.txt"', 'D:\\c.txt'],
    ['/c:/Users/me/a.txt', 'c:\\Users\\me\\a.txt'],
    ['%UserProfile%\\a.txt', 'C:\\Users\\me\\a.txt'],
    ['~/Desktop/a.txt', 'C:\\Users\\me\\Desktop\\a.txt'],
    ['/src/new/deep/x.c', 'C:\\ws\\src\\new\\deep\\x.c'],
    ['/run/media/disk/x', 'REMOTE_PATH_AS_LOCAL'],
    ['/../run/x', 'REMOTE_PATH_AS_LOCAL'],
  ] as const)
    expect(
      codeOf(() => normalizeFilePathInput(input, 'C:\\ws')),
      input,
    ).toBe(expected)
})
