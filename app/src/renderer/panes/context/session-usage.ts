// What each session has cost since the page was loaded: requests, tokens and run time, in all and by model.

import {
  computeCacheHitRatePercent,
  normalizeUsageModelMap,
  type UsageStats,
} from '../../../foundation/llm/llm-usage-stats.ts'
import { formatModelFooterLabel } from '../../chat/bubbles/turn-facts.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { currentSessionId, isCurrentSessionSending } from '../../sessions/chat-state.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtmlIfChanged } from '../../ui/markup.ts'
import { formatContextRuntime, formatTokenCountFull } from './token-format.ts'

/**
 * Running sums, replaced as a whole by withResponse and not changed in place.
 */
interface Tally {
  requests: number
  totalTokens: number
  promptTokens: number
  completionTokens: number
}

interface ComposerSessionStats {
  all: Tally
  /** The empty name stands for responses that named no model. */
  byModel: Map<string, Tally>
  /** Only responses that reported on caching: the others change neither side of the hit rate. */
  cache: { requests: number; cachedTokens: number; promptTokens: number }
  /**
   * The sum of the runs that have ended. The time of a run still going is added by runtimeMsOf.
   */
  activeRunMs: number
  /** Null while the clock stands. */
  runStartedAt: number | null
}

/**
 * Entries are made at first use and stay, so a session keeps its numbers while another one is
 * shown.
 */
const composerSessionStats = new Map<string, ComposerSessionStats>()

/** The session whose run started last: it pays for model calls that name no session. */
let attributedSessionId = ''

const emptyTally = (): Tally => ({ requests: 0, totalTokens: 0, promptTokens: 0, completionTokens: 0 })

/**
 * Hands out the stored object itself, so what callers change on it is kept. A session that is not
 * known yet gets an entry of zeros, even if it is only being drawn.
 */
function getComposerSessionStats(sessionId: string) {
  const stats = composerSessionStats.get(sessionId) ?? {
    all: emptyTally(),
    byModel: new Map(),
    cache: { requests: 0, cachedTokens: 0, promptTokens: 0 },
    activeRunMs: 0,
    runStartedAt: null,
  }
  composerSessionStats.set(sessionId, stats)
  return stats
}

/**
 * Returns a new tally, which the caller has to store. Each call counts one request, and a figure
 * missing from the response adds 0.
 */
function withResponse(tally: Tally | undefined, response: Partial<Tally>): Tally {
  const { requests, totalTokens, promptTokens, completionTokens } = tally ?? emptyTally()
  return {
    requests: requests + 1,
    totalTokens: totalTokens + (response.totalTokens ?? 0),
    promptTokens: promptTokens + (response.promptTokens ?? 0),
    completionTokens: completionTokens + (response.completionTokens ?? 0),
  }
}

/**
 * Adds one response to the session's total, to its cache figures if it has any, and to its models,
 * then redraws.
 */
export function noteComposerSessionUsage(sessionId: string, usage: UsageStats) {
  // A total of 0 counts as not reported: with 900 prompt and 100 completion tokens it becomes
  // 1000.
  const totalTokens = usage.totalTokens || usage.promptTokens + usage.completionTokens
  // A response without tokens is dropped entirely and does not count as a request either.
  if (totalTokens <= 0) return
  const stats = getComposerSessionStats(sessionId)
  // The total worked out above must win over the reported one, so it comes after the spread.
  const response = { ...usage, totalTokens }
  stats.all = withResponse(stats.all, response)
  if (usage.cacheTelemetry) {
    stats.cache.requests++
    stats.cache.cachedTokens += usage.cachedTokens
    stats.cache.promptTokens += usage.promptTokens
  }
  const count = (model: string, share: Partial<Tally>) =>
    stats.byModel.set(model, withResponse(stats.byModel.get(model), share))
  const models = Object.entries(normalizeUsageModelMap(usage.modelUsage))
  // With several models only a total is known for each, so their prompt and completion sums stay
  // as they were. Each model also gets a request: a response split 700 to one and 300 to another
  // adds one to both, but only one to the session. With a single model, or none, the whole
  // response goes to that one name.
  if (models.length > 1) for (const [model, tokens] of models) count(model, { totalTokens: tokens })
  else count(models[0]?.[0] ?? '', response)
  renderSessionUsage()
}

/**
 * Call this as a run starts. The session stays set after the run has ended, until another one
 * takes over.
 */
export function beginComposerUsageAttribution(sessionId: string) {
  attributedSessionId = sessionId
}

/**
 * Looked up at each call. The session on screen is used only while no run has been attributed.
 */
export const resolveComposerUsageSessionId = () => attributedSessionId || currentSessionId

/**
 * With 5000 ms from earlier runs and a clock started 2000 ms ago, this gives 7000. Should the
 * system clock be set back, the running part counts as 0 and never shortens the sum.
 */
const runtimeMsOf = ({ activeRunMs, runStartedAt }: ComposerSessionStats) =>
  activeRunMs + (runStartedAt === null ? 0 : Math.max(0, Date.now() - runStartedAt))

/** A clock that runs goes on: the user has only come back to its session. */
export function noteComposerSessionRunStart(sessionId: string) {
  getComposerSessionStats(sessionId).runStartedAt ??= Date.now()
  renderSessionUsage()
}

export function noteComposerSessionRunEnd(sessionId: string) {
  const stats = getComposerSessionStats(sessionId)
  // Must come before the clock is cleared, or the run's time would be lost. An end without a start
  // adds nothing, since the clock is already null.
  stats.activeRunMs = runtimeMsOf(stats)
  stats.runStartedAt = null
  renderSessionUsage()
}

function modelGroupHtml([model, tally]: [string, Tally]) {
  const row = (label: string, count: number) =>
    html`<div><dt>${label}</dt><dd>${formatTokenCountFull(count)}</dd></div>`
  return html`
    <h4 title="${model || t('unknown_model')}">${model ? formatModelFooterLabel(model) : t('unknown_model')}</h4>
    <dl>
      ${row(t('usage_requests'), tally.requests)}
      ${row(t('usage_total'), tally.totalTokens)}
      ${row(t('usage_prompt'), tally.promptTokens)}
      ${row(t('usage_completion'), tally.completionTokens)}
    </dl>`
}

function renderModelUsage(byModel: Map<string, Tally>) {
  // The largest total comes first, and equal totals are ordered by requests. The spread makes a
  // copy, so the map keeps its own order.
  const groups = [...byModel].sort(([, a], [, b]) => b.totalTokens - a.totalTokens || b.requests - a.requests)
  const empty = html`<p class="context-note">${t('no_model_usage')}</p>`
  setHtmlIfChanged($('usage-models'), groups.length ? groups.map(modelGroupHtml) : empty)
}

function renderHitRate({ requests, cachedTokens, promptTokens }: ComposerSessionStats['cache']) {
  setTextIfChanged($('usage-hit-rate'), computeCacheHitRatePercent(cachedTokens, promptTokens))
  // Without prompt tokens from responses that reported on caching there is nothing to take a share
  // of, so the title says that instead.
  $('usage-hit-rate-row').title = promptTokens
    ? t('usage_cache_title', formatTokenCountFull(cachedTokens), formatTokenCountFull(promptTokens), requests)
    : t('usage_cache_none')
}

/**
 * Does nothing while the pane is hidden. The tallies are kept regardless, so the next call with
 * the pane visible shows them in full. The time of a running clock moves on only when this is
 * called.
 */
export function renderSessionUsage() {
  if (!isPaneVisible('context')) return
  const stats = getComposerSessionStats(currentSessionId)
  const runtimeMs = runtimeMsOf(stats)
  // Stands in for a run time of 0: a note while the session is sending, otherwise a dash.
  const noRuntime = isCurrentSessionSending() ? t('usage_timing') : '—'
  setTextIfChanged($('usage-requests'), String(stats.all.requests))
  setTextIfChanged($('usage-total'), formatTokenCountFull(stats.all.totalTokens))
  setTextIfChanged($('usage-prompt'), formatTokenCountFull(stats.all.promptTokens))
  setTextIfChanged($('usage-completion'), formatTokenCountFull(stats.all.completionTokens))
  setTextIfChanged($('usage-runtime'), runtimeMs ? formatContextRuntime(runtimeMs) : noRuntime)
  renderHitRate(stats.cache)
  renderModelUsage(stats.byModel)
}
