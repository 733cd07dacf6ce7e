// The pane's trial search: one question to both indexes, each with a column of its own.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { CodeSymbol, CoreResult, SearchHit } from '../../../foundation/core-client/core-protocol.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { type Html, html, setHtml } from '../../ui/markup.ts'
import { resolveIndexPanelScope } from './index-scope.ts'

/**
 * Puts one query to the snippet index and the symbol index at the same time and draws the two
 * columns together once both have answered or failed. Each run and each reset takes a new number
 * from lastSearch, and a run whose number is no longer the newest drops its answers. The answers
 * become markup before they are drawn, and a failure becomes a note in its own column.
 */
const SEARCH_TIMEOUT_MS = 60_000
const SNIPPET_LIMIT = 10
const SYMBOL_LIMIT = 12
const SNIPPET_CHARS = 220

/** The answers of an earlier search, or of another workspace, are not drawn. */
let lastSearch = 0

const note = (text: string) => html`<p class="context-note">${text}</p>`
/**
 * The label key stays on the element beside its text. That suits fixed wording only; texts filled
 * with counts or errors go through note.
 */
const fixedNote = (label: LabelKey) => html`<p class="context-note" data-i18n="${label}">${t(label)}</p>`
/**
 * A line number of 0 counts as unknown: start 0 and end 12 give "L?–12".
 */
const linesOf = ({ startLine, endLine }: SearchHit | CodeSymbol) => `L${startLine || '?'}–${endLine || '?'}`

function drawColumns(snippets: Html, symbols: Html) {
  setHtml($('codebase-panel-results'), snippets)
  setHtml($('graph-panel-results'), symbols)
}

function snippetHits({ results, needsIndex, vectorSearch }: CoreResult<'codebase.search'>) {
  // Whether an index is needed matters only when nothing was found; hits are shown even if the
  // flag is set.
  if (!results.length) return fixedNote(needsIndex ? 'index_needs_index' : 'index_no_snippets')
  const card = (hit: SearchHit) =>
    html`<div class="index-hit">${hit.path} <small>${linesOf(hit)} · ${hit.score.toFixed(3)}</small><pre>${hit.snippet.slice(0, SNIPPET_CHARS)}</pre></div>`
  return html`${note(t(vectorSearch ? 'index_hits_by_meaning' : 'index_hits_by_words', results.length))}${results.map(card)}`
}

function symbolHits({ results }: CoreResult<'graph.symbol_search'>) {
  if (!results.length) return fixedNote('index_no_symbols')
  const card = (symbol: CodeSymbol) => {
    const { kind, name, qualifiedName, path } = symbol
    // The qualified name gets its own line only if it says more than the plain name.
    return html`<div class="index-hit">${kind} <b>${name}</b> <small>${path} · ${linesOf(symbol)}</small>${qualifiedName !== name && html`<pre>${qualifiedName}</pre>`}</div>`
  }
  return html`${note(t('index_hits_by_name', results.length))}${results.map(card)}`
}

export function resetIndexPanelSearch() {
  // Raising the number first keeps a search under way from drawing over the hints.
  lastSearch++
  drawColumns(fixedNote('index_snippet_hits_hint'), fixedNote('index_symbol_hits_hint'))
}

export async function runIndexPanelSearch() {
  // The number is taken before the first wait, so the order of the calls decides which search is
  // newest, not the order in which their workspaces are found.
  const thisSearch = ++lastSearch
  const query = $<HTMLInputElement>('index-panel-query').value.trim()
  const scope = await resolveIndexPanelScope()
  if (!scope || !query) {
    // A missing workspace is reported before an empty query, and the same note fills both columns.
    const why = fixedNote(scope ? 'index_enter_query' : 'index_choose_workspace')
    return drawColumns(why, why)
  }
  drawColumns(fixedNote('index_searching_snippets'), fixedNote('index_searching_symbols'))
  const options = { timeoutMs: SEARCH_TIMEOUT_MS }
  // Takes the label now and the error later. As it returns a note instead of throwing, Promise.all
  // still resolves when one index fails, and the other column keeps its hits.
  const failed = (label: LabelKey) => (error: unknown) => note(t(label, messageOf(error)))
  const columns = await Promise.all([
    gatewayCall('codebase.search', { ...scope, query, limit: SNIPPET_LIMIT }, options).then(
      snippetHits,
      failed('index_snippets_unavailable'),
    ),
    gatewayCall('graph.symbol_search', { ...scope, query, limit: SYMBOL_LIMIT, autoIndex: false }, options).then(
      symbolHits,
      failed('index_symbols_unavailable'),
    ),
  ])
  // A later search or a reset has taken over the columns in the meantime.
  if (thisSearch !== lastSearch) return
  drawColumns(...columns)
  // The field stands at the pane's lower edge.
  $('index-panel-search').parentElement?.scrollIntoView({ block: 'nearest' })
}
