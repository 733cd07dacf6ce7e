// The statistics of tool calls and of the indexes' use, and the button that clears all statistics.
import type {
  ErrorCount,
  IndexInjectionSummary,
  IndexUsageSummary,
  ToolTelemetrySummary,
} from '../../../agent/tool-calls/tool-telemetry.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { loadCompactionStats } from '../../panes/context/compaction-stats.ts'
import { $ } from '../../ui/dom.ts'
import { fmtDateTime } from '../../ui/format.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { type HtmlValue, html, setHtml } from '../../ui/markup.ts'

const RESULT_SHOWN_MS = 900

const noteLine = (text: string) => html`<p class="model-usage-empty">${text}</p>`

const statsRow = (name: string, share: string, counts: string, note?: HtmlValue) => html`
  <div class="stats-row">
    <span class="model-usage-name" title="${name}">${name}</span><span>${share}</span><span>${counts}</span>
    ${note && html`<div class="settings-note">${note}</div>`}
  </div>`

const errorLine = (label: LabelKey, errors: readonly ErrorCount[]) =>
  errors.length > 0 &&
  html`<p class="stats-errors settings-note">${t(label)}${errors.map(({ errorCode, count }) => html`<span class="tag">${errorCode} ×${count}</span>`)}</p>`

function renderToolStats({ total, ok, successRate, repeatBlocks, retries, byTool, topErrors }: ToolTelemetrySummary) {
  $('help-tool-success').textContent = total ? `${successRate}% (${ok}/${total})` : '—'
  $('help-tool-total').textContent = String(total)
  $('help-tool-repeat-blocks').textContent = String(repeatBlocks)
  $('help-tool-retries').textContent = String(retries)
  const rows = byTool.map((row) =>
    statsRow(
      row.tool,
      `${row.successRate}%`,
      `${row.ok}/${row.total}${row.repeatBlocks ? t('stats_blocked', row.repeatBlocks) : ''}`,
    ),
  )
  setHtml($('help-tool-list'), [
    rows.length ? rows : noteLine(t('stats_no_calls')),
    errorLine('stats_top_errors', topErrors),
  ])
}

function indexGroupRow({ id, share, calls, successRate, byTool, topErrors }: IndexUsageSummary['groups'][number]) {
  const tools = byTool.filter((row) => row.calls).map((row) => `${row.tool} ${row.calls}`)
  return statsRow(
    t(id === 'codebase' ? 'stats_index_code' : 'stats_index_structure'),
    `${share}%`,
    t('stats_index_calls', calls, successRate) + (tools.length ? t('stats_index_tools', tools.join(' · ')) : ''),
    calls ? errorLine('stats_errors', topErrors) : t('stats_index_unused'),
  )
}

/** Figures that can't be read are never shown as 0. */
function renderInjectionRows(injections: IndexInjectionSummary | null) {
  if (!injections) return statsRow(t('stats_injection'), '—', t('stats_injection_unreadable'))
  const { rounds, repoMap, repoMapShare, code, codeShare, codeAuto, codeExplicit } = injections
  const ofRounds = (count: number) => t('stats_injection_rounds', count, rounds)
  if (!rounds) return statsRow(t('stats_injection'), '0%', ofRounds(0), t('stats_injection_none'))
  return [
    statsRow(t('stats_injection_map'), `${repoMapShare}%`, ofRounds(repoMap)),
    statsRow(
      t('stats_injection_code'),
      `${codeShare}%`,
      ofRounds(code),
      t('stats_injection_sources', codeAuto, codeExplicit),
    ),
  ]
}

function renderIndexUsage(
  { total, since, until, groups }: IndexUsageSummary,
  injections: IndexInjectionSummary | null,
) {
  $('help-index-window').textContent = total
    ? t('stats_index_window', fmtDateTime(since) || '—', fmtDateTime(until) || '—', total)
    : ''
  setHtml($('help-index-usage'), [
    !total && noteLine(t('stats_no_calls')),
    groups.map(indexGroupRow),
    renderInjectionRows(injections),
  ])
}

export async function loadHelpToolStats() {
  const list = $('help-tool-list')
  if (!bridge.agentToolTelemetrySummary) return setHtml(list, noteLine(t('stats_unavailable')))
  if (!list.childElementCount) setHtml(list, noteLine(t('help_loading')))
  try {
    const summary = await bridge.agentToolTelemetrySummary()
    renderToolStats(summary)
    renderIndexUsage(summary.indexUsage, summary.indexInjections)
  } catch (error) {
    setHtml(list, noteLine(t('help_load_failed', messageOf(error))))
  }
}

async function clearHelpStats() {
  if (!bridge.clearStats) return
  const button = $<HTMLButtonElement>('help-stats-clear')
  button.disabled = true
  button.textContent = t('stats_clearing')
  try {
    await bridge.clearStats()
    await Promise.allSettled([loadHelpToolStats(), loadCompactionStats({ force: true })])
    button.textContent = t('stats_cleared')
  } catch (error) {
    button.textContent = t('stats_clear_failed')
    button.title = `${t('stats_clear_failed')}: ${messageOf(error)}`
  }
  setTimeout(() => {
    button.textContent = t('stats_clear')
    button.disabled = false
  }, RESULT_SHOWN_MS)
}

export function initHelpStats() {
  $('help-stats-clear').addEventListener('click', clearHelpStats)
}
