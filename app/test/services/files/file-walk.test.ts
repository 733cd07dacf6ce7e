/*
 * walkFiles is held against two measures here: what git lists for the same tree, and a fixed list
 * of names for each glob. Both tests fill a folder with files and then walk it; the contents
 * matter only in the .gitignore files. The first test also passes a fifth argument, with which the
 * walk has to follow those rules.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { walkFiles } from '../../../src/services/files/file-walk.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

test('the walk leaves out what git ignores', async () => {
  const names = ['logs', 'a/logs/x', 'keep.log', 'a/keep.log', 'b.log', 'top.txt', 'a/top.txt', 'a/b/c/deep.txt']
  names.push('x1.c', 'x2.c', 'xz.c', 'star*.c', 'starry.c', '#note', 'a/mid/one.c', 'a/b/mid/one.c', 'q/aaab', 'q/aaac')
  names.push('a/in/here.txt', 'in/here.txt', 'docs/api/v1/x.md', 'docs/v1/x.md', 'docs/api/y.md')
  const rules = ['# comment', '', 'logs/', '*.log', '!keep.log', '/top.txt', 'x[0-9].c  ', 'star\\*.c', '\\#note']
  rules.push('a/mid', 'a/**/deep.txt', '*a*a*b', 'docs/**/v1/', '!', '/', '[z-a]')
  const { root, git } = gitRepo(null)
  // A slash inside a rule ties it to the folder of its .gitignore, so a/in/here.txt goes and
  // in/here.txt stays. The last matching rule wins, so a/keep.log is ignored although the root
  // file takes it back in.
  writeFiles(root, {
    ...Object.fromEntries(names.map((name) => [name, ''])),
    '.gitignore': rules.join('\n'),
    'a/.gitignore': 'in/here.txt\n!keep.log\nkeep.log\n',
  })
  const listed = git('ls-files', '-zo', '--exclude-standard')
  const { files } = await walkFiles(root, '', 100, 100, true)
  expect(files.toSorted()).toEqual(listed.split('\0').filter(Boolean).toSorted())
})

test.each([
  ['', ['.env', 'A.TS', 'e.png', 'src/{a,b}.ts', 'src/a.ts', 'src/deep/b.ts']],
  ['*.ts', ['A.TS', 'src/{a,b}.ts', 'src/a.ts', 'src/deep/b.ts']],
  ['src\\*.ts', ['src/{a,b}.ts', 'src/a.ts']],
  ['src/**/*.ts', ['src/{a,b}.ts', 'src/a.ts', 'src/deep/b.ts']],
  ['s**b.ts', ['src/deep/b.ts']],
  ['src/?.ts', ['src/a.ts']],
  ['{a,b,e}.{ts,md}', ['A.TS', 'src/a.ts', 'src/deep/b.ts']],
])('glob %j', async (glob, expected) => {
  const names = [
    ...['.env', 'A.TS', 'src/a.ts', 'src/deep/b.ts', 'src/{a,b}.ts'],
    '.hidden/c.ts',
    'build/d.ts',
    'e.png',
  ]
  const root = tempDir()
  writeFiles(root, Object.fromEntries(names.map((name) => [name, ''])))
  symlinkSync('A.TS', join(root, 'link.ts'))
  expect(await walkFiles(root, glob, 10, 10)).toEqual({ files: expected, truncated: false })
  expect((await walkFiles(root, '', 2, 10)).files).toHaveLength(2)
  // Six files would fit under ten, yet a fourth argument of 6 cuts the walk short, so that limit
  // counts more than the files returned.
  expect((await walkFiles(root, '', 10, 6)).truncated).toBe(true)
})
