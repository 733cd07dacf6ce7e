/*
 * Takes workers' changes from their worktrees into a real repository with applyRunWorktreeChanges,
 * and back out with restoreApplyBackup. A typical test lets workIn run a shell script in a
 * worker's copy, changes the main checkout meanwhile, and then compares files and error codes. The
 * backupDir that an apply returns links it to its restore. The main concern is that the user's
 * files survive unless overwriting was allowed, and can be brought back even then.
 */
import { chmodSync, existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { applyRunWorktreeChanges } from '../../../src/services/worktree/local/apply-back.ts'
import { restoreApplyBackup } from '../../../src/services/worktree/local/apply-backup.ts'
import { cleanupRunWorktrees } from '../../../src/services/worktree/local/run-cleanup.ts'
import { previewRunWorktreeChanges } from '../../../src/services/worktree/local/run-preview.ts'
import { gitRepo, runScript } from '../../fixtures/files/git-repo.ts'
import { lookAtFolder } from '../../fixtures/files/look-at-folder.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { workIn } from './worktree-steps.ts'

const textOf = (root: string, path: string) => readFileSync(join(root, path), 'utf8')
const userFiles = (root: string) => Object.entries(lookAtFolder(root)).filter(([path]) => !path.startsWith('.zolvar'))

test('conflicts and the user’s uncommitted work are written only by their own permission', async () => {
  const { root, write } = gitRepo({ one: '1', two: '2', mine: '3' })
  await workIn(root, 'r', 'A', 'for file in one two mine; do printf A > $file; done')
  await workIn(root, 'r', 'B', 'for file in one two; do printf B > $file; done')
  write('mine', 'edited')
  // 'one' is reported once for each worker's version and 'mine' once for the user's edit, which is
  // why two skipped files give three errors.
  const refused = await applyRunWorktreeChanges(root, 'r', { paths: ['one', 'mine'] })
  expect(refused).toMatchObject({ ok: false, applied: 0, skipped: 2, backupDir: null })
  expect(refused.errors.map(({ code }) => code)).toEqual(['MAIN_DIRTY', 'CONFLICT', 'CONFLICT'])
  expect(
    (await applyRunWorktreeChanges(root, 'r', { changeIds: ['A::one', 'B::one'], forceConflict: true })).errors,
  ).toEqual([{ repoPath: 'one', error: '同一文件选择了多个 worker 版本，请只保留一个' }])
  expect(existsSync(join(root, '.zolvar/backup'))).toBe(false)

  // B::one is forced, A::two is not and stays a conflict, and the general permission for dirty
  // files lets A::mine replace the user's edit. The outcome is B, 2, A.
  const chosen = {
    changeIds: ['B::one', 'A::two', 'A::mine'],
    forceChangeIds: ['B::one'],
    allowOverwriteMainDirty: true,
  }
  const { errors, backupDir } = await applyRunWorktreeChanges(root, 'r', chosen)
  expect(errors).toEqual([{ repoPath: 'two', code: 'CONFLICT', error: '多路 worktree 同时修改（A vs B）' }])
  expect(['one', 'two', 'mine'].map((path) => textOf(root, path))).toEqual(['B', '2', 'A'])
  // With one copy gone from the backup, the restore reports that file and still brings back
  // 'mine'.
  rmSync(join(backupDir!, 'files/one'))
  expect(await restoreApplyBackup(root, backupDir)).toMatchObject({
    ok: false,
    errors: [{ repoPath: 'one', error: '备份副本缺失' }],
  })
  expect(textOf(root, 'mine')).toBe('edited')

  await cleanupRunWorktrees(root, 'r') // by a clean-up, say, while the choice was on screen
  expect(await applyRunWorktreeChanges(root, 'r', chosen)).toMatchObject({ applied: 0, empty: true })
})

test('nor is work overwritten unasked that git status does not show: committed since, ignored or hidden', async () => {
  const { root, git, commit, write } = gitRepo({ committed: '1', dropped: '2', hidden: '3', free: '4' })
  await workIn(root, 'r', 'A', 'echo A | tee committed dropped hidden free > ignored')
  git('rm', '-q', 'dropped')
  commit('later', { committed: 'mine', '.gitignore': 'ignored' })
  // skip-worktree makes git stop looking at the file on disk, so the edit written next is missing
  // from git status and has to be noticed in another way.
  git('update-index', '--skip-worktree', 'hidden')
  for (const path of ['hidden', 'ignored']) write(path, 'mine')
  const { errors, appliedChanges } = await applyRunWorktreeChanges(root, 'r')
  expect(errors.map(({ repoPath, code }) => `${code} ${repoPath}`)).toEqual(
    ['committed', 'dropped', 'hidden', 'ignored'].map((path) => `MAIN_DIRTY ${path}`),
  )
  expect(appliedChanges).toMatchObject([{ repoPath: 'free' }])
})

test('a file that the user saves while the changes are being written is his', async () => {
  const { root, write } = gitRepo({ saved: 'before', other: 'o' })
  await workIn(root, 'r', 'A', 'echo A | tee saved other > new')
  // The apply calls this while it is under way. A decision based on the files as they were before
  // the call would overwrite the user's 'mine'.
  const saveMeanwhile = async () => {
    for (const path of ['saved', 'new']) write(path, 'mine')
    return () => {}
  }
  const { errors } = await applyRunWorktreeChanges(root, 'r', {}, saveMeanwhile)
  expect(errors).toMatchObject(['new', 'saved'].map((repoPath) => ({ repoPath, code: 'MAIN_DIRTY' })))
  expect(['new', 'saved', 'other'].map((path) => textOf(root, path))).toEqual(['mine', 'mine', 'A\n'])

  write('saved', 'older')
  // With permission the late save is overwritten, but the backup must hold 'mine' and not 'older',
  // so it has to be copied after the save. 'other' goes back to 'o', its content before the first
  // apply.
  const { ok, backupDir } = await applyRunWorktreeChanges(root, 'r', { allowOverwriteMainDirty: true }, saveMeanwhile)
  expect([ok, textOf(root, 'saved')]).toEqual([true, 'A\n'])
  await restoreApplyBackup(root, backupDir)
  expect(['new', 'saved', 'other'].map((path) => textOf(root, path))).toEqual(['mine', 'mine', 'o'])
})

test('a restore brings back every byte, also of a manifest.json and where files and folders changed places', async () => {
  // A backup has a manifest.json of its own, and a user's file of that name must not collide with
  // it.
  const { root } = gitRepo({ 'manifest.json': '{"name":"app"}', file: 'f', 'folder/inner': 'i', secret: 's' })
  chmodSync(join(root, 'secret'), 0o600)
  // A file and a folder swap kinds here, so the old entry has to be cleared away before the new
  // one can be written. The link must arrive as a link, not as a copy of its target.
  const script = `echo {} > manifest.json; echo t > secret; rm -r file folder
    mkdir file; echo x > file/x; echo y > folder; ln -s /etc/passwd link`
  await workIn(root, 'r', 'A', script)
  const before = userFiles(root)
  const { ok, backupDir } = await applyRunWorktreeChanges(root, 'r')
  expect([ok, textOf(root, 'file/x'), textOf(root, 'folder')]).toEqual([true, 'x\n', 'y\n'])
  expect([lookAtFolder(root).link, statSync(join(root, 'secret')).mode & 0o777]).toEqual(['-> /etc/passwd', 0o600])
  // The second restore from the same backup has to succeed too, so the first may not use up the
  // copies.
  for (const _twice of [1, 2]) {
    expect(await restoreApplyBackup(root, backupDir)).toMatchObject({ ok: true })
    expect(userFiles(root)).toEqual(before)
  }
})

test('what a worker has closed stays closed, and its owner can go on writing there', async () => {
  const { root } = gitRepo({ file: 'f' })
  // Git records no more of a file's permissions than its executable bit, so the closed modes have
  // to come from the worker's folder itself.
  await workIn(root, 'r', 'A', 'mkdir -p keys/old; touch keys/a keys/old/b open; chmod 600 keys/a; chmod 500 keys')
  expect(await applyRunWorktreeChanges(root, 'r')).toMatchObject({ ok: true, applied: 3 })
  // A path counts as closed when group and others have no bits at all. The folder arrives as 0700
  // although the worker left 0500, because its owner must be able to write into it.
  const closed = ['keys', 'keys/a', 'keys/old', 'open'].filter((path) => !(statSync(join(root, path)).mode & 0o077))
  expect([closed, statSync(join(root, 'keys')).mode & 0o777]).toEqual([['keys', 'keys/a'], 0o700])
})

test('no folder of the user’s is replaced or deleted, and nothing is written through a link', async () => {
  const outside = tempDir()
  const { root } = gitRepo({ gone: 'g' })
  await workIn(root, 'r', 'A', 'rm gone; echo n > notes; echo n > later; mkdir out; echo o > out/file')
  // The worker's paths now meet folders at 'gone' and 'notes' and a link at 'out'. Permission to
  // overwrite dirty files doesn't reach that far, so these three fail.
  runScript(root, `rm gone; mkdir gone notes; echo mine | tee gone/x > notes/x; ln -s ${outside} out`)
  const { errors, backupDir } = await applyRunWorktreeChanges(root, 'r', { allowOverwriteMainDirty: true })
  expect(errors.map(({ repoPath, code }) => `${code} ${repoPath}`)).toEqual(
    ['gone', 'notes', 'out/file'].map((path) => `APPLY_FAILED ${path}`),
  )
  // The apply created 'later', so undoing it would mean deleting it. Since it has become a folder
  // with the user's file, the restore has to leave it.
  runScript(root, 'rm later; mkdir later; echo mine > later/x')
  await restoreApplyBackup(root, backupDir)
  expect(['gone/x', 'notes/x', 'later/x'].map((path) => textOf(root, path))).toEqual(Array(3).fill('mine\n'))
  expect(lookAtFolder(outside)).toEqual({})
})

test('what the user wrote after the apply is kept in a backup of its own', async () => {
  const { root, write } = gitRepo({ old: 'before' })
  await workIn(root, 'r', 'A', 'echo A | tee old > new')
  const { backupDir } = await applyRunWorktreeChanges(root, 'r')
  write('new', 'edited since')
  // 'new' didn't exist before the apply, so the restore removes it, but the later edit is first
  // copied to another backup. 'old' is still as applied and needs no such copy.
  const { setAside } = await restoreApplyBackup(root, backupDir)
  expect([setAside?.paths, existsSync(join(root, 'new')), textOf(root, 'old')]).toEqual([['new'], false, 'before'])
  await restoreApplyBackup(root, setAside?.backupDir)
  expect(textOf(root, 'new')).toBe('edited since')
})

test('after an apply that came only halfway, the next one leads back to what the first has found', async () => {
  const { root, write } = gitRepo({ mine: 'committed', gone: 'g', late: 'l' })
  await workIn(root, 'r', 'A', 'rm gone; echo A | tee mine late > new')
  write('mine', 'edited')
  runScript(root, 'rm late; mkdir late; echo x > late/x')
  const options = { allowOverwriteMainDirty: true }
  expect(await applyRunWorktreeChanges(root, 'r', options)).toMatchObject({ ok: false, applied: 3 })
  expect(await previewRunWorktreeChanges(root, 'r')).toMatchObject({ applied: { count: 3 } })

  runScript(root, 'rm -r late')
  write('new', 'edited since')
  // This apply leaves 'gone' out, yet restoring its backup brings 'gone' back as well: the backup
  // of the unfinished apply is carried over. For 'new' the user's later text wins over the absence
  // that the first apply found.
  const { ok, backupDir } = await applyRunWorktreeChanges(root, 'r', { ...options, paths: ['mine', 'new', 'late'] })
  expect([ok, textOf(root, 'new')]).toEqual([true, 'A\n'])
  expect(await restoreApplyBackup(root, backupDir)).toMatchObject({ ok: true })
  expect(['mine', 'gone', 'new'].map((path) => textOf(root, path))).toEqual(['edited', 'g', 'edited since'])
  expect(await previewRunWorktreeChanges(root, 'r')).not.toHaveProperty('applied')
})

test('a plan that is reviewed again on another branch brings none of the first branch’s files along', async () => {
  const { root, git, commit } = gitRepo({ old: 'before' })
  git('checkout', '-qb', 'feature')
  commit('mine', { feature: 'mine' })
  await workIn(root, 'r', 'A', 'echo A > new')
  await cleanupRunWorktrees(root, 'r')
  git('checkout', '-q', 'main')
  // The copy is made again from the worker's archived branch, which still contains the commit from
  // feature. A plain comparison with main would list 'feature' as the worker's change.
  await workIn(root, 'r', 'A')
  expect((await applyRunWorktreeChanges(root, 'r')).appliedChanges).toMatchObject([{ repoPath: 'new' }])
})

test('a restore takes only the workspace’s own backups, and only paths inside it', async () => {
  const folder = tempDir()
  const { root } = gitRepo({ a: 'a' }, join(folder, 'repo'))
  writeFileSync(join(folder, 'beside'), 'kept')
  // An entry with existed: false tells the restore to delete its path, so these would remove a
  // neighbour by a relative or an absolute path, git's own HEAD, or the root itself.
  const paths = ['../beside', join(folder, 'beside'), '.git/HEAD', '']
  const manifest = JSON.stringify({ entries: paths.map((repoPath) => ({ repoPath, existed: false })) })
  writeFiles(folder, { 'foreign/manifest.json': manifest, 'repo/.zolvar/backup/r/forged/manifest.json': manifest })
  expect((await restoreApplyBackup(root, join(folder, 'foreign'))).error).toBe('不是这个工作空间的备份目录')
  expect((await restoreApplyBackup(root, ' ')).error).toBe('备份目录不存在')
  expect(await restoreApplyBackup(root, join(root, '.zolvar/backup/r/forged'))).toMatchObject({
    restored: [],
    errors: { length: 4 },
  })
  expect([textOf(folder, 'beside'), existsSync(join(root, '.git/HEAD'))]).toEqual(['kept', true])
})
