// The long memories that a session has written, and the way to archive them all.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { GatewayResult } from '../../../gateway/methods.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { confirmDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { type HtmlValue, html, setHtml } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'

const LISTED_MEMORIES = 50
const CONTENT_CHARS = 120

type Memory = GatewayResult<'memory.session_memories'>['results'][number]

/** The list outlasts a switch of sessions: what is archived is what it shows. */
let listedSessionId = ''

/**
 * Puts both the list and its archive button in step. With no count given, the button is hidden, so
 * the reading, empty, failed and archived states leave nothing to click.
 */
function showList(content: HtmlValue, forgettable = 0) {
  setHtml($('memory-session-list'), content)
  $('memory-session-list').hidden = false
  $('memory-session-forget').hidden = !forgettable
  $('memory-session-forget').textContent = t('memory_forget', forgettable)
}

function memoryLine({ id, kind, importance, content }: Memory) {
  // Number.isFinite lets an importance of 0 through, which a plain truth test would drop. A kind
  // of 'normal' gets no mark.
  const marks = [kind && kind !== 'normal' && ` [${kind}]`, Number.isFinite(importance) && ` ·${importance}`]
  return html`<p>#${id}${marks} ${content.slice(0, CONTENT_CHARS)}</p>`
}

async function loadSessionMemories() {
  // Taken before the wait, since the user may switch sessions while the gateway answers.
  const sessionId = currentSessionId
  showList(t('memory_reading'))
  try {
    const { results } = await gatewayCall('memory.session_memories', { sessionId, limit: LISTED_MEMORIES })
    // Set only once the results are in, so a failed read leaves the earlier value in place.
    listedSessionId = sessionId
    showList(results.length ? results.map(memoryLine) : t('memory_none_saved'), results.length)
  } catch (error) {
    showList(t('memory_read_failed', messageOf(error)))
  }
}

async function forgetSessionMemories() {
  // Fixed before the dialog opens: a list that loads while it waits cannot change which session is
  // archived.
  const sessionId = listedSessionId
  if (!(await confirmDialog(t('memory_forget_confirm')))) return
  try {
    const { archived } = await gatewayCall('memory.session_memories_forget', { sessionId })
    showList(archived ? t('memory_archived', archived) : t('memory_nothing_archived'))
    showAgentToast(t('memory_archived_title'), t('memory_archived_body', archived))
  } catch (error) {
    // Writes the text alone instead of going through showList, which would hide the button. It
    // stays visible, so the user can try again.
    setHtml($('memory-session-list'), t('memory_archive_failed', messageOf(error)))
  }
}

export function bindMemorySessionControls() {
  $('memory-session-load').addEventListener('click', loadSessionMemories)
  $('memory-session-forget').addEventListener('click', forgetSessionMemories)
}
