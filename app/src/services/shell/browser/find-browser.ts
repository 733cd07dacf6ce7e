// Which installed browser shows the windows.

import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import PROGRAMS from './programs.json' with { type: 'json' }

const WINDOWS_ROOTS = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA']
const WINDOWS_PROGRAMS = [
  'Chromium/Application/chrome.exe',
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
]

function usualPlaces(): string[] {
  const [folders, programs] =
    process.platform === 'win32'
      ? [WINDOWS_ROOTS.map((name) => process.env[name] ?? ''), WINDOWS_PROGRAMS]
      : [(process.env.PATH ?? '').split(delimiter), PROGRAMS]
  return programs.flatMap((program) => folders.filter(Boolean).map((folder) => join(folder, program)))
}

export function findBrowser(): string {
  const program = process.env.ZOLVAR_BROWSER?.trim() || usualPlaces().find((file) => existsSync(file))
  if (program) return program
  throw codedError('BROWSER_NOT_FOUND', '未找到浏览器：请安装 Chromium、Chrome 或 Edge，或用 ZOLVAR_BROWSER 指定其程序')
}
