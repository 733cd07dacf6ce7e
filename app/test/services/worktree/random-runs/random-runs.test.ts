// WORKTREE_SEEDS=1-500 and WORKTREE_SSH_SEEDS=1-100 play other stories than the few that run with every test.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { remoteWorktreeKey } from '../../../../src/services/worktree/layout.ts'
import { applyRunWorktreeChanges } from '../../../../src/services/worktree/local/apply-back.ts'
import { restoreApplyBackup } from '../../../../src/services/worktree/local/apply-backup.ts'
import { enforceWorktreeCleanupPolicy, sweepRunArtifacts } from '../../../../src/services/worktree/local/retention.ts'
import { cleanupRunWorktrees } from '../../../../src/services/worktree/local/run-cleanup.ts'
import { createAgentWorktree } from '../../../../src/services/worktree/local/run-worktrees.ts'
import {
  archiveRunWorktrees,
  ensureRunWorktree,
  mergeRunWorktrees,
  pruneRunWorktreeRoots,
} from '../../../../src/services/worktree/remote/remote-run-worktree.ts'
import {
  ensureRemoteWorktree,
  pruneRemoteWorktrees,
  remoteWorktreeBranch,
  remoteWorktreePath,
} from '../../../../src/services/worktree/remote/remote-worktree.ts'
import { applyRemoteWorktree } from '../../../../src/services/worktree/remote/remote-worktree-apply.ts'
import { runScript } from '../../../fixtures/files/git-repo.ts'
import { tempDir } from '../../../fixtures/files/temp-dir.ts'
import { seedsOf } from '../../../fixtures/seeds.ts'
import { LOGIN_SHELLS, startSshServer, testSsh } from '../../../fixtures/ssh/ssh-server.ts'
import { connectHost } from '../worktree-steps.ts'
import { copiesOf, userFiles, userState, watchWork, workIn } from './judge.ts'
import { createStoryteller } from './story.ts'

/**
 * stopAndResume compares with a literal of two empty maps, and killed-program.ts names A and B by
 * itself, so a third role has to be added in both places as well.
 */
const ROLES = ['A', 'B']
const runId = 'run-1'
/** The session may have put its copy on a branch of its own making. */
const MERGE_TARGETS = 'zolvar/agent-|own-'

/** Every other workspace is reached through a link. */
function beginStory(seed: number) {
  // The shell commands and the test's own choices draw from one seeded pick, so an added or moved
  // draw changes the rest of the story that a seed tells.
  const story = createStoryteller(seed)
  const folder = tempDir()
  mkdirSync(join(folder, 'real'))
  symlinkSync('real', join(folder, 'linked'))
  const root = join(folder, seed % 2 ? 'real' : 'linked')
  runScript(root, story.setUp)
  const copyOf = (roleId: string) => join(root, '.zolvar/worktrees', runId, roleId)

  // The work is noted before the step and looked for after it. A step that throws ends here
  // without the search, so one that may fail has to catch its own error.
  async function losesNothing<T>(what: string, step: () => T | Promise<T>): Promise<T> {
    const listLost = watchWork(root)
    const result = await step()
    expect(listLost(), `lost by ${what}`).toEqual([])
    return result
  }

  return {
    ...story,
    root,
    copyOf,
    losesNothing,
    // What matches freeBranches, a pattern for grep -E, is left out of the comparison of refs.
    // When it is not given, the default of userState applies, which lets refs with zolvar/agent-
    // change.
    async leavesUserAlone<T>(what: string, step: () => Promise<T>, freeBranches?: string): Promise<T> {
      const before = userState(root, freeBranches)
      const result = await losesNothing(what, step)
      expect(userState(root, freeBranches), `the main checkout after ${what}`).toEqual(before)
      return result
    },
    work() {
      // In a linked worktree .git is a file. In a copy that has lost it, git would search the
      // folders above and find the main repository, so the worker's commands would change the
      // user's checkout.
      for (const copy of copiesOf(root)) runScript(copy, `[ -f .git ] || exit 0\n${story.worker()}`)
      runScript(root, story.user())
    },
  }
}

type Story = ReturnType<typeof beginStory>

/** A stop is a pause. */
async function stopAndResume(story: Story, stop: () => Promise<{ ok: boolean }>, start: () => Promise<unknown>) {
  const work = () => ROLES.map((roleId) => workIn(story.copyOf(roleId)))
  const before = work()
  expect(await story.leavesUserAlone('a stop', stop)).toMatchObject({ ok: true })
  // filesIn answers with an empty map for a folder that does not exist, so this holds once both
  // copies are gone.
  expect(work()).toEqual([{}, {}])
  await story.leavesUserAlone('a resume', start)
  expect(work()).toEqual(before)
}

async function applyAndRestore(story: Story) {
  const { root, choose } = story
  const before = userFiles(root)
  const options = { forceConflict: true, allowOverwriteMainDirty: choose(3) > 0 }
  const answer = await story.losesNothing('an apply', () => applyRunWorktreeChanges(root, runId, options))
  const offered = ROLES.map((roleId) => userFiles(story.copyOf(roleId)))
  const applied = userFiles(root)
  const written = new Set(answer.appliedChanges?.map(({ repoPath }) => repoPath))
  // A written path has to hold what one of the roles has there, where undefined stands for a
  // deletion; any other path has to be as before. If a.txt is written and only A has deleted it,
  // its absence and B's content both pass.
  for (const path of new Set([...Object.keys(before), ...Object.keys(applied)]))
    expect(written.has(path) ? offered.map((files) => files[path]) : [before[path]], path).toContainEqual(applied[path])
  if (!answer.backupDir) return

  const editsMeanwhile = choose(2) > 0
  if (editsMeanwhile) runScript(root, story.user())
  const restored = await story.losesNothing('a restore', () => restoreApplyBackup(root, answer.backupDir))
  // After edits in between, only the loss of work is checked, because the files can no longer be
  // expected to equal those before the apply.
  if (!editsMeanwhile) expect([restored.errors, userFiles(root)]).toEqual([[], before])
}

async function killInTheMiddle({ root, choose, pick }: Story) {
  const args = [join(import.meta.dirname, 'killed-program.ts'), pick(['apply', 'stop', 'stop']), root, runId]
  // detached makes the child the leader of a process group of its own, so that the kill with the
  // negative pid also reaches the commands it has started in that group.
  const program = spawn(process.execPath, args, { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
  // Listening has to begin before the first wait, or an early end would go unnoticed and the test
  // would hang.
  const ended = once(program, 'close')
  await once(program.stdout, 'data')
  // The program gets 0 to 599 ms after its first output. If it ends sooner, the race gives false
  // and no signal goes to a group that no longer exists.
  if (await Promise.race([sleep(choose(600), true), ended.then(() => false)])) process.kill(-program.pid!, 'SIGKILL')
  await ended
}

test.for(seedsOf(process.env.WORKTREE_SEEDS ?? '1-2'))(
  'no stop, apply, restore, kill or clean-up loses work on this machine: story %i',
  async (seed) => {
    const story = beginStory(seed)
    const { root } = story
    const start = () => Promise.all(ROLES.map((roleId) => createAgentWorktree(root, { runId, roleId })))
    await start()
    story.work()
    expect((await story.leavesUserAlone('a sweep', () => sweepRunArtifacts(root))).removedRuns).toEqual([])
    await stopAndResume(story, () => cleanupRunWorktrees(root, runId), start)
    story.work()
    await applyAndRestore(story)

    story.work()
    await story.losesNothing('a kill', () => killInTheMiddle(story))
    // Accidents happen outside the checks, so what an accident itself destroys is not charged to
    // the step that follows.
    for (const copy of copiesOf(root))
      if (story.choose(2)) runScript(copy, `[ -f .git ] || exit 0\n${story.accident()}`)
    await story.leavesUserAlone('a sweep after accidents', () => sweepRunArtifacts(root))
    if (story.choose(2)) await story.leavesUserAlone('a resume after accidents', () => start().catch(() => {}))
    // 1e-12 GB is about a thousandth of a byte, so any copy with content is over the limit.
    await story.leavesUserAlone('retention', () => enforceWorktreeCleanupPolicy(root, { maxSizeGb: 1e-12 }))
  },
)

testSsh.for(seedsOf(process.env.WORKTREE_SSH_SEEDS ?? '1'))(
  'no stop, merge, apply, cut connection or clean-up loses work on a host: story %i',
  async (seed) => {
    await using server = await startSshServer({ loginShell: LOGIN_SHELLS[seed % LOGIN_SHELLS.length] })
    let host = await connectHost(server)
    const story = beginStory(seed)
    const repoPath = story.root

    const elsewhere = { repoPath, sessionId: 'elsewhere' }
    const keepKeys = [remoteWorktreeKey(elsewhere.sessionId)]
    /** Meanwhile another computer opens the project, and clears away what it takes for old. */
    async function besideAnother<T>(step: () => Promise<T>): Promise<T> {
      const other = await connectHost(server)
      const inUse = copiesOf(repoPath)
      const [result] = await Promise.all([
        step(),
        ensureRemoteWorktree(other, elsewhere).then(() =>
          pruneRemoteWorktrees(other, { repoPath, keepKeys, idleDays: 7 }),
        ),
        pruneRunWorktreeRoots(other, { repoPath, keep: 0 }),
      ])
      // Only paths with /sess- have to survive, since the step may be a stop, which takes the run
      // copies away. keepKeys names just the other session, so the copy of s must be spared for
      // another reason.
      expect(inUse.filter((copy) => copy.includes('/sess-') && !existsSync(copy))).toEqual([])
      return result
    }
    const run = { repoPath, runId }
    const session = { repoPath, sessionId: 's' }
    const wtPath = remoteWorktreePath(repoPath, 's')
    const start = () => Promise.all(ROLES.map((roleId) => ensureRunWorktree(host, { ...run, roleId })))
    const stop = () => archiveRunWorktrees(host, run)
    const merge = () => mergeRunWorktrees(host, { ...run, sessionWtPath: wtPath })
    const apply = () => applyRemoteWorktree(host, { wtPath, branch: remoteWorktreeBranch('s'), message: 'apply' })

    expect(await ensureRemoteWorktree(host, session)).toMatchObject({ ok: true })
    await start()
    story.work()
    await besideAnother(() => stopAndResume(story, stop, start))
    await story.leavesUserAlone('the merge of the roles', () => besideAnother(merge), MERGE_TARGETS)
    const before = userState(repoPath)
    if (!(await story.losesNothing('an apply', () => besideAnother(apply))).ok)
      expect(userState(repoPath)).toEqual(before)

    await start()
    story.work()
    await story.losesNothing('a cut connection', async () => {
      // The catch is attached at once, so that the rejection of a cut step is handled while the
      // race is still waiting.
      const step = story
        .pick<() => Promise<unknown>>([stop, merge, apply])()
        .catch(() => {})
      await Promise.race([step, sleep(story.choose(800))])
      server.dropConnections()
      await step
    })
    // start, stop, merge and apply read host when they are called, so this assignment moves them
    // to the new connection.
    host = await connectHost(server)
    for (const copy of copiesOf(repoPath))
      if (story.choose(2)) runScript(copy, `[ -f .git ] || exit 0\n${story.accident()}`)
    await story.leavesUserAlone('a merge after accidents', merge, MERGE_TARGETS)
    await story.leavesUserAlone('the prune of runs', () =>
      pruneRunWorktreeRoots(host, { repoPath, keep: 0, idleDays: 0 }),
    )
    await story.leavesUserAlone('the prune of sessions', () =>
      pruneRemoteWorktrees(host, { repoPath, keepKeys: [], idleDays: 0 }),
    )
  },
)
