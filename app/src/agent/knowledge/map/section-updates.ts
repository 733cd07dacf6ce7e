// Applies updates to the text of a project map. Only the updated section and the rows of the changelog change: every
// other byte stays. Lines that an update removes are counted, so that the old text can be backed up first.

import { createHash } from 'node:crypto'
import { fieldsOf, listOf, oneLine, trimmed } from '../../../foundation/base/unknown-value.ts'
import { BACKUP_DIR } from '../../../foundation/workspace/own-folder.ts'
import { objectInAnswer } from '../answer-json.ts'
import { lineEndOf, linesOf } from '../workspace-files.ts'
import {
  type AgentsMdSection,
  CHANGELOG_ID,
  isPlaceholderBody,
  isPlaceholderLine,
  markerStartOf,
  parseSections,
} from './agents-md.ts'
import { loadBundledTemplate } from './template.ts'

/**
 * An update without a confidence counts as 1 and passes, and so does one at exactly this value.
 */
const MIN_CONFIDENCE = 0.55
/**
 * This holds for appending alone and counts a dash that the piece already has: `- ab` is 4 long
 * and passes.
 */
const MIN_APPENDED_CHARS = 4
const CHANGELOG_MAX_ROWS = 5
const CHANGELOG_SUMMARY_CHARS = 120
const NO_MARKERS = '本文件没有 <!-- zolvar:section:… --> 标记，无法分段写入：先补 marker，或改用 fs_edit 整文件改写'

export interface AgentsMdSectionUpdate {
  section: string
  /** `merge`, `replace` or `noop`; anything else appends. */
  action: string
  content: string
  /** For `merge`: how the entry to overwrite begins. */
  anchor?: string
  confidence?: number
}

/**
 * `applied` and `skipped` hold the normalized updates, not the raw input. `removed` lists just the
 * sections that lost lines, and `removedLines` is their sum.
 */
export interface AgentsMdApplyResult {
  content: string
  contentHash: string
  applied: AgentsMdSectionUpdate[]
  skipped: (AgentsMdSectionUpdate & { reason?: string })[]
  removed: { section: string; droppedLines: number }[]
  removedLines: number
  /** Where the old text belongs before this one is written; '' when no line is lost. */
  backupPath: string
}

const contentHash = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16)

export const asBullet = (piece: string) => (piece.startsWith('- ') ? piece : `- ${piece}`)

/** From a model's answer or a stored proposal. What names no section or has no content is left out. */
function normalizeAgentsMdUpdates(updates: unknown): AgentsMdSectionUpdate[] {
  // `Number(null)` is 0, which would fall below the minimum, so a null or missing confidence is
  // turned into NaN first and ends as undefined. Normalizing twice does no harm, which matters
  // because `parseMaintainerJson` output may pass through here again.
  return listOf(updates)
    .map(fieldsOf)
    .map(({ section, action, content, anchor, confidence }) => ({
      section: trimmed(section),
      action: trimmed(action) || 'append',
      content: trimmed(content).toWellFormed(),
      anchor: trimmed(anchor) || undefined,
      confidence: Number.isFinite(Number(confidence ?? Number.NaN)) ? Number(confidence) : undefined,
    }))
    .filter(({ section, content }) => section && content)
}

export const parseMaintainerJson = (text: string) => ({
  updates: normalizeAgentsMdUpdates(objectInAnswer(text).updates),
})

/**
 * Updates are applied one after another, each to the text the last one left. Of two equal appends
 * the second therefore finds its piece present and is skipped. The changelog follows once at the
 * end, before the losses and the hash are worked out, so both describe the final text.
 */
export function applySectionUpdates(before: string, updates: unknown, source = 'agent'): AgentsMdApplyResult {
  const applied: AgentsMdApplyResult['applied'] = []
  const skipped: AgentsMdApplyResult['skipped'] = []
  let content = before
  for (const update of normalizeAgentsMdUpdates(updates)) {
    const outcome = applyUpdate(content, update)
    if (typeof outcome !== 'string') skipped.push({ ...update, ...outcome })
    else {
      content = outcome
      applied.push(update)
    }
  }
  if (applied.length) content = recordInChangelog(content, applied, source)
  const removed = diffSectionRemovals(before, content)
  const removedLines = removed.reduce((sum, { droppedLines }) => sum + droppedLines, 0)
  const backupPath = removedLines ? agentsBackupRelativePath(before) : ''
  return { content, contentHash: contentHash(content), applied, skipped, removed, removedLines, backupPath }
}

/** The same text on one day has one name, and no other text has it. */
function agentsBackupRelativePath(text: string): string {
  const now = new Date()
  // Adding numbers spares the padding: month 3 and day 7 add 307, which reads as 0307 behind the
  // year.
  const day = now.getFullYear() * 10_000 + (now.getMonth() + 1) * 100 + now.getDate()
  return `${BACKUP_DIR}/agents-md-${day}-${contentHash(text).slice(0, 8)}.md`
}

/**
 * Without a reason, `prepare` falls back to its general message.
 */
interface Skip {
  reason?: string
}

/** The new text. Of two sections with one id, the first is meant. */
function applyUpdate(content: string, update: AgentsMdSectionUpdate): string | Skip {
  // Parsed anew for each update, because the offsets shift with every change before them.
  const sections = parseSections(content)
  if (!sections.length) return { reason: NO_MARKERS }
  const section = sections.find(({ id }) => id === update.section)
  if (!section || (update.confidence ?? 1) < MIN_CONFIDENCE) return {}
  const body = updatedBody(section.body, update, lineEndOf(content))
  if (typeof body !== 'string') return body

  // The old body decides, not the new one. The first update of a section that still holds its hint
  // makes it `draft`, and the next one makes it `stable`.
  const status = isPlaceholderBody(section.body) ? 'draft' : 'stable'
  const marker = section.id === CHANGELOG_ID ? section.marker : section.marker.replace(/status=\w+/, `status=${status}`)
  const updated = withSection(content, section, marker, body)
  // A marker inside the content would split the section and shift those after it, which
  // `diffSectionRemovals` pairs by position. The second test also refuses a malformed marker that
  // the parser would not count.
  const keepsItsSections =
    parseSections(updated).length === sections.length && !update.content.includes('zolvar:section:')
  return keepsItsSections ? updated : { reason: '内容里不能带 zolvar:section 分段标记' }
}

function updatedBody(body: string, { action, content, anchor }: AgentsMdSectionUpdate, lineEnd: string): string | Skip {
  // With the file's own line ends, a piece of several lines can be found again by the `includes`
  // below, and the file doesn't get mixed ends.
  const piece = content.replace(/\r?\n/g, lineEnd)
  switch (action.toLowerCase()) {
    case 'noop':
      return {}
    case 'replace':
      // The body includes the section's heading, so the content replaces that as well.
      return piece
    case 'merge':
      return mergedBody(body, asBullet(piece), anchor)
    default: {
      // This is a substring test: a piece that is part of a longer entry counts as present.
      if (piece.length < MIN_APPENDED_CHARS || body.includes(piece)) return {}
      // The first real entry pushes out the hint. `## 命令`, a blank line and `（待补充）` become the
      // heading with the new bullet right below it.
      const kept = linesOf(body).filter((line) => !isPlaceholderLine(line))
      return `${kept.join('').trimEnd()}${lineEnd}${asBullet(piece)}`.trimStart()
    }
  }
}

function mergedBody(body: string, entry: string, anchor = ''): string | Skip {
  const withoutDash = (text: string) => text.trim().replace(/^-\s*/, '')
  // An anchor that is empty or just a dash would match the first line, since every string starts
  // with ''.
  if (!withoutDash(anchor)) return { reason: 'merge 需要 anchor（已有条目的开头片段）' }
  const lines = linesOf(body)
  // Dash and outer spaces are ignored on both sides, so `用 npm` finds `  - 用 npm 安装`. The first
  // match wins, and just that one line is replaced.
  const at = lines.findIndex((line) => withoutDash(line).startsWith(withoutDash(anchor)))
  if (at < 0) return { reason: `未找到以「${anchor}」开头的条目，请先 fs_read_file 确认或改用 append` }
  // The entry takes over the line's own ending, which is empty for the last line of a trimmed
  // body.
  return lines.with(at, entry + /\r?\n$|$/.exec(lines[at]!)![0]).join('')
}

/** The white space around the body stays. */
function withSection(content: string, section: AgentsMdSection, marker: string, body: string): string {
  const lineEnd = lineEndOf(content)
  const old = content.slice(section.bodyStart, section.bodyEnd)
  // In an empty section all white space counts as trailing, so taking it here too would double it.
  const leading = section.body ? old.slice(0, old.length - old.trimStart().length) : lineEnd
  const trailing = old.slice(old.trimEnd().length) || lineEnd
  return content.slice(0, markerStartOf(section)) + marker + leading + body + trailing + content.slice(section.bodyEnd)
}

const changelogOf = (content: string) => parseSections(content).find(({ id }) => id === CHANGELOG_ID)
/**
 * The table's head and its separator have no date, so they neither count towards the limit nor get
 * dropped.
 */
const isChangelogRow = (line: string) => /^\s*\|\s*\d{4}-\d\d-\d\d/.test(line)

/** A changelog that was deleted comes back empty. */
function recordInChangelog(content: string, applied: readonly AgentsMdSectionUpdate[], source: string): string {
  const lineEnd = lineEndOf(content)
  const changelog = changelogOf(content)
  // The rows of this run are not recorded in that case. The section goes to the very end, so the
  // positions of the others hold.
  if (!changelog) return content + changelogStub().replace(/\r?\n/g, lineEnd)

  const date = new Date().toISOString().slice(0, 10)
  // A `|` would open another column. Cutting can split a surrogate pair, which `toWellFormed`
  // repairs, so it comes last.
  const cell = (text: string) => oneLine(text).replaceAll('|', '/').slice(0, CHANGELOG_SUMMARY_CHARS).toWellFormed()
  const rows = applied
    .filter(({ section }) => section !== CHANGELOG_ID)
    .map((update) => `| ${date} | ${cell(source)} | ${cell(update.content)} |`)
    .filter((row) => !changelog.body.includes(row))
  // The body is trimmed; without the added line end the first new row would stick to its last
  // line.
  const lines = linesOf(changelog.body + lineEnd)
  // New rows go below the last table line. With no table, -1 + 1 gives 0, and they go to the end.
  const tableEnd = lines.findLastIndex((line) => line.trimStart().startsWith('|')) + 1 || lines.length
  lines.splice(tableEnd, 0, ...rows.map((row) => row + lineEnd))

  let surplus = lines.filter(isChangelogRow).length - CHANGELOG_MAX_ROWS
  // The oldest rows stand first and go first. Five old rows and two new ones give a surplus of 2:
  // the first two are dropped, and the count is then used up. Other lines don't touch it.
  const kept = lines.filter((line) => !isChangelogRow(line) || surplus-- <= 0)
  return withSection(content, changelog, changelog.marker, kept.join('').trim())
}

function changelogStub(): string {
  const { marker, body } = changelogOf(loadBundledTemplate()) ?? {
    marker: '<!-- zolvar:section:changelog status=auto -->',
    body: '## 维护记录\n\n| 日期 | 来源 | 摘要 |\n|------|------|------|',
  }
  // The leading line end keeps the marker off the last line of a file that lacks a final one.
  return `\n${marker}\n${body}\n`
}

/** Of two texts with the same sections. A line that has only moved is not lost, and neither is a row of the changelog. */
function diffSectionRemovals(before: string, after: string): AgentsMdApplyResult['removed'] {
  const later = parseSections(after)
  // Sections are paired by position, so two with one id are each compared with their own
  // successor. A line that moved to another section counts as lost.
  return parseSections(before).flatMap(({ id, body }, at) => {
    const contentLines = (text = '') =>
      linesOf(text)
        .map((line) => line.trim())
        .filter((line) => line && !isPlaceholderLine(line) && !(id === CHANGELOG_ID && isChangelogRow(line)))
    const remaining = Map.groupBy(contentLines(later[at]?.body), (line) => line)
    // Each remaining line can account for one old line. If `- a` stood there twice and is left
    // once, the second `pop` finds nothing and one line counts as dropped. An entry reworded by a
    // merge counts too.
    const droppedLines = contentLines(body).filter((line) => !remaining.get(line)?.pop()).length
    return droppedLines ? { section: id, droppedLines } : []
  })
}
