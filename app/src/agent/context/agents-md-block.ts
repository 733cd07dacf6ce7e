// The block of a turn's prompt that carries a project's two instruction files, each within a budget of its own: the
// repository's conventions, and of the project map the sections that every turn needs.
import { projectWorkspacePath } from '../../foundation/workspace/target.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import {
  AGENTS_MD_PATH,
  type AgentsMdSection,
  clipTextByLines,
  markerStartOf,
  parseSections,
  REPO_AGENTS_MD_PATH,
  selectSectionsByPath,
  withThousands,
} from '../knowledge/map/agents-md.ts'
import { readAgentsMdPrefs } from '../knowledge/map/prefs.ts'
import { workspaceFiles } from '../knowledge/workspace-files.ts'
import { extractPathHintsFromText } from './context-signals.ts'
import type { PrepLimits, SystemPromptPrepSnapshot } from './prep-snapshot.ts'
import { blockOrNothing, callScopeOf, workspaceRootOf } from './recall.ts'

/** In the order of injection, with their shares of the budget. The model reads the file for the others. */
const AGENTS_LIGHT_SECTIONS = new Map(Object.entries({ overview: 0.2, gotchas: 0.46, commands: 0.34 }))
/**
 * Floor of the pool for each picked section: three sections get at least 600 characters between
 * them, even when preamble and notes have used up the budget. The last cut in `formatMapPart` then
 * holds the cap.
 */
const AGENTS_LIGHT_MIN_SECTION = 200
const OMISSION_NOTE_CHARS = 48
/** An overview that needs no more of the budget is given whole. */
const WHOLE_OVERVIEW_SHARE = 0.4
const MIN_CONTENT_CHARS = 800
const MAX_INJECT_CHARS = 8000
const MAX_PATH_HINTS = 24

export function fetchAgentsMdBlock(
  snapshot: SystemPromptPrepSnapshot,
  { invokeRpc, userDataPath }: { invokeRpc: InvokeRpc; userDataPath?: string | null },
  lim: Pick<PrepLimits, 'AGENTS_MD_MAX' | 'AGENTS_MD_REPO_MAX'>,
): Promise<string> {
  return blockOrNothing(async () => {
    const workspacePath = workspaceRootOf(snapshot)
    // The preference switches off both files, not just the map, and is checked before anything is
    // read.
    if (!workspacePath || readAgentsMdPrefs(userDataPath).mode === 'off') return ''
    // The conventions are read where the run works, the map in the project's own workspace. The
    // override below must follow the spread, or a root in the call scope could replace it.
    const here = workspaceFiles(invokeRpc, callScopeOf(snapshot))
    const project = workspaceFiles(invokeRpc, {
      ...callScopeOf(snapshot),
      runWorkspaceRoot: projectWorkspacePath(workspacePath),
    })
    const [repo, map] = await Promise.all([here.readStart(REPO_AGENTS_MD_PATH), project.readStart(AGENTS_MD_PATH)])
    // Two files with the same text go in once, as the map. Two empty ones are equal too, and the
    // block is then ''.
    return [
      repo.trim() !== map.trim() && formatRepoAgentsBlock(repo, lim.AGENTS_MD_REPO_MAX),
      map.trim() && formatMapPart(map, workspacePath, collectInjectPathHints(snapshot), lim.AGENTS_MD_MAX),
    ]
      .filter(Boolean)
      .join('\n\n')
  })
}

function formatRepoAgentsBlock(raw: string, maxChars: number): string {
  const { text, droppedLines } = clipTextByLines(raw, maxChars)
  // Without text the heading is left out as well. The cap holds for the text alone; heading and
  // note come on top.
  if (!text) return ''
  return `【仓库约定 · AGENTS.md】
文件：${REPO_AGENTS_MD_PATH}（仓库通用约定；与 ${AGENTS_MD_PATH} 并存，冲突时以更具体的那份为准）

${text}${droppedLines ? '\n（已按行裁剪；读全文用 fs_read_file AGENTS.md）' : ''}`
}

function collectInjectPathHints({ userQuery, openFilePaths, changeRows }: SystemPromptPrepSnapshot): string[] {
  const changed = (changeRows ?? []).map(({ path }) => path ?? '')
  const hints = [...extractPathHintsFromText(userQuery), ...(openFilePaths ?? []), ...changed]
  // Empty hints go, and `src\a.ts` and `src/a.ts` become one, before the list is cut, so that
  // neither wastes a place. Paths from the user's query stand first and are the last to be cut.
  return [...new Set(hints.flatMap((hint) => hint.trim().replaceAll('\\', '/') || []))].slice(0, MAX_PATH_HINTS)
}

const cutTo = (text: string, max: number) => (text.length > max ? `${text.slice(0, max)}\n…（已截断）` : text)

function formatMapPart(map: string, workspacePath: string, pathHints: string[], maxChars: number): string {
  const sections = parseSections(map)
  const selection = selectLightSections(sections, pathHints)
  const stats = { fileChars: map.length, sectionCount: sections.length, injectedCount: selection.picked.length }
  const format = (content: string) => formatAgentsMdSystemBlock({ content, workspacePath, maxChars, stats })
  // The header is measured by formatting a content of one character: with a cap of 4000 and a
  // header of 300, 3700 remain. Both calls of `format` use the same `stats`, so the header comes
  // out equally long.
  const budget = Math.max(MIN_CONTENT_CHARS, maxChars - (format('x').length - 1))
  // A map without markers has no sections to choose from and goes in as it is.
  const content = sections[0] ? lightAgentsMdContent(map.slice(0, markerStartOf(sections[0])), selection, budget) : map
  // `format` caps the content alone, so header and content together are cut once more.
  return cutTo(format(content), maxChars)
}

/** When the paths rule them all out, they all stay. */
function selectLightSections(sections: AgentsMdSection[], pathHints: string[]) {
  const light = [...AGENTS_LIGHT_SECTIONS.keys()].flatMap((wanted) => sections.filter(({ id }) => id === wanted))
  const selection = selectSectionsByPath(light, pathHints)
  return selection.picked.length ? selection : { picked: light, skipped: [] }
}

function lightAgentsMdContent(
  preamble: string,
  { picked, skipped }: ReturnType<typeof selectLightSections>,
  budget: number,
): string {
  const skipNote = skipped.length
    ? `\n\n（另有 ${skipped.length} 个分段因本轮未涉及相关路径而未注入：${skipped.join('、')}；需要时读本文件全文）`
    : ''
  const overhead = sum(picked.map(({ marker }) => marker.length + 2 + OMISSION_NOTE_CHARS))
  // With a budget of 3700, three markers of 30 characters, a preamble of 60 and no skip note, the
  // overhead is 3 × 80 = 240 and the pool 3400.
  const pool = Math.max(AGENTS_LIGHT_MIN_SECTION * picked.length, budget - overhead - preamble.length - skipNote.length)
  const whole = picked.find(({ id, body }) => id === 'overview' && body.length <= pool * WHOLE_OVERVIEW_SHARE)
  // An overview given whole asks for nothing here, and its length comes off the pool instead. From
  // a pool of 5000, one of 1800 stays whole, being under 2000; gotchas and commands then share
  // 3200 as 0.46 to 0.34, which is 1840 and 1360 if both are long.
  const quotas = allocateAgentSectionQuotas(
    picked.map((section) => (section === whole ? 0 : section.body.length)),
    picked.map(({ id }) => AGENTS_LIGHT_SECTIONS.get(id) ?? 1),
    pool - (whole?.body.length ?? 0),
  )
  const parts = picked.map((section, at) => {
    // 0 is passed for the section that stays whole, so a quota of 0 is raised to 1 and cannot be
    // taken for it.
    const { text, droppedLines } = clipTextByLines(section.body, section === whole ? 0 : Math.max(1, quotas[at] ?? 0))
    const note = droppedLines > 0 && `…（本段另有 ${droppedLines} 行未注入，全文见文件）`
    return [section.marker, text, note].filter(Boolean).join('\n')
  })
  return (preamble + parts.join('\n\n')).trim() + skipNote
}

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)

/** Whoever needs less than a fair part leaves the rest to the others. */
export function allocateAgentSectionQuotas(demands: number[], shares: number[], budget: number): number[] {
  const quotas = demands.map(() => 0)
  let open = demands.flatMap((demand, at) => (demand > 0 ? at : []))
  while (open.length) {
    const pool = Math.max(0, budget - sum(quotas))
    const shareSum = sum(open.map((at) => shares[at]!))
    const fairPartOf = (at: number) => Math.floor((pool * shares[at]!) / shareSum)
    const fitting = open.filter((at) => demands[at]! <= fairPartOf(at))
    // Whoever fits is served in full, and the next pass divides the rest. Demands of 100, 3000 and
    // 2000 with shares 0.2, 0.46 and 0.34 and a budget of 3000: the first gets its 100, then 2900
    // is split into 1667 and 1232. When none fits, all open ones take their part and the loop
    // ends.
    const served = fitting.length ? fitting : open
    for (const at of served) quotas[at] = Math.min(demands[at]!, fairPartOf(at))
    open = open.filter((at) => !served.includes(at))
  }
  return quotas
}

/**
 * Without `stats` the header gives neither sizes nor a warning. `content` may be just a part of
 * the file, so the warning goes by `fileChars`, not by what is injected.
 */
export interface AgentsMdBlockOptions {
  content: string
  relativePath?: string
  workspacePath?: string
  maxChars?: number
  stats?: { fileChars: number; sectionCount: number; injectedCount: number }
}

/** The model is told how large the map is, so that it merges into a full one instead of appending. */
export function formatAgentsMdSystemBlock(options: AgentsMdBlockOptions): string {
  const { content, relativePath, workspacePath, maxChars } = options
  const { fileChars = 0, sectionCount = 0, injectedCount = 0 } = options.stats ?? {}
  if (!content.trim()) return ''
  const cap = maxChars || MAX_INJECT_CHARS
  const [size, budget] = [withThousands(fileChars), withThousands(cap)]
  const facts = [
    fileChars > 0 && `${size} 字 / 注入预算 ${budget} 字`,
    injectedCount > 0 && `本轮注入 ${injectedCount}/${sectionCount} 段`,
  ].filter(Boolean)
  const header = [
    '【项目地图 · AGENTS.md】',
    workspacePath && `工作空间：${workspacePath}`,
    `文件：${relativePath || AGENTS_MD_PATH}${facts.length ? `（${facts.join('，')}）` : ''}`,
    '与 ~/.zolvar/zolvar.md 全局准则并存；与用户本轮输入冲突时以用户输入为准。',
    fileChars > cap &&
      `⚠ 本文件已 ${size} 字，超出注入预算 ${budget} 字的部分本轮进不了上下文（按段裁剪）。` +
        '新增内容前先并入同主题已有条目（`agents_md_propose` 用 `action=merge` + `anchor`），或整段重写（`action=replace`）；不要再 append。',
  ]
  return `${header.filter(Boolean).join('\n')}\n\n${cutTo(content.trim(), cap)}`
}
