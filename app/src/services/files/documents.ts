// What an agent is told when it treats a Word, Excel, PowerPoint or PDF file as text: how such files are read and made.
import { extname, join } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { zolvarSkillsDir } from '../../foundation/home/agent-home.ts'
import { isDocument } from '../../foundation/workspace/document-types.ts'
import { officeCommand, quotedForShells } from '../office/command.ts'

/** The skills that say how each kind is made. */
const SKILLS: Record<string, string> = {
  '.docx': 'ravoror-docx',
  '.doc': 'ravoror-docx',
  '.xlsx': 'ravoror-xlsx',
  '.xls': 'ravoror-xlsx',
  '.pptx': 'pptx-generator',
  '.ppt': 'pptx-generator',
  '.pdf': 'ravoror-pdf',
}

const skillOf = (path: string) => SKILLS[extname(path).toLowerCase()]

/** Some programs store tables as HTML under the name of a workbook. */
export const isUnreadableDocument = ({ path, data, encoding }: { path: string; data: string; encoding: string }) =>
  encoding !== 'base64' && isDocument(path) && /^%PDF-|[\0\ufffd]/.test(data)

export const howToReadDocument = (path: string) =>
  `这是文档，不能当文本读。用 host_exec 读（local=true）：${officeCommand()} --input ${quotedForShells(path)}`

/** Text under such a name is a file that Word, Excel or Acrobat calls damaged, and the agent would report it as done. */
export function assertCanBeText(path: string, data: string) {
  const [extension] = /\.(?:docx|xlsx|pptx|od[tsp]|pdf)$/i.exec(path) ?? []
  if (!extension || data.startsWith('%PDF-')) return
  const skill = skillOf(path)
  throw codedError('FS_WRITE_NOT_TEXT', `${extension} 不是文本格式，没有写入：${path}`, {
    retryable: false,
    ...(skill && { suggestedFix: `做法见 ${join(zolvarSkillsDir(), 'ravoror', skill, 'SKILL.md')}` }),
  })
}
