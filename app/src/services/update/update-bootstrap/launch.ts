// Starts what installs an update on Windows and outlives this program: Explorer opens a script of the Script Host, which
// starts the runner in PowerShell, hidden.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, existsSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { buildInstallRunnerScript, type RunnerTheme } from './install-runner-script.ts'

const BOM = '\uFEFF'
const DETACHED = { detached: true, stdio: 'ignore' } as const

const POWERSHELL = 'powershell.exe -NoProfile -ExecutionPolicy Bypass -Sta -WindowStyle Hidden'
/**
 * Finds the runner by its own name. The Script Host reads its file in the system's code page, which would garble a path
 * that holds a Chinese user name.
 */
const LAUNCHER_SCRIPT = [
  'Set sh = CreateObject("WScript.Shell")',
  `sh.Run "${POWERSHELL} -File """ & Left(WScript.ScriptFullName, Len(WScript.ScriptFullName) - 3) & "ps1""", 0, False`,
  '',
].join('\r\n')

export interface BootstrapOptions {
  installerPath: string
  version: string
  fromVersion: string
  theme: RunnerTheme
}

/** For files that only tell of the install, which goes on without them. */
function tryToWrite(write: () => void) {
  try {
    write()
  } catch {
    // another program holds the file
  }
}

function logLaunch(text: string) {
  const line = `[${new Date().toISOString()}] ${text}\n`
  tryToWrite(() => appendFileSync(join(tmpdir(), 'zolvar-update-launch.log'), line))
}

/** Answers the path of the progress file. When it throws, nothing has been started. */
export function launchUpdateBootstrap({ installerPath, version, fromVersion, theme }: BootstrapOptions): string {
  if (!existsSync(installerPath)) throw codedError('ENOENT', '安装包不存在')
  const stem = join(tmpdir(), `zolvar-guided-update-${Date.now()}-${process.pid}`)
  const [ps1, vbs] = [`${stem}.ps1`, `${stem}.vbs`]
  const progressFile = join(tmpdir(), 'zolvar-update-progress.json')
  tryToWrite(() => writeFileSync(progressFile, BOM + JSON.stringify({ percent: 4, message: '正在启动安装程序…' })))

  const runner = buildInstallRunnerScript({
    installerPath,
    progressFile,
    bootstrapPid: process.pid,
    targetExeName: basename(process.execPath),
    targetVersion: version,
    fromVersion,
    theme,
  })
  writeFileSync(ps1, BOM + runner)
  writeFileSync(vbs, LAUNCHER_SCRIPT)
  logLaunch(`guided update prepared installer=${installerPath}`)
  logLaunch(`guided update scripts ps=${ps1} vbs=${vbs}`)

  const child = spawn('explorer.exe', [vbs], { ...DETACHED, windowsHide: true, cwd: tmpdir() })
  child.on('error', ({ message }) => logLaunch(`guided update launch error: ${message}`))
  if (!child.pid) {
    logLaunch('guided update launch failed: no pid')
    throw codedError('UPDATE_LAUNCH_FAILED', '无法启动更新引导程序（explorer.exe）')
  }
  child.unref()
  logLaunch(`guided update launched WinForms runner pid=${child.pid}`)
  return progressFile
}

/** Without the runner. A silent install does not start the program afterwards. */
export async function startInstaller(installerPath: string, { silent }: { silent: boolean }) {
  const child = spawn(installerPath, ['--updated', silent ? '/S' : '--force-run'], { ...DETACHED, cwd: tmpdir() })
  child.unref()
  await once(child, 'spawn')
}
