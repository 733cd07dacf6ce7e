/*
 * Checks how the NUL-separated output of git status is turned into a branch and entries, first on
 * handwritten records and then on a real repository. The handwritten ones pin down what is hard to
 * provoke, such as conflicts and odd names. The real one shows what the reader makes of
 * subfolders, untracked folders, a missing repository and a broken one.
 */
import { expect, test } from 'vitest'
import {
  isConflictEntry,
  parsePorcelainStatus,
  parsePorcelainZ,
  readGitStatus,
} from '../../../src/services/git/git-status.ts'
import { createGitTarget } from '../../../src/services/git/git-target.ts'
import { gitRepo, useTrickyGitConfig } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test.for([
  ['main...origin/main [ahead 1, behind 2]', { branch: 'main', upstream: 'origin/main', ahead: 1, behind: 2 }],
  ['main...origin/main [gone]', { branch: 'main', upstream: 'origin/main', ahead: 0, behind: 0 }],
  ['dev', { branch: 'dev', upstream: '', unborn: false, detached: false }],
  ['No commits yet on main', { branch: 'main', unborn: true, upstream: '' }],
  ['No commits yet on main...origin/main [gone]', { branch: 'main', unborn: true, upstream: 'origin/main' }],
  ['Initial commit on main', { branch: 'main', unborn: true }],
  ['HEAD (no branch)', { branch: 'HEAD', detached: true }],
] as const)('the branch line "%s"', ([line, expected]) => {
  expect(parsePorcelainZ(`## ${line}\0`)).toMatchObject({ ...expected, entries: [] })
})

test('records keep their step and their letters', () => {
  // A rename takes two records, the new name and then the old. The first rename leads out of the
  // folder and is dropped, and its old name must go with it, or "old" would be read as a record of
  // its own. The ignored file is dropped too. A line break in a name is kept, since only NUL ends
  // a record.
  const output =
    ' M 中 文\0R  ../new\0old\0R  new\0old\0?? a\nb\0!! ignored\0AA both\0DU them\0D  gone\0A  added\0MM twice\0'
  const { entries } = parsePorcelainZ(output)
  expect(entries.map(({ x, y, path, origPath }) => [x + y, path, origPath])).toEqual([
    [' M', '中 文', ''],
    ['R ', 'new', 'old'],
    ['??', 'a\nb', ''],
    ['AA', 'both', ''],
    ['DU', 'them', ''],
    ['D ', 'gone', ''],
    ['A ', 'added', ''],
    ['MM', 'twice', ''],
  ])
  expect(entries.filter(isConflictEntry).map(({ path }) => path)).toEqual(['both', 'them'])
  // The two letters are trimmed here, and DU counts as deleted although it is also a conflict.
  expect(parsePorcelainStatus(output).map(({ status, kind }) => `${status} ${kind}`)).toEqual([
    'M modified',
    'R modified',
    '?? untracked',
    'AA modified',
    'DU deleted',
    'D deleted',
    'A modified',
    'MM modified',
  ])
})

test('reads a real repository from its top and from a folder in it, whatever the user has configured', async () => {
  useTrickyGitConfig()
  const { root, write, git } = gitRepo({ 'a.txt': '1', 'app/b.txt': '1', 'app/old.txt': 'same\n'.repeat(9) })
  write('a.txt', '2')
  write('app/b.txt', '2')
  // The new name begins with a space, which must survive the reading.
  git('mv', 'app/old.txt', 'app/ new')
  write('app/fresh/c.txt')
  const read = async (folder: string, untrackedMode?: 'normal') => {
    const { entries } = await readGitStatus(createGitTarget({ root: `${root}/${folder}` }), { untrackedMode })
    return entries.map(({ x, y, path }) => `${x}${y} ${path}`)
  }
  expect((await read('')).sort()).toEqual([' M a.txt', ' M app/b.txt', '?? app/fresh/c.txt', 'R  app/ new'])
  // Read from app, paths are relative to it and a.txt drops out. The mode "normal" names an
  // untracked folder once instead of listing its files.
  expect((await read('app', 'normal')).sort()).toEqual([' M b.txt', '?? fresh/', 'R   new'])
  expect(await read('app/fresh', 'normal'), 'the root itself is untracked').toEqual(['?? ./'])
  expect(await readGitStatus(createGitTarget({ root: tempDir() }))).toMatchObject({ isRepo: false, entries: [] })
  // This comes last because git can do nothing more in this repository. The failure must be
  // thrown, or a damaged repository would look like a folder without one.
  write('.git/config', '[')
  await expect(readGitStatus(createGitTarget({ root })), 'broken is not missing').rejects.toThrow('bad config')
})
