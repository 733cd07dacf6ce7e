// The agent pack of this machine: where it lies, and that it is there when a host needs it.
import { execFile } from 'node:child_process'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { APP_ROOT, resourcesDir } from '../../../foundation/base/app-root.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { REMOTE_PACK_DIR_NAME } from '../../../foundation/core-client/core-bridge-path.ts'
import {
  assertRemotePackReady,
  inspectRemotePack,
  lacksOnlyRuntime,
  REMOTE_PACK_RUNTIME_REL,
  RUNTIME_NAME,
} from './pack-layout.ts'

export const getRemoteGatewayPackRoot = () => join(resourcesDir() ?? join(APP_ROOT, 'build'), REMOTE_PACK_DIR_NAME)

let built: Promise<unknown> | undefined

/** Answers its root. An installed program has brought it along; one that runs from the sources makes it, once. */
export async function provideRemotePack(log: (line: string) => void): Promise<string> {
  if (!resourcesDir()) {
    built ??= promisify(execFile)(process.execPath, [join(APP_ROOT, 'scripts/build-pack.ts')], {
      windowsHide: true,
    }).catch((error) => {
      built = undefined
      log(`Remote Agent 打包失败: ${messageOf(error)}`) // the check below says what is missing
    })
    await built
  }
  const packRoot = getRemoteGatewayPackRoot()
  assertRemotePackReady(packRoot)
  return packRoot
}

/** For the log. */
export function describeRemoteGatewayPack(packRoot: string): string {
  const { ok, manifest, missing, detail } = inspectRemotePack(packRoot)
  if (!manifest) return '(缺失，dev 启动时会自动打包)'
  if (lacksOnlyRuntime(missing)) return `(缺少内置 ${RUNTIME_NAME}，dev 启动时会自动打包)`
  if (!ok) return `(包不完整：${detail})`
  return `(${RUNTIME_NAME} ${Math.round(statSync(join(packRoot, REMOTE_PACK_RUNTIME_REL)).size / 1024 / 1024)}MB)`
}
