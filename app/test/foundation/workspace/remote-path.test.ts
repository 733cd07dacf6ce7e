/*
 * Checks two helpers for work on a remote host: one quotes text for a POSIX shell, the other turns
 * what a user or model typed into an absolute path within given roots. Quoting is tried on a real
 * sh, path resolution on text alone. Refusals are told apart by their error codes.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { resolveRemotePath, shellQuoteSingle } from '../../../src/foundation/workspace/remote-path.ts'

test('a quoted text reaches the program as it is', () => {
  const words = ['', "it's", '$HOME `id` $(id) "x" \\', 'two\nlines', "'; echo gone; '", '-n']
  // printf repeats its format for each argument and ends each with a NUL, which no argument can
  // contain, so even words with line breaks can be split apart again.
  const output = execFileSync('sh', ['-c', `printf '%s\\0' ${words.map(shellQuoteSingle).join(' ')}`], {
    encoding: 'utf8',
  })
  // The last NUL leaves an empty piece at the end; slice drops that one and keeps the empty first
  // word.
  expect(output.split('\0').slice(0, -1)).toEqual(words)
})

test('a path on the host lies in one of the roots', () => {
  // The blank entry must not become a root, and backslashes and trailing slashes are evened out,
  // as the roots in the error below show.
  const roots = ['/srv/app/', '\\home\\alice', ' ', '/tmp']
  for (const [input, expected, cwd] of [
    ['src\\main.c', '/srv/app/src/main.c'],
    ['ssh://ann@box/srv/app/x', '/srv/app/x'],
    ['ssh:ann@box:2222/srv/app/x', '/srv/app/x'],
    ['"/tmp/out.png"', '/tmp/out.png'],
    ["''", '/srv/app'],
    ['a', '/srv/app/sub/a', '/srv/app/sub'],
    ['~/notes.md', '/home/alice/notes.md'],
    ['~', '/home/alice'],
    ['~draft', '/srv/app/~draft'],
    ['~/../bob', 'PATH_NOT_ALLOWED'],
    ['a', 'PATH_NOT_ALLOWED', '/etc'],
    ['../other', 'PATH_NOT_ALLOWED'],
    ['/srv/application', 'PATH_NOT_ALLOWED'],
    ['/tmp/../etc/passwd', 'PATH_NOT_ALLOWED'],
    ['ssh://ann@box', 'PATH_NOT_ALLOWED'],
    ['  ', 'INVALID_PATH'],
  ] as const) {
    const run = () => resolveRemotePath(input, roots, cwd, '/home/alice/')
    // An expected value starting with "/" is a result, otherwise it is an error code.
    if (expected.startsWith('/')) expect(run(), input).toBe(expected)
    else expect(run, input).toThrow(expect.objectContaining({ code: expected }))
  }
  expect(resolveRemotePath('/any/where', '/')).toBe('/any/where')
  // Without a home folder "~" cannot be resolved, which is reported as such and not as a path
  // outside the roots.
  expect(() => resolveRemotePath('~/a', roots)).toThrow(expect.objectContaining({ code: 'REMOTE_HOME_UNKNOWN' }))
  expect(() => resolveRemotePath('/etc', roots)).toThrow(
    expect.objectContaining({
      path: '/etc',
      roots: ['/srv/app', '/home/alice', '/tmp'],
      suggestedFix: '远端只开放这些根：/srv/app、/home/alice、/tmp。把目标放到其中一个下面；不要原样重试。',
    }),
  )
  expect(() => resolveRemotePath('/etc', [])).toThrow('远程工作空间根未配置')
})
