// Schema of the tool that updates the project map, `.zolvar/AGENTS.md`.
import { EDITABLE_SECTION_IDS } from '../../knowledge/map/section-ids.ts'
import { string, tool } from './params.ts'

export const AGENTS_MD_PROPOSE_TOOL = tool(
  'agents_md_propose',
  { offered: 'projectMap', changes: 'computer' },
  [
    '对当前工作空间的 .zolvar/AGENTS.md（项目地图：命令、目录、约定、坑点等）做分区块的增量更新。',
    '**同主题的条目已经存在时，用 merge 并进去，不要再追加第二条**；新条目用 append；整个区块重写用 replace。',
    '设置里可以打开 diff 预览，打开后改动要经过确认才会采纳。',
    '也可以直接用 fs_edit 编辑这个文件。',
  ].join('\n'),
  {
    section: string('要更新的区块', { enum: EDITABLE_SECTION_IDS }),
    content: string('要写入的 Markdown 条目或短段落（建议以 - 开头的列表项）'),
    action: string(
      'append 追加（默认）；merge 用 content 替换 anchor 命中的那一条（同主题合并的唯一方式）；replace 替换该 section 全文',
      { enum: ['append', 'merge', 'replace'] },
    ),
    anchor: string('merge 时必填：目标条目的开头片段（如「- **构建命令**」），在该 section 内按前缀匹配'),
    reason: string('可选：为何记录此项'),
  },
  { required: ['section', 'content'] },
)
