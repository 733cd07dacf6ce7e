// Which skills the user has switched on or off. It is a file, so that turns without a window see the same choices.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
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

export function setSkillEnabled(userData: string, id: string, isOn: boolean): SkillEnabledMap {
  if (!id.trim()) throw new Error('技能 id 必填')
  const enabled = { ...readEnabledMap(userData), [id.trim()]: isOn }
  atomicWriteFileSync(
    skillsEnabledPath(userData),
    JSON.stringify({ version: 1, enabled, updatedAt: Date.now() }, null, 2),
  )
  return enabled
}
