// Which skills the user has switched on or off. It is a file, so that turns without a window see the same choices.
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import type { SkillEnabledMap } from './taxonomy.ts'

const skillsEnabledPath = (userData: string) => join(userData, 'skills-enabled.json')

export const storeExists = (userData: string) => existsSync(skillsEnabledPath(userData))

export function readEnabledMap(userData: string): SkillEnabledMap {
  const stored = fieldsOf(fieldsOf(readJsonFile(skillsEnabledPath(userData))).enabled)
  return Object.fromEntries(Object.entries(stored).flatMap(([id, on]) => (id.trim() ? [[id.trim(), Boolean(on)]] : [])))
}

const belowSkills = (id: string) => /.*[\\/]\.zolvar[\\/]skills[\\/](.+)/.exec(id)?.[1]

/**
 * Where a project's skill was on before the project's folder was renamed or moved: its path is its id. None once the user
 * has made a choice for the new one.
 */
export function formerPlaceOf(id: string, map: SkillEnabledMap): string | undefined {
  const place = belowSkills(id)
  if (!place || Object.hasOwn(map, id)) return undefined
  return Object.keys(map).find((old) => map[old] && belowSkills(old) === place && !existsSync(old))
}

/**
 * One that the user has had made goes by a key in the head of its file, and whoever writes the file anew leaves that out.
 * Only told, never made up for: another may have been put in the folder since.
 */
export const wasOnByKey = (dir: string, map: SkillEnabledMap) =>
  !Object.hasOwn(map, dir) && Boolean(map[`builtin:user:${basename(dir)}`])

export function setSkillEnabled(userData: string, id: string, isOn: boolean): SkillEnabledMap {
  if (!id.trim()) throw new Error('技能 id 必填')
  const enabled = { ...readEnabledMap(userData), [id.trim()]: isOn }
  atomicWriteFileSync(
    skillsEnabledPath(userData),
    JSON.stringify({ version: 1, enabled, updatedAt: Date.now() }, null, 2),
  )
  return enabled
}
