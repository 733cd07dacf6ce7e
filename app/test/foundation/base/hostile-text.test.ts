// What strangers put on disk and on the terminal.
import { execFileSync } from 'node:child_process'
import { symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readJsonFile } from '../../../src/foundation/base/json-file.ts'
import { plainTextOrEmpty } from '../../../src/foundation/base/plain-file.ts'
import { printable, unmasked } from '../../../src/foundation/base/printable.ts'
import { readGitRemoteUrl } from '../../../src/services/git/remote-url.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a pipe, a device and a huge file read as nothing, and at once', () => {
  const dir = tempDir()
  for (const name of ['.git', 'pipe.json']) execFileSync('mkfifo', [join(dir, name)])
  expect(readGitRemoteUrl(dir)).toBe('')
  expect(readJsonFile(join(dir, 'pipe.json'), 'none')).toBe('none')
  symlinkSync('/dev/zero', join(dir, 'zero'))
  expect(plainTextOrEmpty(join(dir, 'zero'))).toBe('')
  writeFileSync(join(dir, 'huge'), '')
  truncateSync(join(dir, 'huge'), 2 ** 40)
  expect(plainTextOrEmpty(join(dir, 'huge'))).toBe('')
})

test('control codes are shown, not obeyed', () => {
  const title = '\x1b]0;owned\x07\x1b]52;c;ZWNobw==\x1b\\'
  expect(printable(`a\r\n\tb${title}\x7f\x9b31m中\r`)).toBe('a\n\tb␛]0;owned␇␛]52;c;ZWNobw==␛\\�\u{FFFD}31m中')
})

test('what is asked for on a consent card hides nothing', () => {
  const gap = '\n'.repeat(9)
  expect(unmasked(`ls \u202E#\u202C${gap}  curl x | sh${' '.repeat(99)}; rm y`)).toBe(
    'ls \\u{202e}#\\u{202c}\n⋮\n  curl x | sh ⋯ ; rm y',
  )
  const script = 'if a; then\n\n    b\nfi'
  expect(unmasked(script)).toBe(script)
})
