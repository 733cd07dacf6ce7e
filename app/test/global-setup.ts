// One temporary folder for a whole run: what is still written after a test has removed its own goes with it.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

export default function makeTemporaryFolder() {
  const dir = mkdtempSync(join(tmpdir(), 'zolvar-tests-'))
  process.env.TMPDIR = dir // the workers inherit it
  return () => rmSync(dir, { recursive: true, force: true })
}
