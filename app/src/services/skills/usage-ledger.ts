// When the model last read each skill, and how often: a skill that is never read is told from one that is not followed.
import { basename, join, resolve } from 'node:path'
import { readJsonFile, writeJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'

const MAX_ENTRIES = 200

export interface SkillUsage {
  lastUsedAt?: number
  useCount?: number
}

const ledgerPath = (userData: string) => join(userData, 'skill-usage.json')
const keyOf = (path: string) => (process.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path))
const readEntries = (userData: string) => fieldsOf(fieldsOf(readJsonFile(ledgerPath(userData))).entries)

/** Takes any file that was read. Never fails. */
export function recordSkillRead({
  userData,
  skillPath,
  sessionId,
}: {
  userData: string
  skillPath: string
  sessionId?: string
}) {
  if (basename(skillPath).toLowerCase() !== 'skill.md') return
  const { [keyOf(skillPath)]: earlier, ...others } = readEntries(userData)
  const { count, lastSessionId } = fieldsOf(earlier)
  const entry = {
    path: resolve(skillPath),
    count: (Number(count) || 0) + 1,
    lastAt: Date.now(),
    lastSessionId: sessionId || textOf(lastSessionId),
  }
  // The one read longest ago comes first.
  const kept = Object.entries({ ...others, [keyOf(skillPath)]: entry }).slice(-MAX_ENTRIES)
  try {
    writeJsonFile(ledgerPath(userData), { version: 1, entries: Object.fromEntries(kept) })
  } catch {
    // a side record: the read itself has succeeded
  }
}

export function withSkillUsage<Skill extends { skillPath: string }>(
  userData: string,
  skills: Skill[],
): (Skill & SkillUsage)[] {
  const entries = readEntries(userData)
  return skills.map((skill) => {
    const { lastAt, count } = fieldsOf(entries[keyOf(skill.skillPath)])
    return count ? { ...skill, lastUsedAt: Number(lastAt) || 0, useCount: Number(count) || 0 } : skill
  })
}
