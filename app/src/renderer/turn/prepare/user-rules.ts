// Which part of the user's rules for all projects, `zolvar.md`, goes with a turn.
import { AGENT_LIMITS_DEFAULTS } from '../../../foundation/settings/agent-limits.ts'
import { bridge } from '../../core/bridge.ts'
import { readStored } from '../../core/stored-keys.ts'

const MAX_QUERY_TOKENS = 480
const MAX_PICKED_SECTIONS = 4
/** Chinese, a word of any other script, or a short name with a digit, such as the school class 9b. */
const QUERY_TOKEN_RE =
  /[\u4e00-\u9fff]{2,}|[[\p{L}\p{M}\p{N}_]--[\u4e00-\u9fff]][[\p{L}\p{M}\p{N}_\-]--[\u4e00-\u9fff]]{2,}|\d[a-z]|[a-z]\d/gv

const MODE_HINTS = { always: '', auto: '（自动注入：与本轮任务相关的条目）', manual: '（手动 @zolvar.md 注入）' }

export type ZolvarMdInjectMode = keyof typeof MODE_HINTS

interface Section {
  title: string
  body: string
}

export function getZolvarMdInjectMode(): ZolvarMdInjectMode {
  const stored = readStored('zolvarMdInjectMode')
  return stored === 'always' || stored === 'manual' ? stored : 'auto'
}

function splitZolvarMdSections(content: string): Section[] {
  const sections = [{ title: '', lines: [] as string[] }]
  for (const line of content.split(/\r?\n/)) {
    const title = /^##\s+(.+)/.exec(line)?.[1]
    if (title) sections.push({ title: title.trim(), lines: [] })
    else sections.at(-1)!.lines.push(line)
  }
  return sections.map(({ title, lines }) => ({ title, body: lines.join('\n').trim() }))
}

/** Chinese has no blanks between its words: a whole question would be one, so each two neighbouring characters are. */
const wordsOf = (run: string) =>
  /^[\u4e00-\u9fff]/.test(run) ? [...run.slice(1)].map((character, i) => run[i] + character) : [run]

const extractZolvarQueryTokens = (text: string) =>
  [...new Set(text.toLowerCase().match(QUERY_TOKEN_RE)?.flatMap(wordsOf))].slice(0, MAX_QUERY_TOKENS)

/** The best first; equal ones in the order of the file. */
function pickZolvarMdSections(sections: readonly Section[], userQuery: string) {
  const tokens = extractZolvarQueryTokens(userQuery)
  return sections
    .map((section) => {
      const text = `${section.title}\n${section.body}`.toLowerCase()
      return { ...section, score: tokens.filter((token) => text.includes(token)).length }
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_PICKED_SECTIONS)
}

export function trimZolvarMdForInject(content: string, userQuery: string, mode: ZolvarMdInjectMode) {
  if (mode === 'always' || /@zolvar/i.test(userQuery)) return content.trim()
  if (mode === 'manual') return ''
  return pickZolvarMdSections(splitZolvarMdSections(content), userQuery)
    .map(({ title, body }) => (title ? `## ${title}\n\n${body}` : body))
    .join('\n\n')
    .trim()
}

/** Empty when the turn gets none. */
export async function buildZolvarMdSystemBlock(userQuery: string): Promise<string> {
  const mode = getZolvarMdInjectMode()
  try {
    const file = await bridge.getZolvarMd?.()
    const content = trimZolvarMdForInject(file?.content ?? '', userQuery, mode)
    if (!content) return ''
    const block = {
      content,
      filePath: file?.path,
      modeHint: MODE_HINTS[mode],
      maxChars: AGENT_LIMITS_DEFAULTS.zolvarMdMaxChars,
    }
    return (await bridge.formatZolvarMdBlock?.(block)) ?? ''
  } catch {
    return '' // the turn goes on without the rules
  }
}
