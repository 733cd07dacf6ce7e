// Opens the installation of what Windows lacks to compile a package's native parts.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../../foundation/base/atomic-file.ts'
import { execFileText } from '../../commands/exec-file-text.ts'

const REPAIR_FILE = 'repair-mcp-environment.bat'
const REPAIR_LINES = [
  '@echo off',
  'winget install --exact --id Microsoft.VisualStudio.2022.BuildTools --override "--wait --passive --add Microsoft.VisualStudio.Workload.VCTools --includeRecommended"',
]

/**
 * A refusal is an ordinary result with a text for the user, not an exception.
 */
const notRepaired = (message: string) => ({ ok: false, message })

function writeWindowsMcpRepairBat(userDataPath: string) {
  atomicWriteFileSync(join(userDataPath, REPAIR_FILE), `${REPAIR_LINES.join('\r\n')}\r\n`)
}

/**
 * The checks go from the cheapest to the one that starts a process, and nothing is written or
 * opened until all have passed.
 */
export async function repairMcpEnvironment(userDataPath: string, repairKind: string) {
  if (repairKind === 'npm-cache-busy') return notRepaired('该问题通常需要关闭正在运行的 Node/MCP 进程后重试。')
  if (repairKind !== 'windows-vctools') return notRepaired('当前问题暂不支持自动修复。')
  if (process.platform !== 'win32') return notRepaired('当前环境不是 Windows，无法使用 winget 安装 VS Build Tools。')
  // When the search fails or runs out of time, the catch yields '', which is treated like a winget
  // that was not found.
  if (!(await execFileText('where.exe', ['winget'], { timeout: 10_000 }).catch(() => '')))
    return notRepaired('未检测到 winget。请先安装 App Installer，或手动安装 Visual Studio Build Tools。')

  // Has to be on disk before the window opens, because the command below runs it by name.
  writeWindowsMcpRepairBat(userDataPath)
  // By its name in the working folder: cmd.exe would act on an `&` in the path.
  const args = ['/c', 'start', 'Zolvar MCP Repair', 'cmd.exe', '/k', `.\\${REPAIR_FILE}`]
  const opener = spawn('cmd.exe', args, { cwd: userDataPath, detached: true, stdio: 'ignore' })
  // Rejects if cmd.exe can't be started, so success is not reported for a window that never
  // opened.
  await once(opener, 'spawn')
  // Together with `detached` and the ignored streams, this lets the program exit without waiting
  // for the opener.
  opener.unref()
  return { ok: true, message: '已打开环境修复窗口。安装完成后，请回到 MCP 配置页重新点击“安装到本地”。' }
}
