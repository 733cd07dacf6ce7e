// The agent home `~/.zolvar`: where its folders lie, their preparation, and which folders hold skills.
import { accessSync, constants, existsSync, mkdirSync, statSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join, relative, resolve, sep } from 'node:path'

/** Folders below the first skill root whose content is installed, not the user's. */
export const SEEDED_SKILL_CATEGORIES: ReadonlySet<string> = new Set(['ravoror', 'curated', 'zolvar', 'weather'])

const SKILLS_README = `# 用户技能目录

每个技能使用单独子文件夹，内含 \`SKILL.md\`（YAML frontmatter 需含 name、description）。

示例：\`my-skill/SKILL.md\`
`
const MEMORY_README = `# 记忆笔记（可选）

可存放 Markdown 笔记；对话长期记忆主要保存在应用 SQLite。
`
const WORKSPACE_README = `# 默认工作目录

未在应用中单独选择工作空间时，对话通过 fs_write_file 等工具生成的文件（如 .py）会写入此目录。
选择工作空间后，文件默认写入所选项目目录；此目录、用户主目录与系统临时目录仍可读写，
可作为工作空间之外的落脚点。

**这里是落脚点，不是长期仓库**：应用会自动回收它 ——
超过「默认工作区保留天数」（默认 30 天）没动过的条目会被删除；
总容量超过上限（默认 1 GB）时从最旧的开始继续清。
含工程标记（.git / package.json / Cargo.toml / pyproject.toml / go.mod / requirements.txt / SKILL.md）、
含文档、网页、照片等脚本、日志、配置、截图以外的文件，或最近 24 小时内动过的条目永不自动删除。
要长期保留的产出请放进自选工作空间，别停在这里。
`

export const zolvarUserHome = () => homedir()
export const systemTempDir = () => tmpdir()
export const zolvarHome = () => join(homedir(), '.zolvar')
export const zolvarSkillsDir = () => join(zolvarHome(), 'skills')
export const zolvarMemoryDir = () => join(zolvarHome(), 'memory')
/** Where the agent's files land while no workspace is chosen. */
export const zolvarDefaultWorkspaceDir = () => join(zolvarHome(), 'workspace')
/** An older folder shared with other agent tools. It is a source to copy from and never scanned. */
export const globalSkillsDir = () => join(homedir(), '.agents', 'skills')
export const userDataSkillsDir = (userData: string) => join(userData, 'skills', 'user')

export function workspaceSkillsDir(workspacePath: string | null | undefined): string | null {
  if (!workspacePath) return null
  const dir = join(resolve(workspacePath), '.zolvar', 'skills')
  return statSync(dir, { throwIfNoEntry: false })?.isDirectory() ? dir : null
}

/** Runs before every system prompt: once everything is there, it only looks. */
export function ensureAgentHomeDirs(userData: string) {
  const zolvarSkills = zolvarSkillsDir()
  const zolvarMemory = zolvarMemoryDir()
  const zolvarWorkspace = zolvarDefaultWorkspaceDir()
  ensureDirWithReadme(zolvarSkills, SKILLS_README)
  ensureDirWithReadme(zolvarMemory, MEMORY_README)
  ensureDirWithReadme(zolvarWorkspace, WORKSPACE_README)
  return {
    dirs: [zolvarSkills, zolvarMemory, zolvarWorkspace],
    zolvarHome: zolvarHome(),
    zolvarSkills,
    zolvarMemory,
    zolvarWorkspace,
    userSkills: userDataSkillsDir(userData),
  }
}

function ensureDirWithReadme(dir: string, text: string) {
  const readme = join(dir, 'README.md')
  if (existsSync(readme)) return
  mkdirSync(dir, { recursive: true })
  writeFileSync(readme, text)
}

export function describeAgentHome(userData: string, workspacePath?: string | null) {
  const { zolvarHome, zolvarSkills, zolvarMemory, zolvarWorkspace, userSkills } = ensureAgentHomeDirs(userData)
  return {
    zolvarHome,
    zolvarSkills,
    zolvarMemory,
    zolvarWorkspace,
    legacyAgentsSkills: globalSkillsDir(),
    userSkills,
    workspaceSkills: workspaceSkillsDir(workspacePath),
  }
}

/** In the order in which the scan and the reading of skills look. */
export function getScanRoots(userData?: string | null, workspacePath?: string | null): string[] {
  const roots = [zolvarSkillsDir()]
  if (userData) roots.push(userDataSkillsDir(userData))
  const ofWorkspace = workspaceSkillsDir(workspacePath)
  if (ofWorkspace) roots.push(ofWorkspace)
  return roots
}

export function filterAccessibleSkillRoots(roots: readonly unknown[]): string[] {
  return roots.filter((root): root is string => {
    if (typeof root !== 'string' || !root.trim()) return false
    try {
      accessSync(resolve(root.trim()), constants.R_OK)
      return true
    } catch {
      return false
    }
  })
}

const seededSkillRoots = () => [zolvarSkillsDir()]

export function isSeededSkillDir(dir: string, root: string): boolean {
  if (!dir || !root) return false
  const path = relative(resolve(root), resolve(dir))
  return SEEDED_SKILL_CATEGORIES.has(path.split(sep)[0] ?? '')
}

export interface SkillDeletableVerdict {
  deletable: boolean
  reason: '' | 'INVALID_DIR' | 'OUTSIDE_ROOTS' | 'ROOT_DIR' | 'SEEDED'
  root: string
}

/** The only answer to whether a skill folder may be changed or removed. It never looks at the disk. */
export function evaluateSkillDeletable(dir: unknown, roots: readonly string[]): SkillDeletableVerdict {
  if (typeof dir !== 'string' || !dir) return { deletable: false, reason: 'INVALID_DIR', root: '' }
  const root = matchSkillRoot(dir, roots)
  if (!root) return { deletable: false, reason: 'OUTSIDE_ROOTS', root }
  if (resolve(dir) === root) return { deletable: false, reason: 'ROOT_DIR', root }
  const seeded = seededSkillRoots().some((one) => resolve(one) === root) && isSeededSkillDir(dir, root)
  return seeded ? { deletable: false, reason: 'SEEDED', root } : { deletable: true, reason: '', root }
}

/** The innermost root that is or holds the folder. */
function matchSkillRoot(dir: string, roots: readonly string[]) {
  const path = resolve(dir)
  let match = ''
  for (const root of roots.filter(Boolean).map((root) => resolve(root))) {
    if ((path === root || path.startsWith(root + sep)) && root.length > match.length) match = root
  }
  return match
}
