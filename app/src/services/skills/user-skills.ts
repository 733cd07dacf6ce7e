// Makes, changes and removes the skills that are the user's own, for the settings page and the agent's tools alike.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { cp, readFile, realpath, rm } from 'node:fs/promises'
import { basename, join, relative, resolve } from 'node:path'
import { fileStamp } from '../../foundation/base/file-stamp.ts'
import { oneLine, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import {
  ensureAgentHomeDirs,
  evaluateSkillDeletable,
  SEEDED_SKILL_CATEGORIES,
  type SkillDeletableVerdict,
  zolvarHome,
  zolvarSkillsDir,
} from '../../foundation/home/agent-home.ts'
import { replaceFileContent } from '../files/file-replace.ts'
import { setSkillEnabled } from './enabled-store.ts'
import { parseFrontmatter, rewriteSkillFile, type SkillMeta } from './frontmatter.ts'
import { NO_SKILL_FOLDERS, SKILL_FILE, type SkillPlace, skillRootsOf } from './scanner.ts'
import { USER_CATEGORY } from './taxonomy.ts'

const FOLDER_NAME_MAX_CHARS = 64
const PLACEHOLDER_BODY = '（由Zolvar Agent 创建，请在此补充技能说明与操作步骤。）'
const NO_SKILL = '目标目录不是技能目录（缺少 SKILL.md）'

type Refusals = Partial<Record<SkillDeletableVerdict['reason'], string>> & { OUTSIDE_ROOTS: string }

const UPDATE_REFUSALS: Refusals = {
  ROOT_DIR: '不能改技能根目录',
  SEEDED: '预装内置技能不可修改（它随包更新，改了下次升级就丢）',
  OUTSIDE_ROOTS: '仅可修改当前扫描范围内的技能目录',
}
const DELETE_REFUSALS: Refusals = {
  ROOT_DIR: '不能删除技能根目录',
  SEEDED: '预装内置技能不可删除',
  OUTSIDE_ROOTS: '仅可删除当前扫描范围内的技能目录',
}

export interface SkillFields {
  name?: unknown
  description?: unknown
  content?: unknown
}

export type CreatedSkill = ReturnType<typeof createUserSkill>
/** What a window is told when its skills have changed. */
export type SkillChange = CreatedSkill | (({ updated: string } | { deleted: string }) & { kept: string })

const sanitizeSkillFolderName = (name: string) =>
  name
    .trim()
    .replace(/[<>:"/\\|?*\p{Cc}]|\s+|^\./gu, '-')
    .slice(0, FOLDER_NAME_MAX_CHARS)
    .toWellFormed() || 'custom-skill'

/** Never one that would pass for pre-installed, or that no scan enters. */
export function freeSkillDir(name: string): string {
  const base = sanitizeSkillFolderName(name)
  for (let count = 0; ; count++) {
    const folder = count ? `${base}-${count}` : base
    const dir = join(zolvarSkillsDir(), folder)
    if (!SEEDED_SKILL_CATEGORIES.has(folder) && !NO_SKILL_FOLDERS.has(folder) && !existsSync(dir)) return dir
  }
}

/** Models often send the whole file for its text: its head would stand in the new one a second time, without effect. */
function withoutHead(text?: string): { meta: SkillMeta; body?: string } {
  const { meta, body } = parseFrontmatter(text ?? '')
  return meta.name || meta.description ? { meta, body } : { meta: {}, body: text }
}

/** It is switched on at once, so that a skill made in a turn without a window serves the next one. */
export function createUserSkill(userData: string, fields: SkillFields) {
  const [name, description] = [oneLine(fields.name), trimmed(fields.description)]
  if (!name) throw new Error('技能名称必填')
  ensureAgentHomeDirs(userData)
  const dir = freeSkillDir(name)
  const [skillPath, skillKey] = [join(dir, SKILL_FILE), `user:${basename(dir)}`]
  const meta = { name, description, category: USER_CATEGORY, skillKey }
  mkdirSync(dir)
  writeFileSync(skillPath, rewriteSkillFile('', meta, withoutHead(trimmed(fields.content)).body || PLACEHOLDER_BODY))
  try {
    setSkillEnabled(userData, `builtin:${skillKey}`, true)
  } catch {
    // the skill exists, and can be switched on in the list
  }
  return { dir, skillPath, name, description, skillKey }
}

/** The folder as it is named, and where its file really lies: a link may lead out of the roots, or to a seeded skill. */
async function assertOwnSkill(dir: string, place: SkillPlace, refusals: Refusals, through = '') {
  const roots = skillRootsOf(place)
  const refuse = ({ deletable, reason }: SkillDeletableVerdict) => {
    if (!deletable) throw new Error(refusals[reason] ?? refusals.OUTSIDE_ROOTS)
  }
  const verdict = evaluateSkillDeletable(dir, roots)
  refuse(verdict)
  if (!existsSync(join(dir, SKILL_FILE))) throw new Error(NO_SKILL)
  const withinRoot = relative(await realpath(verdict.root), await realpath(join(dir, through)))
  refuse(evaluateSkillDeletable(resolve(verdict.root, withinRoot), [verdict.root]))
}

/** Of what the agent changes or removes: to take its turn back does not bring back a skill. */
async function keepCopy(dir: string, file = ''): Promise<string> {
  const kept = join(zolvarHome(), 'backup/skills', `${basename(dir)}-${fileStamp()}`, file)
  await cp(join(dir, file), kept, { recursive: true, verbatimSymlinks: true })
  return kept
}

/** The folder keeps its name, and so the skill its id and its switch. */
export async function updateUserSkill(place: SkillPlace, fields: SkillFields & { dir?: unknown }) {
  if (!trimmed(fields.dir)) throw new Error('dir 必填（先列出技能目录，别猜路径）')
  const dir = resolve(trimmed(fields.dir))
  await assertOwnSkill(dir, place, UPDATE_REFUSALS, SKILL_FILE)
  const skillPath = join(dir, SKILL_FILE)
  const before = await readFile(skillPath, 'utf8')
  if (before.includes('\ufffd')) throw new Error('SKILL.md 不是 UTF-8 文本，未改写：请先另存为 UTF-8')
  const given = (value: unknown) => (value === undefined || value === null ? undefined : textOf(value))
  const { meta, body } = withoutHead(given(fields.content))
  const name = given(fields.name) ?? meta.name
  const description = given(fields.description) ?? meta.description
  const after = rewriteSkillFile(before, { name, description }, body)
  if (!parseFrontmatter(after).meta.name) throw new Error('技能名称不能为空')
  const kept = await keepCopy(dir, SKILL_FILE)
  await replaceFileContent(skillPath, Buffer.from(after))
  return { dir, skillPath, before, after, kept }
}

export async function deleteUserSkill(place: SkillPlace, folder: string, { keepsCopy = false } = {}) {
  if (!folder) throw new Error('dir 必填')
  const dir = resolve(folder)
  await assertOwnSkill(dir, place, DELETE_REFUSALS)
  const kept = keepsCopy ? await keepCopy(dir) : ''
  await rm(dir, { recursive: true, force: true })
  return { ok: true as const, dir, kept }
}
