// The note that tells how long a round has been waiting for the model: for its first word, or in a silence later on.
import { formatModelFooterLabel } from '../../chat/bubbles/turn-facts.ts'
import { STREAM_FIRST_TOKEN_HINT_MS, STREAM_IDLE_HINT_MS } from '../../ui/display-constants.ts'
import { waitSeconds } from './connection-toasts.ts'

const TICK_MS = 1000

interface LlmWait {
  prefix: string
  waitedMs: number
  /** Since the last text; null before the first. */
  silentMs: number | null
}

/** '' for no note. */
function llmWaitNoteText({ prefix, waitedMs, silentMs }: LlmWait): string {
  if (silentMs === null) return waitedMs < STREAM_FIRST_TOKEN_HINT_MS ? '' : `${prefix} ${waitSeconds(waitedMs)}s`
  return silentMs < STREAM_IDLE_HINT_MS ? '' : `上游 ${waitSeconds(silentMs)}s 无数据`
}

export function formatLlmWaitLabel(kind: 'text' | 'vision', modelId: string): string {
  const prefix = kind === 'vision' ? '多模态识图中' : '请求 LLM'
  return modelId.trim() ? `${prefix} · ${formatModelFooterLabel(modelId)}…` : `${prefix}…`
}

export function createLlmWaitTimer(setLiveNote: (note: string) => void) {
  let timer: ReturnType<typeof setInterval> | undefined
  let lastTextAt: number | null = null

  function clear() {
    clearInterval(timer)
    lastTextAt = null
    setLiveNote('')
  }

  function start(prefix: string) {
    clear()
    const startedAt = Date.now()
    timer = setInterval(() => {
      const now = Date.now()
      const silentMs = lastTextAt === null ? null : now - lastTextAt
      setLiveNote(llmWaitNoteText({ prefix, waitedMs: now - startedAt, silentMs }))
    }, TICK_MS)
  }

  function noteText() {
    lastTextAt = Date.now()
  }

  return { start, noteText, clear }
}
