/*
 * Resolves paths against a temporary folder that plays the workspace of an SSH host. A path that
 * exists there is answered as exact, another one by a search for files with the same tail, and a
 * search repeated too soon is refused. The handlers read the shared scope object at each call, so
 * a test can change the session, folder or connection after they are built.
 */
import { utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { parseWorkspaceInput } from '../../../src/foundation/workspace/target.ts'
import { createWorkspaceHandlers } from '../../../src/gateway/handlers/workspace.ts'
import { createRemoteFsAdapter } from '../../../src/services/files/remote-fs.ts'
import { createRemoteSearch } from '../../../src/services/files/remote-search.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'

/** Files are listed from the oldest to the newest. */
function openHost(files: string[]) {
  const root = tempDir()
  for (const [age, name] of files.entries()) {
    writeFiles(root, { [name]: name })
    // The place in the list becomes the modification time in seconds, 1000 for the first file and
    // 1001 for the second, so the order does not depend on how fast the files are written.
    utimesSync(join(root, name), 1000 + age, 1000 + age)
  }
  const { session, commands } = shellHost()
  const scope = { workspace: `ssh://ann@box${root}`, connected: true, sessionId: 's' }
  const isSshConnectedForCall = () => scope.connected
  const handlers = createWorkspaceHandlers({
    ...createRemoteSearch({ isSshConnectedForCall, requireSshForCall: () => session }),
    getRemoteFs: () => createRemoteFsAdapter(session, { remotePath: root }),
    resolveCallWorkspaceTarget: () => parseWorkspaceInput(scope.workspace),
    isSshConnectedForCall,
    getActiveCallSessionId: () => scope.sessionId,
  })
  return { root, scope, commands, resolvePath: handlers['workspace.resolve_path'] }
}

test('a path that exists on the host costs no search', async () => {
  const { root, commands, resolvePath } = openHost(['src/a.c'])
  for (const inputPath of ['src/a.c', 'src', `ssh://ann@box${root}/src/a.c`])
    expect(await resolvePath({ inputPath })).toMatchObject({
      ok: true,
      exact: true,
      path: inputPath.replace('ssh://ann@box', ''),
      candidates: [],
    })
  // The shell of the host saw no command, so the exact answers came without one.
  expect(commands).toEqual([])
})

test("another machine's path gives candidates by its longest tail", async () => {
  const { root, resolvePath } = openHost(['main.c', 'old/app/src/main.c', 'app/src/main.c', 'web/[id]/page.tsx'])
  // The quotes and backslashes are part of the input. The search stops at the first pattern with a
  // hit, so the plain main.c at the root is no candidate. Of the two hits the newer comes first,
  // and its size is 14 because each file holds its own name.
  expect(await resolvePath({ inputPath: '"C:\\Users\\me\\app\\src\\main.c"' })).toMatchObject({
    ok: true,
    exact: false,
    path: '',
    truncated: false,
    candidates: [
      { path: join(root, 'app/src/main.c'), relativePath: 'app/src/main.c', matchKind: 'app/src/main.c', size: 14 },
      { relativePath: 'old/app/src/main.c' },
    ],
    searched: { patterns: ['**/app/src/main.c'], roots: [root] },
  })
  // Nothing matches until the pattern is down to the bare name. That finds three files, one more
  // than the cap of 2, hence truncated.
  expect(await resolvePath({ inputPath: '/home/me/x/y/main.c', maxCandidates: 2 })).toMatchObject({
    truncated: true,
    candidates: [{ relativePath: 'app/src/main.c' }, { relativePath: expect.any(String) }],
    searched: { patterns: ['**/x/y/main.c', '**/y/main.c', '**/main.c'] },
  })
  // The brackets belong to the folder name and must not act as a character class of the pattern.
  expect(await resolvePath({ inputPath: '/home/me/web/[id]/page.tsx' })).toMatchObject({
    candidates: [{ relativePath: 'web/[id]/page.tsx' }],
  })
})

test('what can not be resolved says why', async () => {
  const { scope, resolvePath } = openHost(['a.c'])
  // Only the date is faked, since the file and shell work behind a call still needs real timers.
  vi.useFakeTimers({ toFake: ['Date'] })
  const code = async (inputPath: string) => {
    const answer = await resolvePath({ inputPath })
    return answer.ok ? 'ok' : answer.code
  }
  expect(await code(' "" ')).toBe('INVALID_PATH')
  expect(await code('/x/none.c')).toBe('NOT_FOUND')
  vi.advanceTimersByTime(3000)
  expect(await code('/x/none.c')).toBe('THROTTLED')
  scope.sessionId = 'other'
  expect(await code('/x/none.c')).toBe('NOT_FOUND')
  scope.sessionId = 's'
  const { workspace } = scope
  scope.workspace = 'ssh://ann@box/srv'
  expect(await code('/x/none.c'), 'bound to another folder').toBe('NOT_FOUND')
  scope.workspace = workspace
  vi.advanceTimersByTime(2001)
  // 5001 ms have passed since the first search but only 2001 since the refused call, so the wait
  // counts from the search.
  expect(await code('/x/none.c'), 'a refused call starts no new wait').toBe('NOT_FOUND')
  expect(await code('/..')).toBe('NOT_FOUND')
  scope.connected = false
  expect(await code('a.c')).toBe('SSH_NOT_CONNECTED')
  // The connection is still down here, so the kind of workspace is checked before the connection.
  scope.workspace = '/work'
  expect(await code('a.c')).toBe('NOT_SSH_WORKSPACE')
})
