// UNDO_SEEDS=1-1000 and UNDO_SSH_SEEDS=1-50 play other stories than the few that run with every test.
import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { buildSshUri } from '../../../../src/foundation/workspace/target.ts'
import { createLocalGateway, type LocalGateway } from '../../../../src/gateway/local-gateway.ts'
import { invokeByName } from '../../../../src/gateway/methods.ts'
import { runScript } from '../../../fixtures/files/git-repo.ts'
import { lookAtFolder } from '../../../fixtures/files/look-at-folder.ts'
import { tempDir, tempHome } from '../../../fixtures/files/temp-dir.ts'
import { seedsOf } from '../../../fixtures/seeds.ts'
import { startSshGateway } from '../../../fixtures/ssh/ssh-gateway.ts'
import { LOGIN_SHELLS, startSshServer, testSsh } from '../../../fixtures/ssh/ssh-server.ts'
import { judge, type Outcome, takeMoment } from './judge.ts'
import { makeUpStory, type Step } from './story.ts'

type StartProgram = (userDataPath: string, root: string) => Promise<{ gateway: LocalGateway; workspace: string }>

function readOrNothing(path: string): Buffer {
  try {
    return readFileSync(path)
  } catch {
    return Buffer.alloc(0)
  }
}

async function play(seed: number, startProgram: StartProgram) {
  const story = makeUpStory(seed)
  const userDataPath = join(tempHome(), 'data')
  const root = join(tempDir(), 'ws')
  mkdirSync(root)
  runScript(root, story.setUp)

  async function open() {
    const { gateway, workspace } = await startProgram(userDataPath, root)
    gateway.setPermissions({ sandboxMode: 'danger-full-access' })
    gateway.setSessionWorkspaceContext('s', workspace)
    const ids = { sessionId: 's', turnId: 't', undoSessionId: 's', undoTurnId: 't', runWorkspaceRoot: workspace }
    const call = (method: string, params = {}) => invokeByName(gateway, method, { ...ids, ...params })
    return { call, workspace, flush: () => gateway.turnUndo.flush() }
  }
  let program = await open()

  const byCommands = new Set<string>()
  /** Like a model, the turn goes on after a step that has failed. */
  async function take(step: Step) {
    const checkpoint = program.call('undo.capture_batch', { fullSnapshot: 'command' in step }).catch(() => {})
    if ('command' in step) {
      const before = lookAtFolder(root)
      await program.call('host.exec', { command: step.command, cwd: root })
      const after = lookAtFolder(root)
      byCommands.add('')
      for (const path in { ...before, ...after }) if (before[path] !== after[path]) byCommands.add(path)
    } else {
      const filePath = join(root, step.write)
      const bytes = Buffer.concat([step.append ? readOrNothing(filePath) : Buffer.alloc(0), Buffer.from(step.line)])
      const content = bytes.includes(0)
        ? { data: bytes.toString('base64'), encoding: 'base64' }
        : { data: String(bytes) }
      await program.call('fs.write_file', { filePath, ...content }).catch(() => {})
    }
    await checkpoint
  }

  const start = takeMoment(root)
  await program.call('undo.turn_begin', { workspaceRoot: program.workspace })
  for (const step of story.turn) await take(step)
  if (!story.isKilled) await program.call('undo.turn_finalize')
  const end = takeMoment(root)
  if (story.later) spawnSync('bash', ['-c', story.later], { cwd: root })
  const later = story.later ? takeMoment(root) : end
  if (story.isKilled || story.restarts) {
    await program.flush()
    program = await open()
    await program.call('undo.turn_finalize')
  }
  const outcome = (await program.call('undo.rollback')) as Outcome
  const faults = judge({
    moments: [start, end, later, takeMoment(root)],
    outcome,
    byCommands,
    isKilled: story.isKilled,
    hasLaterWork: Boolean(story.later),
  })
  const { setUp: _, ...told } = story
  expect(faults, JSON.stringify({ ...told, outcome })).toEqual([])
}

test.for(seedsOf(process.env['UNDO_SEEDS'] ?? '1-10,405,442,806'))('a random turn is taken back: seed %i', (seed) =>
  play(seed, async (userDataPath, root) => {
    const gateway = createLocalGateway({ userDataPath, readableDir: join(userDataPath, 'readable'), log: () => {} })
    onTestFinished(() => gateway.turnUndo.flush())
    return { gateway, workspace: root }
  }),
)

for (const seed of seedsOf(process.env['UNDO_SSH_SEEDS'] ?? '13-14'))
  testSsh(`a random turn on an SSH host is taken back: seed ${seed}`, async () => {
    await using server = await startSshServer({ loginShell: LOGIN_SHELLS[seed % LOGIN_SHELLS.length] })
    await play(seed, async (userDataPath, root) => {
      const { gateway, target } = await startSshGateway(server, userDataPath, root)
      return { gateway, workspace: buildSshUri(target) }
    })
  })
