// Lets the changes of one file follow each other, so that none works on a text that another one is replacing.
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { resolveRealPath } from '../../foundation/workspace/path-policy.ts'
import { sshTargetKey, type WorkspaceTarget } from '../../foundation/workspace/target.ts'

/** The key names the machine as well as the path. Handler tables come and go, so the order is kept for the process. */
export const inFileOrder = createKeyedQueue()

/** For a change of several files at once. Always in the same order, so that two such changes never wait for each other. */
export const inOrderOfFiles = <T>(keys: readonly string[], change: () => Promise<T>): Promise<T> =>
  [...new Set(keys)].sort().reduceRight((next, key) => () => inFileOrder(key, next), change)()

/** One file has one key, also behind links. */
export async function fileKeyHere(path: string): Promise<string> {
  const real = await resolveRealPath(path).catch(() => path)
  return `local:${process.platform === 'win32' ? real.toLowerCase() : real}`
}

export const fileKeyOnHost = (target: WorkspaceTarget | null, absPath: string) => `${sshTargetKey(target)}:${absPath}`
