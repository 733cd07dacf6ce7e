/*
 * Pins down when a file write or shell command needs the user's consent, and what one consent
 * covers afterwards. Most tests run a real local gateway on temporary folders, with an approval
 * callback that records the places asked about and gives a preset answer. Approvals pile up per
 * session within one gateway, so the order of writes and commands in a test is part of what it
 * checks. The command table and the remote check at the end call the deciding functions directly.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createCallScope } from '../../../src/gateway/call-scope.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import { createCallWriteCheck } from '../../../src/gateway/sandbox/call-write-check.ts'
import { decideLocalCommand } from '../../../src/gateway/sandbox/command-check.ts'
import { handlerContext } from '../../fixtures/agent/handler-context.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

/** `write` tells which places the user was asked about. */
function createWriter({ mode = 'workspace-write', answer = async () => true } = {}) {
  const home = tempHome()
  const dir = tempDir()
  for (const name of ['a', 'b', 'out', 'else', 'tmp']) mkdirSync(join(dir, name))
  // Pointing it at one subfolder keeps the neighbours "out", "else" and "b" from counting as
  // temporary, too.
  vi.stubEnv('TMPDIR', join(dir, 'tmp')) // the sandbox leaves the system's temporary folder open
  const asked: string[] = []
  const gateway = createLocalGateway({
    userDataPath: join(home, 'data'),
    readableDir: join(home, 'data', 'gateway-readable'),
    sandboxModeOverride: mode,
    requestSandboxApproval({ path }) {
      // Places are noted relative to the test folder; one outside it would keep its full path.
      asked.push(path.replace(dir + '/', ''))
      return answer()
    },
  })
  gateway.setSessionWorkspaceContext('a', join(dir, 'a'))
  gateway.setSessionWorkspaceContext('b', join(dir, 'b'))

  async function write(path: string, { sessionId = 'a', runWorkspaceRoot = '' } = {}) {
    // Emptied in place, because the callback and the tests hold this same array; the copy returned
    // below survives the next write.
    asked.length = 0
    await gateway.invokeRpc('fs.write_file', { filePath: join(dir, path), data: path, sessionId, runWorkspaceRoot })
    // The content is the path as it was given, so reading it back through the same links shows
    // that the write arrived there.
    expect(readFileSync(join(dir, path), 'utf8')).toBe(path)
    return [...asked]
  }
  return { dir, gateway, write, asked }
}

test('a write outside the workspace is asked about, wherever links lead', async () => {
  const { dir, gateway, write } = createWriter()
  symlinkSync('../out', join(dir, 'a/link'))
  // The target does not exist yet, so the check has to follow the link itself rather than rely on
  // resolving an existing file.
  symlinkSync(join(dir, 'else/later'), join(dir, 'a/dangling'))
  symlinkSync('.', join(dir, 'a/self'))
  symlinkSync(join(dir, 'a'), join(dir, 'alias'))

  // The rows build on each other. Consent for "out/deep/er/file" does not reach up to "out/file",
  // which is asked about; after that "a/link/other", really "out/other", lies in a folder already
  // approved.
  for (const [path, asked, why] of [
    ['a/new/file', [], 'inside'],
    ['a/self/file', [], 'a link that stays inside'],
    ['alias/file', [], 'a link from outside that leads inside'],
    ['tmp/file', [], 'the temporary folder'],
    ['out/deep/er/file', ['out/deep/er/file'], 'outside'],
    ['a/link/file', ['out/file'], 'a link that leads out'],
    ['a/link/other', [], 'the same place again'],
    ['a/dangling', ['else/later'], 'a link whose destination is yet to be made'],
  ] as const)
    expect(await write(path), why).toEqual(asked)

  // This setting makes git run programs from tools/hooks, so a write there needs consent although
  // it is inside the workspace. Its neighbour tools/other does not.
  writeFiles(join(dir, 'a'), { '.git/config': '[core]\n\thooksPath = tools/hooks\n' })
  expect(await write('a/tools/hooks/pre-commit'), 'what git runs').toEqual(['a/tools/hooks/pre-commit'])
  expect(await write('a/tools/other')).toEqual([])

  gateway.setSessionWorkspaceContext('a', join(dir, 'alias'))
  expect(await write('alias/file'), 'a workspace that is a link').toEqual([])
  expect(await write('a/file'), 'and its real path').toEqual([])
})

test('what the agent may do, and where its data goes, changes only with consent', async () => {
  // With a user who declines, each write that raises a question is rejected, and one that passes
  // has raised none.
  const { gateway, asked } = createWriter({ answer: async () => false })
  const { userDataPath } = gateway
  const write = (filePath: string) => gateway.invokeRpc('fs.write_file', { filePath, data: '{}', sessionId: 'a' })
  const exec = (command: string) => gateway.invokeRpc('host.exec', { command, sessionId: 'a' })
  // An ordinary file in the same folder goes through unasked, so the refusals below come from the
  // particular names.
  await write(join(userDataPath, 'notes.json'))
  expect(asked).toEqual([])
  const startsPrograms = ['lsp.json', 'mcp.json', 'mcp-packages/server/index.js']
  const opensFolders = [
    'workspace.json',
    'ledger.sqlite',
    'ledger.sqlite-wal',
    'ledger.sqlite-pair',
    'undo-sessions/s/t.json',
  ]
  const letsOthersIn = ['peer/trust.json', 'channels.json', 'ssh-known-hosts.json', 'ssh-profiles.json']
  for (const name of [
    'host-permissions.json',
    'model-settings.json',
    ...startsPrograms,
    ...letsOthersIn,
    ...opensFolders,
  ]) {
    const file = join(userDataPath, name)
    await expect(write(file)).rejects.toMatchObject({ code: 'SANDBOX_DECLINED' })
    // The second form names the file only relative to the folder it changes to, so the check has
    // to follow the cd.
    for (const command of [`echo {} > ${file}`, `cd ${userDataPath} && echo {} > ${name}`])
      await expect(exec(command), command).rejects.toMatchObject({ code: 'SANDBOX_DECLINED' })
    // A shell creates the target of a redirection before the command runs, so even an empty file
    // would show that it was started.
    expect(existsSync(file)).toBe(false)
  }
  // They decide what is installed with administrator rights; the workspace is here the whole home folder.
  gateway.setSessionWorkspaceContext('a', join(userDataPath, '..'))
  for (const name of ['../.zolvar/deploy.json', 'updates/new.deb'])
    await expect(write(join(userDataPath, name))).rejects.toMatchObject({ code: 'SANDBOX_DECLINED' })
  // Deleting the folder would take the guarded files along, though the command names none of them.
  await expect(exec(`rm -rf ${userDataPath}`)).rejects.toMatchObject({ code: 'SANDBOX_DECLINED' })
})

test('a command is asked about when a link in the workspace takes its write out', async () => {
  const dir = tempDir()
  for (const name of ['real', 'real/sub', 'out']) mkdirSync(join(dir, name))
  // The workspace "ws" is itself a link to "real", "link" leads out to "out", and "loop" points at
  // itself, so following it must come to an end.
  for (const [link, target] of Object.entries({ ws: 'real', 'real/link': '../out', 'real/loop': 'loop' }))
    symlinkSync(target, join(dir, link))
  const context = { workspaceRoots: [join(dir, 'ws')], cwd: join(dir, 'ws') }
  // Null means that no question is needed, and a place ending in a slash stands for a folder's
  // contents. Links are followed before "..": "link/../x" is out/../x, thus "x" beside the
  // workspace. After "cd missing" fails, "../x" still starts from the workspace and leaves it,
  // whereas after "cd sub" it stays inside. "find link -delete" and "rm link" touch the link
  // itself, while "link/" reaches what it points to.
  for (const [command, place] of [
    ['touch link/x', 'out/x'],
    ['echo x>link/x 2>&1', 'out/x'],
    ['> "link/x"', 'out/x'],
    ['rm -rf link/*', 'out/*'],
    ['cd link && make', 'out/'],
    ['curl -o link/x https://host/', 'out/x'],
    ['tar -C link -xf a.tar', 'out/'],
    ['unzip a.zip -d link', 'out/'],
    ['find link/ -delete', 'out/'],
    ['(cd sub && make); touch link/x', 'out/x'],
    ['pushd sub; popd; touch link/x', 'out/x'],
    ['touch link/../x', 'x'],
    ['env -C link/.. touch x', 'x'],
    ['rm li*/x', 'out/x'],
    ['cd missing; rm ../x', 'x'],
    ['cd sub; rm ../x', null],
    [`touch ../${'a/'.repeat(5000)}x`, `${'a/'.repeat(5000)}x`],
    ['find link -delete', null],
    [`node -e "get('/no-such-api/users')"`, null],
    ['mkdir new && cd new && cp ../a ../link/b', 'out/b'],
    ['dd if=a of=link/x', 'out/x'],
    ['sed -i.bak s/a/b/ link/x', 'out/x'],
    ['rm link', null],
    ['rm -r ../out', 'out'],
    ['cp link/x x', null],
    ['sed s/a/b/ link/x | tee new/x >/dev/null', null],
    ['touch loop new', null],
  ]) {
    const decision = await decideLocalCommand(command!, context)
    // A null place stays null here instead of being joined to a path.
    expect(decision.path ?? null, command!).toBe(place && join(dir, place))
  }
})

test('a place that was approved takes no other one along in a command', async () => {
  const { dir, gateway, write, asked } = createWriter()
  symlinkSync('../else', join(dir, 'a/link'))
  expect(await write('out/file')).toEqual(['out/file'])
  // Commands run through exec do not empty the list as write does.
  asked.length = 0
  const exec = (command: string) => gateway.invokeRpc('host.exec', { command, sessionId: 'a' })
  await exec('touch ../out/1 ../out/2')
  expect(asked).toEqual([])
  // The approved "out" covers out/3 but not link/1, which is really else/1. One question is put
  // for the whole command, although it also writes to "b".
  await exec('touch ../out/3 link/1 && bash -c "touch ../b/1"')
  expect(asked).toEqual(['else/1'])
  await exec('touch ../b/2 link/2')
  expect(asked).toEqual(['else/1'])
})

test('leave to make or change a folder opens neither the one around it nor what lies in it', async () => {
  const { gateway, write, asked } = createWriter()
  const exec = (command: string) => gateway.invokeRpc('host.exec', { command, sessionId: 'a' })
  await exec('touch x; mkdir -p ../keys && cp x ../keys; cp x ../out')
  await exec('chmod 700 ../keys ../out')
  expect(asked).toEqual(['keys'])
  // Leave to make "keys" covers neither a file in it nor, in the next line, a file beside it. The
  // yes to "profile" then covers its folder, which is why "more" can be made unasked.
  expect(await write('keys/authorized')).toEqual(['keys/authorized'])
  expect(await write('profile')).toEqual(['profile'])
  asked.length = 0
  await exec('mkdir ../more')
  expect(asked, 'where a file was approved, folders are, too').toEqual([])
})

test('a folder that was there before goes only with leave for that, and one that the agent has made without', async () => {
  const { gateway, asked } = createWriter()
  // Approvals carry over from row to row. "out" existed beforehand, so deleting it needs a
  // question of its own despite the leave for mkdir; once the agent has removed and remade it, the
  // next rm is free. Likewise "new" came into being through the agent's own mkdir and may go
  // unasked.
  for (const [command, places] of [
    ['mkdir -p ../out', ['out']],
    ['chmod 700 ../out', []],
    ['rm -rf ../out && mkdir ../out', ['out']],
    ['rm -rf ../out', []],
    ['mkdir -p ../new/src', ['new/src']],
    ['touch x; cp x ../new', ['new']],
    ['rm -rf ../new', []],
    ['mkdir -p ../else', ['else']],
    ['ln -sfn a ../else', ['else']],
  ] as const) {
    asked.length = 0
    await gateway.invokeRpc('host.exec', { command, sessionId: 'a' })
    expect(asked, command).toEqual(places)
  }
})

test('a working folder outside the workspace is judged like a change to it', async () => {
  const { dir, gateway, asked } = createWriter({ answer: async () => false })
  const exec = (command: string) => gateway.invokeRpc('host.exec', { command, cwd: join(dir, 'b'), sessionId: 'a' })
  // Listing changes nothing, so it passes even with a user who declines. The find names no path
  // but ".", so the working folder is what gets judged.
  await exec('ls')
  await expect(exec('find . -delete')).rejects.toMatchObject({ code: 'SANDBOX_DECLINED' })
  expect(asked).toEqual(['b/'])
})

test('the folder and the approvals of one session are nothing to another', async () => {
  const { dir, gateway, write } = createWriter()
  // The window now shows "b", while write still defaults to session "a"; the first write proves
  // that the call's session decides, not the one shown.
  gateway.setActiveSession('b')
  expect(await write('b/file')).toEqual(['b/file'])
  expect(await write('b/file', { sessionId: 'b' })).toEqual([])
  expect(await write('out/file')).toEqual(['out/file'])
  expect(await write('out/file')).toEqual([])
  expect(await write('out/file', { sessionId: 'b' })).toEqual(['out/file'])
  // An empty id falls back to the active session "b", whose user agreed to "out" one line earlier.
  expect(await write('out/file', { sessionId: '' }), 'the window asks in the name of its session').toEqual([])
  // A helper of session a works in a worktree without a binding of its own.
  const worktree = join(dir, 'a/.zolvar/worktrees/r1/main')
  mkdirSync(worktree, { recursive: true })
  // Session "r1" was never given a folder, so the root passed with the call is what makes this
  // write an inside one.
  expect(await write('a/.zolvar/worktrees/r1/main/x', { sessionId: 'r1', runWorkspaceRoot: worktree })).toEqual([])
})

test('a link that is turned elsewhere while the user thinks is asked about again', async () => {
  // Filled in after the writer exists; the answer callback reads it only once a write is under
  // way.
  let dir = ''
  // The first answer moves the link from "out" to "out/other", so the approved place is no longer
  // the real one and a second question follows. The second answer sets the same target again, so
  // the write can go ahead. A third question would find the list empty and fail.
  const turns = ['out/other', 'out/other']
  const writer = createWriter({
    async answer() {
      // Removes the link, not the folder it points to.
      rmSync(join(dir, 'a/link'), { force: true })
      symlinkSync(join(dir, turns.shift()!), join(dir, 'a/link'))
      return true
    },
  })
  dir = writer.dir
  mkdirSync(join(dir, 'out/other'))
  symlinkSync(join(dir, 'out'), join(dir, 'a/link'))
  expect(await writer.write('a/link/file')).toEqual(['out/file', 'out/other/file'])
})

test('a refusal carries its code and mode; full access asks nothing', async () => {
  // In this mode even a write inside the session's own workspace is asked about.
  const readOnly = createWriter({ mode: 'read-only', answer: async () => false })
  await expect(readOnly.write('a/file')).rejects.toMatchObject({
    code: 'SANDBOX_DECLINED',
    sandboxMode: 'read-only',
    retryable: false,
  })
  expect(await createWriter({ mode: 'danger-full-access' }).write('out/file')).toEqual([])
})

test('nothing is written on a host that the call does not work on', async () => {
  const context = handlerContext()
  const check = createCallWriteCheck(context, createCallScope(context))
  // The path is meant for a remote host, so without a connection the check must fail rather than
  // judge /tmp/x as a local place.
  await expect(check.assertSandboxWritable('/tmp/x', 'fs.mkdir', { remote: true })).rejects.toMatchObject({
    code: 'SSH_NOT_CONNECTED',
    message: 'SSH 未连接，无法校验远端写入',
  })
})
