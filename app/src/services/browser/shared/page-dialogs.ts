// A page's alert, confirm and prompt: answered by a policy so that none blocks a turn, or left for the agent to answer.
import { isGiven, messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { actionOf } from '../call-args.ts'
import type { DialogArgs } from '../engine.ts'

const POLICIES = ['auto', 'accept', 'dismiss', 'manual'] as const
const LOG_LENGTH = 20
const LISTED = 10

export const DIALOG_NOTE = '页面弹出了对话框，正等待应答：请先用 browser_dialog（action=handle）处理'
/** What a call answers that the page can't serve meanwhile. */
export const DIALOG_PENDING = { ok: false, errorCode: 'DIALOG_PENDING', error: DIALOG_NOTE }

export interface DialogRow {
  type: string
  message: string
  defaultPrompt: string
  url?: string
  ts: number
  handled?: 'accept' | 'dismiss'
  handleError?: string
}

/** For the agent's next answer from that page: an alert may say that what it has just done has failed. */
const NEWS_CHARS = 300
const newsOf = ({ type, message }: DialogRow, accept: boolean) =>
  `页面弹出了 ${type} 对话框「${message.slice(0, NEWS_CHARS)}」，已自动${accept ? '确定' : '取消'}`

type AnswerDialog = (accept: boolean, promptText?: string) => Promise<unknown>
export type PageDialogs = ReturnType<typeof createPageDialogs>

export function createPageDialogs() {
  let policy: (typeof POLICIES)[number] = 'auto'
  let log: DialogRow[] = []
  /** Each page can have one. The newest is the one that the agent sees. */
  const open = new Map<DialogRow, AnswerDialog>()

  const pendingRow = () => [...open.keys()].at(-1) ?? null

  async function answer(row: DialogRow, accept: boolean, promptText?: string) {
    await open.get(row)?.(accept, promptText)
    row.handled = accept ? 'accept' : 'dismiss'
    open.delete(row)
  }

  /** Answers the function to call when the dialog, or its page, goes away by itself. */
  function opened(
    dialog: Pick<DialogRow, 'type' | 'message' | 'defaultPrompt' | 'url'>,
    answerIt: AnswerDialog,
    tell: (news: string) => void,
  ) {
    const row: DialogRow = { ...dialog, ts: Date.now() }
    log = [...log, row].slice(-LOG_LENGTH)
    open.set(row, answerIt)
    if (policy !== 'manual') {
      const accept = policy !== 'dismiss'
      if (row.type !== 'beforeunload') tell(newsOf(row, accept))
      answer(row, accept, row.type === 'prompt' ? row.defaultPrompt : undefined).catch((error) => {
        row.handleError = messageOf(error)
      })
    }
    return () => void open.delete(row)
  }

  async function handle(args: DialogArgs) {
    const row = pendingRow()
    if (!row) return { ok: false, error: '当前没有挂起的对话框' }
    const accepted = args.accept !== false
    try {
      await answer(row, accepted, isGiven(args.promptText) ? textOf(args.promptText) : undefined)
      return { ok: true, accepted }
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  }

  async function operate(args: DialogArgs) {
    const action = actionOf(args)
    if (action === 'handle') return { ...(await handle(args)), action }
    if (action === 'policy') {
      policy = POLICIES.find((name) => name === textOf(args.policy).toLowerCase()) ?? 'auto'
      return { ok: true, action, policy }
    }
    return { ok: true, action: 'list', policy, pending: pendingRow(), count: log.length, dialogs: log.slice(-LISTED) }
  }

  return { opened, operate, waitsForAgent: () => policy === 'manual' }
}
