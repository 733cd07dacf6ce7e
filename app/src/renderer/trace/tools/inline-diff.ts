// The diff of an edit, folded into its tool line. Its lines are drawn when it is first opened.
import type { TraceToolDiff } from '../../../foundation/messages/run-events.ts'
import { t } from '../../ui/i18n.ts'
import { type Html, setHtml } from '../../ui/markup.ts'
import { createFold, newElement, setLabel } from '../elements.ts'
import { diffNoteHtml, formatInlineUnifiedDiffHtml } from './diff-markup.ts'
import { pickDiffDisplayText } from './trace-diff.ts'

export interface InlineDiffOptions {
  open: boolean
  /** Fetches the diff of a replayed row, which comes without its texts. Nothing where there is no stored trace to ask. */
  readWhole(): Promise<TraceToolDiff | undefined> | undefined
}

export const buildThinkingInlineDiffHtml = (diff: Partial<TraceToolDiff>): Html =>
  formatInlineUnifiedDiffHtml(pickDiffDisplayText(diff, 'before'), pickDiffDisplayText(diff, 'after'))

export function createInlineDiff(diff: TraceToolDiff, { open, readWhole }: InlineDiffOptions): HTMLElement {
  const body = newElement('div', 'msg-tool-inline-diff-body')
  let asked = false
  let failed = false

  async function fill() {
    if (asked) return
    asked = true
    if (!diff.textTrimmed) return setHtml(body, buildThinkingInlineDiffHtml(diff))
    const reading = readWhole()
    failed = reading === undefined
    setHtml(body, diffNoteHtml(t(failed ? 'diff_needs_session' : 'diff_loading')))
    if (failed) return
    const whole = await reading
    failed = !whole
    setHtml(body, whole ? buildThinkingInlineDiffHtml(whole) : diffNoteHtml(t('diff_load_failed')))
  }

  const { details, summary } = createFold('msg-tool-inline-diff', 'msg-tool-inline-diff-summary', {
    onChoice(opens) {
      if (opens && failed) asked = false
    },
    onOpen: fill,
  })
  summary.append(setLabel(newElement('span'), diff.created ? 'diff_created' : 'diff_show'))
  summary.append(` · +${diff.added ?? 0} -${diff.removed ?? 0}`)
  if (diff.textTruncated) summary.append(setLabel(newElement('span'), 'diff_fragments'))
  details.append(body)
  details.open = open
  if (open) void fill()
  return details
}
