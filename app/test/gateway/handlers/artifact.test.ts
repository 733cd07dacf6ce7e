/*
 * Checks the artifact methods that list and read files a session produced, with the workspace on
 * this machine and on an SSH host. Both variants run the same steps on one folder tree; the flag
 * decides whether the workspace is given as a path or as an SSH URI. Where the two differ, the
 * test branches on that flag.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parseWorkspaceInput } from '../../../src/foundation/workspace/target.ts'
import type { RpcHandlers } from '../../../src/gateway/handler-deps.ts'
import { createRpcHandlers } from '../../../src/gateway/rpc.ts'
import { DEFAULTS } from '../../../src/gateway/sandbox/host-permissions.ts'
import { handlerContext } from '../../fixtures/agent/handler-context.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { folderHost } from '../../fixtures/ssh/folder-host.ts'

function openGateway(remote: boolean) {
  const dir = tempDir()
  const root = join(dir, 'ws')
  writeFiles(root, { 'sub/report.txt': 'report' })
  const session = folderHost('/', join(dir, 'home'))
  const { handlers, runWithCallContext } = createRpcHandlers(
    handlerContext({
      readRoots: [root],
      permissions: { ...DEFAULTS, hostControl: false, fsRead: false },
      defaultCwd: root,
      userDataPath: join(dir, 'data'),
      ssh: remote ? session : null,
      // The root is absolute, so its leading slash ends the host part of the URI.
      getWorkspaceTarget: () => parseWorkspaceInput(remote ? `ssh://ann@box${root}` : root),
      getSshManagerForTarget: () => session,
    }),
  )
  const call = (method: string, params: object) => (handlers as RpcHandlers)[method]!(params as never)
  return { dir, root, call, runWithCallContext }
}

test.each([false, true])('the pages list and read what a session produced (on a host: %s)', async (remote) => {
  const { dir, root, call, runWithCallContext } = openGateway(remote)
  const file = { path: join(root, 'sub/report.txt'), relativePath: 'sub/report.txt', size: 6 }
  const listed = remote ? { ...file, remote: true } : file
  expect(await call('artifact.list_files', {})).toMatchObject({ base: root, total: 1, files: [listed] })
  // One byte is allowed, so the data is just "r", while size still tells the full 6 bytes.
  expect(
    await call('artifact.read_file', { filePath: 'sub/report.txt', encoding: 'base64', maxBytes: 1 }),
  ).toMatchObject({ path: file.path, data: Buffer.from('r').toString('base64'), size: 6, truncated: true })
  // The folder asked for is the parent of the workspace. Locally that is refused; on a host the
  // call succeeds and its base is still the workspace root.
  if (remote) expect(await call('artifact.list_files', { dirPath: dir })).toMatchObject({ base: root })
  else await expect(call('artifact.list_files', { dirPath: dir })).rejects.toMatchObject({ code: 'PATH_NOT_ALLOWED' })

  // Without a folder it is that of the call, whatever the window shows.
  const own = remote ? `ssh://ann@box${root}/sub` : join(root, 'sub')
  // The context of the call overrides the workspace that getWorkspaceTarget reports, which is
  // still the root here.
  expect(await runWithCallContext({ runWorkspaceRoot: own }, () => call('artifact.list_files', {}))).toMatchObject({
    base: join(root, 'sub'),
  })

  // Tool output is kept on this machine, also that of a workspace on a host.
  const kept = join(dir, 'data/tool-output/run.txt')
  writeFiles(dir, { 'data/tool-output/run.txt': 'output' })
  // The path looks relative to the workspace, but for a remote one it is answered from the data
  // folder of this machine and marked as a sidecar. In a local workspace the same request fails.
  const answer = call('artifact.read_file', { filePath: '.zolvar/tool-output/run.txt' })
  if (remote) expect(await answer).toMatchObject({ path: kept, data: 'output', sidecar: true })
  else await expect(answer).rejects.toThrow()
})
