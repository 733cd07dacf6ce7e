// Which memories went into the system prompt of the window's latest send, whichever session is in view.
import type { MemoryInjectionAudit } from '../../../agent/context/memory-blocks.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'

/**
 * Paints the record of injected memories into the rows of the context pane. One record is held for
 * the whole window; setting a new one replaces it and repaints at once, and later paints of the
 * pane draw from it again. Project and global memories share one cell format, while handoff and
 * work memory go into an extra row that is hidden when both are absent.
 */
const SHOWN_IDS = 4

const MODE_LABELS: Record<string, LabelKey> = {
  semantic: 'memory_mode_semantic',
  keyword: 'memory_mode_keyword',
  recent: 'memory_mode_recent',
  file: 'memory_mode_file',
}

export interface MemoryBlockAudit {
  mode: string
  ids: number[]
  /** Recalled, but hidden by their kind. */
  excluded?: number
  /** The entries of a memory file have no ids. */
  entries?: number
}

let lastAudit: MemoryInjectionAudit | null = null

export function setLastMemoryInjectionAudit(audit: MemoryInjectionAudit | null) {
  lastAudit = audit
  renderMemoryInjectionRows()
}

/**
 * Six ids give a count of 6 followed by `#1 #2 #3 #4 …` if they run from 1 to 6. Hidden memories
 * are mentioned only after a list of ids.
 */
export function formatMemoryAuditCell(block: MemoryBlockAudit | undefined) {
  if (!block) return t('memory_not_injected')
  const { mode, ids, excluded, entries = 0 } = block
  // Blocks from a memory file have an empty `ids`, so their number comes from `entries`.
  const count = t('memory_count', t(MODE_LABELS[mode] ?? 'memory_mode_none'), ids.length || entries)
  if (!ids.length) return count
  const shown = ids.slice(0, SHOWN_IDS).map((id) => `#${id}`)
  if (ids.length > SHOWN_IDS) shown.push('…')
  return `${count} · ${shown.join(' ')}${excluded ? t('memory_excluded', excluded) : ''}`
}

function renderBlock(cell: HTMLElement, block: MemoryBlockAudit | undefined) {
  // A dash means that there is no record yet; a record without this block reads as not injected.
  setTextIfChanged(cell, lastAudit ? formatMemoryAuditCell(block) : '—')
  cell.title = block ? `mode=${block.mode}` : ''
}

export function renderMemoryInjectionRows() {
  const { project, global, handoff, workMemory } = lastAudit ?? {}
  renderBlock($('memory-project'), project)
  renderBlock($('memory-global'), global)
  const extras = [
    handoff?.from && t('memory_handoff', handoff.from),
    workMemory && `${t('memory_work')} ${workMemory.runId}`.trim(),
  ].filter(Boolean)
  setTextIfChanged($('memory-extras'), extras.join(' · '))
  $('memory-extras-row').hidden = !extras.length
}
