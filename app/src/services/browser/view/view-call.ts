// One call of the agent on the shown page: everything that it asks of the page ends with the call's time-out.
import { codeOf } from '../../../foundation/base/unknown-value.ts'
import { getStopOfCall } from '../../../foundation/core-client/run-cancel.ts'
import type { Session } from '../../shell/browser/link.ts'
import type { Commands, Evaluation } from '../../shell/browser/protocol.ts'
import type { FrameContext } from '../../shell/views/view.ts'
import { type CallArgs, scriptTimeoutOf } from '../call-args.ts'
import { FORM_PENDING } from '../engine.ts'
import type { PageScript } from '../in-page/scripts.ts'
import type { AgentAction } from '../journals/timeline.ts'
import type { Panel } from './panel.ts'
import type { RenderProbe } from './render-probe.ts'
import type { ViewPage } from './view-page.ts'

/** A busy page is not taken for a hung one, however short the call's own time-out. */
const LEAST_PATIENCE_MS = 5000
/** For a picture or a print of a long page. While the browser makes it, the page answers nothing. */
const LONG_WORK_MS = 60_000

/** What the operations share. */
export interface ViewSurroundings {
  log(line: string): void
  panel: Panel
  probe: RenderProbe
  recordTimeline(type: string, action: AgentAction): void
  /** What the last snapshot could not enter. */
  seen: { blockedIframes: number }
}

export type ViewCall = ReturnType<typeof createViewCall>

export const exceptionTextOf = ({ exception, text }: NonNullable<Evaluation['exceptionDetails']>) =>
  exception?.description ?? text

export function createViewCall(page: ViewPage, args: CallArgs, surroundings: ViewSurroundings) {
  const stop = getStopOfCall()
  const patience = Math.max(LEAST_PATIENCE_MS, scriptTimeoutOf(args))

  const ask = <T>(answer: Promise<T>, session?: Session) => page.ask(answer, patience, session)

  /** A page that is hung already is found out first, in the usual time. */
  async function askForLongWork<T>(begin: () => Promise<T>): Promise<T> {
    await run('0')
    return page.ask(begin(), Math.max(patience, LONG_WORK_MS))
  }

  const send = <M extends keyof Commands>(method: M, params?: Commands[M][0], session: Session = page.view.session) =>
    ask(session.send(method, params), session)

  /** Each look at the page comes before a step: after a stop there is none, however long the call had to wait. */
  const run = async (expression: string, frame?: FrameContext) => {
    stop?.throwIfAborted()
    return send(
      'Runtime.evaluate',
      { expression, contextId: frame?.contextId, awaitPromise: true, returnByValue: true, userGesture: true },
      frame?.session,
    )
  }

  /** In the top document, unless a frame is given. */
  async function evaluate<Answer>(script: PageScript<Answer>, frame?: FrameContext): Promise<Answer> {
    const { result, exceptionDetails } = await run(script, frame)
    if (exceptionDetails) throw new Error(exceptionTextOf(exceptionDetails))
    return result.value as Answer
  }

  return { ...surroundings, page, ask, askForLongWork, send, run, evaluate }
}

/** What ends a call whatever it was doing, and so must not be taken for the failure of one step. */
const endsTheCall = (error: unknown) =>
  ['PAGE_TIMEOUT', 'PAGE_CRASHED', 'BROWSER_GONE', 'DIALOG_PENDING', FORM_PENDING.errorCode].includes(codeOf(error))

/** For a step that the call can do without. */
export function orNull(error: unknown): null {
  if (endsTheCall(error)) throw error
  return null
}
