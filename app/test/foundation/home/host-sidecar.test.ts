/*
 * Checks which paths are served from folders on this machine instead of the workspace, with null
 * for the rest. The first test uses POSIX paths; the second loads the module again on top of
 * Windows path rules, so both can run on one system.
 */
import { homedir } from 'node:os'
import { join, win32 } from 'node:path'
import { expect, test, vi } from 'vitest'
import {
  hostSidecarRoots,
  resolveHostSidecarLocalPath,
  stripWindowsExtendedPrefix,
  workspaceRelativeSpillPath,
} from '../../../src/foundation/home/host-sidecar.ts'

const onHost = { userDataPath: '/data', workspacePath: 'ssh://ann@box/srv' }

test('on an SSH workspace two of its folders are kept on this machine', () => {
  const log = '/data/tool-output/run-1/host_exec-3.log'
  // A leading ./ and the kind of slash make no difference, but the folder name must match in full.
  // Climbing with .. gives null even where it would end in the other kept folder, as in
  // tool-output/../terminals/x.
  for (const [path, expected] of [
    ['.zolvar/tool-output/run-1/host_exec-3.log', log],
    ['./.zolvar/tool-output/run-1/host_exec-3.log', log],
    ['.zolvar\\tool-output\\run-1\\host_exec-3.log', log],
    [workspaceRelativeSpillPath('run-1', 'host_exec-3.log'), log],
    ['.zolvar/terminals', '/data/terminals'],
    ['.zolvar/tool-outputs/x', null],
    ['.zolvar/tool-output/../../notes.txt', null],
    ['.zolvar/tool-output/../terminals/x', null],
    ['/data/tool-output/a.log', null],
    ['', null],
  ] as const) {
    expect(resolveHostSidecarLocalPath(path, onHost), path).toBe(expected)
    // With a local workspace the same relative paths belong to the workspace itself.
    expect(resolveHostSidecarLocalPath(path, { ...onHost, workspacePath: '/srv' }), path).toBeNull()
  }
  expect(hostSidecarRoots('').toolOutput).toBe(join(homedir(), '.zolvar/tool-output'))
})

test('paths of Windows are recognised in every form', async () => {
  for (const [path, plain] of [
    ['\\\\?\\UNC\\server\\share\\a', '\\\\server\\share\\a'],
    ['\\\\?\\C:\\a\\b', 'C:\\a\\b'],
    ['//?/unc/server/share/a', '\\\\server\\share\\a'],
    ['//?/C:/a/b', 'C:\\a\\b'],
    ['/c/a', '/c/a'],
  ] as const)
    expect(stripWindowsExtendedPrefix(path)).toBe(plain)

  // The module picks up node:path when it is loaded, so the module cache has to be emptied before
  // the import; otherwise the copy loaded above, with POSIX rules, would come back.
  vi.doMock('node:path', () => ({ ...win32, default: win32 }))
  vi.resetModules()
  const sidecar = await import('../../../src/foundation/home/host-sidecar.ts')
  vi.doUnmock('node:path')
  const data = 'C:\\Users\\u\\AppData\\x'
  const image = `${data}\\tool-output\\vision\\17\\a.png`
  for (const workspacePath of ['ssh://ann@box/srv', 'C:\\ws']) {
    const options = { userDataPath: data, workspacePath }
    // The answer comes without the extended prefix, whether the workspace is remote or local.
    expect(sidecar.resolveHostSidecarLocalPath(`\\\\?\\${image}`, options)).toBe(image)
    expect(sidecar.resolveHostSidecarLocalPath('C:\\elsewhere\\a.png', options)).toBeNull()
  }
})
