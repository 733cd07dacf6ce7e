// The project map of one workspace with its side files, and the one road by which a proposal reaches it: as a draft, as
// a pending change for the user to accept, or written at once. The page and the main process both run this.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { fieldsOf, listOf, messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { WorkspaceFiles } from '../workspace-files.ts'
import { AGENTS_MD_PATH } from './agents-md.ts'
import type { AgentsMdApplyResult, AgentsMdSectionUpdate } from './section-updates.ts'

export const AGENTS_DRAFT_PATH = '.zolvar/agents-draft.md'
const AGENTS_META_PATH = '.zolvar/agents-meta.json'
const AGENTS_PENDING_REL = '.zolvar/agents-pending.json'
const DEFAULT_META = { version: 1, updatedAt: 0, contentHash: '', lastMaintenanceAt: 0, coldStartDone: false }

export interface AgentsMdPrefs {
  mode: 'auto' | 'draft-only' | 'off'
  /** In `auto`, a proposal first waits for the user. */
  preview: boolean
}

export function normalizeAgentsMdPrefs(raw: unknown): AgentsMdPrefs {
  const { mode, preview } = fieldsOf(raw)
  return {
    mode: mode === 'off' || mode === 'draft-only' ? mode : 'auto',
    preview: ![false, 0, '0'].some((no) => no === preview),
  }
}

export interface AgentsMdSizeMeta extends Pick<AgentsMdApplyResult, 'removed' | 'removedLines' | 'backupPath'> {
  contentLength: number
  /** How much of the map a turn is shown. */
  injectBudget: number
}

export interface AgentsMdProposal {
  before: string
  after: string
  afterHash: string
  updates: AgentsMdSectionUpdate[]
  source: string
  workspacePath: string
  sizeMeta: AgentsMdSizeMeta
  at: number
}

/** No update could be applied; `message` says why. */
export interface NoProposal {
  skipped: AgentsMdApplyResult['skipped']
  message: string
}

export interface ProjectMapDeps {
  files: WorkspaceFiles
  workspacePath: string
  injectBudget: number
  // These two need the main process, so the page asks for them.
  loadTemplate(): string | Promise<string>
  applyUpdates(content: string, updates: unknown, source: string): AgentsMdApplyResult | Promise<AgentsMdApplyResult>
}

export type ProjectMap = ReturnType<typeof createProjectMap>

export function createProjectMap({ files, workspacePath, injectBudget, loadTemplate, applyUpdates }: ProjectMapDeps) {
  const writeJson = (path: string, value: object) => files.write(path, JSON.stringify(value, null, 2))

  async function readJson(path: string) {
    try {
      return fieldsOf(JSON.parse(await files.readWhole(path)))
    } catch {
      return {} // a side file that is missing or damaged says nothing
    }
  }

  const loadMeta = async () => ({ ...DEFAULT_META, ...(await readJson(AGENTS_META_PATH)), version: 1 })

  const markColdStartDone = async (fields: object = {}) =>
    writeJson(AGENTS_META_PATH, { ...(await loadMeta()), updatedAt: Date.now(), coldStartDone: true, ...fields })

  /** The map's text. A workspace without one gets the template; one that can't be read is never taken for that. */
  async function ensure(): Promise<string> {
    const content = await files.readWhole(AGENTS_MD_PATH)
    if (content.trim()) return content
    const template = await loadTemplate()
    await files.write(AGENTS_MD_PATH, template)
    return template
  }

  /** What the updates would make of the map as it is now. */
  async function prepare(updates: unknown, source: string): Promise<AgentsMdProposal | NoProposal> {
    const before = await ensure()
    const { content, contentHash, applied, skipped, ...losses } = await applyUpdates(before, updates, source)
    if (!applied.length) return { skipped, message: skipped[0]?.reason ?? '变更已存在或置信度过低，已跳过' }
    const sizeMeta = { contentLength: content.trim().length, injectBudget, ...losses }
    const change = { before, after: content, afterHash: contentHash }
    return { ...change, updates: applied, source, workspacePath, sizeMeta, at: Date.now() }
  }

  /** False when the map is no longer the one that the proposal was made for: then it is not written. */
  async function commit({ before, after, afterHash, sizeMeta }: AgentsMdProposal): Promise<boolean> {
    if (sizeMeta.backupPath)
      await files.write(sizeMeta.backupPath, before).catch((cause) => {
        throw codedError('AGENTS_MD_BACKUP_FAILED', `备份原文失败，未写入 AGENTS.md：${messageOf(cause)}`, { cause })
      })
    if ((await files.readWhole(AGENTS_MD_PATH)) !== before) return false
    await files.write(AGENTS_MD_PATH, after).catch((cause) => {
      throw codedError('AGENTS_MD_WRITE_FAILED', messageOf(cause) || '写入 AGENTS.md 失败', { cause })
    })
    // The map is written; what fails now must not say otherwise.
    await markColdStartDone({ contentHash: afterHash, lastMaintenanceAt: Date.now() }).catch(() => {})
    return true
  }

  function writeAgentsMdDraft({ before, after, updates, source }: AgentsMdProposal) {
    const draft = JSON.stringify({ before, after, updates, source, at: new Date().toISOString() }, null, 2)
    return files.write(AGENTS_DRAFT_PATH, `# AGENTS.md 维护草稿\n\n\`\`\`json\n${draft}\n\`\`\`\n`)
  }

  async function propose(updates: unknown, source: string, { mode, preview }: AgentsMdPrefs): Promise<ProposeOutcome> {
    const proposal = await prepare(updates, source)
    if ('skipped' in proposal) return { kind: 'skipped', ...proposal }
    if (mode === 'draft-only') {
      await writeAgentsMdDraft(proposal)
      return { kind: 'draft', proposal }
    }
    if (preview) {
      await addPending(proposal)
      return { kind: 'pending', proposal }
    }
    return (await commit(proposal)) ? { kind: 'written', proposal } : propose(updates, source, { mode, preview })
  }

  /** Only its updates are taken: the file may have come with the repository, and the map may have changed since. */
  async function loadPending() {
    const { updates, source } = await readJson(AGENTS_PENDING_REL)
    return listOf(updates).length ? { updates, source: trimmed(source) || 'agent' } : null
  }

  /** What waits already goes on waiting: the user may have put the answer off, or not have looked yet. */
  async function addPending(proposal: AgentsMdProposal) {
    const waiting = await loadPending()
    const all = waiting && (await prepare([...listOf(waiting.updates), ...proposal.updates], proposal.source))
    await writeJson(AGENTS_PENDING_REL, all && 'after' in all ? all : proposal)
  }

  /** For updates that the user has accepted or rejected. Those that have come since are still unseen. */
  async function settlePending(answered: unknown) {
    const waiting = await loadPending()
    const texts = new Set(listOf(answered).map((update) => JSON.stringify(update)))
    const updates = listOf(waiting?.updates).filter((update) => !texts.has(JSON.stringify(update)))
    if (updates.length) await writeJson(AGENTS_PENDING_REL, { ...waiting, updates })
    else await files.write(AGENTS_PENDING_REL, '')
  }

  return { ensure, prepare, commit, propose, loadPending, settlePending, loadMeta, markColdStartDone }
}

export type ProposeOutcome =
  ({ kind: 'skipped' } & NoProposal) | { kind: 'draft' | 'pending' | 'written'; proposal: AgentsMdProposal }
