/*
 * Searches on a remote host run as real shell commands against a temporary folder, once with
 * ripgrep and once with a search path that holds only grep and head. Most expectations are shared
 * by both, so a caller need not know which program answered. Further tests fix that text from a
 * caller stays data, that a failed search is told apart from an empty one, and how grep's output
 * and globs are taken apart.
 */
import { existsSync, mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRemoteSearch, grepGlobParts, parseClassicGrepLines } from '../../../src/services/files/remote-search.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'

/** A host with ripgrep, or one that has only the usual programs. */
function searchHost(files: Record<string, string>, { ripgrep = true } = {}) {
  const dir = tempDir()
  const root = join(dir, 'ws')
  writeFiles(root, files)
  // The programs lie beside the workspace, not in it, so a search of the root does not meet them.
  const bin = join(dir, 'bin')
  mkdirSync(bin)
  for (const name of ['grep', 'head'])
    symlinkSync(['/usr/bin', '/bin'].map((folder) => join(folder, name)).find(existsSync)!, join(bin, name))
  const { session, commands } = shellHost(ripgrep ? {} : { path: bin })
  const search = createRemoteSearch({ isSshConnectedForCall: () => true, requireSshForCall: () => session })
  return { dir, root, commands, ...search }
}

/**
 * Each entry sets a trap: the dated name contains "-01-" and "-15-", which look like the line
 * number in grep's context output, "axb(" separates a regular expression from literal text, and
 * "--files" looks like an option.
 */
const files = {
  'src/2024-01-15-notes.md': 'one\nhit a.b(\ntwo\n',
  'src/deep/a.ts': 'hit axb(\nhit\n',
  'node_modules/x/a.ts': 'hit\n',
  '.env': 'secret\n--files\n',
  '.github/x.yml': 'secret\n',
}

test.each([true, false])('a search answers alike with and without ripgrep: %s', async (ripgrep) => {
  const { root, grepViaRemoteExec } = searchHost(files, { ripgrep })
  const source = ripgrep ? 'remote_rg' : 'remote_grep'
  const search = async (options: object) => {
    const answer = await grepViaRemoteExec(root, { pattern: 'hit', regex: false, ...options })
    expect(answer).toMatchObject({ ok: true, source })
    if (!answer?.ok) throw new Error()
    // A count is returned as it is, also when it is 0. Matches are sorted because the order of the
    // two programs is not part of the promise.
    return answer.count ?? answer.matches.map(({ path, line }) => `${path}:${line}`).sort()
  }
  const all = ['src/2024-01-15-notes.md:2', 'src/deep/a.ts:1', 'src/deep/a.ts:2']
  expect(await search({})).toEqual(all)
  expect(await search({ pattern: 'a.b(' })).toEqual(all.slice(0, 1))
  expect(await search({ pattern: 'a.b\\(', regex: true })).toEqual(all.slice(0, 2))
  expect(await search({ pattern: 'HIT', caseInsensitive: true, type: 'ts' })).toEqual(all.slice(1))
  expect(await search({ path: 'src/deep/a.ts' }), 'a single file').toEqual(all.slice(1))
  expect(await search({ path: 'src/deep/a.ts', count: true })).toBe(2)
  expect(await search({ count: true })).toBe(3)
  expect(await search({ glob: 'src/deep/*.ts' })).toEqual(all.slice(1))
  expect(await search({ glob: '**/*.{js,ts}' })).toEqual(all.slice(1))
  expect(await search({ glob: 'src/{deep/*.ts,*.md}' })).toEqual(all)
  expect(await search({ glob: '!*.ts' })).toEqual(all.slice(0, 1))
  expect(await search({ glob: '!src/deep/**' })).toEqual(all.slice(0, 1))
  // The syntax has to work in plain grep as well. "two" fails because an "o" follows "tw" where \W
  // wants a character outside words, and the 2024 in the file name does not count as text.
  expect(await search({ pattern: '\\d{4}|(?:a.b|tw)\\W', regex: true })).toEqual(all.slice(0, 2))
  expect(await search({ pattern: 'secret' }), 'hidden files, but no hidden folders').toEqual(['.env:1'])
  expect(await search({ pattern: 'secret', path: '.github' }), 'unless one is named').toEqual(['.github/x.yml:1'])
  expect(await search({ pattern: 'secret', glob: '.github/*' }), 'also by a glob').toEqual(['.github/x.yml:1'])
  expect(await search({ pattern: '--files' }), 'a pattern is no option').toEqual(['.env:2'])
  // This folder is skipped by default, but naming it as the path opens it.
  expect(await search({ path: 'node_modules' })).toEqual(['node_modules/x/a.ts:1'])
  expect(await search({ pattern: 'absent' })).toEqual([])
  // A limit below one is raised to one.
  expect(await search({ maxResults: -1 })).toHaveLength(1)

  // Context is read from the file with the dated name, so a wrong split at its hyphens would show
  // here.
  const around = await grepViaRemoteExec(root, { pattern: 'a.b(', regex: false, context: 1 })
  expect(around).toMatchObject({ matches: [{ before: [{ line: 1, text: 'one' }], after: [{ line: 3, text: 'two' }] }] })
})

test('nothing that a caller sends changes the command or leaves the roots', async () => {
  for (const ripgrep of [true, false]) {
    const { dir, root, grepViaRemoteExec, globViaRemoteExec } = searchHost(files, { ripgrep })
    // The text first closes a single quote and then tries to run touch, with a command
    // substitution as a second attempt. The file it would create is the evidence checked below.
    const evil = `'; touch ${dir}/evil; echo '$(touch ${dir}/evil)`
    // In ripgrep, --pre names a program to run on the files, so this text must arrive as a pattern
    // or path and not as an option.
    const option = `--pre=${dir}/evil`
    for (const text of [evil, option]) {
      await grepViaRemoteExec(root, { pattern: text, regex: false, glob: text, type: text })
      await grepViaRemoteExec(root, { pattern: 'x', path: text })
      await globViaRemoteExec(root, { pattern: text })
    }
    expect(existsSync(join(dir, 'evil'))).toBe(false)
    // Without ripgrep, the folder in front of a glob is held to the same limits as a path. With
    // ripgrep, only the path is expected to be refused.
    for (const outside of [{ path: '/etc' }, { glob: '../../../../../../etc/*' }])
      if (!ripgrep || outside.path)
        expect(await grepViaRemoteExec(root, { pattern: 'root', regex: false, ...outside })).toMatchObject({
          ok: false,
          errorCode: 'PATH_NOT_ALLOWED',
        })
  }
})

test('a search that did not run never looks like one that found nothing', async () => {
  const bare = searchHost(files, { ripgrep: false })
  const full = searchHost(files)
  // The five searches start together when this array is built and are awaited one by one.
  for (const [answer, errorCode] of [
    [bare.grepViaRemoteExec(bare.root, { pattern: 'a', regex: true, multiline: true }), 'MULTILINE_UNSUPPORTED_REMOTE'],
    [full.grepViaRemoteExec(full.root, { pattern: 'a', multiline: true }), 'MULTILINE_UNSUPPORTED_REMOTE'],
    [full.grepViaRemoteExec(full.root, { pattern: 'a(', regex: true }), 'REMOTE_GREP_FAILED'],
    [full.grepViaRemoteExec(`${full.root}/none`, { pattern: 'a', regex: true }), 'REMOTE_GREP_FAILED'],
    [bare.globViaRemoteExec(bare.root, { pattern: '*.ts' }), 'GLOB_UNAVAILABLE'],
  ] as const)
    expect(await answer).toMatchObject({ ok: false, errorCode })
  // An empty pattern yields null, which is neither an error nor an empty result.
  expect(await full.grepViaRemoteExec(full.root, { pattern: '' })).toBeNull()
})

test('without a dialect the pattern is a basic regular expression', async () => {
  const { root, commands, grepViaRemoteExec } = searchHost(files)
  expect(await grepViaRemoteExec(root, { pattern: '\\bone\\b\\|two' })).toMatchObject({
    source: 'remote_grep',
    matches: [{ line: 1 }, { line: 3 }],
  })
  expect(commands).toHaveLength(1)
})

test('names are found below the workspace', async () => {
  const { root, globViaRemoteExec } = searchHost(files)
  expect(await globViaRemoteExec(root, { pattern: '**/*.ts' })).toEqual({
    ok: true,
    files: ['src/deep/a.ts'],
    truncated: false,
    source: 'remote_rg',
  })
  expect(await globViaRemoteExec(root, { pattern: '**/*', maxResults: 1 })).toMatchObject({ truncated: true })
})

test('classic lines without a mark behind the path are read too', () => {
  const output = './a.c-1-before\n./a.c:2:x:3:y\r\n--\nb\\c.c:0:z\nnoise\n'
  expect(parseClassicGrepLines(output, 0, { before: 1 })).toEqual([
    { path: 'a.c', line: 2, text: 'x:3:y', before: [{ line: 1, text: 'before' }] },
    { path: 'b/c.c', line: 1, text: 'z' },
  ])
  for (const [glob, include, dirHint] of [
    ['*.ts', '*.ts', ''],
    ['./src\\deep/*.ts', '*.ts', 'src/deep'],
    ['src/**/*.ts', '*.ts', ''],
    [undefined, '', ''],
  ] as const)
    expect(grepGlobParts(glob)).toEqual({ include, dirHint })
})
