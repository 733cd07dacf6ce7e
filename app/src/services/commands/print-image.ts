// Prints image files on this machine's default printer.

import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { extname, win32 } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import { attachExecSettlement, runShell } from './shell-runner.ts'
import { psSingleQuote } from './windows-command.ts'

const IMAGE_EXTENSIONS: ReadonlySet<string> = new Set('.jpg .jpeg .png .gif .bmp .webp .tif .tiff'.split(' '))

/** Returns the extension of a file that can be printed, in lower case. */
export function assertPrintable(path: string): string {
  const extension = extname(path).toLowerCase()
  if (IMAGE_EXTENSIONS.has(extension)) return extension
  const shown = extension || '(无扩展名)'
  throw codedError('UNSUPPORTED_FORMAT', `不支持的图片格式「${shown}」，支持 jpg/png/gif/bmp/webp/tif`, {
    retryable: false,
  })
}

/** The path is absolute and has been allowed. */
export async function printImage(absPath: string) {
  assertPrintable(absPath)
  if (!existsSync(absPath)) throw codedError('FILE_NOT_FOUND', `文件不存在: ${absPath}`)
  if (process.platform === 'win32') return printImageWindows(absPath)
  const program = process.platform === 'darwin' ? 'lpr' : 'lp'
  return runShell(`${program} ${shellQuoteSingle(absPath)}`, { timeoutMs: 30_000 })
}

async function printImageWindows(absPath: string) {
  const paint = win32.join(process.env['SystemRoot'] || 'C:\\Windows', 'System32', 'mspaint.exe')
  if (existsSync(paint)) {
    const child = spawn(paint, ['/p', absPath], { detached: true, stdio: 'ignore', windowsHide: true })
    child.unref()
    // It opens the file on its own time; only a start that fails is reported.
    await new Promise<void>((resolve, reject) => {
      setTimeout(resolve, 600)
      child.once('error', reject)
    })
    return { ok: true as const, path: absPath, method: 'mspaint' as const }
  }
  const script = `Start-Process -FilePath ${psSingleQuote(absPath)} -Verb Print`
  const child = spawn('powershell.exe', ['-NoProfile', '-Command', script], {
    windowsHide: true,
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  const { code, stderr } = await attachExecSettlement({ err: child.stderr, life: child }, { accumulate: true })
  if (code) throw codedError('PRINT_FAILED', stderr.trim() || `打印失败 (code ${code})`)
  return { ok: true as const, path: absPath, method: 'powershell-print' as const }
}
