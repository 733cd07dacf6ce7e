// The figures that the main process pushes, as the help dialog's statistics page shows them.

import type { StatusPayload } from '../../bridge/channels/app.ts'
import { clamp } from '../../foundation/base/clamp.ts'
import { normalizeUsageModelMap } from '../../foundation/llm/llm-usage-stats.ts'
import { bridge } from '../core/bridge.ts'
import { updateHelpStatsGatewayStatus } from '../core/gateway-status.ts'
import { onPageEvent } from '../core/page-events.ts'
import { $, setTextIfChanged } from '../ui/dom.ts'
import { t } from '../ui/i18n.ts'
import { html, setHtmlIfChanged } from '../ui/markup.ts'

const LEAST_BAR_PERCENT = 3

let lastStatusPayload: StatusPayload | undefined

const formatStatNumber = (count = 0) => count.toLocaleString('zh-CN')

const formatStatPercent = (part = 0, whole = 0) =>
  part > 0 && whole > 0 ? `${Math.min(100, (part / whole) * 100).toFixed(1)}%` : '0%'

function usageRow(model: string, tokens: number, largest: number) {
  const width = clamp((tokens / largest) * 100, LEAST_BAR_PERCENT, 100).toFixed(1)
  return html`
    <div class="model-usage-row" title="${model} · ${formatStatNumber(tokens)} Token">
      <span class="model-usage-name">${model}</span>
      <div class="model-usage-track"><div class="model-usage-fill" style="width: ${width}%"></div></div>
      <span class="model-usage-value">${formatStatNumber(tokens)}</span>
    </div>`
}

function renderModelUsageChart(chart: HTMLElement, total: HTMLElement, usage: Record<string, number> | undefined) {
  const entries = Object.entries(normalizeUsageModelMap(usage)).sort(([, a], [, b]) => b - a)
  const rows = entries.map(([model, tokens]) => usageRow(model, tokens, entries[0]![1]))
  setTextIfChanged(total, `${formatStatNumber(entries.reduce((sum, [, tokens]) => sum + tokens, 0))} Token`)
  setHtmlIfChanged(chart, rows.length ? rows : html`<div class="model-usage-empty">${t('no_model_usage')}</div>`)
}

function renderStatusPayload(status: StatusPayload) {
  const promptToday = status.cacheHitPromptTokensToday || status.promptTokensToday
  const promptMonth = status.cacheHitPromptTokensMonth || status.promptTokensMonth
  setTextIfChanged($('meta-id-compact'), status.computerId || '-')
  setTextIfChanged($('meta-keys-today'), formatStatNumber(status.keystrokesToday))
  setTextIfChanged($('meta-clicks'), formatStatNumber(status.mouseClicksToday))
  setTextIfChanged($('meta-tokens-today'), formatStatNumber(status.tokensToday))
  setTextIfChanged($('meta-prompt-tokens-today'), formatStatNumber(status.promptTokensToday))
  setTextIfChanged($('meta-completion-tokens-today'), formatStatNumber(status.completionTokensToday))
  setTextIfChanged($('meta-cached-tokens-today'), formatStatNumber(status.cachedTokensToday))
  setTextIfChanged($('meta-cache-hit-rate-today'), formatStatPercent(status.cachedTokensToday, promptToday))
  setTextIfChanged($('meta-cache-hit-rate-month'), formatStatPercent(status.cachedTokensMonth, promptMonth))
  if (status.version) setTextIfChanged($('meta-version'), `v${status.version}`)
  renderModelUsageChart($('model-usage-today'), $('model-usage-today-total'), status.modelUsageToday)
  renderModelUsageChart($('model-usage-month'), $('model-usage-month-total'), status.modelUsageMonth)
}

function render() {
  updateHelpStatsGatewayStatus()
  if (lastStatusPayload) renderStatusPayload(lastStatusPayload)
}

/** Before the page has finished loading: the first status comes then, and the next only with a change. */
export function initStatusDisplay() {
  bridge.onStatus?.((status) => {
    lastStatusPayload = status
    render()
  })
  onPageEvent('zolvar:language-change', render)
}
