// UNDO_SEEDS=1-1000 and UNDO_SSH_SEEDS=1-50 play other stories than the few that run with every test.
import { spawn, spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, realpathSync } from 'node:fs'
import { join, relative } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { codeOf, fieldsOf } from '../../../../src/foundation/base/unknown-value.ts'
import { buildSshUri } from '../../../../src/foundation/workspace/target.ts'
import { createLocalGateway, type LocalGateway } from '../../../../src/gateway/local-gateway.ts'
import { invokeByName } from '../../../../src/gateway/methods.ts'
import { runScript } from '../../../fixtures/files/git-repo.ts'
import { lookAtFolder } from '../../../fixtures/files/look-at-folder.ts'
import { tempDir, tempHome } from '../../../fixtures/files/temp-dir.ts'
import { seedsOf } from '../../../fixtures/seeds.ts'
import { startSshGateway } from '../../../fixtures/ssh/ssh-gateway.ts'
import { LOGIN_SHELLS, pathWithBusybox, startSshServer, testSsh } from '../../../fixtures/ssh/ssh-server.ts'
import {
  followLines,
  judge,
  judgeWayBack,
  type LineAt,
  linesAtPath,
  type Outcome,
  stagedUnasked,
  takeMoment,
} from './judge.ts'
import { type Act, makeUpStory, type Step } from './story.ts'

/**
 * Gives the gateway together with the name the workspace goes by there: the plain path for a local
 * program, an SSH URI for one that works on a host.
 */
type StartProgram = (userDataPath: string, root: string) => Promise<{ gateway: LocalGateway; workspace: string }>

/**
 * Whatever stops the read, be it a missing file, a folder or a dangling link, counts as empty, so
 * appending to such a path sends just the new line.
 */
function readOrNothing(path: string): Buffer {
  try {
    return readFileSync(path)
  } catch {
    return Buffer.alloc(0)
  }
}

/**
 * Both sides are resolved because the root may itself sit behind a link; otherwise the relative
 * path would climb out of it. With `to-a` linked to `a.txt`, a write to `to-a` is booked under
 * `a.txt`.
 */
function behindLink(root: string, path: string): string {
  try {
    return relative(realpathSync(root), realpathSync(join(root, path)))
  } catch {
    return path // not there yet
  }
}

/** What a harmless act adds, and where. */
function linesOf({ step }: Act): LineAt[] {
  // Takes the first mark and the first quoted target of a redirect after it: `echo '<user-12>' >>
  // 'a.txt'` gives line `<user-12>` and path `a.txt`. A tool's write has no command and gives two
  // empty strings.
  const [, line = '', path = ''] = ('command' in step && /(<\w+-\w+>).*?>>? '([^']+)'/.exec(step.command)) || []
  return [{ line, path }]
}

/** With two programs the other conversation runs in the second, as from another machine on the same host. */
async function play(seed: number, startProgram: StartProgram, programs: 1 | 2 = 1) {
  const story = makeUpStory(seed)
  const home = tempHome()
  const root = join(tempDir(), 'ws')
  mkdirSync(root)
  runScript(root, story.setUp)

  // Reopening with the same data folder is how a restarted program gets at the record of the
  // earlier one, while `second` keeps its data apart.
  async function open(data = 'data') {
    const { gateway, workspace } = await startProgram(join(home, data), root)
    gateway.setPermissions({ sandboxMode: 'danger-full-access' })
    for (const sessionId of ['turn', 'other']) gateway.setSessionWorkspaceContext(sessionId, workspace)
    const call = (method: string, params = {}, sessionId = 'turn') => {
      // Both conversations use the turn id `t`, so only the session id tells them apart. `params`
      // is spread last and can override any of these.
      const ids = { sessionId, turnId: 't', undoSessionId: sessionId, undoTurnId: 't', runWorkspaceRoot: workspace }
      return invokeByName(gateway, method, { ...ids, ...params })
    }
    return { call, workspace, flush: () => gateway.turnUndo.flush() }
  }
  let program = await open()
  const second = programs === 2 && story.company ? await open('second') : null
  // Looks up `program` at the time of each call, so after a restart the same function reaches the
  // reopened one.
  const callFor = (who: string) => (who === 'other' && second ? second : program).call

  const byCommands = new Set<string>()
  // Holds promises, one for each step of the turn and in its order, because `take` pushes before
  // it first awaits. `goesBackTo` can therefore be used as an index here.
  const checkpoints: unknown[] = []
  /** Like a model, the turn goes on after a step that has failed. Answers whether this one has. */
  async function take(step: Step, who = 'turn'): Promise<boolean> {
    // The user works outside the program: nothing is captured, and the story gives the user shell
    // commands only.
    if (who === 'user') return runAsUser('command' in step ? step.command : '')
    const call = callFor(who)
    // The step is sent without waiting for the capture, which has only been asked for first. A
    // failed capture resolves to undefined and so offers no batch to go back to.
    const checkpoint = call('undo.capture_batch', { fullSnapshot: 'command' in step }, who).catch(() => {})
    if (who === 'turn') checkpoints.push(checkpoint)
    let isDone = true
    if ('command' in step) {
      // In company a difference could be anybody's work, so nothing is watched there; only the
      // judge of a lone turn reads `byCommands`.
      const watch = (): Record<string, string> => (story.company ? {} : lookAtFolder(root))
      const before = watch()
      const { code } = (await call('host.exec', { command: step.command, cwd: root }, who)) as { code: number }
      isDone = code === 0
      const after = watch()
      byCommands.add('')
      // Going through the keys of both looks also catches files that were created or removed,
      // which are undefined on one side.
      for (const path in { ...before, ...after }) if (before[path] !== after[path]) byCommands.add(path)
    } else {
      const filePath = join(root, step.write)
      const bytes = Buffer.concat([step.append ? readOrNothing(filePath) : Buffer.alloc(0), Buffer.from(step.line)])
      // Text cannot be relied on to carry a NUL byte, so `nul.txt` with a line appended goes over
      // as base64.
      const content = bytes.includes(0)
        ? { data: bytes.toString('base64'), encoding: 'base64' }
        : { data: String(bytes) }
      const write = () => call('fs.write_file', { filePath, ...content }, who)
      // A file that it has not seen is replaced only by the second attempt.
      const writeKnowingly = (error: unknown) => (codeOf(error) === 'FILE_NOT_SEEN' ? write() : Promise.reject(error))
      // The order of the two catches matters: the first retries an unseen file, the second turns
      // any other error, or a failed retry, into an undone step.
      await write()
        .catch(writeKnowingly)
        .catch(() => {
          isDone = false
        })
    }
    // The capture has to settle before the step counts as over, or it could still be running when
    // the next one begins.
    await checkpoint
    return isDone
  }
  const runAsUser = (script: string) =>
    new Promise<boolean>((resolve) => {
      spawn('bash', ['--norc', '-c', script], { cwd: root, stdio: 'ignore' }).once('exit', (code) =>
        resolve(code === 0),
      )
    })
  /** Answers the lines that were surely written. */
  async function act(acts: readonly Act[]): Promise<LineAt[]> {
    const done = await Promise.all(acts.map(({ step, who }) => take(step, who)))
    // A failed act may have written its line or not, so nobody is held to account for it.
    return acts.flatMap((one, i) => (done[i] && one.isHarmless ? linesOf(one) : []))
  }

  const start = takeMoment(root)
  const conversations = story.company ? ['turn', 'other'] : ['turn']
  for (const who of conversations) await callFor(who)('undo.turn_begin', { workspaceRoot: program.workspace }, who)
  // Null for a turn that is alone, which makes `goOn` below a no-op and leads to the plain judge
  // at the end.
  const lines = story.company && followLines(root)
  let beforeStep: Record<string, string> = {}
  for (const [i, step] of story.turn.entries()) {
    if (i === story.goesBackTo) beforeStep = lookAtFolder(root)
    const { acts = [], atOnce = false } = story.company?.[i] ?? {}
    const ofTurn: Act = { who: 'turn', step, isHarmless: false }
    // With two acts, `atOnce` makes one group of three that runs in parallel; otherwise there are
    // three groups of one, the turn's step first.
    for (const some of atOnce ? [[ofTurn, ...acts]] : [[ofTurn], ...acts.map((one) => [one])]) {
      const added = await act(some)
      const commands = some.flatMap(({ step, isHarmless }) => ('command' in step && !isHarmless ? [step.command] : []))
      const writes = some.flatMap(({ who, step }) =>
        'write' in step ? [{ who, path: behindLink(root, step.write) }] : [],
      )
      lines?.goOn(
        writes,
        commands,
        added,
        some.every(({ who }) => who === 'turn'),
      )
    }
  }
  if (!story.isKilled) for (const who of conversations) await callFor(who)('undo.turn_finalize', {}, who)
  const end = takeMoment(root)
  if (story.later) spawnSync('bash', ['--norc', '-c', story.later], { cwd: root })
  // Without later work this is the very same moment as `end`.
  let later = story.later ? takeMoment(root) : end
  if (story.isKilled || story.restarts) {
    await program.flush()
    program = await open()
    // A killed turn is closed here for the first time; after a plain restart this is a second
    // finalize.
    for (const who of conversations) await callFor(who)('undo.turn_finalize', {}, who)
  }
  const { setUp: _, ...told } = story
  const { batchId } = fieldsOf(story.goesBackTo === null ? null : await checkpoints[story.goesBackTo])
  const wayBack = batchId ? ((await program.call('undo.rollback_batch', { batchId })) as Outcome) : null
  if (wayBack) {
    const found = later
    // `found` keeps the state just before going back, and `later` moves on to the state after it,
    // against which the full undo below is judged.
    later = takeMoment(root)
    const faults = judgeWayBack({
      files: [beforeStep, end.files, found.files, later.files],
      keptByGit: found.keptByGit,
      outcome: wayBack,
      isTurnAlone: !story.company,
      hasCommands: story.turn.some((step) => 'command' in step),
    })
    expect(faults, JSON.stringify({ ...told, wayBack })).toEqual([])
  }
  // Commits of the turn itself stay where others follow them, and are then taken back by the user's next one.
  const commits = story.turn.some(
    (step) => 'command' in step && /git (?!add|mv|rm|clean|clone|init)/.test(step.command),
  )
  // A function, because the index must be looked at after the undo. `git add -A; git commit -qm
  // turn` counts as committing, since the pattern passes over the first `git` and matches the
  // second.
  const judgeIndex = () => (commits ? [] : stagedUnasked(start, later, takeMoment(root)))
  if (lines) {
    const takeBack = async (who: string) => ({
      who,
      outcome: (await callFor(who)('undo.rollback', {}, who)) as Outcome,
    })
    // What a tool writes over while the turn is taken back is in the record of that tool's conversation.
    const overwritten = story.meanwhile.flatMap(({ step }) =>
      'write' in step ? [step.write, behindLink(root, step.write)] : [],
    )
    // The undo races with what the others do meanwhile. The other conversation is taken back only
    // after both are through.
    const [outcome, added] = await Promise.all([takeBack('turn'), act(story.meanwhile)])
    const outcomes = story.undoesOther ? [outcome, await takeBack('other')] : [outcome]
    if (wayBack) outcomes.push({ who: 'turn', outcome: wayBack })
    const forgiven = story.undoesOther
      ? []
      : [
          ...overwritten.flatMap((path) => linesAtPath([start, end, later], path)),
          ...added.flatMap(({ line, path }) => (overwritten.includes(path) ? line : [])),
        ]
    const byOthers = [...(story.company ?? []).flatMap(({ acts }) => acts), { step: { command: story.later } }]
    const othersCommit = byOthers.some(({ step }) => 'command' in step && /git (commit|stash)/.test(step.command))
    const after = takeMoment(root)
    const faults = [
      ...lines.judge({ start, before: later, after, outcomes, forgiven, added, othersCommit }),
      ...judgeIndex(),
    ]
    expect(faults, JSON.stringify({ ...told, outcomes })).toEqual([])
    return
  }
  // Only a lone turn gets here. Having gone back a step counts as later work too.
  const outcome = (await program.call('undo.rollback')) as Outcome
  const faults = [
    ...judge({
      moments: [start, end, later, takeMoment(root)],
      outcome,
      byCommands,
      isKilled: story.isKilled,
      hasLaterWork: Boolean(story.later || wayBack),
    }),
    ...judgeIndex(),
  ]
  expect(faults, JSON.stringify({ ...told, outcome })).toEqual([])
}

/** Each number above 9 stands for a fault that it has found. */
const SEEDS = '1-9,405,442,806,1022,7244,20225,20430,30003,30049,74858,502025,920022,2101161,2400220'

test.for(seedsOf(process.env['UNDO_SEEDS'] ?? SEEDS))('a random turn is taken back: seed %i', (seed) =>
  play(seed, async (userDataPath, root) => {
    const gateway = createLocalGateway({ userDataPath, readableDir: join(userDataPath, 'readable'), log: () => {} })
    onTestFinished(() => gateway.turnUndo.flush())
    return { gateway, workspace: root }
  }),
)

for (const seed of seedsOf(process.env['UNDO_SSH_SEEDS'] ?? '13-14,117'))
  testSsh(`a random turn on an SSH host is taken back: seed ${seed}`, async () => {
    // Every third seed gets the busybox path: of the default ones 117 does, 13 and 14 do not.
    const path = seed % 3 ? undefined : pathWithBusybox()
    await using server = await startSshServer({ loginShell: LOGIN_SHELLS[seed % LOGIN_SHELLS.length], path })
    const start: StartProgram = async (userDataPath, root) => {
      const { gateway, target } = await startSshGateway(server, userDataPath, root)
      return { gateway, workspace: buildSshUri(target) }
    }
    // Even seeds ask for two programs, though the second is opened only if the story has company.
    await play(seed, start, seed % 2 ? 1 : 2)
  })
