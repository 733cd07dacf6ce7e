// What a whole run shares: the build, compiled code, and one temporary folder, with which goes whatever is still
// written after a test has removed its own.
import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { buildProgram } from './fixtures/desktop/desktop-program.ts'

export default function setUpRun() {
  buildProgram()
  process.env.NODE_COMPILE_CACHE = join(APP_ROOT, 'build/compile-cache')
  process.env.GIT_CONFIG_NOSYSTEM = '1' // a helper named there would have each look at a repository judge it
  // Git looks after each commit whether it should tidy up, by a process of its own. It never has to here.
  Object.assign(process.env, {
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_0: 'maintenance.auto',
    GIT_CONFIG_VALUE_0: 'false',
  })
  const dir = mkdtempSync(join(tmpdir(), 'zolvar-tests-'))
  chmodSync(dir, 0o711) // the home of another account lies below it when the tests run as root
  process.env.TMPDIR = dir // the workers inherit it
  return () => rmSync(dir, { recursive: true, force: true })
}
