// One temporary folder for a whole run: what is still written after a test has removed its own goes with it.
import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

export default function makeTemporaryFolder() {
  const dir = mkdtempSync(join(tmpdir(), 'zolvar-tests-'))
  chmodSync(dir, 0o711) // the home of another account lies below it when the tests run as root
  process.env.TMPDIR = dir // the workers inherit it
  return () => rmSync(dir, { recursive: true, force: true })
}
