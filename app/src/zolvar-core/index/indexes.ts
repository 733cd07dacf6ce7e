// The indexes of this core: where each lies, which builds run, and what happens to one that is damaged.
import { hash } from 'node:crypto'
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { codedError } from '../../foundation/base/coded-error.ts'
import { isSqliteDamage } from '../../foundation/base/file-lock.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { CoreConfig } from '../../foundation/core-client/core-protocol.ts'
import type { Embedder } from '../embed.ts'
import { embeddingPlanOf } from '../embedding-plan.ts'
import { createThread } from '../threads/thread.ts'
import type { BuilderOwner } from './build/builder.ts'
import {
  filesOfIndex,
  type IndexKind,
  isOldForm,
  NEVER_BUILT,
  olderIndex,
  readState,
  storedBuilds,
  withIndex,
} from './database.ts'
import { BUILD_POLL_MS, isHeldByAnother } from './lock.ts'
import type { LiveState } from './status.ts'

const KINDS = ['codebase', 'graph'] as const
/** A disk that damages every new index must not keep the core building. */
const REPLACE_PAUSE_MS = 60_000

/** While the agent edits it stays warm. */
const BUILDER_REST_MS = 30_000

/** Answers like that of a root which has none yet. */
const NO_INDEX = ''

const isUnusable = (error: unknown) => isSqliteDamage(error) || isOldForm(error)

export interface IndexDeps {
  getConfig: () => CoreConfig
  embed: Embedder['embed']
  log: (line: string) => void
}

interface BuildOptions {
  force?: boolean
  vectors?: boolean
  changedPaths?: readonly string[] | null
}

export function createIndexes({ getConfig, embed, log }: IndexDeps) {
  const builds = new Map<string, { ended: Promise<void> }>()
  /** Those that could not be stored. */
  const failures = new Map<string, string>()
  const replacedAt = new Map<string, number>()
  let isSwept = false

  const plan = () => embeddingPlanOf(getConfig().embedding ?? {})
  const keyOf = (root: string, kind: IndexKind) => `${kind}:${resolve(root)}`

  const offers: BuilderOwner = {
    async embed(signature, texts) {
      if (plan()?.signature !== signature) throw new Error('向量设置在构建期间改变了')
      return embed(texts, true)
    },
  }
  const builder = createThread('builder', { offers, ownProcess: true, restMs: BUILDER_REST_MS })

  function dataDir(): string {
    const folder = getConfig().data_dir || process.env.ZOLVAR_DATA_DIR
    if (!folder) throw codedError('STORE_NOT_CONFIGURED', '索引还没有数据目录')
    return folder
  }

  const fileOf = (root: string) =>
    getConfig().index_db_path || join(dataDir(), 'index', `${hash('sha1', resolve(root)).slice(0, 20)}.sqlite`)

  function storedState(root: string, kind: IndexKind) {
    const file = fileOf(root)
    try {
      return existsSync(file) ? withIndex(file, (db) => readState(db, kind)) : NEVER_BUILT
    } catch (error) {
      if (isUnusable(error) && replace(root, error)) return NEVER_BUILT
      return { ...NEVER_BUILT, lastError: `索引库打不开：${messageOf(error)}` }
    }
  }

  function stateOf(root: string, kind: IndexKind): LiveState {
    const state = storedState(root, kind)
    const key = keyOf(root, kind)
    if (!builds.has(key))
      return { ...state, indexing: isHeldByAnother(state.lock), lastError: failures.get(key) ?? state.lastError }
    // Until the thread has taken the lock, what is stored speaks of the build before.
    const early = state.lock ? {} : { phase: 'walking', filesDone: 0, filesTotal: 0 }
    return { ...state, ...early, indexing: true, lastError: '' }
  }

  /** Joins the build that runs, if one does. Never fails: the status tells. */
  function build(
    root: string,
    kind: IndexKind,
    { force = false, vectors = false, changedPaths = null }: BuildOptions = {},
  ) {
    const key = keyOf(root, kind)
    const run = async () => {
      const target = { file: fileOf(root), root: resolve(root), kind, dataDir: dataDir(), changedPaths }
      if (getConfig().index_db_path) hideFromGit(target.file)
      // The other core may have passed what has changed since.
      while (!(await builder.call('build', target, { force, vectors, plan: plan() }))) await pause(BUILD_POLL_MS)
    }
    const fail = (error: unknown) => {
      if (!(isUnusable(error) && replace(root, error))) failures.set(key, messageOf(error))
    }
    failures.delete(key)
    return builds.getOrInsertComputed(key, () => ({
      ended: run()
        .finally(() => builds.delete(key))
        .then(sweepOnce, fail),
    })).ended
  }

  function sweepOnce() {
    if (isSwept || getConfig().index_db_path) return
    isSwept = true
    builder
      .call('removeIndexesOfVanishedRoots', join(dataDir(), 'index'))
      .catch((error) => log(`旧索引未清理：${messageOf(error)}`))
  }

  /** All of an index can be made again, so one that can't be used is. False when that was tried a moment ago. */
  function replace(root: string, error: unknown): boolean {
    const file = fileOf(root)
    if (Date.now() - (replacedAt.get(file) ?? 0) < REPLACE_PAUSE_MS) return false
    replacedAt.set(file, Date.now())
    log(`${isOldForm(error) ? '索引库是旧格式' : '索引库已损坏'}，重建 ${root}：${messageOf(error)}`)
    const replaceNow = () => {
      const kinds = isOldForm(error) ? storedBuilds(file).map(({ kind }) => kind) : KINDS
      for (const [i, part] of filesOfIndex(file).entries())
        if (!isOldForm(error)) rmSync(part, { force: true })
        else if (existsSync(part)) renameSync(part, filesOfIndex(olderIndex(file))[i]!)
      for (const kind of kinds) void build(root, kind)
    }
    const running = KINDS.flatMap((kind) => builds.get(keyOf(root, kind))?.ended ?? [])
    if (!running.length) replaceNow()
    else
      Promise.all(running)
        .then(replaceNow)
        .catch((failure) => log(`索引库未能替换：${messageOf(failure)}`))
    return true
  }

  /** Runs a question to the index of a root. */
  async function ask<T>(root: string, question: (file: string) => Promise<T>): Promise<T> {
    try {
      return await question(fileOf(root))
    } catch (error) {
      if (!isUnusable(error)) throw error
      const isReplaced = replace(root, error)
      if (isOldForm(error)) return question(NO_INDEX)
      const next = isReplaced ? '正在重建' : '请稍后在「索引」面板重建'
      throw codedError('INDEX_DAMAGED', `索引库已损坏，${next}；先用 grep 直接查`)
    }
  }

  return { plan, stateOf, build, ask, builder }
}

/** On an SSH host the index lies inside the project. */
function hideFromGit(file: string) {
  const list = join(dirname(file), '.gitignore')
  mkdirSync(dirname(file), { recursive: true })
  if (!existsSync(list)) writeFileSync(list, `${basename(file)}*\n.gitignore\n`)
}
