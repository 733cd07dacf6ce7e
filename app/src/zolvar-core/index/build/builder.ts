// The one thread that writes to indexes.
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isSqliteDamage } from '../../../foundation/base/file-lock.ts'
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import type { CoreParams } from '../../../foundation/core-client/core-protocol.ts'
import { isInAgentCopy } from '../../../foundation/workspace/own-folder.ts'
import type { EmbeddingPlan } from '../../embedding-plan.ts'
import type { CallOf } from '../../threads/link.ts'
import { filesOfIndex, olderIndex, openIndex, storedBuilds, withIndex } from '../database.ts'
import { HEARTBEAT_MS, isHeldByAnother } from '../lock.ts'
import { createSymbolReader } from '../outlines.ts'
import { type BuildTarget, updateFiles } from './build.ts'
import { type BuildRecord, createBuildRecord } from './build-record.ts'
import { createFileRows } from './file-rows.ts'
import { createReaderPool } from './reader-pool.ts'
import { borrowVectors, fillVectors, takeOverVectors } from './vectors.ts'

/** They may have cost hours, or money, and the disk of a root that is gone may only be unplugged. */
const VECTORS_KEPT_MS = 90 * 24 * 60 * 60_000

export type BuilderOwner = {
  /** Fails when the configuration no longer has this signature. */
  embed(signature: string, texts: string[]): Promise<number[][]>
}

export interface BuildWish {
  force: boolean
  vectors: boolean
  plan: EmbeddingPlan | null
}

export function createBuilder(callOwner: CallOf<BuilderOwner>) {
  const readers = createReaderPool()

  /** Its failure costs only the vectors. */
  async function addVectors(
    db: ReturnType<typeof openIndex>,
    record: BuildRecord,
    target: BuildTarget,
    plan: EmbeddingPlan | null,
  ) {
    if (!plan) return '未配置向量通道：片段已建，向量未建'
    try {
      borrowVectors(db, record, target, plan.signature)
      await fillVectors(db, record, plan, (texts) => callOwner('embed', plan.signature, texts))
      return ''
    } catch (error) {
      if (isSqliteDamage(error)) throw error
      return `片段已建，向量未建完：${messageOf(error)}`
    }
  }

  return {
    /**
     * Completes at the end of the build, and with false at once where another core is building. A failure is stored, if
     * the database still takes one.
     */
    async build(target: BuildTarget, { force, vectors, plan }: BuildWish): Promise<boolean> {
      const { file, root, kind } = target
      const db = openIndex(file)
      let heartbeat: NodeJS.Timeout | undefined
      try {
        const begun = db.transaction(() => {
          const found = createBuildRecord(db, kind)
          if (isHeldByAnother(found.state().lock)) return null
          if (force) createFileRows(db, kind).distrustAll()
          const { builtAt, phase, lastError } = found.state()
          found.save({ root, lastError: '', phase: 'walking', filesDone: 0, filesTotal: 0 })
          // A build that was cut off or failed may have missed other paths than those that are named now.
          const isWhole = !force && builtAt > 0 && !phase && !lastError
          return { record: found, changedPaths: isWhole ? target.changedPaths : null }
        })
        if (!begun) return false
        const { record, changedPaths } = begun
        heartbeat = setInterval(() => renewLock(record), HEARTBEAT_MS)
        if (kind === 'codebase') takeOverVectors(db, record, olderIndex(file))
        const lastError = await updateFiles(db, record, { ...target, changedPaths }, readers).then(
          () => (vectors ? addVectors(db, record, target, plan) : ''),
          (error) => describeFailure(error, root),
        )
        record.save({ lock: null, lastError, phase: '' })
        return true
      } finally {
        clearInterval(heartbeat)
        db.close()
      }
    },

    /** A site that is known already, or lies in no file of the graph, is not counted. */
    ingestCallers: (file: string, { calleeSymbolId, calleeName, sites }: CoreParams<'graph.ingest_lsp_callers'>) =>
      withIndex(file, (db) => {
        const add = db.prepareWrite(`
          INSERT OR IGNORE INTO provenCalls SELECT ?, id, ?, ? FROM files WHERE kind = 'graph' AND path = ?`)
        const addSite = ({ line, callerSymbol = '', callerPath }: (typeof sites)[number]) =>
          add.run(calleeSymbolId, Math.floor(line), callerSymbol, callerPath).changes
        return db.transaction(() => {
          const isKnown = createSymbolReader(db).withId(calleeSymbolId)?.name === calleeName
          return { ingested: isKnown ? sites.reduce((count, site) => count + addSite(site), 0) : 0 }
        })
      }),

    /** Worktrees come and go, and each has an index of its own. */
    removeIndexesOfVanishedRoots(folder: string) {
      for (const name of readdirSync(folder)) {
        const file = join(folder, name)
        if (name.endsWith('.sqlite') && isAbandoned(file))
          for (const part of filesOfIndex(file)) rmSync(part, { force: true })
      }
    },
  }
}

function renewLock(record: BuildRecord) {
  try {
    record.save()
  } catch {
    // the build meets the same failure
  }
}

function describeFailure(error: unknown, root: string): string {
  if (isSqliteDamage(error)) throw error
  return codeOf(error) === 'ENOENT' && !existsSync(root) ? `工作区目录不存在：${root}` : messageOf(error)
}

function isAbandoned(file: string): boolean {
  try {
    const states = storedBuilds(file).map(({ state }) => state)
    const root = states[0]?.root
    if (!root || existsSync(root)) return false
    const isDear = states.some(({ vectors, builtAt }) => vectors.count && Date.now() - builtAt < VECTORS_KEPT_MS)
    return isInAgentCopy(root) || !isDear
  } catch {
    return false // whoever uses it finds out what is wrong
  }
}
