// What the rows of the pane say of an index's status.

import type {
  CodebaseStatus,
  GraphStatus,
  IndexStatus,
  SkipReason,
} from '../../../foundation/core-client/core-protocol.ts'
import { type LabelKey, shownReport, t } from '../../ui/i18n.ts'

/**
 * Turns a status into the texts of the pane's rows, keyed by row name. codebaseTexts and
 * graphTexts each pick the wording for a finished index, let commonTexts settle the rows both
 * indexes share, and add rows of their own. skippedText stands apart because its line is hidden
 * when empty instead of showing a dash. An error message is cut to 80 characters in the state row.
 */
const ERROR_MAX_CHARS = 80

/**
 * The empty key serves a build that has not named its phase.
 */
const PHASES: Record<string, LabelKey> = {
  '': 'index_phase_other',
  walking: 'index_phase_walking',
  chunking: 'index_phase_chunking',
  parsing: 'index_phase_parsing',
  embedding: 'index_phase_embedding',
  finishing: 'index_phase_finishing',
}

/**
 * A list of pairs, because its order is the order of the reasons in the sentence.
 */
const SKIP_REASONS: [SkipReason, LabelKey][] = [
  ['binary', 'index_skipped_binary'],
  ['minified', 'index_skipped_minified'],
  ['huge', 'index_skipped_huge'],
  ['unreadable', 'index_skipped_unreadable'],
  ['unparsed', 'index_skipped_unparsed'],
  ['beyondLimit', 'index_skipped_beyond'],
]

/** By the last word of each element's id. An empty text is shown as a dash. */
export type RowTexts = Record<string, string | number>

function progressOf({ indexing, phase, filesDone, filesTotal }: IndexStatus): string {
  if (!indexing && !phase) return ''
  // A phase without a label is shown under its own name, so a new one still appears.
  const label = PHASES[phase] ? t(PHASES[phase]) : phase
  // Until the total is known there is no count; with 30 of 120 files done, "30/120" follows the
  // label.
  return filesTotal > 0 ? `${label} ${filesDone}/${filesTotal}` : label
}

function commonTexts(status: IndexStatus, built: { state: LabelKey; summary: string }) {
  // The time is in seconds and is multiplied by 1000 for Date; a value of 0 reads as never built.
  const { indexed, indexing, lastError, fileCount, indexedAt } = status
  const progress = progressOf(status)
  // Building comes before built, so a ready index that is being rebuilt says "building". An error
  // overrides either in the state row, while the summary goes on showing progress or the count.
  const state = indexing ? 'index_building' : indexed ? built.state : 'index_not_built'
  return {
    summary: indexing ? progress : indexed ? built.summary : t('index_not_built'),
    state: lastError ? t('index_failed', shownReport(lastError).slice(0, ERROR_MAX_CHARS)) : t(state),
    files: fileCount,
    updated: indexedAt ? new Date(indexedAt * 1000).toLocaleString() : t('index_never_built'),
    progress,
  }
}

/**
 * The order of the tests decides. Outdated vectors are reported as such even with embedding
 * switched off, and the counts are compared last: 80 vectors for 100 chunks is partial, 100 for
 * 100 is in step.
 */
function describeVectorSync({ vectorCount, chunkCount, embeddingStale, embeddingEnabled }: CodebaseStatus) {
  if (vectorCount <= 0) return t('index_sync_none')
  if (embeddingStale) return t('index_sync_stale')
  if (!embeddingEnabled) return t('index_sync_off')
  return chunkCount > vectorCount ? t('index_sync_partial', vectorCount, chunkCount) : t('index_sync_ok')
}

export function codebaseTexts(status: CodebaseStatus): RowTexts {
  const { chunkCount, vectorCount, vectorsReused, vectorsEmbedded } = status
  // An index can be built and still hold nothing, which gets its own wording.
  const state = chunkCount > 0 ? 'index_snippets_ready' : 'index_snippets_empty'
  // A count of 0 snippets stays a visible 0, while 0 dimensions become an empty text and so a
  // dash.
  return {
    ...commonTexts(status, { state, summary: t('index_snippet_count', chunkCount) }),
    snippets: chunkCount,
    vectors: vectorCount ? t('index_vectors_some', vectorCount) : t('index_vectors_none'),
    origin: vectorsReused || vectorsEmbedded ? t('index_vector_origin', vectorsReused, vectorsEmbedded) : '',
    model: status.embeddingModel,
    dims: status.embeddingDims || '',
    sync: describeVectorSync(status),
  }
}

export function graphTexts(status: GraphStatus): RowTexts {
  const { symbolCount, edgeCount, callCount } = status
  // Either symbols or edges are enough for the graph to count as filled.
  const state = symbolCount || edgeCount ? 'index_graph_ready' : 'index_graph_empty'
  return {
    ...commonTexts(status, { state, summary: t('index_symbol_count', symbolCount) }),
    edges: edgeCount,
    symbols: symbolCount,
    calls: callCount,
  }
}

/** Empty when nothing was left out. */
export function skippedText({ skipped }: IndexStatus): string {
  // Returning an empty list makes flatMap drop a reason whose count is zero or absent. With 3
  // binary and 1 huge file two parts remain, the binary one first.
  const parts = SKIP_REASONS.flatMap(([reason, label]) => (skipped[reason] ? t(label, skipped[reason]) : []))
  return parts.length ? t('index_skipped', parts.join(' · ')) : ''
}
