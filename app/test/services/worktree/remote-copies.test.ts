/*
 * Plays the life of project copies on a host with real git repositories in temporary folders:
 * copies are made, worked in, merged, applied and pruned. repoOn builds a repository with the copy
 * of session s and hands back apply and role, which are bound to it, so tests share no repository.
 * Work by a role reaches the project in two steps, first by mergeRunWorktrees into the session's
 * copy and then by apply into the main checkout. Tests under testSsh go through a started server,
 * the others through shellHost.
 */
import { spawn } from 'node:child_process'
import { chmodSync, chownSync, existsSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ensureSessionWorktree, sessionKeysToKeep } from '../../../src/gateway/worktree/session-worktree.ts'
import { remoteWorktreeKey, USED_NOTE } from '../../../src/services/worktree/layout.ts'
import type { WorktreeHost } from '../../../src/services/worktree/remote/host-repo.ts'
import {
  archiveRunWorktrees,
  ensureRunWorktree,
  mergeRunWorktrees,
  previewRunWorktreeChanges,
  pruneRunWorktreeRoots,
  resetRunWorktree,
} from '../../../src/services/worktree/remote/remote-run-worktree.ts'
import {
  catchUpWithProject,
  ensureRemoteWorktree,
  keepSessionInProject,
  remoteWorktreeBranch,
  remoteWorktreePath,
} from '../../../src/services/worktree/remote/remote-worktree.ts'
import {
  applyRemoteWorktree,
  previewRemoteWorktree,
} from '../../../src/services/worktree/remote/remote-worktree-apply.ts'
import { gitRepo, runScript } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'
import { type SshServer, startSshServer, testSsh } from '../../fixtures/ssh/ssh-server.ts'
import { waitUntil } from '../../fixtures/waiting.ts'
import { userState } from './random-runs/judge.ts'
import { connectHost } from './worktree-steps.ts'

/** The host greets at every command and knows no git identity. */
async function repoOnHost(server: SshServer) {
  writeFileSync(join(server.home, '.bash_profile'), 'echo Welcome\n')
  // The quote and the dollar sign in the folder name break any command that puts the path into a
  // shell unquoted.
  return repoOn(await connectHost(server), join(tempDir(), "it's $here"))
}

/** With the copy of a session. */
async function repoOn(host: WorktreeHost, folder: string) {
  const repo = gitRepo({ 'a.txt': 'a\n', 'b.txt': 'b\n', '.gitignore': '.env\n' }, folder)
  const repoPath = repo.root
  const wtPath = remoteWorktreePath(repoPath, 's')
  await ensureRemoteWorktree(host, { repoPath, sessionId: 's' })
  // wtPath is that of session s whatever id is given; the id changes only the branch. Passing
  // another id therefore gives a copy and a branch that do not belong together.
  const apply = (sessionId = 's') =>
    applyRemoteWorktree(host, { wtPath, branch: remoteWorktreeBranch(sessionId), message: 'session' })
  // A second call with the same ids gets the existing copy and runs the script in it, so a test
  // can let a role work in several turns.
  async function role(runId: string, roleId: string, script = '') {
    const made = await ensureRunWorktree(host, { repoPath, runId, roleId })
    if (!made.ok) throw new Error(made.error)
    runScript(made.path, script)
    return made
  }
  return { ...repo, host, repoPath, wtPath, apply, role }
}

testSsh(
  'a run’s roles are listed, stopped, resumed and merged into the session’s copy, and from there applied',
  async () => {
    await using server = await startSshServer()
    const { host, repoPath, wtPath, git, apply, role } = await repoOnHost(server)
    const run = { repoPath, runId: 'r' }
    const first = await role('r', '10', 'echo failed attempt > junk')
    expect(await role('r', '10')).toEqual({ ...first, reused: true, baseSha: git('rev-parse', 'HEAD') })
    // The file junk has to go here, because the preview further down lists each change and has no
    // entry for it.
    expect(await resetRunWorktree(host, { wtPath: first.path, baseSha: first.baseSha })).toEqual({ ok: true })
    await role('r', '10', 'echo ten > a.txt; echo 文 > "文 件"')
    await role('r', '2', 'echo two > a.txt; rm b.txt')
    expect(await archiveRunWorktrees(host, run)).toEqual({ ok: true, removed: 2, errors: [] })
    expect(existsSync(join(first.path, '..'))).toBe(false)
    // Roles 10 and 2 come back from the stop and role 3 is new, yet all three must report the base
    // commit from before the stop.
    for (const roleId of ['10', '2', '3']) expect(await role('r', roleId)).toMatchObject({ baseSha: first.baseSha })
    // Changes are ordered by path and then by role as a number, so 2 comes before 10. Both roles
    // edit a.txt, which marks it as a conflict; b.txt and the new file have one author each.
    expect(
      (await previewRunWorktreeChanges(host, run)).changes.map((it) => [it.changeId, it.kind, it.conflict]),
    ).toEqual([
      ['2::a.txt', 'modified', true],
      ['10::a.txt', 'modified', true],
      ['2::b.txt', 'deleted', undefined],
      ['10::文 件', 'added', undefined],
    ])

    // Role 10 gets a.txt in first, so role 2 fails on it as a whole: its deletion of b.txt does
    // not arrive either, as the next listing shows. Role 3 has done nothing and counts as not
    // merged, without being a failure.
    expect(await mergeRunWorktrees(host, { ...run, sessionWtPath: wtPath })).toMatchObject({
      merged: [
        { roleId: '10', merged: true },
        { roleId: '3', merged: false },
      ],
      failed: [{ roleId: '2', conflict: true, paths: ['a.txt'], branch: 'zolvar/agent-r-2' }],
    })
    // The file under .zolvar must not turn up in the listing, while c.txt, which git does not know
    // yet, must.
    runScript(wtPath, 'echo more > c.txt; echo database > .zolvar/index.sqlite-wal')
    const listed = async () =>
      (await previewRemoteWorktree(host, { wtPath })).files.map((it) => `${it.code} ${it.path}`)
    expect(await listed()).toEqual(['M a.txt', 'A 文 件', '?? c.txt'])
    expect(await apply()).toMatchObject({ ok: true, code: 'MERGED', baseBranch: 'main' })
    expect([await listed(), git('log', '-1', '--format=%an %s'), git('status', '--porcelain')]).toEqual([
      [],
      'zolvar-agent session',
      '',
    ])
    expect(readFileSync(join(repoPath, 'a.txt'), 'utf8')).toBe('ten\n')
  },
)

test('a session that has worked in the project stays with its work, and the next one gets a copy', async () => {
  const host = shellHost().session
  const repoPath = tempDir()
  const enter = (sessionId: string) => ensureRemoteWorktree(host, { repoPath, sessionId })
  expect(await enter('s')).toMatchObject({ reason: 'WT_NOT_GIT' })
  // This is noted while the folder is still no repository. The note has to outlast the git init
  // that follows, or the session would be moved to a copy without the work it has done here.
  await keepSessionInProject(host, repoPath, 's')
  runScript(repoPath, 'git init -q; echo a > a.txt; git add .; git commit -qm first; echo later > b.txt')
  // What the service has put into the project must stay out of the user's git add, so only a.txt
  // is tracked.
  expect(runScript(repoPath, 'git ls-files')).toBe('a.txt\n')
  expect(await enter('s')).toMatchObject({ reason: 'WT_IN_PROJECT' })
  expect(await enter('next')).toMatchObject({ ok: true })
})

test('a repository that only its owner reads stays closed, in a copy and after an apply', async () => {
  const { host, repoPath, wtPath, apply, git, role } = await repoOn(shellHost().session, tempDir())
  // Gives the mode in octal and the group, such as "640 5678", so one comparison covers both.
  const rightsOf = (path: string) => {
    const { mode, gid } = statSync(join(repoPath, path))
    return `${(mode & 0o777).toString(8)} ${gid}`
  }
  chmodSync(join(repoPath, '.git'), 0o700)
  await role('r', 'A')
  await ensureRemoteWorktree(host, { repoPath, sessionId: 's' }) // made before
  // The folders above the copies have to be as closed as .git, or others on the host could read
  // through a copy what the repository keeps from them.
  expect(
    [join(wtPath, '..'), join(repoPath, '.zolvar/worktrees/r')].map((path) => statSync(path).mode & 0o777),
  ).toEqual([0o700, 0o700])

  const rights = { 'a.txt': 0o600, 'b.txt': 0o640 }
  for (const [name, mode] of Object.entries(rights)) chmodSync(join(repoPath, name), mode)
  // Only root may give a file away. Where the test runs as root, b.txt gets a foreign group that
  // has to survive the apply.
  if (process.getuid?.() === 0) chownSync(join(repoPath, 'b.txt'), 1234, 5678)
  const before = Object.keys(rights).map(rightsOf)
  runScript(wtPath, 'echo new > a.txt; echo new > b.txt; chmod +x b.txt')
  expect(await apply()).toMatchObject({ ok: true })
  expect(readFileSync(join(repoPath, 'a.txt'), 'utf8')).toBe('new\n')
  // Of the agent's chmod +x only the owner's bit arrives, so 640 becomes 740 and the group gains
  // nothing. a.txt stays at 600 although its content is new.
  expect(Object.keys(rights).map(rightsOf)).toEqual([before[0], before[1]?.replace('640', '740')])

  // A new one is as closed as the agent has made it, also by way of a worker's copy.
  const { path } = await role(
    'r2',
    'A',
    'umask 022; mkdir -- keys "-d e"; echo key > keys/id; echo > "-d e/open"; chmod 700 keys',
  )
  runScript(path, 'echo key > .token; chmod 600 .token; echo group > "-d e/group"; chmod 640 -- "-d e/group"')
  await mergeRunWorktrees(host, { repoPath, runId: 'r2', sessionWtPath: wtPath })
  await apply()
  expect(
    ['keys', 'keys/id', '.token', '-d e/group', '-d e', '-d e/open'].map((name) => rightsOf(name).split(' ')[0]),
  ).toEqual(['700', '644', '600', '640', '755', '644'])

  // One that is rolled back leaves them too.
  runScript(wtPath, 'echo mine > a.txt; echo mine > b.txt')
  // Writing to an existing file keeps its mode, so b.txt is still 740 here. Both sides have now
  // changed b.txt, which forces the conflict, while a.txt was changed in the copy alone.
  writeFileSync(join(repoPath, 'b.txt'), 'theirs\n')
  git('commit', '-qam', 'theirs')
  expect(await apply()).toMatchObject({ code: 'CONFLICT' })
  expect(Object.keys(rights).map(rightsOf)).toEqual([before[0], before[1]?.replace('640', '740')])
})

test('a run that will go on is merged twice, and is reviewed with all of its work in between', async () => {
  const { host, repoPath, wtPath, role } = await repoOn(shellHost().session, tempDir())
  const run = { repoPath, runId: 'r' }
  const merge = (willGoOn: boolean) => mergeRunWorktrees(host, { ...run, sessionWtPath: wtPath, willGoOn })
  const listed = async () => (await previewRunWorktreeChanges(host, run)).changes.map(({ changeId }) => changeId)
  // The helper's command is turned into a commit-msg hook that refuses every message, so a merge
  // of the run that asked it would fail.
  runScript(repoPath, hook('exit 1').replaceAll('pre-merge-commit', 'commit-msg')) // it is asked at the apply
  runScript(wtPath, 'echo back > b.txt; git add b.txt') // as a turn leaves it that was taken back after an apply
  await role('r', 'A', 'echo half > a.txt')
  await merge(true)
  await role('r', 'A', 'echo whole > a.txt')
  // Half of the work is already merged, yet the review must still show the change to a.txt and not
  // only what came after the first merge.
  expect(await listed()).toEqual(['A::a.txt'])
  expect((await merge(false)).merged).toEqual([{ roleId: 'A', merged: true }])
  // The second merge brings the rest without touching the staged b.txt, and afterwards nothing is
  // left to review.
  expect([runScript(wtPath, 'cat a.txt b.txt'), await listed()]).toEqual(['whole\nback\n', []])
})

test('what git ignores in a worker’s copy goes with the merge, and never with the copy', async () => {
  const { host, repoPath, wtPath, role } = await repoOn(shellHost().session, tempDir())
  // info/exclude is shared by all worktrees of a repository, so these patterns hold in each
  // worker's copy without a commit.
  runScript(repoPath, 'printf "%s\\n" results out *.log node_modules >> .git/info/exclude')
  const run = { repoPath, runId: 'r' }
  await role('r', 'A', 'mkdir -p results/a node_modules; echo 1 > "results/a/it\'s.csv"; echo A > -train.log')
  await role('r', 'B', 'mkdir -p results/b; echo 2 > results/b/2.csv; echo A > -train.log')
  // Another training under the same names: its model stays beside its own figures.
  await role('r', 'D', 'mkdir -p out results; echo D > out/model.pt; echo 4 > results/4; echo D > -train.log')
  // One whose work can't be merged.
  const refused = await role('r', 'E', 'echo E > a.txt; mkdir results; echo 5 > results/5')
  // Both the session and E have now changed a.txt, so E's merge is refused and its results have to
  // stay in its own copy.
  runScript(wtPath, 'echo mine > a.txt')
  const stopped = await role('stopped', 'A', 'mkdir results; echo 3 > results/3.csv')
  await archiveRunWorktrees(host, { repoPath, runId: 'stopped' })
  expect(existsSync(join(stopped.path, 'results/3.csv'))).toBe(true)

  // A training that goes on after the plan has ended.
  const training = await role('r', 'C')
  // A process whose working folder is the copy stands for the training; as long as it runs, the
  // copy must not be removed.
  const job = spawn('sleep', ['300'], { cwd: training.path })
  onTestFinished(() => void job.kill())

  const { results } = await mergeRunWorktrees(host, { ...run, sessionWtPath: wtPath })
  expect(existsSync(training.path)).toBe(true)
  // A and B have written the same text to -train.log, so one file serves both. D's differs, and
  // therefore all of D's ignored files go to a folder apart instead of overwriting it.
  const apart = join(repoPath, '.zolvar/worktrees/r/.results/D')
  const [inSession, inWorkers] = [wtPath, apart].map((copy) =>
    ['-train.log', 'results/'].map((name) => join(copy, name)),
  )
  const others = [`${apart}/out/`, `${refused.path}/results/`, training.path]
  // Folders are named with a closing slash. E's results are named where they still lie, and for C
  // the whole copy is named because its work goes on.
  expect([...new Set(results)].sort()).toEqual([...inSession!, ...inWorkers!, ...others].sort())
  // node_modules is missing from the listing, so ignored packages are not carried along with the
  // results.
  expect(runScript(wtPath, 'cat results/*/* ./-train.log; ls')).toBe('1\n2\nA\n-train.log\na.txt\nb.txt\nresults\n')
  // Two folders up is the run itself. Only C and E are left there, the one still in use and the
  // other refused; .results is hidden from ls.
  expect(runScript(apart, 'cat out/* results/* ./-train.log; cd ../..; ls')).toBe('D\n4\nD\nC\nE\n')
  await pruneRunWorktreeRoots(host, { repoPath, keep: 0, idleDays: 0 })
  expect(existsSync(join(apart, 'out/model.pt'))).toBe(true)
})

test('two computers that apply at once both get their work into the project', async () => {
  const { host, repoPath, wtPath, git, apply } = await repoOn(shellHost().session, tempDir())
  await ensureRemoteWorktree(host, { repoPath, sessionId: 'other' })
  // The hook holds a merge open for a second before its commit, so that the two applies really
  // overlap.
  runScript(repoPath, hook('sleep 1'))
  runScript(wtPath, 'echo mine > a.txt')
  runScript(remoteWorktreePath(repoPath, 'other'), 'echo theirs > b.txt')
  const other = applyRemoteWorktree(host, {
    wtPath: remoteWorktreePath(repoPath, 'other'),
    branch: remoteWorktreeBranch('other'),
    message: 'other',
  })
  expect(await Promise.all([apply(), other])).toMatchObject([{ ok: true }, { ok: true }])
  expect([runScript(repoPath, 'cat a.txt b.txt'), git('status', '--porcelain')]).toEqual(['mine\ntheirs\n', ''])
})

test('a project map that an earlier version has left in a copy is not in the way of an apply', async () => {
  const { host, repoPath, wtPath, git, apply } = await repoOn(shellHost().session, tempDir())
  // $PWD makes the map differ from checkout to checkout, so the last check can tell whose map has
  // survived.
  const leaveMap = `mkdir -p .zolvar; echo map of $PWD > .zolvar/AGENTS.md; echo {} > .zolvar/agents-meta.json`
  const listed = async () => (await previewRemoteWorktree(host, { wtPath })).files.map(({ path }) => path)
  runScript(repoPath, leaveMap)
  // This .gitignore does not name the map, so in the copy the map counts as work and collides with
  // the untracked one in the project.
  runScript(wtPath, `printf '%s\\n' /.gitignore /terminals/ > .zolvar/.gitignore; ${leaveMap}; echo work > a.txt`)
  expect(await apply()).toMatchObject({ code: 'MERGE_FAILED', error: expect.stringContaining('.zolvar/AGENTS.md') })

  // Entering the session again is what mends the copy: from here on the map is no longer listed,
  // and the same apply goes through.
  await ensureRemoteWorktree(host, { repoPath, sessionId: 's' })
  expect(await listed()).toEqual(['a.txt'])
  expect(await apply()).toMatchObject({ code: 'MERGED' })
  expect([await listed(), git('ls-files', '.zolvar'), readFileSync(join(repoPath, 'a.txt'), 'utf8')]).toEqual([
    [],
    '',
    'work\n',
  ])
  expect(readFileSync(join(repoPath, '.zolvar/AGENTS.md'), 'utf8')).toBe(`map of ${repoPath}\n`)
})

test('a turn begins with what the project has got since, unless the copy has work of its own', async () => {
  const { host, repoPath, wtPath, commit, apply } = await repoOn(shellHost().session, tempDir())
  const otherPath = remoteWorktreePath(repoPath, 'other')
  await ensureRemoteWorktree(host, { repoPath, sessionId: 'other' })
  // Lets the script work in the copy, begins a turn and answers with what a.txt and, if there is
  // one, .env then hold. The default script does nothing.
  const begin = async (script = 'true') => {
    runScript(otherPath, script)
    await catchUpWithProject(host, otherPath, 'other')
    return runScript(otherPath, 'cat a.txt .env 2> /dev/null || true')
  }
  runScript(wtPath, 'echo applied > a.txt')
  await apply()
  // The copy is not on the branch of session s, so it must stay as it is; the same call with its
  // own id moves it on.
  await catchUpWithProject(host, otherPath, 's') // a plan that works in the copy of another session
  expect(runScript(otherPath, 'cat a.txt')).toBe('a\n')
  expect(await begin()).toBe('applied\n')
  expect(await previewRemoteWorktree(host, { wtPath: otherPath })).toMatchObject({ files: [] })

  runScript(repoPath, 'echo newer > a.txt')
  commit('the user’s')
  // The project is at newer from here on. An unsaved edit, a commit of its own and a checkout on
  // no branch each have to hold the copy at applied.
  expect(await begin('echo unsaved > b.txt')).toBe('applied\n')
  expect(await begin('git commit -qam own')).toBe('applied\n')
  expect(await begin('git reset -q --hard HEAD^; git checkout -q --detach')).toBe('applied\n')
  expect(await begin('git checkout -q -')).toBe('newer\n')
  // A copy that was set back to an earlier commit by hand stays there, although it has no work of
  // its own.
  expect(await begin('git reset -q --hard HEAD^')).toBe('applied\n')
  await begin('git merge -q --ff-only main')
  runScript(repoPath, 'echo tracked > .env; git add -f .env')
  commit('in the way')
  // The project now tracks .env, which the copy holds as an ignored file. Moving on would
  // overwrite the key, so the copy keeps it and the rest stays as it was.
  expect(await begin('echo key > .env')).toBe('newer\nkey\n')
})

/**
 * Leaves b.txt unmerged in the index and MERGE_HEAD in place, with the user's solution only in the
 * working file. Taking such a merge back would destroy that solution.
 */
const HALF_RESOLVED_MERGE = `git checkout -qb side; echo side > b.txt; git commit -qam side; git checkout -q main
  echo main > b.txt; git commit -qam main; git merge side || true; echo resolved by hand > b.txt`
/**
 * The text becomes part of a printf format between single quotes, so it must hold neither a single
 * quote nor a percent sign. git runs this hook after a merge without conflicts and before its
 * commit.
 */
const hook = (text: string) => `printf '#!/bin/sh\\n${text}' > .git/hooks/pre-merge-commit; chmod +x .git/hooks/*`

async function applyAfter(inMain: string, inCopy = 'echo session > a.txt', sessionId = 's') {
  const { repoPath, wtPath, apply } = await repoOn(shellHost().session, tempDir())
  runScript(repoPath, inMain)
  runScript(wtPath, inCopy)
  // The state is taken after both scripts and just before the apply, so the user's unsaved edits
  // and open merge belong to what has to stay.
  const before = userState(repoPath)
  return { answer: await apply(sessionId), before, after: userState(repoPath) }
}

// Each row holds a name, the expected code, a script for the main checkout, and optionally one for
// the copy and a session id. What a row leaves out falls back to the defaults of applyAfter.
test.for([
  ['a half-resolved merge of the user’s', 'MERGE_IN_PROGRESS', HALF_RESOLVED_MERGE],
  ['a resolved one', 'MERGE_IN_PROGRESS', `${HALF_RESOLVED_MERGE}; git add b.txt`],
  ['a conflict', 'CONFLICT', 'echo main > a.txt; git commit -qam main; echo unsaved > b.txt'],
  ['an edit in the way', 'MERGE_FAILED', 'echo unsaved > a.txt'],
  ['a staged edit', 'MERGE_FAILED', 'echo staged > b.txt; git add b.txt'],
  ['an ignored file in the way', 'MERGE_FAILED', 'echo key > .env', 'echo other > .env; git add -f .env'],
  ['a refusing hook', 'MERGE_FAILED', hook('exit 1')],
  ['a main checkout on no branch', 'DETACHED', 'git checkout -q --detach'],
  ['a copy on no branch', 'WT_DETACHED', '', 'git checkout -q --detach; echo session > a.txt'],
  ['a copy without its link', 'WT_DETACHED', 'echo unsaved > b.txt', 'rm .git'],
  ['the copy of another session', 'WT_DETACHED', '', 'echo session > a.txt', 'other'],
] as [string, string, string, string?, string?][])(
  'an apply that meets %s leaves the main checkout exactly as it was',
  async ([, code, ...story]) => {
    const { answer, before, after } = await applyAfter(...story)
    // Only a conflict names files. In that row both sides have changed a.txt, so it is the single
    // entry.
    expect(answer).toMatchObject({ ok: false, code, files: code === 'CONFLICT' ? [{ code: 'U', path: 'a.txt' }] : [] })
    if (code === 'CONFLICT') expect(answer.error).toMatch(/：a\.txt$/)
    expect(after).toEqual(before)
  },
)

test('a merge that could not be taken back is not called rolled back', async () => {
  // The lock that the hook leaves keeps git from writing the index, so the merge can't be undone.
  // The message must then not contain the words for "rolled back".
  const { answer } = await applyAfter(hook('touch .git/index.lock; exit 1'))
  expect(answer).toMatchObject({ code: 'ROLLBACK_FAILED', error: expect.not.stringContaining('已回滚') })
})

testSsh('old runs are archived and removed; protected runs and sessions stay', async () => {
  await using server = await startSshServer()
  const { host, repoPath, wtPath, git, role } = await repoOnHost(server)
  for (const [age, runId] of ['current', 'elsewhere', 'old', 'new'].entries()) {
    const folder = join((await role(runId, 'A', `echo ${runId} > a.txt`)).path, '..')
    // The run elsewhere keeps its fresh note, as if it were in use from another computer, though
    // its folder is as old as the others.
    if (runId !== 'elsewhere') utimesSync(join(folder, USED_NOTE), 1000, 1000)
    utimesSync(folder, 1000 + age, 1000 + age)
  }
  // Runs are listed from the newest folder time, 1003 for new, down to 1000 for current. keep
  // spares new, the protection spares current and the fresh note spares elsewhere, which leaves
  // old.
  expect(await pruneRunWorktreeRoots(host, { repoPath, keep: 1, protectRunIds: ['current'] })).toEqual({
    ok: true,
    runs: ['new', 'old', 'elsewhere', 'current'],
    removed: ['old'],
    blocked: [],
  })
  // The edit was never committed by the worker, so finding it on the branch shows that it was
  // archived before the copy was removed.
  expect([git('show', 'zolvar/agent-old-A:a.txt'), existsSync(wtPath)]).toEqual(['old', true])
})

test('callers that need the copy of a session at once get one whole copy', async () => {
  const { host, repoPath } = await repoOn(shellHost().session, tempDir())
  for (const sessionId of ['one', 'two', 'three']) {
    const ensure = () => ensureRemoteWorktree(host, { repoPath, sessionId })
    const copies = await Promise.all([ensure(), ensure(), ensure()])
    // One call makes the copy and the other two wait for it. An empty listing then shows that no
    // file is missing from the copy.
    expect(copies.map((copy) => copy.ok && copy.reused)).toEqual([false, true, true])
    expect(await previewRemoteWorktree(host, { wtPath: remoteWorktreePath(repoPath, sessionId) })).toMatchObject({
      ok: true,
      files: [],
    })
  }
})

testSsh('a session moves into its copy, and a new copy makes room among those of idle sessions', async () => {
  await using server = await startSshServer()
  const { host, repoPath, git } = await repoOnHost(server)
  const copyOf = (sessionId: string) => remoteWorktreePath(repoPath, sessionId)
  const others = ['dirty', 'trained', 'serving', 'nightly', 'leased', 'recent', 'elsewhere', 'unnoted']
  for (const sessionId of others) await ensureRemoteWorktree(host, { repoPath, sessionId })
  const noteOf = (sessionId: string) => join(copyOf(sessionId), '..', USED_NOTE)
  // These look idle since 1970. elsewhere keeps its fresh note, so that it is spared for that
  // alone.
  for (const sessionId of ['s', 'dirty', 'trained', 'serving', 'nightly', 'leased', 'recent'])
    utimesSync(noteOf(sessionId), 1000, 1000)
  rmSync(noteOf('unnoted')) // made by an earlier version
  // Stands for a colleague's, closed to us.
  runScript(join(repoPath, '.zolvar/worktrees'), 'mkdir sess-00000000; ln -s /no/such/note sess-00000000/.used')
  runScript(copyOf('dirty'), 'touch new')
  runScript(repoPath, 'printf "%s\\n" "*.pt" node_modules .pytest_cache >> .git/info/exclude')
  // The result of a night, which git ignores, beside packages that would fill the disk.
  const train = 'mkdir -p runs web/node_modules/a; echo weights > runs/best.pt; touch web/node_modules/a/b'
  runScript(copyOf('trained'), train)
  runScript(copyOf('dirty'), 'mkdir node_modules; echo key > .env')
  const bot = spawn('sleep', ['300'], { cwd: copyOf('serving') })
  onTestFinished(() => void bot.kill())
  // No process runs in this copy, but a service of the user starts a script from it, so removing
  // it would break the next start.
  writeFiles(server.home, { '.config/systemd/user/backup.service': `ExecStart=${copyOf('nightly')}/backup.sh` })
  // s holds only folders that can be made again, so they must not keep its copy from being
  // removed.
  runScript(copyOf('s'), 'mkdir -p web/node_modules .pytest_cache; touch web/node_modules/a .pytest_cache/b')
  // The commit is on no branch, so it would be out of reach once the copy is gone; the removal has
  // to put it on the session's branch first.
  runScript(copyOf('s'), 'git checkout -q --detach; echo own > a.txt; git commit -qam own')

  const lines: string[] = []
  let sessions: object[] | null = null
  // The list of sessions reads the variable at each call, so it is null for the first entry and a
  // table for the second. Other methods get false.
  const invokeRpc = vi.fn().mockImplementation(async (method) => method === 'memory.sessions_list' && sessions)
  const session = {
    gateway: { invokeRpc },
    ssh: host,
    listLeasedSessionIds: () => ['leased'],
    log: lines.push.bind(lines),
  }
  const enter = async (sessionId: string, remotePath: string) => {
    const target = { kind: 'ssh', host: 'box', port: 22, username: 'ann', remotePath } as const
    return (await ensureSessionWorktree({ ...session, sessionId, target }))?.remotePath
  }
  // The tests wait for the line instead of reading the log at once, since it may come after enter
  // has returned.
  const logged = (text: string) => waitUntil(() => lines.some((line) => line.includes(text)))

  // The session arrives with the path of another session's copy and still gets a copy of its own
  // beside it, not one inside it.
  expect(await enter('first', copyOf('recent'))).toBe(copyOf('first'))
  expect(invokeRpc).toHaveBeenCalledWith('memory.session_workspace_set', {
    sessionId: 'first',
    workspacePath: `ssh://ann@box${copyOf('first')}`,
  })
  await logged('拿不到会话表')
  // The note of recent is old, so only this entry in the table shows that the session is still in
  // use.
  sessions = [{ id: 'recent', updatedAt: Date.now() }]
  await enter('second', repoPath)
  await logged('4 份有未提交改动')
  const left = ['s', 'first', ...others, 'second'].filter((id) => existsSync(copyOf(id)))
  // Only s is gone. Each of the others has one reason to stay, such as an unsaved file, a running
  // process, a lease or a fresh note.
  expect(left).toEqual(['first', ...others, 'second'])
  // A copy without a note is not taken for idle but gets one now, from which its idle time can be
  // counted.
  expect(existsSync(noteOf('unnoted'))).toBe(true)
  // The weights stay while the packages beside them are cleared, which leaves web empty. The copy
  // with unsaved work keeps even its packages.
  expect(runScript(copyOf('trained'), 'ls runs web')).toBe('runs:\nbest.pt\n\nweb:\n')
  expect(existsSync(join(copyOf('dirty'), 'node_modules'))).toBe(true)
  expect(git('show', `${remoteWorktreeBranch('s')}:a.txt`)).toBe('own')

  runScript(repoPath, 'mkdir sub')
  // A folder without git, a missing one, a repository without commits and a folder inside a
  // repository are each used as they are, and the log gives the reason in the same order.
  for (const plain of [tempDir(), '/no/such/folder', gitRepo(null).root, join(repoPath, 'sub')])
    expect(await enter('third', plain)).toBe(plain)
  expect(lines.slice(-4).map((line) => /沿用原目录|没有任何提交|顶层目录/.exec(line)?.[0])).toEqual([
    '沿用原目录',
    '沿用原目录',
    '没有任何提交',
    '顶层目录',
  ])

  // With a week as the last argument, the row at 0 is just within the limit and the one a
  // millisecond older is out. The blank id adds no key.
  const week = 7 * 86_400_000
  const rows = [0, -1].map((updatedAt) => ({ id: `at ${updatedAt}`, updatedAt }))
  expect(sessionKeysToKeep(rows, [' '], week)).toEqual([remoteWorktreeKey('at 0')])
})
