// The diff of an edit, folded into its tool line. Its lines are drawn when it is first opened.
import type { TraceTool, TraceToolDiff } from '../../../foundation/messages/run-events.ts'
import { changedLinesOf } from '../../../services/files/changed-lines.ts'
import { t } from '../../ui/i18n.ts'
import { type Html, setHtml } from '../../ui/markup.ts'
import { createFold, newElement, setLabel } from '../elements.ts'
import { changedLinesHtml, diffNoteHtml } from './diff-markup.ts'
import { hasDiffTexts } from './trace-diff.ts'

interface InlineDiffOptions {
  open: boolean
  /** Fetches the row of a replayed diff, which comes without its texts. Nothing where there is no stored trace to ask. */
  readWhole(): Promise<TraceTool | undefined> | undefined
}

export const buildThinkingInlineDiffHtml = (diff: Partial<TraceToolDiff>): Html =>
  changedLinesHtml(changedLinesOf(diff) ?? [])

export function createInlineDiff(diff: TraceToolDiff, { open, readWhole }: InlineDiffOptions): HTMLElement {
  const body = newElement('div', 'msg-tool-inline-diff-body')
  let asked = false
  let failed = false

  async function fill() {
    if (asked) return
    asked = true
    if (hasDiffTexts(diff)) return setHtml(body, buildThinkingInlineDiffHtml(diff))
    const reading = readWhole()
    failed = reading === undefined
    setHtml(body, diffNoteHtml(t(failed ? 'diff_needs_session' : 'diff_loading')))
    if (failed) return
    const whole = (await reading)?.diff
    failed = !whole || !hasDiffTexts(whole)
    setHtml(body, whole && !failed ? buildThinkingInlineDiffHtml(whole) : diffNoteHtml(t('diff_load_failed')))
  }

  const { details, summary } = createFold('msg-tool-inline-diff', 'msg-tool-inline-diff-summary', {
    onChoice(opens) {
      if (opens && failed) asked = false
    },
    onOpen: fill,
  })
  summary.append(setLabel(newElement('span'), diff.created ? 'diff_created' : 'diff_show'))
  summary.append(` · +${diff.added} -${diff.removed}`)
  if (diff.textTruncated) summary.append(setLabel(newElement('span'), 'diff_fragments'))
  details.append(body)
  details.open = open
  if (open) void fill()
  return details
}
