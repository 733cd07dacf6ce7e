// Waits until a page meets a condition.

import { setTimeout as sleep } from 'node:timers/promises'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { numberWithin } from '../call-args.ts'
import type { WaitArgs } from '../engine.ts'
import { buildExpressionProbeScript } from '../in-page/evaluation.ts'
import { MAIN_FRAME } from '../in-page/frame-spec.ts'
import { buildWaitConditionScript, waitKindOf, waitValueOf } from '../in-page/interactions.ts'
import { type FrameEntry, frameFieldOf, resolveFrameTarget, runIn } from './frames.ts'
import type { PageCall } from './session.ts'

/**
 * A state missing from these lists is not refused: the wait falls back to 'visible' for an element
 * and to 'load' for a page.
 */
const ELEMENT_STATES = ['visible', 'attached', 'hidden', 'detached'] as const
const LOAD_STATES = ['load', 'domcontentloaded', 'networkidle'] as const

/** Runs in the page, where a frame called "body" would answer for `document.body`. */
const bodyShows = (text: string) =>
  Reflect.get(Reflect.get(globalThis, 'document').querySelector('body') ?? {}, 'innerText')?.includes(text)

async function waitForExpression({ timeout }: PageCall, entry: FrameEntry, expression: string, args: WaitArgs) {
  if (!expression.trim()) throw codedError('MISSING_ARG', 'browser_wait_for kind=expression 需要 value（表达式）')
  const script = buildExpressionProbeScript(expression)
  const start = Date.now()
  // Each round probes first and looks at the clock after, so a truthy value counts even when it
  // comes late, and a timeout of 0 still gets one probe. The answer can overrun the limit by a
  // pause and a probe.
  for (;;) {
    // A script that throws, as one may while the page is being replaced, counts as a failed round;
    // if time runs out, the message of the final round goes out in last.
    const last = await runIn(entry.frame, script).catch((error) => ({ ok: false as const, error: messageOf(error) }))
    const facts = { kind: 'expression', elapsedMs: Date.now() - start }
    if (last.ok && last.truthy) return { ok: true, ...facts, value: last.value, ...frameFieldOf(entry) }
    if (facts.elapsedMs > timeout)
      return { ok: false, ...facts, timeout: true, last, errorCode: 'WAIT_TIMEOUT', error: '等待表达式超时' }
    await sleep(numberWithin(args.intervalMs, 50, 300, 200))
  }
}

export async function waitFor(call: PageCall, args: WaitArgs) {
  const { page, timeout } = call
  const kind = waitKindOf(args)
  const value = waitValueOf(args)
  const entry = await resolveFrameTarget(page, args.frame)
  const { frame } = entry
  switch (kind) {
    case 'selector': {
      const state = ELEMENT_STATES.find((name) => name === args.state) ?? 'visible'
      // Without first() a selector with several matches would be an error. When time runs out this
      // rejects, whereas the expression wait returns an answer.
      await frame.locator(value).first().waitFor({ state, timeout })
      return { ok: true, kind, selector: value, ...frameFieldOf(entry) }
    }
    case 'text':
      // The driver sends the function's source to the page, so the text must go along as an
      // argument; a closure would not survive. A document without a body gives undefined, and
      // polling goes on.
      await frame.waitForFunction(bodyShows, value, { timeout, polling: 100 })
      return { ok: true, kind, text: value, ...frameFieldOf(entry) }
    case 'url':
      // 'commit' ends the wait without waiting for the document to load. The address is the page's
      // own, whatever frame was named.
      await page.waitForURL(({ href }) => href.includes(value), { timeout, waitUntil: 'commit' })
      return { ok: true, kind, url: page.url() }
    case 'networkidle':
    case 'idle':
      await page.waitForLoadState('networkidle', { timeout })
      return { ok: true, kind: 'networkidle' }
    case 'load': {
      const state = LOAD_STATES.find((name) => name === args.state) ?? 'load'
      await page.waitForLoadState(state, { timeout })
      return { ok: true, kind, state }
    }
    case 'expression':
    case 'expr':
      return waitForExpression(call, entry, value, args)
    default:
      // The report is spread last, so its fields win over those of the frame.
      return { ...frameFieldOf(entry), ...(await runIn(frame, buildWaitConditionScript(args, MAIN_FRAME))) }
  }
}
