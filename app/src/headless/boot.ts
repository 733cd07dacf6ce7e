// Boots a process without windows: the data directory, the workspace, the core, and beside its start all other services.

import { mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { startCore } from '../entrances/core-start.ts'
import { codedError } from '../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../foundation/base/unknown-value.ts'
import type { CoreChild } from '../foundation/core-client/core-process.ts'
import { zolvarDefaultWorkspaceDir } from '../foundation/home/agent-home.ts'
import { resolveUserDataDir } from '../foundation/home/user-data-dir.ts'
import type { HeadlessLogger } from './log.ts'
import { assembleServices } from './services.ts'

/** For the log only: nothing consults it. */
export const UNAVAILABLE_CAPABILITIES: readonly string[] = Object.freeze([
  'browser_*（需桌面外壳的内嵌浏览器）',
  'computer_*（需桌面截图 / 输入）',
  'camera_look（需手机端连接）',
  'desktop_camera_look（需本机摄像头与 ffmpeg）',
  'desktop_camera_ptz（需带云台的本机摄像头：DirectShow / v4l2-ctl）',
  'agent_clarify / session_new / session_set_workspace（Renderer-only）',
])

export interface BootOptions {
  log: HeadlessLogger
  userData?: string
  workspace?: string
  /** For this process only; the stored permissions stay as they are. */
  sandbox?: string
  secretKeyFile?: string
  /** Also serves the phone page and the window's pages, at this address. */
  web?: boolean
  host?: string
  port?: number
  /** Also runs the stored plans. */
  plans?: boolean
  /** Of the tasks from phones and peers. */
  model?: string
  route?: string
  /** A core that was started before the program was loaded. */
  coreChild?: CoreChild | null
  /** It ends with the user's own task. */
  isBrief?: boolean
  /** False: without a core the boot goes on without one. */
  requireCore?: boolean
}

export type HeadlessBoot = Awaited<ReturnType<typeof bootHeadless>>

export async function bootHeadless(options: BootOptions) {
  const { log } = options
  const userData = makeDir(resolveUserDataDir({ overrideDir: options.userData }), '--user-data', 0o700) // it holds every conversation
  const givenWorkspace = options.workspace || process.env['ZOLVAR_WORKSPACE']?.trim()
  const workspacePath = makeDir(resolve(givenWorkspace || zolvarDefaultWorkspaceDir()), '--workspace')

  const core = startCore(userData, log.info, options.coreChild)
  if (!core && options.requireCore !== false) throw coreMissing()
  const booted = await assembleServices({ ...options, userData, workspacePath, core })
  log.info(`工作空间：${workspacePath}`)
  log.info(`数据目录：${userData}`)
  log.info(`无窗口模式不可用的能力：${UNAVAILABLE_CAPABILITIES.join('、')}`)
  return booted
}

function makeDir(path: string, option: string, mode?: number): string {
  try {
    mkdirSync(path, { recursive: true, mode })
  } catch (error) {
    const message = `无法使用文件夹 ${path}（${messageOf(error)}）。请用 ${option} 指定另一个文件夹`
    throw codedError(codeOf(error), message, { cause: error, userSafe: true })
  }
  return path
}

function coreMissing() {
  const message = 'zolvar-core 未就绪：请设置 ZOLVAR_CORE_BIN 或把 bin/zolvar-core 放到探测路径（见 docs/HEADLESS.md）'
  return codedError('CORE_UNAVAILABLE', message)
}
