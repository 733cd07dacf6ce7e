// What is folded into a tool line: the diff of an edit, the output of a command. It is drawn when it is first opened.
import type { TraceTool, TraceToolDiff } from '../../../foundation/messages/run-events.ts'
import { changedLinesOf } from '../../../services/files/changed-lines.ts'
import { openArtifactFileAtLine } from '../../panes/files/open-file.ts'
import { t } from '../../ui/i18n.ts'
import { type Html, html, setHtml } from '../../ui/markup.ts'
import { createFold, newElement, setLabel } from '../elements.ts'
import { changedLinesHtml, diffNoteHtml } from './diff-markup.ts'
import { hasDiffTexts } from './trace-diff.ts'

/**
 * Builds folds whose body is filled on first opening, first from the row at hand and otherwise
 * from a fetched whole row. The shared part handles loading, failure and retry, while the diff and
 * output variants supply the drawing function and the summary. A drawing function answers null to
 * say that the row lacks its text, which is what sets off the fetch.
 */
interface InlineFoldOptions {
  /** Begins the names of its labels. */
  kind: 'diff' | 'output'
  open?: boolean
  /** Null for a replayed row, which comes without its long texts. */
  draw(tool: TraceTool): Html | null
  /** Fetches the whole row. Nothing where there is no stored trace to ask. */
  readWhole(): Promise<TraceTool | undefined> | undefined
}

/**
 * A diff that yields no changed lines is drawn as an empty list, which shows the "no difference"
 * note.
 */
export const buildThinkingInlineDiffHtml = (diff: Partial<TraceToolDiff>): Html =>
  changedLinesHtml(changedLinesOf(diff) ?? [])

function createInlineFold(tool: TraceTool, { kind, open = false, draw, readWhole }: InlineFoldOptions) {
  const body = newElement('div', 'msg-tool-inline-diff-body')
  // Set before the fetch is awaited, so that closing and reopening meanwhile does not start a
  // second one.
  let asked = false
  let failed = false

  async function fill() {
    if (asked) return
    asked = true
    const own = draw(tool)
    if (own) return setHtml(body, own)
    const reading = readWhole()
    // No promise at all means there is nowhere to ask, unlike a promise that yields no row. Both
    // count as failed and can be tried again.
    failed = reading === undefined
    setHtml(body, diffNoteHtml(t(failed ? `${kind}_needs_session` : `${kind}_loading`)))
    if (failed) return
    const whole = await reading
    const drawn = whole ? draw(whole) : null
    failed = !drawn
    setHtml(body, drawn ?? diffNoteHtml(t(`${kind}_load_failed`)))
  }

  const { details, summary } = createFold('msg-tool-inline-diff', 'msg-tool-inline-diff-summary', {
    onChoice(opens) {
      // Lets a reader's reopening retry after a failure. This has to run before `fill`, which
      // returns at once while `asked` is set.
      if (opens && failed) asked = false
    },
    onOpen: fill,
  })
  details.append(body)
  details.open = open
  // Fills a fold that starts open without waiting for an event; should `onOpen` fire as well,
  // `asked` makes that second call do nothing.
  if (open) void fill()
  return { details, summary }
}

type OwnerOptions = Pick<InlineFoldOptions, 'open' | 'readWhole'>

export function createInlineDiff(tool: TraceTool, diff: TraceToolDiff, options: OwnerOptions): HTMLElement {
  // Tests the row passed in, not `diff`, because the same function must also draw the fetched row.
  const draw = (row: TraceTool) => (row.diff && hasDiffTexts(row.diff) ? buildThinkingInlineDiffHtml(row.diff) : null)
  const { details, summary } = createInlineFold(tool, { ...options, kind: 'diff', draw })
  summary.append(setLabel(newElement('span'), diff.created ? 'diff_created' : 'diff_show'))
  summary.append(` · +${diff.added} -${diff.removed}`)
  if (diff.textTruncated) summary.append(setLabel(newElement('span'), 'diff_fragments'))
  return details
}

export function createInlineOutput(tool: TraceTool, options: OwnerOptions): HTMLElement {
  // An empty output counts as absent, so it leads to a fetch as well.
  const draw = ({ output }: TraceTool) => (output ? html`<div class="msg-tool-output">${output}</div>` : null)
  const { details, summary } = createInlineFold(tool, { ...options, kind: 'output', draw })
  summary.append(setLabel(newElement('span'), 'output_show'))
  // Held in a constant, so that the click handler keeps the type narrowed by the check below.
  const { outputFile } = tool
  if (outputFile) {
    const button = setLabel(newElement('button', 'msg-tool-output-file'), 'output_open_file')
    button.addEventListener('click', () => void openArtifactFileAtLine(outputFile))
    details.append(button)
  }
  return details
}
