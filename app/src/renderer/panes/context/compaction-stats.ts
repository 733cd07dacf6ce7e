// How the compactions of the session in view have gone. Each load makes the main process read a file, so loads are rare.
import type { CompactionTelemetrySummary } from '../../../agent/context/compaction-telemetry.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { getLanguage, type Labels, t } from '../../ui/i18n.ts'
import { type HtmlValue, html, setHtmlIfChanged } from '../../ui/markup.ts'
import { formatTokenCountFull } from './token-format.ts'

/**
 * Reads a summary of the session's compactions over the bridge and paints its figures and the
 * reasons for failures. Regular loads are turned away while another is under way or within 3
 * seconds of the last one's end; forced loads pass both checks. After a compaction the load is
 * scheduled instead, so that several in a row share one forced load. A load remembers the session
 * it was started for and paints figures only if that one is still in view.
 */
const COMPACTION_STATS_MIN_INTERVAL_MS = 3000
const COMPACTION_STATS_DEBOUNCE_MS = 1200

/** Folding fails only with the last two; the others stand in older telemetry files. */
const COMPACTION_REASON_LABELS: Labels = {
  LLM_UPSTREAM_TIMEOUT: ['代理上游写超时', 'Proxy timed out'],
  LLM_UPSTREAM_5XX: ['上游服务错误', 'Service error'],
  LLM_TIMEOUT: ['请求超时', 'Request timed out'],
  LLM_CONNECT: ['连不上服务', 'No connection'],
  LLM_BAD_JSON: ['响应非 JSON', 'Answer is no JSON'],
  LLM_BAD_REQUEST: ['请求被拒', 'Request refused'],
  LLM_AUTH: ['鉴权失败', 'Authentication failed'],
  LLM_RATE_LIMIT: ['被限流', 'Rate limited'],
  LLM_EMPTY_CONTENT: ['模型未输出正文', 'No text from the model'],
  LLM_REASONING_ONLY: ['模型只输出思考', 'Only reasoning from the model'],
  LLM_TRANSPORT: ['网络中断', 'Network lost'],
  LLM_CONFIG: ['模型未配置', 'No model set'],
  content_policy: ['内容审核拒绝', 'Refused by moderation'],
  llm_error: ['LLM 调用失败', 'Model call failed'],
  rpc_error: ['折叠 RPC 失败（核心未就绪 / 版本不匹配）', 'Folding failed (core not ready, or another version)'],
  no_foldable: ['没有可折的内容', 'Nothing to fold'],
}

let compactionStatsLoading = false
let compactionStatsLastAt = 0
/**
 * True from the first request for a delayed load until its timer fires.
 */
let reloadPending = false

const showReasons = (content: HtmlValue) => setHtmlIfChanged($('compaction-reasons'), content)

/**
 * A code without an entry in the table is shown as it is. Languages other than English get the
 * first label of the pair.
 */
const reasonLabel = (reason: string) => COMPACTION_REASON_LABELS[reason]?.[getLanguage() === 'en' ? 1 : 0] ?? reason

function reasonsOf({ attempted, byReason }: CompactionTelemetrySummary) {
  // Tested first, because a session without attempts has no failures either and would otherwise be
  // reported as free of them.
  if (!attempted) return t('compaction_none')
  if (!byReason.length) return t('compaction_no_failures')
  const tags = byReason.map(({ reason, count }) => html`<span class="tag">${reasonLabel(reason)} ×${count}</span>`)
  return [t('compaction_reasons'), tags]
}

function render(summary: CompactionTelemetrySummary) {
  const { attempted, auto, forced, ok, failed, noop, successRate, savedTokensAvg, elapsedMsAvg } = summary
  setTextIfChanged($('compaction-attempted'), String(attempted))
  setTextIfChanged($('compaction-auto'), String(auto))
  setTextIfChanged($('compaction-forced'), String(forced))
  // `successRate` is already a percentage: 8 successes in 10 attempts with a rate of 80 read `80%
  // (8/10)`. Without attempts a dash stands here, as 0% would look like failure.
  setTextIfChanged($('compaction-rate'), attempted ? `${successRate}% (${ok}/${attempted})` : '—')
  setTextIfChanged($('compaction-failed'), String(failed))
  setTextIfChanged($('compaction-noop'), String(noop))
  setTextIfChanged($('compaction-saved'), savedTokensAvg > 0 ? formatTokenCountFull(savedTokensAvg) : '—')
  setTextIfChanged($('compaction-elapsed'), attempted ? `${elapsedMsAvg} ms` : '—')
  showReasons(reasonsOf(summary))
}

export async function loadCompactionStats({ force = false } = {}) {
  // If a load ended at 10,000 ms, regular ones are refused until 13,000 ms. The starting value of
  // 0 lets the first one through.
  const tooSoon = compactionStatsLoading || Date.now() - compactionStatsLastAt < COMPACTION_STATS_MIN_INTERVAL_MS
  if (tooSoon && !force) return
  if (!bridge.agentCompactionTelemetrySummary) return showReasons(t('compaction_unavailable'))
  const sessionId = currentSessionId
  compactionStatsLoading = true
  if (force) showReasons(t('compaction_loading')) // the regular refresh must not flicker
  try {
    const summary = await bridge.agentCompactionTelemetrySummary(sessionId)
    // The session can be switched during the read; figures of the former one must not appear under
    // the new one.
    if (sessionId === currentSessionId) render(summary)
  } catch (error) {
    showReasons(t('compaction_load_failed', messageOf(error)))
  } finally {
    compactionStatsLoading = false
    // Counted from the end of the load and also after an error, so a failing read is not repeated
    // any faster than a working one.
    compactionStatsLastAt = Date.now()
  }
}

export function scheduleCompactionStatsRefresh() {
  // Later calls do not push the load back: calls at 0, 500 and 1100 ms give one load at 1200 ms.
  // The flag is cleared before that load starts, so a compaction during it can schedule the next.
  if (reloadPending) return
  reloadPending = true
  setTimeout(() => {
    reloadPending = false
    void loadCompactionStats({ force: true })
  }, COMPACTION_STATS_DEBOUNCE_MS)
}
