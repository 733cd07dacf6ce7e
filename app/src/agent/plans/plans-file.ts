// The file of all plans. A window and a headless program may share it, so it is read again whenever it has changed.

import { existsSync, readFileSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { withFileLock } from '../../foundation/base/file-lock.ts'
import { fieldsOf, listOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { PLANS_FILE } from '../../foundation/home/user-data-dir.ts'
import { normalizePlan, type PlanRecord } from './plan-record.ts'

export const planLockPath = (userData: string, name: string) => join(userData, 'plans-locks', name)

/** When each plan that will run again has last ended. Throws for a file that can't be read. */
export function readLastPlanRuns(userData: string): number[] {
  const path = join(userData, PLANS_FILE)
  if (!existsSync(path)) return []
  const stored = listOf(fieldsOf(JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''))).plans)
  return stored
    .map(normalizePlan)
    .flatMap(({ enabled, lastRunAt }) => (enabled && lastRunAt ? Date.parse(lastRunAt) : []))
}

/** When a plan was last changed, or its run recorded. */
export const lastPlanChange = (userData: string) =>
  statSync(join(userData, PLANS_FILE), { throwIfNoEntry: false })?.mtimeMs ?? 0

export function openPlansFile(userData: string, onDamage: (message: string) => void) {
  const path = join(userData, PLANS_FILE)
  let plans: PlanRecord[] = []
  let knownStamp = ''
  /** The file can't be read, or is damaged and could not be moved: a write would destroy it. */
  let damage: unknown

  function stamp() {
    const stats = statSync(path, { throwIfNoEntry: false })
    return stats ? `${stats.ino}:${stats.mtimeMs}:${stats.size}` : ''
  }

  function parse(text: string): PlanRecord[] {
    const stored = fieldsOf(JSON.parse(text.replace(/^\uFEFF/, ''))).plans
    if (!Array.isArray(stored)) throw new Error('plans 不是列表')
    return stored.map(normalizePlan)
  }

  function keepAside(reason: unknown) {
    const kept = `${path}.damaged-${Date.now()}`
    try {
      renameSync(path, kept)
      onDamage(`plans.json 无法读取，已保留为 ${kept}（${messageOf(reason)}）`)
    } catch (error) {
      damage = error
      onDamage(`plans.json 无法读取，也无法移开，计划的改动不会保存（${messageOf(reason)}）`)
    }
  }

  function read(): readonly PlanRecord[] {
    const seen = stamp()
    if (seen === knownStamp) return plans
    let text: string
    try {
      text = seen && readFileSync(path, 'utf8')
    } catch (error) {
      damage = error // it may be sound, and is tried again at the next read
      return plans
    }
    knownStamp = seen
    damage = undefined
    plans = []
    try {
      if (seen) plans = parse(text)
    } catch (error) {
      keepAside(error)
    }
    return plans
  }

  /** `change` gives all plans as they shall be, or null to write nothing. */
  function write(change: (plans: readonly PlanRecord[]) => PlanRecord[] | null) {
    withFileLock(planLockPath(userData, 'store'), () => {
      const changed = change(read())
      if (!changed) return
      if (damage) throw damage
      plans = changed // should the write fail, the next one brings this change to the file
      atomicWriteFileSync(path, JSON.stringify({ version: 1, plans }, null, 2))
      knownStamp = stamp()
    })
  }

  return { read, write }
}
