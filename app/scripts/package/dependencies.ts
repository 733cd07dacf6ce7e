// The packages that the program needs at run time on one system, installed apart from the development tree.
import { execFile } from 'node:child_process'
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { APP_ROOT } from '../../src/foundation/base/app-root.ts'

export const SYSTEMS = ['linux', 'win32'] as const
export type System = (typeof SYSTEMS)[number]

export const REPOSITORY = join(APP_ROOT, '..')

const NPM_FILES = ['package.json', 'package-lock.json', '.npmrc', 'app/package.json']

/** Answers the folder that holds their `node_modules`. It is shipped, so nothing in it may be changed. */
export async function installDependencies(system: System): Promise<string> {
  const folder = join(APP_ROOT, 'build', 'dependencies', system)
  const stamp = join(folder, 'node_modules', '.zolvar-lock')
  const lock = readFileSync(join(REPOSITORY, 'package-lock.json'))
  if (existsSync(stamp) && lock.equals(readFileSync(stamp))) return folder

  for (const file of NPM_FILES) cpSync(join(REPOSITORY, file), join(folder, file))
  const target = [`--os=${system}`, '--cpu=x64', '--libc=glibc']
  const args = ['ci', '--prefix=.', '--omit=dev', ...target, '--prefer-offline', '--no-fund', '--no-audit']
  await promisify(execFile)('npm', args, { cwd: folder })
  writeFileSync(stamp, lock)
  return folder
}
