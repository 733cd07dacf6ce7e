// What the tests on the Windows runtime share.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

export async function until<T>(read: () => T | Promise<T>) {
  for (let tries = 0; tries < 1200; tries++, await sleep(50)) {
    const value = await read()
    if (value) return value
  }
  assert.fail(`never came true: ${read}`)
}

/** Its name has a blank and Chinese, as many a user's has. */
export function scratchFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), '张 三-'))
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}
