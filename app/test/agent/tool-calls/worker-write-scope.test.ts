/*
 * Pins how paths in tool calls are treated when a worker has its own copy of a workspace.
 * createCallPaths takes the workspace and, if there is one, the copy, and returns resolvers for
 * writes, reads and command directories. Writes that name the main workspace are redirected into
 * the copy, and writes beyond both are denied, while reads may fall back to the real place. The
 * same object declares the root a call runs in and carries the scope that the command search
 * needs. Without a separate copy there is no scope, so nothing is redirected or refused.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  createCallPaths,
  createWorkerWriteScope,
  findMainWorkspaceIn,
  findMainWorkspacePathInCommand,
} from '../../../src/agent/tool-calls/worker-write-scope.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * The copy lies inside the workspace it was made from, so a path in the copy also begins with the
 * workspace path. Checking for the workspace first would map such a path into the copy twice.
 */
const COPY = '.zolvar/worktrees/r1/build'
const refused = { denied: { error: expect.any(String), errorCode: 'WORKER_SCOPE_DENIED', retryable: false } }

test('a worker on this machine writes into its copy and reads back what it wrote there', () => {
  const ws = tempDir()
  const copy = join(ws, COPY)
  mkdirSync(join(copy, 'src'), { recursive: true })
  // This is the one file that exists in the copy. Reads of src/a.c through the workspace path
  // therefore go to the copy, while vendor/lib.h, which is absent there, is read from the
  // workspace.
  writeFileSync(join(copy, 'src/a.c'), '')
  const paths = createCallPaths({ workspacePath: ws, worktreePath: copy, sessionId: 's1' })
  // Columns are the path given, where a write goes (null for a refusal) and where a read goes.
  // `${copy}/../../x` climbs from .zolvar/worktrees/r1/build to .zolvar/worktrees/x, which is
  // outside the copy but inside the workspace, so a write lands at that same relative place within
  // the copy.
  for (const [given, written, read] of [
    ['src/a.c', `${copy}/src/a.c`, `${copy}/src/a.c`],
    ['./src/a.c', `${copy}/src/a.c`, `${copy}/src/a.c`],
    [`${ws}/src/a.c`, `${copy}/src/a.c`, `${copy}/src/a.c`],
    [`local:${ws}/src/a.c`, `${copy}/src/a.c`, `${copy}/src/a.c`],
    [`${copy}/new.c`, `${copy}/new.c`, `${copy}/new.c`],
    [`${copy}/../../x`, `${copy}/.zolvar/worktrees/x`, `${ws}/.zolvar/worktrees/x`],
    [`${ws}/vendor/lib.h`, `${copy}/vendor/lib.h`, `${ws}/vendor/lib.h`],
    ['/opt/x.txt', null, '/opt/x.txt'],
    ['~/x.txt', null, join(homedir(), 'x.txt')],
    [`${ws}-data/x`, null, `${ws}-data/x`],
    ['.zolvar/memory.md', null, `${copy}/.zolvar/memory.md`], // applied, it would replace what the project remembers
  ] as const) {
    expect(paths.resolveWriteTarget(given), given).toEqual(written ? { path: written } : refused)
    // Reads have no refusal: /opt/x.txt, denied for writing, is still returned as it is.
    expect(paths.resolveReadTarget(given), given).toBe(read)
  }
  // A blank path counts as no path at all; it is neither refused nor turned into the root of the
  // copy.
  expect(paths.writeFileArg('  ')).toEqual({ path: undefined })
  // A directory is mapped like a write target: none at all and the workspace itself both give the
  // root of the copy.
  for (const [cwd, path] of [
    [undefined, copy],
    ['sub', `${copy}/sub`],
    [ws, copy],
    ['..', `${copy}/.zolvar/worktrees/r1`], // beside the copy is the main workspace
    ['/etc', null],
  ])
    expect(paths.resolveExecCwd(cwd), cwd ?? 'no cwd').toEqual(path ? { path } : refused)
  // The copy lies in the workspace, so the workspace is declared for all of it.
  expect(paths.withRunWorkspace({ filePath: `${copy}/a` })).toEqual({
    filePath: `${copy}/a`,
    runWorkspaceRoot: ws,
    sessionId: 's1',
  })
})

test('a workspace behind a link is the same by its real name, which programs print', () => {
  const real = tempDir()
  const ws = join(tempDir(), 'link')
  symlinkSync(real, ws)
  const copy = join(ws, COPY)
  mkdirSync(copy, { recursive: true })
  // Workspace and copy are both given by the link, so the results are spelled that way even when
  // the call used the real path.
  const { scope, resolveWriteTarget } = createCallPaths({ workspacePath: ws, worktreePath: copy })
  for (const given of [`${real}/${COPY}/a.c`, `${real}/a.c`, `${ws}/a.c`])
    expect(resolveWriteTarget(given), given).toEqual({ path: `${copy}/a.c` })
  const find = (command: string) => findMainWorkspaceIn(command, copy, scope!)
  // The match comes back in lower case and in the spelling the command used, real or linked.
  expect([find(`rm ${real}/a.c`), find(`rm ${ws}/a.c`)]).toEqual([real, ws].map((path) => path.toLowerCase()))
  expect([find(`rm ${real}/${COPY}/a.c`), find(`rm ${copy}/a.c a.c`)]).toEqual(['', ''])
})

test('a worker on an SSH host maps the session copy and its repository, and declares the root that it touches', () => {
  const session = 'ssh://u@h/srv/repo/.zolvar/worktrees/s1/main'
  const own = '/srv/repo/.zolvar/worktrees/r1/build'
  const paths = createCallPaths({ workspacePath: session, worktreePath: own })
  // The workspace is itself a session copy, so two prefixes lead into the worker's copy: that of
  // s1/main and that of /srv/repo around it. A `local:` path names a file on this machine and
  // passes unchanged.
  for (const [given, written] of [
    ['/srv/repo/.zolvar/worktrees/s1/main/app/x.py', `${own}/app/x.py`],
    ['/srv/repo/app/x.py', `${own}/app/x.py`],
    ['/srv/repo/app/../../repo', own],
    ['app/x.py', `${own}/app/x.py`],
    [`${own}/y`, `${own}/y`],
    ['local:/home/me/notes.md', 'local:/home/me/notes.md'],
    ['/tmp/x', null],
    ['/srv/repo-data/x', null],
    ['/srv/repo/.zolvar/memory.md', null],
  ] as const)
    expect(paths.resolveWriteTarget(given), given).toEqual(written ? { path: written } : refused)
  // The root follows the path that the call touches: its own copy, or the session copy for a file
  // there. A call without a path gets its own copy, and a root already given in the call wins over
  // the path.
  const rootFor = (params: object) => paths.withRunWorkspace({ ...params }).runWorkspaceRoot
  expect(rootFor({ filePath: `${own}/y` })).toBe(`ssh://u@h${own}`)
  expect(rootFor({ filePath: '/srv/repo/.zolvar/worktrees/s1/main/README.md' })).toBe(session)
  expect(rootFor({ pattern: 'x' })).toBe(`ssh://u@h${own}`)
  expect(rootFor({ workspaceRoot: session, path: own })).toBe(session)
  expect(paths.resolveExecCwd('sub')).toEqual({ path: `${own}/sub` })
  expect(paths.resolveExecCwd('/tmp')).toEqual(refused)
})

test('runs without a copy of their own have no scope, and their paths are only joined', () => {
  // No scope arises when either side is empty or both name one directory. A trailing slash makes
  // no difference, nor do the user and port of the SSH address in the last pair.
  for (const [workspace, worktree] of [
    ['/ws', ''],
    ['', '/ws'],
    ['/ws', '/ws/'],
    ['ssh://u@h/srv', '/srv/'],
    ['ssh://h/srv', 'ssh://u@h:2222/srv'],
  ])
    expect(createWorkerWriteScope(workspace, worktree), `${workspace} ${worktree}`).toBeNull()

  // What counts as absolute depends on the workspace: /src/a is joined to a Windows root but
  // /var/lib/x is kept under /ws. On SSH a leading ~ or $HOME stays a tilde, since homedir() would
  // give the home of this machine.
  const resolveIn = (workspacePath: string, path: unknown) => createCallPaths({ workspacePath }).resolvePath(path)
  for (const [workspace, path, resolved] of [
    ['/ws/', 'a', '/ws/a'],
    ['/ws', '/var/lib/x', '/var/lib/x'],
    ['/ws', '', '/ws/'],
    ['/ws', undefined, undefined],
    ['/ws', ' Local:~/x', ' Local:~/x'],
    ['C:\\ws', '/src/a', 'C:\\ws\\src/a'],
    ['C:\\ws', 'D:/x', 'D:/x'],
    ['C:\\ws', '\\\\nas\\x', '\\\\nas\\x'],
    ['/ws', '~/x', join(homedir(), 'x')],
    ['/ws', 'a~/x', '/ws/a~/x'],
    ['ssh://u@h/srv', '~/x', '~/x'],
    ['ssh://u@h/srv', '$HOME/x', '~/x'],
    ['ssh://u@h/srv', 'a', 'a'],
    ['', 'a', 'a'],
  ] as const)
    expect(resolveIn(workspace, path), `${workspace} ${path}`).toBe(resolved)
  const paths = createCallPaths({ workspacePath: 'ssh://u@h/srv' })
  expect([paths.resolveExecCwd(''), paths.resolveExecCwd('/x')]).toEqual([{ path: undefined }, { path: '/x' }])
})

test('a command that names the main workspace is found, one that names the own copy is not', () => {
  const main = '/home/u/ws'
  const own = `${main}/${COPY}`
  // A match needs a boundary on both sides, so ws-data and /mnt/home/u/ws do not count. The same
  // holds for the own copy: build2 merely begins like build and is still reported.
  for (const [command, match] of [
    ['rm /HOME/U/WS/x', main],
    ['sed -i s/a/b/ "/home/u/ws"', main],
    ['cat x>/home/u/ws/y', main],
    ['cp \\home\\u\\ws\\x .', '\\home\\u\\ws'],
    [`git -C ${own} status; cp x ${own}/y`, ''],
    [`cp ${own}/y /home/u/ws/z`, main],
    [`cp y ${own}2/z`, main], // the copy of another worker
    ['cat /home/u/ws-data/x', ''],
    ['cat /mnt/home/u/ws/x', ''],
    ['', ''],
  ] as const)
    expect(findMainWorkspacePathInCommand(command, `${main}/`, own), command).toBe(match)
  // With the root directory as workspace every absolute path would match, so nothing is reported.
  expect(findMainWorkspacePathInCommand('ls /', '/', own)).toBe('')
})
