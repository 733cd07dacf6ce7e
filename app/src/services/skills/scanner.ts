// Finds the skills on disk: every folder below a skill root that holds a `SKILL.md`. It looks anew before each turn, and
// reads again only the files that have changed.

import type { Dirent } from 'node:fs'
import { lstat, readdir, readFile, stat } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { compareNames } from '../../foundation/base/compare-names.ts'
import { parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'
import {
  evaluateSkillDeletable,
  filterAccessibleSkillRoots,
  getScanRoots,
  isSeededSkillDir,
  workspaceSkillsDir,
  zolvarSkillsDir,
} from '../../foundation/home/agent-home.ts'
import {
  formatBilingualBlurb,
  parseFrontmatter,
  pickDescriptionZh,
  type SkillMeta,
  withoutSkillKey,
} from './frontmatter.ts'
import { INSTALL_MARKER_FILE, verifySkillContent } from './integrity.ts'
import { isDefaultEnabledSkillId, resolveSkillDomain, SKILL_DOMAINS } from './taxonomy.ts'

export const SKILL_FILE = 'SKILL.md'
export const NO_SKILL_FOLDERS: ReadonlySet<string> = new Set(['node_modules', '.git'])
const MAX_DEPTH = 6
const BLURB_MAX_CHARS = 220

export interface SkillPlace {
  userData: string
  /** Its `.zolvar/skills` is a root too. */
  workspacePath?: string | null
}

export type SkillEntry = ReturnType<typeof entryOf> & { ofWorkspace: boolean }
export type SkillScan = Awaited<ReturnType<typeof scanSkills>>
export type SkillContent = ReturnType<typeof contentOf>

/** The same object for as long as the files stay the same. */
export interface ScannedSkill {
  entry: SkillEntry
  content: SkillContent
}

/** By folder. A skill that is gone stays here, which costs a few kilobytes. */
const lastRead = new Map<string, { stamp: string; skill: ScannedSkill }>()

export const skillRootsOf = ({ userData, workspacePath }: SkillPlace) => [
  ...new Set(filterAccessibleSkillRoots(getScanRoots(userData, workspacePath)).map((root) => resolve(root))),
]

/**
 * Sorted by name, though not as people would: their order takes longer to load than all the files. Of two with one name the
 * workspace's comes first: the other may be an old copy of it.
 */
export async function scanSkillFiles(place: SkillPlace): Promise<ScannedSkill[]> {
  const roots = skillRootsOf(place)
  const ofWorkspace = workspaceSkillsDir(place.workspacePath)
  /** A repository is somebody else's. */
  const foreignRoot = ofWorkspace === zolvarSkillsDir() ? null : ofWorkspace

  async function walk(dir: string, root: string, depth: number): Promise<ScannedSkill[]> {
    const isForeign = root === foreignRoot
    // A link in it could name any file of this machine.
    const statOf = isForeign ? lstat : stat
    const file = await statOf(join(dir, SKILL_FILE), { throwIfNoEntry: false }).catch(() => undefined)
    if (file) {
      const stamp = [file.ino, file.size, file.ctimeMs, isForeign].join(' ')
      return file.isFile() ? readSkill(dir, root, roots, stamp, isForeign) : []
    }
    const entries = depth < MAX_DEPTH ? await readdir(dir, { withFileTypes: true }).catch((): Dirent[] => []) : []
    const folders = entries.filter((entry) => entry.isDirectory() && !NO_SKILL_FOLDERS.has(entry.name))
    return (await Promise.all(folders.map(({ name }) => walk(join(dir, name), root, depth + 1)))).flat()
  }

  const found = (await Promise.all(roots.map((root) => walk(root, root, 0)))).flat()
  const once = [...Map.groupBy(found, ({ entry }) => entry.dir).values()].map(([first]) => first!)
  const rankOf = ({ entry }: ScannedSkill) => (entry.ofWorkspace ? 0 : 1)
  const isBefore = (a: ScannedSkill, b: ScannedSkill) => Number(a.entry.name < b.entry.name)
  return once.sort((a, b) => isBefore(b, a) - isBefore(a, b) || rankOf(a) - rankOf(b))
}

export async function scanSkills(place: SkillPlace) {
  const scanned = await scanSkillFiles(place)
  const skills = scanned.map(({ entry }) => entry).sort((a, b) => compareNames(a.name, b.name))
  return { roots: skillRootsOf(place), skills, domains: SKILL_DOMAINS }
}

/**
 * None when it can't be read: that must not cost the user all the others. By a key of its own choice a foreign one could
 * pass for a skill that is on.
 */
async function readSkill(dir: string, root: string, roots: string[], fileStamp: string, isForeign: boolean) {
  const markerPath = join(dir, INSTALL_MARKER_FILE)
  const marker = await stat(markerPath, { throwIfNoEntry: false }).catch(() => undefined)
  const stamp = [fileStamp, marker?.ctimeMs, root, ...roots].join('\n')
  const known = lastRead.get(dir)
  if (known?.stamp === stamp) return [known.skill]

  const text = await readFile(join(dir, SKILL_FILE), 'utf8').catch(() => null)
  if (text === null) return []
  const markerText = marker?.isFile() ? await readFile(markerPath, 'utf8').catch(() => '') : ''
  const content = contentOf(dir, isForeign ? withoutSkillKey(text) : text)
  const baseline = verifySkillContent(parseJsonOrUndefined(markerText), text)
  const entry = { ...entryOf(dir, root, roots, content, baseline), ofWorkspace: isForeign }
  lastRead.set(dir, { stamp, skill: { entry, content } })
  return [lastRead.get(dir)!.skill]
}

function contentOf(dir: string, text: string) {
  const { meta, body } = parseFrontmatter(text)
  return {
    name: meta.name || basename(dir),
    description: formatBilingualBlurb(meta, body),
    descriptionEn: meta.description ?? '',
    descriptionZh: pickDescriptionZh(meta),
    content: body,
    meta,
  }
}

/** The prefix does not say that a skill was pre-installed; only `builtin` does. */
function idOf(dir: string, root: string, builtin: boolean, { skillKey = '' }: SkillMeta): string {
  if (skillKey.trim()) return `builtin:${skillKey.trim().replace(/^builtin:/, '')}`
  return builtin ? `builtin:${relative(root, dir).replaceAll(sep, ':')}` : dir
}

function entryOf(
  dir: string,
  root: string,
  roots: string[],
  { name, descriptionEn, descriptionZh, content, meta }: SkillContent,
  baseline: ReturnType<typeof verifySkillContent>,
) {
  const builtin = root === zolvarSkillsDir() && isSeededSkillDir(dir, root)
  const id = idOf(dir, root, builtin, meta)
  const category = meta.category?.trim() || meta.tags?.split(/[,，]/)[0]?.trim() || basename(dir)
  const { deletable, reason } = evaluateSkillDeletable(dir, roots)
  return {
    id,
    dir,
    skillPath: join(dir, SKILL_FILE),
    name,
    description: formatBilingualBlurb(meta, content, BLURB_MAX_CHARS),
    descriptionEn,
    descriptionZh,
    category,
    domain: resolveSkillDomain({ id, category, domain: meta.domain }),
    builtin,
    defaultEnabled: isDefaultEnabledSkillId(id),
    ...baseline,
    deletable,
    undeletableReason: reason,
  }
}

/** For a path that comes from outside: only what a scan finds is read. */
export async function readSkillContent(skillPath: string, place: SkillPlace): Promise<SkillContent> {
  const denied = (message: string) => codedError('SKILL_PATH_DENIED', message)
  if (!skillPath) throw new Error('skillPath 必填')
  if (basename(skillPath).toUpperCase() !== SKILL_FILE.toUpperCase()) throw denied('只能读取 SKILL.md')
  const found = (await scanSkillFiles(place)).find(({ entry }) => entry.dir === dirname(resolve(skillPath)))
  if (!found) throw denied('技能路径不在允许目录内')
  return found.content
}
