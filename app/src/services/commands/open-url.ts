// Opens web addresses in the user's default browser, and files in their default application.

import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { closeSync, openSync, readSync, rmSync } from 'node:fs'
import { devNull, homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { codedError } from '../../foundation/base/coded-error.ts'
import { privateTempDir } from '../../foundation/base/private-temp-dir.ts'
import { attachExecSettlement } from './shell-runner.ts'
import { cmdArguments, commandInterpreter } from './windows-command.ts'

const OPENER_WAIT_MS = 15_000
const MAX_REASON_BYTES = 4000
const EXPLORER = 'explorer.exe'

function assertHttpUrl(url: unknown): string {
  const text = String(url ?? '').trim()
  const refuse = (message: string) => codedError('INVALID_URL', message)
  const parsed = URL.parse(text)
  if (!parsed) throw refuse('无效的 URL')
  if (parsed.protocol !== 'http:' && parsed.protocol !== 'https:') throw refuse('仅支持 http/https 链接')
  return text
}

export async function openExternalUrl(url: unknown): Promise<{ ok: true; url: string }> {
  const address = assertHttpUrl(url)
  await runOpener(openerOf(address), 'OPEN_URL_FAILED')
  return { ok: true, url: address }
}

/** Rejects with the system's own text. */
export function openPath(path: string): Promise<void> {
  const file = resolve(path) // never taken for an option or an address
  return runOpener(process.platform === 'win32' ? [EXPLORER, [`"${file}"`]] : openerOf(file), 'OPEN_PATH_FAILED')
}

/** The application that is opened inherits it: with a pipe to this process, its first warning after our end would kill it. */
function openNamelessFile(): number {
  try {
    const path = join(privateTempDir('zolvar-host-proc'), `opener-${randomUUID()}`)
    const file = openSync(path, 'wx+', 0o600)
    rmSync(path)
    return file
  } catch {
    return openSync(devNull, 'r+') // without a reason a failure counts as none
  }
}

async function runOpener([program, args]: [string, string[]], failureCode: string) {
  const isWindows = process.platform === 'win32'
  const errors = openNamelessFile()
  const waiting = new AbortController()
  try {
    const opener = spawn(program, args, {
      cwd: homedir(),
      detached: !isWindows, // a browser that it starts outlives this process
      windowsHide: program !== EXPLORER, // it has no console, and would hide the window that it opens
      windowsVerbatimArguments: isWindows,
      stdio: ['ignore', 'ignore', errors],
    })
    opener.unref()
    // An opener that starts the browser itself runs for as long as the browser does.
    const late = sleep(OPENER_WAIT_MS, null, { signal: waiting.signal })
    late.catch(() => {}) // no longer needed
    const result = await Promise.race([attachExecSettlement({ life: opener }), late])
    if (!result?.code) return
    // Some exit with a code of their own although the page is there; only an explained failure counts.
    const bytes = Buffer.alloc(MAX_REASON_BYTES)
    const reason = bytes.toString('utf8', 0, readSync(errors, bytes, { position: 0 })).trim()
    if (reason) throw new Error(reason)
  } catch (error) {
    throw codedError(failureCode, (error as Error).message)
  } finally {
    waiting.abort()
    closeSync(errors)
  }
}

function openerOf(url: string): [program: string, args: string[]] {
  if (process.platform === 'darwin') return ['open', [url]]
  if (process.platform !== 'win32') return ['xdg-open', [url]]
  // Carets protect every character; white space and quotes have a form of their own in addresses.
  const plain = url.replace(/[\s"]/g, encodeURIComponent).replace(/[^\w/:.?=~-]/g, '^$&')
  return [commandInterpreter(), cmdArguments(`start "" ${plain}`)]
}
