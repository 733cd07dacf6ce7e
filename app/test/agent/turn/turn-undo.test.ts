/*
 * Runs whole agent turns on real git folders and checks that a rollback brings back every file,
 * the index and the branch. `runTurn` plays scripted tool calls through the loop while it records
 * checkpoints, and `rollBack` is then called on a second gateway that shares nothing with the
 * first but the data folder. The state is photographed before the turn and compared afterwards.
 * Local folders, hosts reached over SSH and repositories in awkward states go through the same
 * steps.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { isMutatingAgentTool } from '../../../src/agent/catalog/tool-names.ts'
import { runAgentLoop } from '../../../src/agent/run/loop-runner.ts'
import { createMainToolBridge } from '../../../src/agent/tool-calls/tool-bridge-main.ts'
import { buildSshUri } from '../../../src/foundation/workspace/target.ts'
import { createLocalGateway, type LocalGateway } from '../../../src/gateway/local-gateway.ts'
import { invokeByName } from '../../../src/gateway/methods.ts'
import { SHELL_UNCOVERED_WARNING } from '../../../src/services/undo/rollback-report.ts'
import { type ScriptedCall, startModelService } from '../../fixtures/agent/model-service.ts'
import { startRealCore } from '../../fixtures/agent/real-core.ts'
import { toolServices } from '../../fixtures/agent/turn-services.ts'
import { runScript } from '../../fixtures/files/git-repo.ts'
import { lookAtFolder } from '../../fixtures/files/look-at-folder.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { startSshGateway } from '../../fixtures/ssh/ssh-gateway.ts'
import { pathWithBusybox, startSshServer, testSsh } from '../../fixtures/ssh/ssh-server.ts'

let core: Awaited<ReturnType<typeof startRealCore>>
beforeAll(async () => {
  core = await startRealCore()
  // The core has to know its data folder before any turn uses it, and all tests here share this
  // one core.
  await core.bridge.invoke('core.configure', { data_dir: core.dataDir })
})
afterAll(() => core.stop())

const call = (name: string, args: object): ScriptedCall => ({ name, args })
const write = (filePath: string, content: string) => call('fs_write_file', { filePath, content })
const run = (command: string) => call('host_exec', { command })

/** A turn as the window drives it: with a record of its own, and a checkpoint that nobody waits for. */
async function runTurn(gateway: LocalGateway, workspacePath: string, batches: ScriptedCall[][]) {
  const ids = { sessionId: 's', turnId: 't' }
  const undo = (method: string, params = {}) =>
    invokeByName(gateway, `undo.${method}`, { ...ids, runWorkspaceRoot: workspacePath, ...params })
  const { executeAgentTool } = createMainToolBridge(toolServices(gateway))
  // Each batch becomes one answer of the model, and the closing text 'done' ends the loop.
  await using service = await startModelService([...batches.map((toolCalls) => ({ toolCalls })), { text: 'done' }])
  const failures: unknown[] = []
  const checkpoints: Promise<unknown>[] = []
  // The record must be open before the first tool runs, or there would be no earlier state to
  // return to.
  expect(await undo('turn_begin', { workspaceRoot: workspacePath })).toMatchObject({ ok: true })
  await runAgentLoop({
    coreBridge: core.bridge,
    llm: { baseUrl: service.baseUrl, apiKey: 'key' },
    sessionId: 's',
    startParams: { model: 'm', messages: [{ role: 'user', content: 'go' }], maxToolCalls: 50, maxRounds: 20 },
    log: () => {},
    // A batch that changes nothing is not announced to the undo record.
    beginToolBatch: (hasChanges) => void (hasChanges && gateway.turnUndo.beginToolBatch(ids)),
    onPhase(...[phase, data]) {
      if (phase !== 'delegate_start' || !data.delegates.some(({ name }) => isMutatingAgentTool(name))) return
      // A command does not say which files it will touch, so a batch with one needs a snapshot of
      // everything. A file tool names its path.
      const fullSnapshot = data.delegates.some(({ name }) => name === 'host_exec')
      // It fails while a known path is no file, and the whole turn can be taken back all the same.
      checkpoints.push(undo('capture_batch', { fullSnapshot }).catch(() => {}))
    },
    async delegateTool(name, args) {
      // Kept as a function because the same call may have to run twice. Its turn id must be the
      // one that the record was opened with.
      const execute = () => executeAgentTool(name, args, { sessionId: 's', workspacePath, undoTurnId: 't' })
      const first = await execute()
      // A file that it has not seen is replaced only by the second attempt.
      const result = (first as { errorCode?: string }).errorCode === 'FILE_NOT_SEEN' ? await execute() : first
      const { error, exitCode } = result as { error?: string; exitCode?: number }
      // Failures are collected and compared after the loop, so a broken step in the script shows
      // up with its arguments instead of as a puzzling rollback.
      if (error || exitCode) failures.push([name, args, result])
      return result
    },
  })
  expect(failures).toEqual([])
  // The turn does not wait for its checkpoints, but they must be settled before the record is
  // finalized. The flush then finishes the writing, since the next gateway reads the same data
  // folder.
  await Promise.all(checkpoints)
  await undo('turn_finalize')
  await gateway.turnUndo.flush()
}

interface Rollback {
  ok: boolean
  notice: string
  warning: string
}
/** Nobody can prove that what commands have made is the turn's own, and the commit that had it is gone. */
const SET_ASIDE = expect.stringMatching(/^这些内容无法确认只是本轮的改动，没有删除，已移到 .*out\/o/)

/** After a restart, for which the first gateway's memory is gone. */
const rollBack = (gateway: LocalGateway, runWorkspaceRoot: string) =>
  gateway.invokeRpc('undo.rollback', { sessionId: 's', turnId: 't', runWorkspaceRoot }) as Promise<Rollback>

/** Files as people have them, and work that the user has begun: staged, staged in part, and not at all. */
function makeProject(root: string, start = 'git init -q -b main') {
  mkdirSync(root, { recursive: true })
  // The first lines hold what is easily damaged: CRLF endings, binary bytes, an executable bit, a
  // link, and names with quotes, a line break or Chinese characters. What follows the commit is
  // the user's own. part.txt has '1' in the index and '2' added only on disk, and .env and
  // node_modules are ignored by git, so git alone could not restore them.
  runScript(
    root,
    `${start}
     printf 'one\\r\\ntwo\\r\\n' > edited.txt; echo gone > gone.txt; echo text > moved.txt; printf '\\0\\1' > image.bin
     echo quoted > "it's \\"q\\".txt"; echo lines > $'line\\nbreak'; mkdir -p 目录/深; echo 字 > '目录/深/文 件.txt'
     echo run > run.sh; chmod +x run.sh; ln -s edited.txt link; printf '.env\\nnode_modules\\n' > .gitignore
     git add -A; git commit -qm start
     echo KEY=1 > .env; mkdir node_modules; echo m > node_modules/m.js
     echo mine >> moved.txt; echo 1 > part.txt; git add part.txt; echo 2 >> part.txt
     echo note > notes.txt; mkdir draft; echo d > draft/d.txt`,
  )
}
/**
 * Status and the raw index diff tell staged work from unstaged work, and the last two commands pin
 * the commit and the branch.
 */
const lookAt = (root: string) => ({
  files: lookAtFolder(root),
  git: runScript(root, 'git status --porcelain; git diff --cached --raw; git rev-parse HEAD; git symbolic-ref HEAD'),
})

/**
 * The order of the batches matters. Tools write first, then a command moves, deletes and replaces
 * things that nobody announced, then everything is committed, and more is written on top of that
 * commit. gone.txt is edited by a tool before a command removes it, and '目录' turns from a folder
 * into a file, so a rollback has to clear the file before it can restore the folder.
 */
const changes = [
  [
    call('fs_edit', { filePath: 'edited.txt', oldString: 'two', newString: 'zwei' }),
    write('gone.txt', 'changed before it goes\n'),
    write('新 目录/说明.md', 'new\n'),
    write('link', 'through the link\n'),
    write('.env', 'KEY=2\n'),
    write('notes.txt', 'by a tool\n'),
  ],
  [
    run(`mv moved.txt '改 名.txt'; rm -r gone.txt 目录; printf '\\0\\7' > image.bin; chmod -x run.sh; ln -sf /etc link
      for f in it* line*; do echo x >> "$f"; done; mkdir out; echo o > out/o; echo x > '目录'`),
  ],
  [run("git add -A && git -c user.name=a -c user.email=a commit -qm 'by the agent'")],
  [write('改 名.txt', 'after the commit\n'), run('echo late > late.txt')],
]

// `test.for` hands over the row as one argument, hence the destructuring. The helper inside the
// call is evaluated first, so the inner or main repository exists before the project is built.
test.for([
  ['a repository with a submodule', (dir) => makeProject(join(dir, 'ws'), addSubmodule(dir))],
  ['a linked worktree', (dir) => makeProject(join(dir, 'ws'), addWorktree(dir))],
] as [string, (dir: string) => void][])('an agent’s turn is taken back after a restart: %s', async ([, make]) => {
  const { root, start } = openLocal(make)
  const before = lookAt(root)
  await runTurn(start(), root, changes)
  // Guards the test itself: if the turn had changed nothing, the comparison at the end would prove
  // nothing.
  expect(lookAt(root).git).not.toBe(before.git)
  const result = await rollBack(start(), root)
  expect(result).toMatchObject({ ok: true, errors: [], warning: SET_ASIDE })
  expect(result.notice).toMatch(/^本轮提交过 1 个提交，已从「(main|side)」分支退回到 [0-9a-f]{8}（原在 [0-9a-f]{8}）$/)
  expect(lookAt(root)).toEqual(before)
})

function openLocal(make: (dir: string) => void) {
  const userDataPath = join(tempHome(), 'data')
  const dir = tempDir()
  make(dir)
  const root = join(dir, 'ws')
  // Each call makes a fresh gateway over the same data folder, which is how the tests play a
  // restart.
  function start() {
    const gateway = createLocalGateway({ userDataPath, readableDir: join(userDataPath, 'readable'), log: () => {} })
    onTestFinished(() => gateway.turnUndo.flush())
    gateway.setPermissions({ sandboxMode: 'danger-full-access' })
    gateway.setSessionWorkspaceContext('s', root)
    return gateway
  }
  return { root, start }
}

function addSubmodule(dir: string): string {
  mkdirSync(join(dir, 'inner'))
  runScript(join(dir, 'inner'), 'git init -q; echo 1 > file; git add .; git commit -qm inner')
  // Git refuses to clone a submodule from a local path by default, so that is allowed for this one
  // command. The last step leaves a change inside the submodule that the outer commit does not
  // take up, and it has to survive the rollback.
  return `git init -q -b main; git -c protocol.file.allow=always submodule add -q ${dir}/inner sub; echo 2 > sub/file`
}

function addWorktree(dir: string): string {
  // A new branch for the worktree needs a commit to start from, and an empty one is enough.
  runScript(dir, 'git init -q main; cd main; git commit -q --allow-empty -m first')
  return `git -C ${dir}/main worktree add -q -b side ${dir}/ws; cd ${dir}/ws`
}

testSsh.for(['GNU', 'busybox'])('an agent’s turn on a host with %s is taken back after a restart', async (tools) => {
  await using server = await startSshServer({ path: tools === 'busybox' ? pathWithBusybox() : undefined })
  const userDataPath = join(tempHome(), 'data')
  const root = join(tempDir(), 'ws')
  makeProject(root)
  const before = lookAt(root)

  // Returns the gateway with the address of the folder, so both can be spread into `runTurn` and
  // `rollBack`. The second call connects anew with the same data folder.
  async function start(): Promise<[LocalGateway, string]> {
    const { gateway, target } = await startSshGateway(server, userDataPath, root)
    gateway.setPermissions({ sandboxMode: 'danger-full-access' })
    gateway.setSessionWorkspaceContext('s', target)
    return [gateway, buildSshUri(target)]
  }

  await runTurn(...(await start()), changes)
  expect(lookAt(root).git).not.toBe(before.git)
  expect(await rollBack(...(await start()))).toMatchObject({ ok: true, errors: [], warning: SET_ASIDE })
  // The server works on this same folder, so the result can be compared locally.
  expect(lookAt(root)).toEqual(before)
})

// In the first row both branches change the same line, so the merge stops with a conflict and a
// failing status, which `|| true` swallows. In the second row there is no commit at all, and the
// index holds 0 while the file holds 1.
test.for([
  [
    'in the middle of a merge',
    'git init -q; echo 0 > a; git add .; git commit -qm 0; git checkout -qb o; echo 1 > a; git commit -qam 1; git checkout -q -; echo 2 > a; git commit -qam 2; git merge -q o || true',
  ],
  ['before the first commit', 'git init -q; echo 0 > a; git add a; echo 1 > a'],
] as const)('what tools wrote is taken back %s, and the rest is told', async ([, script]) => {
  const { root, start } = openLocal((dir) => {
    mkdirSync(join(dir, 'ws'))
    runScript(join(dir, 'ws'), script)
  })
  // `lookAt` asks for the HEAD commit, which does not exist in the second case. Listing the index
  // with its stages works in both and also shows the conflict.
  const look = () => [lookAtFolder(root), runScript(root, 'git status --porcelain; git ls-files -s')]
  const before = look()
  // The file 'a' is written by a tool and then extended by a command, so its last content is not
  // known to be the turn's own. It is set aside, and the earlier content comes back in its place.
  await runTurn(start(), root, [[write('a', 'resolved'), write('b', 'new')], [run('echo x >> a')]])
  expect(await rollBack(start(), root)).toMatchObject({
    ok: true,
    setAside: ['a'],
    warning: expect.stringContaining(SHELL_UNCOVERED_WARNING),
  })
  expect(look()).toEqual(before)
})
