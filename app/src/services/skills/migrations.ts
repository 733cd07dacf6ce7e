// Copies skills from three older places into the agent home, each once. Nothing is overwritten and no source is changed.
import { constants, cpSync, existsSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import {
  globalSkillsDir,
  SEEDED_SKILL_CATEGORIES,
  userDataSkillsDir,
  workspaceSkillsDir,
  zolvarHome,
  zolvarSkillsDir,
} from '../../foundation/home/agent-home.ts'
import type { Log } from '../../foundation/logs/log.ts'
import { parseFrontmatter } from './frontmatter.ts'
import { NO_SKILL_FOLDERS, SKILL_FILE } from './scanner.ts'

const WORKSPACE_KEY_CHARS = 48

const markerPath = (name: string) => join(zolvarHome(), `.migrated-${name}.json`)

/** Of the folder that other agent tools share: whole skills whose names are free. Tells how many. */
export function migrateAgentsSkillsToZolvar(): number {
  const marker = markerPath('agents-skills-v1')
  if (existsSync(marker)) return 0
  const source = globalSkillsDir()
  const names = (existsSync(source) ? readdirSync(source, { withFileTypes: true }) : [])
    .filter((entry) => entry.isDirectory() && !NO_SKILL_FOLDERS.has(entry.name))
    .map(({ name }) => name)
    .filter((name) => existsSync(join(source, name, SKILL_FILE)) && !existsSync(join(zolvarSkillsDir(), name)))
  // Aside first: half a copy would count as present the next time.
  const aside = join(zolvarHome(), `.skill-copy-${process.pid}`)
  try {
    for (const name of names) {
      cpSync(join(source, name), aside, { recursive: true, verbatimSymlinks: true })
      renameSync(aside, join(zolvarSkillsDir(), name))
    }
  } finally {
    rmSync(aside, { recursive: true, force: true })
  }
  writeFileSync(marker, JSON.stringify({ copied: names.length, names, at: new Date().toISOString() }, null, 2))
  return names.length
}

type FolderCheck = (folder: string) => Promise<boolean>

/** How many files. Links are not followed: in a repository they may lead anywhere. */
async function copyTreeIfMissing(from: string, to: string, isWanted: FolderCheck, isTop = true): Promise<number> {
  let copied = 0
  await mkdir(to, { recursive: true })
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)]
    // A skill in the top folder itself would hide all those below it.
    if (NO_SKILL_FOLDERS.has(entry.name) || (isTop && /^(README|SKILL)\.md$/i.test(entry.name))) continue
    if (entry.isDirectory()) {
      if (await isWanted(source)) copied += await copyTreeIfMissing(source, target, isWanted, false)
    } else if (entry.isFile() && !existsSync(target)) {
      await copyFile(source, target, constants.COPYFILE_EXCL)
      copied++
    }
  }
  return copied
}

async function migrateOnce(
  name: string,
  source: string,
  isWanted: FolderCheck = async () => true,
  facts: object = {},
): Promise<number> {
  if (existsSync(markerPath(name))) return 0
  const copied = existsSync(source) ? await copyTreeIfMissing(source, zolvarSkillsDir(), isWanted) : 0
  await writeFile(markerPath(name), JSON.stringify({ at: Date.now(), copied, ...facts }))
  return copied
}

const migrateAppDataSkills = (userData: string) => migrateOnce('appdata-skills-v1', userDataSkillsDir(userData))

async function migrateWorkspaceSkills(workspacePath: string) {
  const source = workspaceSkillsDir(workspacePath)
  const key = workspacePath.replace(/[^\w-]+/g, '_').slice(0, WORKSPACE_KEY_CHARS)

  /**
   * A repository may be a stranger's. What would pass for a pre-installed skill, or by its key for one that the user has
   * switched on, stays there: it would be on in every other workspace too.
   */
  async function bringsNoRights(folder: string) {
    if (SEEDED_SKILL_CATEGORIES.has(relative(source!, folder).toLowerCase())) return false
    const text = await readFile(join(folder, SKILL_FILE), 'utf8').catch(() => '')
    return !parseFrontmatter(text).meta.skillKey
  }
  return source ? migrateOnce(`workspace-skills-${key}`, source, bringsNoRights, { workspacePath }) : 0
}

/** At the desktop's start. Never fails: what is left is copied at the next. */
export async function migrateDesktopSkills(userData: string, workspacePath: string, log: Pick<Log, 'info' | 'warn'>) {
  try {
    const fromData = await migrateAppDataSkills(userData)
    if (fromData) log.info(`已从 AppData 合并 ${fromData} 个技能文件到 ~/.zolvar/skills`)
    const fromWorkspace = await migrateWorkspaceSkills(workspacePath)
    if (fromWorkspace) log.info(`已从工作空间 .zolvar/skills 合并 ${fromWorkspace} 个技能文件到 ~/.zolvar/skills`)
  } catch (error) {
    log.warn(`技能种子/迁移失败: ${messageOf(error)}`)
  }
}
