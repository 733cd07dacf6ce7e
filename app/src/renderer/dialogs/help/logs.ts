// The logs tab: the last lines of the application's and the gateway's log.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { LogTail } from '../../../foundation/logs/log-sources.ts'
import { bridge } from '../../core/bridge.ts'
import { writeClipboardText } from '../../ui/clipboard.ts'
import { $ } from '../../ui/dom.ts'
import { getLanguage, t } from '../../ui/i18n.ts'

const MAX_LINES_PER_FILE = 500

const view = () => $('help-logs-view')

function report(text: string) {
  $('help-logs-meta').textContent = text
}

function contentOf({ missing, error, content, lineCount, totalLines = 0 }: LogTail) {
  if (missing) return t('logs_missing')
  if (error) return t('logs_unreadable', error)
  if (!content) return t('logs_empty')
  return totalLines > lineCount ? `${content}\n${t('logs_tail', lineCount, totalLines)}` : content
}

const blockOf = (section: LogTail & { id: string }) =>
  `════ ${t(section.id === 'app' ? 'logs_of_app' : 'stat_gateway')} ════\n${section.path}\n${contentOf(section)}\n`

/** `keepMeta` leaves the status line to what was just done. */
export async function loadHelpLogs({ keepMeta = false } = {}) {
  if (!bridge.fetchAllLogs) return
  view().textContent = t('help_loading')
  if (!keepMeta) report('')
  try {
    const { sections, fetchedAt, retentionDays } = await bridge.fetchAllLogs({ maxLinesPerFile: MAX_LINES_PER_FILE })
    view().textContent = sections.map(blockOf).join('\n')
    view().scrollTop = view().scrollHeight
    if (!keepMeta) report(t('logs_refreshed', new Date(fetchedAt).toLocaleTimeString(getLanguage()), retentionDays))
  } catch (error) {
    view().textContent = t('help_load_failed', messageOf(error))
  }
}

async function cleanHelpLogs() {
  if (!bridge.cleanLogs) return report(t('logs_clean_unavailable'))
  report(t('logs_cleaning'))
  try {
    const { results, deletedArchives } = await bridge.cleanLogs({ all: true })
    let lines = 0
    for (const result of results) {
      if ('error' in result && result.error) throw new Error(result.error)
      lines += 'previousLines' in result ? result.previousLines : result.removedLines
    }
    report(
      t('logs_cleaned', lines) + (deletedArchives.length ? t('logs_archives_deleted', deletedArchives.length) : ''),
    )
  } catch (error) {
    report(t('logs_clean_failed', messageOf(error)))
  }
  await loadHelpLogs({ keepMeta: true })
}

async function copyHelpLogs() {
  const text = view().textContent
  if (!text || text === t('help_loading')) return
  if (await writeClipboardText(text)) return report(t('logs_copied'))
  getSelection()?.selectAllChildren(view())
  report(t('logs_copy_by_hand'))
}

export function initHelpLogs() {
  $('help-logs-refresh').addEventListener('click', () => loadHelpLogs())
  $('help-logs-clean').addEventListener('click', cleanHelpLogs)
  $('help-logs-copy').addEventListener('click', copyHelpLogs)
}
