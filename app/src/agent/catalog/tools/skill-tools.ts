// Schemas of the tools that create, change and delete the user's skills.
import { string, tool } from './params.ts'

/**
 * Shared by delete and update, which work on an existing directory. `skill_create` doesn't take
 * it, because there the folder name is derived from `name`.
 */
const SKILL_DIR = string('技能目录绝对路径（技能列表里显示的那个目录）')

/**
 * `content` may be left out, so a name and a one-line description are enough. Creating does not
 * enable the skill; the user does that afterwards.
 */
export const SKILL_CREATE_TOOL = tool(
  'skill_create',
  { offered: 'skills', changes: 'computer', permission: 'hostControl' },
  '在用户主目录的 ~/.zolvar/skills 下新建一个技能（写入 SKILL.md）。创建后告诉用户到「技能列表」里启用它。',
  {
    name: string('技能显示名称（英文文件夹名会自动派生）'),
    description: string('一句话简介，写入 frontmatter'),
    content: string('SKILL.md 正文（Markdown）'),
  },
  { required: ['name', 'description'] },
)

export const SKILL_DELETE_TOOL = tool(
  'skill_delete',
  { offered: 'skills', changes: 'computer', permission: 'hostControl' },
  [
    '删除一个技能目录（用户自建的，或工作空间里的）；预装的内置技能和技能根目录不能删。',
    '只在用户明确要删时使用；删之前先确认这个目录确实是用户说的那个技能（可以用 fs_read_file 读它的 SKILL.md）。',
  ].join('\n'),
  { dir: SKILL_DIR },
  { required: ['dir'] },
)

/**
 * `anyOf` asks for at least one field to change: `{ dir }` fails, `{ dir, content }` passes.
 * Omitted fields stay as they are, but `content` is the new body, so the current text has to be
 * read first or its other parts are lost.
 */
export const SKILL_UPDATE_TOOL = tool(
  'skill_update',
  { offered: 'skills', changes: 'computer', permission: 'hostControl' },
  [
    '修改已有技能的 SKILL.md，目录名和启用状态都不变。给了什么就改什么：name、description、content（正文）。',
    '什么时候用：用户说「把这个技能的第 3 步改一下」「加一条注意事项」。**不要**删了重建：createUserSkill 总会新建目录（同名会变成 name-1），重建会丢掉启用状态，还会在技能列表里堆出副本。',
    '预装的内置技能不能改（它们随安装包更新，改了下次升级就丢）。改之前先用 fs_read_file 读它现在的全文。',
  ].join('\n'),
  {
    dir: SKILL_DIR,
    name: string('新名称（省略 = 保持原样）'),
    description: string('新简介（省略 = 保持原样）'),
    content: string('新正文（Markdown；省略 = 保持原样）'),
  },
  { required: ['dir'], anyOf: [{ required: ['name'] }, { required: ['description'] }, { required: ['content'] }] },
)
