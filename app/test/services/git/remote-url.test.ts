/*
 * Checks that different spellings of one remote address become the same key, and that the key is
 * read from a repository on disk. The disk test adds remotes and a linked worktree to a real
 * repository.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { normalizeRemoteUrl, readGitRemoteUrl } from '../../../src/services/git/remote-url.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

// User, password, scheme, case and a final .git drop out, but a port stays as its own segment. The
// password here contains '@', so the host starts after the last one.
for (const [url, expected] of [
  ['git@host:org/repo.git', 'host/org/repo'],
  ['HTTPS://Host/Org/Repo.GIT/', 'host/org/repo'],
  ['ssh://git@host/org/repo.git', 'host/org/repo'],
  ['ssh://git@host:22/org/repo.git', 'host/22/org/repo'],
  ['https://me:p@ss@host/org/repo', 'host/org/repo'],
  [' ', ''],
] as const)
  test(`normalizeRemoteUrl: ${url}`, () => expect(normalizeRemoteUrl(url)).toBe(expected))

test('a repository and its worktrees have one remote, a subfolder has none', () => {
  const { root: repository, git } = gitRepo({}, join(tempDir(), 'app'))
  expect(readGitRemoteUrl(repository)).toBe('')
  git('remote', 'add', 'upstream', 'git@host:org/app.git')
  git('remote', 'add', 'origin', 'git@host:me/app.git')
  git('worktree', 'add', '../linked')
  // With both 'origin' and 'upstream' set, upstream wins, although both are there to choose from.
  expect(readGitRemoteUrl(repository)).toBe('host/org/app')
  expect(readGitRemoteUrl(join(repository, '../linked'))).toBe('host/org/app')
  expect(readGitRemoteUrl(join(repository, '.git'))).toBe('')
  expect(readGitRemoteUrl('')).toBe('')
})
