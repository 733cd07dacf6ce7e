// The `computer` tool on an SSH host, for one session: what the host can do, and the last picture that the model saw of it.
import { setTimeout as sleep } from 'node:timers/promises'
import { clampCount } from '../../../foundation/base/clamp.ts'
import { codeOf, messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { type Given, give, knownToCall } from '../../../foundation/core-client/answer-of-call.ts'
import { getStopOfCall } from '../../../foundation/core-client/run-cancel.ts'
import { AGENT_LIMITS_DEFAULTS as limits } from '../../../foundation/settings/agent-limits-schema.ts'
import type { Rect } from '../../shell/shell.ts'
import { type ComputerCall, computerError } from '../call.ts'
import {
  type ComputerView,
  sameViewSpace,
  viewOf,
  viewPointToScreenPhysical,
  viewRectToPhysicalRect,
} from '../coordinates.ts'
import { conditionOf, watch } from '../watch.ts'
import {
  captureHost,
  fitToVisionBudget,
  type HostCapture,
  outputOf,
  probeHost,
  type ScreenHost,
} from './host-screen.ts'
import { buildInputCommand, TYPING_DELAY_MS } from './input-command.ts'
import { describeProbe, type RemoteScreenCaps } from './probe.ts'
import { piecesToType } from './typed-characters.ts'

/**
 * `usualMs` applies when the call names no time. The upper bounds come from the agent limits.
 */
const WAIT = { minMs: 50, usualMs: 1000 }
const WAIT_UNTIL = { minMs: 500, usualMs: 8000, pollMs: 250 }
/** xdotool says this and still ends with 0. */
const KEY_IGNORED = /No such key name|I don't (know )?wh\w+ key produces/

interface Visit {
  call: ComputerCall
  host: ScreenHost
  caps: RemoteScreenCaps
}

export type RemoteScreen = ReturnType<typeof createRemoteScreen>

export function createRemoteScreen() {
  // Set only after a probe that found no problem, and forgotten when a later action fails, so that
  // the next call probes again.
  let knownCaps: RemoteScreenCaps | undefined
  // The last delivered picture. Its view turns the model's coordinates into places on the screen,
  // its region is reused by later looks, and its signature is what a change is measured against.
  let shots: Given<{ view: ComputerView; region?: Rect; signature: string }> | undefined
  /** Pixels to a point: the tools of macOS count points. */
  let ratio = 1

  // With a ratio of 2, pixel 300 is point 150.
  const inPoints = (pixels: number) => Math.round(pixels / ratio)

  async function capture({ host, caps }: Visit, region?: Rect): Promise<HostCapture> {
    if (region) {
      // A narrow region could round down to nothing: 1 pixel at a ratio of 3 gives 0, so each side
      // is at least one point.
      const [width, height] = [Math.max(1, inPoints(region.width)), Math.max(1, inPoints(region.height))]
      return captureHost(host, caps, { x: inPoints(region.x), y: inPoints(region.y), width, height })
    }
    const whole = await captureHost(host, caps)
    // Only a whole picture can be compared with the width of the desktop: 2880 pixels over 1440
    // points give 2. Without a known width the division gives Infinity, which fails the test and
    // leaves 1. Captures of a region use the ratio measured last.
    const measured = whole.width / caps.pointWidth
    ratio = measured > 0.5 && measured < 4 ? measured : 1
    return whole
  }

  /** The image becomes the session's coordinate space. */
  async function deliver({ call, host }: Visit, captured: HostCapture, region?: Rect) {
    const { width, height, signature } = captured
    const image = await fitToVisionBudget(captured, call.visionBudget)
    // The view ties the image as sent, perhaps scaled down, to the part of the screen it shows.
    // Later points can thus be traced back even from a shrunken or cropped picture.
    const view = viewOf(region ?? { x: 0, y: 0, width, height }, image)
    // Must be read before `shots` is replaced. `changed` is reported only if both pictures have
    // the same view space, since signatures of different areas would differ anyway.
    const before = shots?.last
    shots = give(shots, { view, region, signature })
    return {
      ok: true as const,
      action: call.action,
      display: 0,
      primary: true,
      screen: { width, height },
      ...image,
      ...(before && sameViewSpace(before.view, view) && { changed: before.signature !== signature }),
      remote: true,
      host: host.key,
    }
  }

  const look = async (visit: Visit, region?: Rect) => deliver(visit, await capture(visit, region), region)

  /** A guess would crop or click the wrong place. */
  function requireView(): ComputerView {
    // Asks for a picture known to this call, not simply the last one, because the region's numbers
    // only make sense on an image that the caller has seen.
    const seen = knownToCall(shots)
    if (seen) return seen.view
    throw computerError(
      'REMOTE_SCREEN_REGION_NO_VIEW',
      '远端还没有可依据的坐标空间：先截一张整屏（不带 region），再按那块区域裁剪',
      '先 action=screenshot（不传 region）看整屏，然后用同一套像素坐标传 region。',
    )
  }

  async function screenshot(visit: Visit) {
    const { region = [] } = visit.call
    // Fewer than four numbers mean the whole screen. Otherwise the region is given in pixels of
    // the last image and is converted to screen pixels first.
    const shot = await look(visit, region.length >= 4 ? viewRectToPhysicalRect(requireView(), region) : undefined)
    // Fatal problems have ended the call before this, so what is left here is at most a missing
    // input tool, added to the note.
    const problem = describeProbe(visit.caps)
    const lacking = problem ? `。${problem.message}。${problem.suggestedFix}` : ''
    return { ...shot, note: `这是远端主机（SSH 工作空间）的屏幕画面${lacking}` }
  }

  async function wait(visit: Visit) {
    const waitedMs = clampCount(visit.call.ms, WAIT.minMs, limits.computerWaitMaxMs, WAIT.usualMs)
    await sleep(waitedMs)
    // Looks at the same region as before, so that the model's coordinates keep their meaning.
    return { ...(await look(visit, shots?.last.region)), waitedMs }
  }

  async function waitUntil(visit: Visit) {
    const condition = conditionOf(visit.call.condition)
    const region = shots?.last.region
    // The looks in between are not delivered and leave `shots` alone. The baseline is the last
    // delivered picture, so a change that came before this call counts at once. `last` is taken
    // out because it holds the raw picture, and `stable` because it is reported only when it was
    // asked for.
    const { last, stable, ...outcome } = await watch(() => capture(visit, region), {
      condition,
      budgetMs: clampCount(visit.call.ms, WAIT_UNTIL.minMs, limits.computerWaitUntilMaxMs, WAIT_UNTIL.usualMs),
      pollMs: WAIT_UNTIL.pollMs,
      baseline: shots?.last.signature,
    })
    const result = { ...(await deliver(visit, last, region)), ...outcome }
    if (condition === 'stable') return { ...result, stable: !outcome.timedOut }
    return outcome.timedOut ? { ...result, note: '你等的那个变化没发生；这通常意味着上一步输入没有生效。' } : result
  }

  // Goes from image pixels to screen pixels, then to the points that the macOS tools count.
  // Without a picture it throws while the command is being built, before anything is sent to the
  // host.
  function toHost(point: readonly unknown[]) {
    const seen = knownToCall(shots)
    if (!seen)
      throw computerError(
        'REMOTE_SCREEN_NO_VIEW',
        '远端还没有可依据的坐标空间，动作没有执行',
        '先 action=screenshot 看画面，再按截图里的像素位置传 coordinate。',
      )
    const { x, y } = viewPointToScreenPhysical(seen.view, point)
    return { x: inPoints(x), y: inPoints(y) }
  }

  async function send({ host, caps }: Visit, call: ComputerCall) {
    // Checked before every command, so a long text can be stopped between two pieces.
    getStopOfCall()?.throwIfAborted()
    // The extra time is twice what the typing delays add up to: 200 characters at 12 ms get 4800
    // ms.
    const result = await host.exec(
      buildInputCommand(caps, call, toHost),
      textOf(call.text).length * TYPING_DELAY_MS * 2,
    )
    if (result.code !== 0 || KEY_IGNORED.test(result.stderr))
      throw computerError(
        'REMOTE_SCREEN_INPUT_FAILED',
        `远端注入失败：${outputOf(result)}`,
        '确认远端有活动图形会话且注入工具可用（xdotool / ydotool / cliclick）；不要原样重复同一动作。',
      )
  }

  /** In pieces, between which a stop holds: a command that is ended while it types could leave a key down. */
  async function type(visit: Visit) {
    buildInputCommand(visit.caps, visit.call, toHost) // refused as a whole, or not at all
    const text = textOf(visit.call.text).replaceAll('\r', '') // which would be one more line break
    // The pieces go one after another, and the first failure ends the loop with the earlier ones
    // already typed. A text of nothing but `\r` leaves one empty piece, which is refused as a
    // missing argument.
    for (const piece of piecesToType(text)) await send(visit, { ...visit.call, text: piece })
  }

  async function act(visit: Visit) {
    const { call, host } = visit
    // The mouse and keyboard are held for the whole text, so no other session's input gets between
    // its pieces. They are given back before the picture is taken.
    await host.withHands(() => (call.action === 'type' ? type(visit) : send(visit, call)))
    try {
      return { ...(await look(visit, shots?.last.region)), applied: true }
    } catch (error) {
      // The input has already gone through, so the usual advice for a failed capture would invite
      // a second click or a text typed twice. Code and message stay, and only the advice is
      // replaced.
      const fix = `「${call.action}」已经执行，只是动作后的截图没取到：不要重复同一个动作，先 action=screenshot 看画面。`
      throw computerError(codeOf(error) || 'REMOTE_SCREEN_CAPTURE_FAILED', messageOf(error), fix)
    }
  }

  async function action(call: ComputerCall, host: ScreenHost) {
    // The probe and the fatal check lie outside the `try`, as at that point there are no stored
    // capabilities that a failure would have to clear.
    const caps = knownCaps ?? (await probeHost(host))
    const problem = describeProbe(caps)
    if (!problem) knownCaps = caps // the model is told to install what is missing, and to call again
    if (problem?.fatal) throw computerError(problem.code, problem.message, problem.suggestedFix)
    const visit = { call, host, caps }
    try {
      if (call.action === 'screenshot') return await screenshot(visit)
      if (call.action === 'wait') return await wait(visit)
      // An action that is not named here goes to `act`, where the builder refuses what its tool
      // doesn't know.
      return await (call.action === 'wait_until' ? waitUntil(visit) : act(visit))
    } catch (error) {
      knownCaps = undefined // the host may have another desktop by now
      throw error
    }
  }

  return { action }
}
