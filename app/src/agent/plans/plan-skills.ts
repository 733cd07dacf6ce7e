// The skills by which a plan's runs go. The plans page stores their ids; the agent knows only what its prompt shows of them.
import { basename, dirname, resolve } from 'node:path'
import { textOf } from '../../foundation/base/unknown-value.ts'
import { LOCAL_PATH_PREFIX } from '../../foundation/workspace/host-local.ts'
import { readEnabledMap } from '../../services/skills/enabled-store.ts'
import { type ScannedSkill, type SkillPlace, scanSkillFiles } from '../../services/skills/scanner.ts'
import { isSkillEnabled } from '../../services/skills/taxonomy.ts'
import { skillPlaceLines } from '../context/service-blocks.ts'

const MAX_SKILLS = 4
const MAX_SKILL_CHARS = 8000

/** Only what a scan finds is read. A name counts for those that are on: a stranger's repository may have one of that name. */
async function skillFinder(place: SkillPlace) {
  const scanned = await scanSkillFiles(place)
  const enabled = readEnabledMap(place.userData)
  return (named: string) => {
    const path = resolve(named.replace(LOCAL_PATH_PREFIX, ''))
    const dir = path.endsWith('SKILL.md') ? dirname(path) : path
    return (
      scanned.find(({ entry }) => entry.id === named) ??
      scanned.find(({ entry }) => entry.dir === dir) ??
      scanned.find(({ entry }) => [entry.name, basename(entry.dir)].includes(named) && isSkillEnabled(enabled, entry))
    )
  }
}

/** Undefined for each that is not found. */
export async function findSkillIds(place: SkillPlace, named: readonly unknown[]) {
  const find = await skillFinder(place)
  return named.map((skill) => find(textOf(skill).trim())?.entry.id)
}

function skillSection({ entry, content: { name, description, content } }: ScannedSkill, place: SkillPlace) {
  const isCut = content.length > MAX_SKILL_CHARS
  return [
    `### 技能：${name}`,
    ...skillPlaceLines(entry, place.workspacePath ?? ''),
    ...(isCut ? ['> 下面只是正文的开头：先用 fs_read_file 把 SKILL.md 读完。'] : []),
    `> ${description}\n`,
    content.slice(0, MAX_SKILL_CHARS),
  ].join('\n')
}

export async function buildTaskSkillsSystem(place: SkillPlace, skillIds: readonly string[]): Promise<string> {
  if (!skillIds.length) return ''
  const find = await skillFinder(place)
  const sections = skillIds.slice(0, MAX_SKILLS).map((id) => {
    const skill = find(id)
    return skill ? skillSection(skill, place) : `### 技能：${id}\n（找不到这个技能）`
  })
  return `【定时任务关联技能】\n\n${sections.join('\n\n---\n\n')}`
}
