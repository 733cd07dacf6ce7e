// Which installed browser shows the windows.

import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, dirname, join, resolve } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import PROGRAMS from './programs.json' with { type: 'json' }

const WINDOWS_ROOTS = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA']
const WINDOWS_PROGRAMS = [
  'Chromium/Application/chrome.exe',
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
]

/** Ubuntu's, which other browsers precede: the script that is called `chromium-browser` there starts it as well. */
const CONFINED = '/snap/bin/chromium'

function usualPlaces(): string[] {
  const [folders, programs] =
    process.platform === 'win32'
      ? [WINDOWS_ROOTS.map((name) => process.env[name] ?? ''), WINDOWS_PROGRAMS]
      : [(process.env.PATH ?? '').split(delimiter).filter((folder) => folder !== dirname(CONFINED)), PROGRAMS]
  return programs.flatMap((program) => folders.filter(Boolean).map((folder) => resolve(folder, program)))
}

export function findBrowser(): string {
  const program = process.env.ZOLVAR_BROWSER?.trim() || usualPlaces().find((file) => existsSync(file))
  if (program) return program
  throw codedError('BROWSER_NOT_FOUND', '未找到浏览器：请安装 Chromium、Chrome 或 Edge，或用 ZOLVAR_BROWSER 指定其程序')
}

/** A browser that sees no hidden folder, and has a `/tmp` of its own, shares this folder with us. */
export const folderOfConfined = () =>
  findBrowser().endsWith(CONFINED) ? join(homedir(), 'snap/chromium/common') : undefined
