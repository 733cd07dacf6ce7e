// The skills that the last scan found, and which of them are on. The main process has the last word on both.
import type { ListedSkill } from '../../../bridge/channels/skills.ts'
import { fieldsOf, isRecord } from '../../../foundation/base/unknown-value.ts'
import { isSkillEnabled, type SkillEnabledMap } from '../../../services/skills/taxonomy.ts'
import { bridge } from '../../core/bridge.ts'
import { readStoredJson, removeStored, writeStored } from '../../core/stored-keys.ts'

/** Null before the first scan. */
export let scannedSkills: ListedSkill[] | null = null
let skillsEnabledMap: SkillEnabledMap = {}

export const isEnabled = (skill: ListedSkill) => isSkillEnabled(skillsEnabledMap, skill)

export async function loadSkills(): Promise<ListedSkill[]> {
  const [scan, choices] = await Promise.all([bridge.scanSkills?.(), bridge.getSkillsEnabled?.()])
  scannedSkills = scan?.skills ?? []
  skillsEnabledMap = choices?.enabled ?? {}
  if (choices?.exists === false) await importLegacyEnabledSkills()
  return scannedSkills
}

/** Earlier versions kept the choices in the page. */
async function importLegacyEnabledSkills() {
  const stored = readStoredJson('skillsEnabled')
  if (!isRecord(stored)) return
  for (const [id, on] of Object.entries(stored)) await setSkillEnabledFlag(id, Boolean(on)).catch(console.warn)
  removeStored('skillsEnabled')
}

export async function setSkillEnabledFlag(id: string, enabled: boolean) {
  skillsEnabledMap = (await bridge.setSkillEnabled?.({ id, enabled }))?.enabled ?? skillsEnabledMap
}

const loadHiddenSkillIds = () => fieldsOf(readStoredJson('skillsHidden'))

/** In place of deleting one that was pre-installed. */
export const hideSkill = ({ id }: ListedSkill) =>
  writeStored('skillsHidden', JSON.stringify({ ...loadHiddenSkillIds(), [id]: true }))

/** One that can be deleted is never hidden. */
export function visibleSkills(): ListedSkill[] {
  const hidden = loadHiddenSkillIds()
  return (scannedSkills ?? []).filter(({ id, deletable }) => deletable || hidden[id] !== true)
}
