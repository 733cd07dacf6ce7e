// What commands have left in a copy and git ignores: trained weights, data or a database. No branch holds those, and no build
// brings them back.
import { posix } from 'node:path'
import { AGENT_METADATA_DIR } from '../../foundation/workspace/own-folder.ts'
import { ARTIFACT_SKIP_DIRS } from '../files/artifact-scan.ts'
import type { GitTarget } from '../git/git-target.ts'

/** As the name of builds too, but trainings and reports write there. */
const OUTPUT = 'out'
/** With the pattern `node_modules/*`, git names each package. */
const PACKAGES = /(?:^|\/)(?:node_modules|\.?venv|__pycache__)\//
const CACHE = /cache|^(?:obj|\.(?:gradle|tox|nox|terraform))$|\.(?:egg-info|pyc|o|class|tsbuildinfo)$/i

/** Relative to the copy. Fails where nobody can tell. */
export async function listIgnored(copy: GitTarget): Promise<string[]> {
  const { ok, code, stdout } = await copy.run(['status', '--porcelain', '-z', '-unormal', '--ignored=matching'])
  if (!ok && code === null) throw new Error('主机没有回答')
  if (!ok) return [] // the files of a broken copy are archived
  const ignored = stdout.split('\0').flatMap((line) => (line.startsWith('!! ') ? line.slice(3) : []))
  return ignored.filter((path) => !path.startsWith(`${AGENT_METADATA_DIR}/`))
}

/** Packages, builds and caches. */
export function isMade(path: string): boolean {
  const name = posix.basename(path)
  return name !== OUTPUT && (ARTIFACT_SKIP_DIRS.has(name) || CACHE.test(name) || PACKAGES.test(path))
}

export const HAS_RESULTS = '副本里有 git 忽略的结果，已保留'

export const listResults = async (copy: GitTarget) => (await listIgnored(copy)).filter((path) => !isMade(path))
