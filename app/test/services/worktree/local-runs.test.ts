/*
 * Follows the worktrees that agents work in from creation through preview and reset to removal, by
 * hand, by sweep or by retention limits. The tests use real repositories and processes and read
 * git's own output to see what survived. A copy lies in .zolvar/worktrees under its run and role;
 * a clean-up moves its work to the role's branch and its ignored results to a .results folder. A
 * training process holds its copy, so tests wait for its exit before they clean up again.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { registerProcessHandle } from '../../../src/services/commands/process-handles.ts'
import { endTool, startTool } from '../../../src/services/lsp/tool-process.ts'
import {
  enforceWorktreeCleanupPolicy,
  listManagedWorktreeRuns,
  sweepRunArtifacts,
} from '../../../src/services/worktree/local/retention.ts'
import {
  cleanupRunWorktrees,
  keepRunResults,
  pruneRunBranches,
} from '../../../src/services/worktree/local/run-cleanup.ts'
import { holdRun } from '../../../src/services/worktree/local/run-folders.ts'
import { getWorktreeChangeDiff, previewRunWorktreeChanges } from '../../../src/services/worktree/local/run-preview.ts'
import {
  createAgentWorktree,
  listWorktrees,
  removeAgentWorktree,
  resetAgentWorktree,
} from '../../../src/services/worktree/local/run-worktrees.ts'
import { gitRepo, runScript, useTrickyGitConfig } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { workIn } from './worktree-steps.ts'

// A commit made under this configuration would ask for a signing key unless it turns signing off.
// void hides the return value from vitest, which would call a returned function as a teardown.
beforeEach(() => void useTrickyGitConfig('[commit]\n\tgpgSign = true\n'))

const FILES = { 'a.txt': '  one\n', 'b.txt': 'two\nlines\n', '.gitignore': '*.log\n' }
const changeIdsOf = async (root: string, runId: string) =>
  (await previewRunWorktreeChanges(root, runId)).changes.map(({ changeId }) => changeId)

test('a copy is made once, keeps its base while HEAD moves on, and shows nowhere in the main checkout', async () => {
  const { root, git, commit } = gitRepo(FILES)
  const baseSha = git('rev-parse', 'HEAD')
  // Spaces around the run id are dropped, a missing role becomes A, and a base that doesn't exist
  // falls back to HEAD.
  const create = () => createAgentWorktree(root, { runId: ' r ', baseRef: 'no-such-ref' })
  const copy = { ok: true, path: join(root, '.zolvar/worktrees/r/A'), branch: 'zolvar/agent-r-A', baseSha }
  expect(await Promise.all([create(), create()])).toEqual([
    { ...copy, reused: false },
    { ...copy, reused: true },
  ])
  git('clean', '-fdxq') // the user's, or an agent's that installs anew
  expect(git('status', '--porcelain')).toBe('')
  commit('later', { 'c.txt': 'c' })
  expect(await create()).toEqual({ ...copy, reused: true })
  expect(JSON.parse(readFileSync(join(copy.path, '../.zolvar-run-meta.json'), 'utf8')).bases).toEqual({ A: baseSha })
  expect((await listWorktrees(root)).worktrees[1]).toEqual({
    path: copy.path,
    branch: 'refs/heads/zolvar/agent-r-A',
    head: baseSha,
  })
})

test('checkouts run side by side, a sweep waits for them, and one that fails leaves no copy', async () => {
  const { root } = gitRepo({ 'a.txt': 'a', '.gitattributes': 'a.txt filter=meet' })
  const met = tempDir()
  const smudge = join(met, 'smudge')
  const runs = (script: string) => writeFileSync(smudge, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  // Each checkout leaves a mark named after its folder and waits up to 60 seconds (600 times 0.1)
  // for both marks. If the copies were made one after the other, the first would give up with exit
  // 1, and required = true would turn that into a failed checkout.
  runs(`touch ${met}/$(basename "$PWD")
    for i in $(seq 600); do [ -e ${met}/A ] && [ -e ${met}/B ] && exec cat; sleep 0.1; done; exit 1`)
  useTrickyGitConfig(`[filter "meet"]\n\tsmudge = ${smudge}\n\tclean = cat\n\trequired = true\n`)
  const create = (roleId: string) => createAgentWorktree(root, { runId: 'r', roleId })
  expect(await Promise.all([create('A'), create('B'), sweepRunArtifacts(root)])).toMatchObject([
    { ok: true },
    { ok: true },
    { removedRuns: [] },
  ])
  runs('exit 1')
  await expect(create('C')).rejects.toThrow('meet')
  expect([existsSync(join(root, '.zolvar/worktrees/r/C')), await changeIdsOf(root, 'r')]).toEqual([false, []])
})

test('no copy is made without a repository, below its top, or under an id that is a path', async () => {
  const { root } = gitRepo({ 'sub/a.txt': 'a' })
  for (const folder of [tempDir(), join(root, 'sub')])
    expect(await createAgentWorktree(folder, { runId: 'r' })).toMatchObject({ ok: false, skipped: true })
  await expect(createAgentWorktree(root, { runId: ' ' })).rejects.toThrow('缺少 runId')
  for (const runId of ['..', '.', 'a/b', 'a\\b']) {
    await expect(createAgentWorktree(root, { runId })).rejects.toThrow('单个目录名')
    expect((await cleanupRunWorktrees(root, runId)).ok).toBe(false)
    expect((await previewRunWorktreeChanges(root, runId)).ok).toBe(false)
  }
  expect(existsSync(join(root, '.zolvar'))).toBe(false)
})

test('the preview counts from the base, marks rivals and the user’s own work, and gives each diff', async () => {
  const { root, write } = gitRepo(FILES)
  await workIn(root, 'r', 'A10', 'echo ten > a.txt; rm b.txt; git commit -qam own; touch " 空"; echo x > out.log')
  await workIn(root, 'r', 'A2', 'echo two > a.txt; mkdir -p docs/new; echo n > docs/new/note.md')
  write('docs/new/other.md')
  write(' 空', '')
  const { changes } = await previewRunWorktreeChanges(root, 'r')
  // Rows are sorted by path, then by role with numbers compared as numbers, so A2 comes before
  // A10. The user's ' 空' is empty like the worker's and so isn't dirty, while other.md makes its
  // new folder count as the user's work.
  expect(changes.map((it) => [it.changeId, it.kind, it.mainDirty, it.conflictRoles])).toEqual([
    ['A10:: 空', 'added', false, undefined],
    ['A2::a.txt', 'modified', false, ['A10', 'A2']],
    ['A10::a.txt', 'modified', false, ['A10', 'A2']],
    ['A10::b.txt', 'deleted', false, undefined],
    ['A2::docs/new/note.md', 'added', true, undefined],
  ])
  expect(await Promise.all(changes.slice(0, 4).map((change) => getWorktreeChangeDiff(root, change)))).toMatchObject([
    { added: 1, isNew: true, afterText: '' },
    { added: 1, removed: 1, beforeText: '  one\n', afterText: 'two\n' },
    { afterText: 'ten\n', patch: expect.stringContaining('\n+ten\n') },
    { removed: 2, deleted: true, beforeText: 'two\nlines\n' },
  ])
  // Each override spoils one field of a valid change: a path that climbs out of the copy, the main
  // checkout in place of the copy, and a base that git would read as an option.
  for (const other of [{ repoPath: '../../../../a.txt' }, { worktreePath: root }, { baseSha: '--output=x' }])
    expect((await getWorktreeChangeDiff(root, { ...changes[1], ...other })).ok).toBe(false)
})

test('a reset gives up the attempt and its results, but neither its caches nor a branch of the user’s', async () => {
  const { root, git } = gitRepo(FILES)
  const { path, baseSha } = await workIn(root, 'r', 'A', 'git checkout -qb mine; echo x > a.txt; git commit -qam x')
  // Git ignores both logs, yet the reset treats them differently: losses.log counts as a result
  // and goes, cache.log stays.
  writeFiles(path, { 'new/file': 'n', 'cache.log': 'kept', 'losses.log': '0.1' })
  // The copy stands on 'mine' at this point, so moving the current branch back to the base would
  // take the commit away from it.
  expect(await resetAgentWorktree(root, path, baseSha)).toEqual({ ok: true, resetTo: baseSha })
  expect(await changeIdsOf(root, 'r')).toEqual([])
  expect(['cache.log', 'losses.log'].map((name) => existsSync(join(path, name)))).toEqual([true, false])
  expect(git('show', 'mine:a.txt')).toBe('x')
})

test('a folder that has lost its link never stands for the main checkout, and its files are archived', async () => {
  const { root, git, write } = gitRepo(FILES)
  // Without its .git file the folder is just a subfolder of the main checkout, and git run there
  // would act on the user's repository. So the preview lists nothing and the reset refuses.
  const { path, baseSha } = await workIn(
    root,
    'r',
    'A',
    'git checkout -q --detach; git commit -q --allow-empty -m own; echo work > new.txt; rm .git b.txt',
  )
  write('a.txt', 'the user’s')
  expect(await changeIdsOf(root, 'r')).toEqual([])
  expect((await resetAgentWorktree(root, path, baseSha)).ok).toBe(false)
  expect(await sweepRunArtifacts(root)).toMatchObject({ removedRuns: ['r'] })
  // The archive takes what the folder still has: new.txt goes in, while the missing b.txt isn't
  // taken for a deletion.
  expect(git('diff', '--name-status', 'main', 'zolvar/agent-r-A')).toBe('A\tnew.txt')
  expect(git('log', '--format=%s', 'zolvar/agent-r-A')).toContain('own')
  expect([git('status', '--porcelain'), git('rev-parse', 'HEAD')]).toEqual([' M a.txt', baseSha])
})

test('the sweep spares live copies behind a link and in a repository that has moved, and follows no link itself', async () => {
  const folder = tempDir()
  const { root } = gitRepo(FILES, join(folder, 'first'))
  await workIn(root, 'r', 'A', 'echo work > a.txt')
  symlinkSync(root, join(folder, 'link'))
  expect((await sweepRunArtifacts(join(folder, 'link'))).removedRuns).toEqual([])
  const moved = join(folder, 'second')
  // Git by default links a worktree and its repository by absolute paths, which point at nothing
  // after the move. The copy is alive all the same and must not be swept as an orphan.
  renameSync(root, moved)
  expect((await sweepRunArtifacts(moved)).removedRuns).toEqual([])
  expect(await changeIdsOf(moved, 'r')).toEqual(['A::a.txt'])

  const cloned = gitRepo(FILES).root
  writeFiles(folder, { 'home/letters/old/one.txt': 'dear' })
  mkdirSync(join(cloned, '.zolvar'))
  // Through this link letters/old looks like a run with a role, though it is a folder outside the
  // repository.
  symlinkSync(join(folder, 'home'), join(cloned, '.zolvar/worktrees'))
  // The limit is a tiny fraction of a byte, so any run found here would be over it.
  await enforceWorktreeCleanupPolicy(cloned, { maxSizeGb: 1e-12 })
  await cleanupRunWorktrees(cloned, 'letters')
  await expect(createAgentWorktree(cloned, { runId: 'letters', roleId: 'old' })).rejects.toThrow('符号链接')
  expect(readdirSync(join(folder, 'home'), { recursive: true })).toEqual([
    'letters',
    'letters/old',
    'letters/old/one.txt',
  ])
})

test('a clean-up archives on the role’s branch wherever the worker stands, and keeps what it can’t archive', async () => {
  const { root, git } = gitRepo(FILES)
  await workIn(root, 'r', 'A', 'git checkout -q --detach; echo 1 > a.txt; git commit -qam own; echo 2 > b.txt')
  await workIn(root, 'r', 'B', 'git init -q inner; cd inner; echo 3 > file; git add .; git commit -qm inner')
  await workIn(root, 'r', 'C')
  const server = startTool({ command: 'sleep', args: ['300'] }, join(root, '.zolvar/worktrees/r/C'))
  onTestFinished(() => endTool(server))
  await workIn(root, 'r', 'D', 'mkdir ml')
  await workIn(root, 'r', 'E')
  // One that was started before this program, and one that has gone elsewhere.
  const start = (cwd: string, script: string) => spawn('sh', ['-c', `${script}; exec sleep 300`], { cwd })
  const copies = join(root, '.zolvar/worktrees/r')
  // D is found by its working folder, though it was never registered. E has moved to /, so its
  // registration is what still ties it to the copy. exec lets sleep take over the shell's process,
  // so kill reaches it.
  const trainings = [start(join(copies, 'D/ml'), ':'), start(join(copies, 'E'), 'cd /')]
  registerProcessHandle({ child: trainings[1], cwd: join(copies, 'E') })
  expect(await cleanupRunWorktrees(root, 'r', { deleteBranches: true })).toMatchObject({
    ok: false,
    error: '有 3 个 worktree 未被清理',
    removed: ['A', 'C'],
    archived: [{ roleId: 'A', branch: 'zolvar/agent-r-A' }],
    blocked: [
      { roleId: 'B', error: expect.stringMatching(/^归档失败，已保留: .*inner/) },
      { roleId: 'D', error: '副本里还有程序在运行，已保留' },
      { roleId: 'E', error: '副本里还有程序在运行，已保留' },
    ],
  })
  for (const training of trainings) {
    training.kill()
    await once(training, 'exit')
  }
  expect(git('log', '--format=%an %s', 'main..zolvar/agent-r-A')).toBe(
    'Zolvar Agent zolvar(agent): run r / A 产出快照\nt own',
  )
  await workIn(root, 'r', 'A')
  expect(await changeIdsOf(root, 'r')).toEqual(['A::a.txt', 'A::b.txt', 'B::inner/'])

  expect((await cleanupRunWorktrees(root, 'r', { archive: false })).blocked).toMatchObject([{ pending: ['inner/'] }])
  const discard = { archive: false, allowDiscardUncommitted: true, deleteBranches: true }
  expect((await cleanupRunWorktrees(root, 'r', discard)).ok).toBe(true)
  // A, D and E went in the call before, which didn't ask for deleteBranches, so their branches are
  // still here; this call deletes B's.
  expect(git('branch', '--format=%(refname:short)')).toBe('main\nzolvar/agent-r-A\nzolvar/agent-r-D\nzolvar/agent-r-E')
  expect(existsSync(join(root, '.zolvar/worktrees/r'))).toBe(false)
})

test('results that git ignores wait in their copy for a stopped run, and outlive it, also when the plan is discarded', async () => {
  const { root } = gitRepo({ '.gitignore': 'results/\nnode_modules/*\ndata\n' })
  // Four steps up from .zolvar/worktrees/r/A is the repository root, where data points. Git
  // ignores node_modules and data as well, but of the three just results is kept.
  const train = (epoch: number) =>
    workIn(
      root,
      'r',
      'A',
      `mkdir -p results node_modules/x; echo ${epoch} > results/model; touch node_modules/x/y; ln -sfn ../../../../data data`,
    )
  const kept = join(root, '.zolvar/worktrees/.results/r')
  const { path } = await train(1)
  await cleanupRunWorktrees(root, 'r', { mayGoOn: true })
  expect(readFileSync(join(path, 'results/model'), 'utf8')).toBe('1\n')
  expect(await keepRunResults(root, 'r')).toEqual([join(kept, 'A/results')])
  // Epoch 2 writes its model in the same copy, but the results kept earlier stay in A and the new
  // ones go to A-2.
  await train(2)
  expect((await cleanupRunWorktrees(root, 'r')).ok).toBe(true)
  expect(await keepRunResults(root, 'r'), 'it went on').toEqual([join(kept, 'A'), join(kept, 'A-2')])

  await train(3)
  writeFiles(path, { 'train.py': 'new' })
  const discard = { archive: false, allowDiscardUncommitted: true }
  const training = spawn('sleep', ['300'], { cwd: path })
  expect((await cleanupRunWorktrees(root, 'r', discard)).ok).toBe(false)
  expect(await keepRunResults(root, 'r')).toContain(path)
  // The running process keeps the copy and its model in place, while train.py is already given up
  // and no longer shows as a change.
  expect([existsSync(join(path, 'results/model')), await changeIdsOf(root, 'r')]).toEqual([true, []])
  training.kill()
  await once(training, 'exit')
  expect((await cleanupRunWorktrees(root, 'r', discard)).ok).toBe(true)
  const models = ['A', 'A-2', 'A-3'].map((role) => readFileSync(join(kept, role, 'results/model'), 'utf8'))
  expect(models).toEqual(['1\n', '2\n', '3\n'])
})

test('the removal of one worktree refuses whatever would be lost', async () => {
  const { root, git } = gitRepo(FILES)
  const { path } = await workIn(root, 'r', 'A', 'touch new.txt')
  expect(await removeAgentWorktree(root, path)).toMatchObject({ ok: false, needsCommit: true, pending: ['new.txt'] })
  const [own, plain] = [join(tempDir(), 'own'), tempDir()]
  git('worktree', 'add', '-q', '--detach', own)
  // This commit is on no branch, so removing the detached worktree would leave no branch that
  // leads to it. Once 'somewhere' points at it, the removal is allowed.
  runScript(own, 'git commit -q --allow-empty -m nowhere')
  expect((await removeAgentWorktree(root, own)).ok).toBe(false)
  await expect(removeAgentWorktree(root, plain)).rejects.toThrow(plain)
  runScript(own, 'git branch somewhere')
  expect((await removeAgentWorktree(root, own)).ok).toBe(true)
  expect([path, own, plain].map(existsSync)).toEqual([true, false, true])
})

test('pruning keeps the newest branches, the unmerged ones and those in use', async () => {
  const { root, git } = gitRepo(null)
  // commit-tree is given no parent here, so its commit isn't part of main's history and the branch
  // counts as unmerged, although it is the oldest.
  runScript(
    root,
    `for day in 1 2 3 4; do
       GIT_COMMITTER_DATE="2020-01-0$day 12:00" git commit -q --allow-empty -m $day; git branch zolvar/agent-$day
     done
     git branch zolvar/agent-unmerged $(GIT_COMMITTER_DATE='2019-01-01 12:00' git commit-tree -m x HEAD^{tree})`,
  )
  git('worktree', 'add', '-q', join(tempDir(), 'used'), 'zolvar/agent-1')
  const named = (...ids: unknown[]) => ids.map((id) => `zolvar/agent-${id}`)
  // keep: 1.5 works as two, which spares 4 and 3. Branch 1 is older than 2 but checked out in a
  // worktree, so 2 is the one to go.
  expect(await pruneRunBranches(root, { keep: 1.5 })).toEqual({
    ok: true,
    deleted: named(2),
    kept: named(4, 3, 1, 'unmerged'),
  })
})

test('retention takes the oldest runs, but none that is protected or runs in this or another program', async () => {
  const { root, git } = gitRepo(FILES)
  const release = holdRun(root, 'running')
  const runIds = ['reviewed', 'running', 'elsewhere', 'old', 'new']
  for (const [age, runId] of runIds.entries()) {
    const { path } = await workIn(root, runId, 'A', `echo ${runId} > a.txt`)
    // The marker carries the id of the parent process, which is alive and isn't this one, so the
    // run looks busy in another program.
    if (runId === 'elsewhere') writeFiles(join(path, '..'), { [`.zolvar-running-${process.ppid}`]: '' })
    // Writing files changes a folder's time, so the ages are set last: 1000 for 'reviewed' up to
    // 1004 for 'new'.
    for (const folder of [path, join(path, '..')]) utimesSync(folder, 1000 + age, 1000 + age)
  }
  expect((await listManagedWorktreeRuns(root)).runs.map(({ runId }) => runId)).toEqual(runIds.toReversed())
  const enforce = (maxRuns: number) => enforceWorktreeCleanupPolicy(root, { maxRuns, protectedRunIds: ['reviewed'] })
  // Five runs meet a limit of four: 'reviewed' is protected, 'running' is held and 'elsewhere' is
  // busy, so the oldest free one is 'old'.
  expect(await enforce(4)).toMatchObject({ removed: ['old'], runs: { length: 4 } })
  expect(git('show', 'zolvar/agent-old-A:a.txt')).toBe('old')
  release()
  // Four runs remain for a limit of one. After the release 'running' may go too, but 'reviewed'
  // and 'elsewhere' still can't, so two runs stay in spite of the limit.
  expect((await enforce(1)).removed?.sort()).toEqual(['new', 'running'])
})
