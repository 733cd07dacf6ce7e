// The `computer` tool on this machine: acts, lets the screen come to rest, and answers with what it shows. Permission and
// approval lie before it, in the gateway.
import { setTimeout as sleep } from 'node:timers/promises'
import { clampNumber } from '../../foundation/base/clamp.ts'
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { codeOf, isFilled, messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { type Given, give, knownToCall } from '../../foundation/core-client/answer-of-call.ts'
import { getStopOfCall } from '../../foundation/core-client/run-cancel.ts'
import { AGENT_LIMITS_DEFAULTS as limits } from '../../foundation/settings/agent-limits-schema.ts'
import { encodeWithinBudget } from '../files/image-codec.ts'
import type { Rect } from '../shell/shell.ts'
import { isComputerAction } from './actions.ts'
import { type ComputerCall, computerError } from './call.ts'
import { type ComputerDisplay, grabDisplay, listDisplays, pickDisplay } from './capture.ts'
import {
  type ComputerView,
  holdsRect,
  sameViewSpace,
  screenPhysicalToViewPoint,
  viewOf,
  viewRectToPhysicalRect,
} from './coordinates.ts'
import type { CapturedFrame } from './frame.ts'
import { describeWindows, type Hands, perform } from './perform.ts'
import { conditionOf, type WaitCondition, watch } from './watch.ts'
import { createWin32Input } from './win32/input.ts'
import { loadUser32, type User32 } from './win32/user32.ts'
import { createWin32Windows, type Front } from './win32/windows.ts'

const MAX_SESSION_VIEWS = 200

const WAIT_NOTES: Record<WaitCondition, { met: string; timedOut: string }> = {
  stable: {
    met: '画面已稳定（连续两帧相同）。',
    timedOut: '画面还在变（stable=false）：加载/动画可能没结束，这张图未必是最终状态。',
  },
  changed: {
    met: '画面已经变化，这是变化后的最新画面。',
    timedOut:
      '等了这么久画面没有任何变化（changed=false）：你等的那个变化没发生 —— 不要原样重复上一步，先看这张截图确认界面到底停在哪。',
  },
}
const FROM_FIRST_FRAME = '（你此前没有可比的画面，这次是从开始等待那一帧算起的。）'

interface SeenFront extends Front {
  /** How many actions all sessions had carried out. */
  acts: number
}

/** An image that a session was given. */
interface RememberedView {
  displayIndex: number
  view: ComputerView
  signature: number
  front: SeenFront
  /** For calls that the model chose before it saw this image: no window to which the user or another session has turned. */
  ownFront: SeenFront
}

/** Where one call looks and acts. */
interface Scene {
  call: ComputerCall
  hands: Hands
  display: ComputerDisplay
  /** What the answer shows. */
  view: ComputerView
  /** What the call's points are in. */
  pointing: ComputerView
  /** The last image, to tell what has changed since. Only when it was of this display. */
  seen?: RememberedView
  /** What the call may act on, and then what its action has brought forward. */
  front?: SeenFront
}

export interface ComputerServiceDeps {
  log(line: string): void
  capture?: { listDisplays: typeof listDisplays; grabDisplay: typeof grabDisplay }
  getUser32?: () => User32
}

export type ComputerService = ReturnType<typeof createComputerService>

function systemUser32(): User32 {
  if (process.platform === 'win32') return loadUser32()
  throw computerError('OS_CONTROL_UNSUPPORTED', '电脑控制目前仅支持 Windows（Zolvar所在机器需为 Windows 系统）')
}

function handsOf(user32: User32): Hands {
  const input = createWin32Input(user32)
  return { ...input, ...createWin32Windows(user32, input) }
}

const sessionKeyOf = ({ sessionId }: ComputerCall) => trimmed(sessionId) || '-'
const WINDOWLESS_ACTIONS: readonly string[] = ['wait', 'move']

const windowChangedError = (title: string) =>
  computerError('WINDOW_CHANGED', `前台窗口已经换成「${title}」，动作没有执行：请先 action=screenshot`)

const signed = (frame: CapturedFrame) => ({ frame, signature: frame.signature() })

const cropTo = (frame: CapturedFrame, display: Rect, area: Rect) =>
  signed(frame.crop({ ...area, x: area.x - display.x, y: area.y - display.y }))

function factsOf({ call, display, hands }: Scene, view: ComputerView) {
  const cursor = hands.getPhysicalCursorPos()
  return {
    ok: true as const,
    action: call.action,
    display: display.index,
    primary: display.primary,
    activeWindow: hands.foregroundWindowTitle(),
    ...(cursor && { cursor: screenPhysicalToViewPoint(view, cursor) }),
  }
}

export function createComputerService({
  log,
  capture = { listDisplays, grabDisplay },
  getUser32 = systemUser32,
}: ComputerServiceDeps) {
  /**
   * There is one mouse and one keyboard: between a move and its click, another session would take them elsewhere, and right
   * after a text its program may still be reading it.
   */
  const inTurn = createKeyedQueue()
  let acts = 0
  /** The one written longest ago comes first. */
  const memory = new Map<string, Given<RememberedView>>()

  function remember(key: string, seen: RememberedView) {
    const given = give(memory.get(key), seen)
    memory.delete(key)
    memory.set(key, given)
    const [oldest = key] = memory.keys()
    if (memory.size > MAX_SESSION_VIEWS) memory.delete(oldest)
  }

  /** A display that was unplugged or has shrunk is forgotten: it must not block every later action. */
  function sceneOf(call: ComputerCall, hands: Hands, displays: ComputerDisplay[]): Scene {
    const given = memory.get(sessionKeyOf(call))
    const pointedAt = call.coordinate || call.region ? knownToCall(given) : given?.last
    const display = isFilled(call.display)
      ? pickDisplay(displays, Number(call.display))
      : (displays[pointedAt?.displayIndex ?? 0] ?? pickDisplay(displays))
    const ofDisplay = (shot?: RememberedView) =>
      shot?.displayIndex === display.index && holdsRect(display, shot.view.area) ? shot : undefined
    const pointing = ofDisplay(pointedAt)?.view ?? viewOf(display)
    const seen = ofDisplay(given?.last)
    const front = knownToCall(given) === given?.last ? given?.last.front : given?.last.ownFront
    return { call, hands, display, seen, view: seen?.view ?? pointing, pointing, front }
  }

  const lookAt = async (display: ComputerDisplay, area: Rect) =>
    cropTo(await capture.grabDisplay(display), display, area)

  const frontNow = (hands: Hands): SeenFront => ({ ...hands.front(), acts })

  /** The image becomes the session's coordinate space. */
  async function deliver(scene: Scene, area: Rect, { frame, signature }: ReturnType<typeof signed>) {
    const { call, display, seen, hands } = scene
    const front = frontNow(hands)
    const before = scene.front ?? front
    const isUntouched = front.inputAt === before.inputAt && front.acts === before.acts
    const ownFront = front.window === before.window || isUntouched ? front : before
    const { mime, base64, width, height } = await encodeWithinBudget(frame, call.visionBudget)
    const view = viewOf(area, { width, height })
    remember(sessionKeyOf(call), { displayIndex: display.index, view, signature, front, ownFront })
    return {
      ...factsOf(scene, view),
      screen: { width, height },
      ...(seen && sameViewSpace(seen.view, view) && { changed: seen.signature !== signature }),
      ...{ mime, base64, width, height, nativeWidth: frame.width, nativeHeight: frame.height },
    }
  }

  async function screenshot(scene: Scene) {
    const { call, display, pointing } = scene
    const area = call.region ? viewRectToPhysicalRect(pointing, call.region) : display
    const result = await deliver(scene, area, await lookAt(display, area))
    const region = call.region ? ` region@${area.x},${area.y} ${area.width}x${area.height}` : ''
    log(`COMPUTER_SHOT display=${display.index} ${result.width}x${result.height}${region}`)
    return result
  }

  async function waitUntil(scene: Scene) {
    const { call, display, view, seen } = scene
    const { computerSettlePollMs: pollMs, computerWaitUntilDefaultMs: usual, computerWaitUntilMaxMs: max } = limits
    const condition = conditionOf(call.condition)
    const baseline = condition === 'changed' ? seen?.signature : undefined
    const budgetMs = Number(call.ms) > 0 ? clampNumber(call.ms, pollMs, max, usual) : usual
    const options = { condition, budgetMs, pollMs, baseline }
    const { last, ...outcome } = await watch(() => lookAt(display, view.area), options)
    const note = WAIT_NOTES[condition][outcome.timedOut ? 'timedOut' : 'met']
    const result = await deliver(scene, view.area, last)
    return { ...result, ...outcome, note: baseline === undefined ? note + FROM_FIRST_FRAME : note }
  }

  /** The whole display must rest, also while the model looks at a region. */
  async function settledShot(scene: Scene) {
    const { display, view } = scene
    await sleep(limits.computerSettleDelayMs)
    if (!WINDOWLESS_ACTIONS.includes(scene.call.action)) scene.front = frontNow(scene.hands)
    const { last, stable } = await watch(() => lookAt(display, display), {
      condition: 'stable',
      budgetMs: limits.computerSettleMaxMs,
      pollMs: limits.computerSettlePollMs,
    })
    return { ...(await deliver(scene, view.area, cropTo(last.frame, display, view.area))), stable }
  }

  /** Between a look and its click lie many seconds, in which the user may have turned to something else. */
  function requireSeenWindow({ call, hands, front }: Scene) {
    if ([...WINDOWLESS_ACTIONS, 'activate_window'].includes(call.action)) return
    const { window } = hands.front()
    if (window && front?.window && window !== front.window) throw windowChangedError(hands.foregroundWindowTitle())
  }

  /** What was carried out is reported so even without a picture, or the model would do it again. */
  async function act(scene: Scene) {
    const { call, hands, display, pointing } = scene
    getStopOfCall()?.throwIfAborted() // it may have waited for its turn
    requireSeenWindow(scene)
    if (call.action !== 'wait') acts++
    const done = { ...(await perform(hands, call, pointing)), applied: true }
    const logged = `COMPUTER_ACTION ${call.action} display=${display.index}`
    try {
      const shot = await settledShot(scene)
      const remarks = (shot.changed === false ? ' unchanged' : '') + (shot.stable === false ? ' unstable' : '')
      log(`${logged} ${shot.width}x${shot.height}${remarks}`)
      return { ...shot, ...done }
    } catch (error) {
      const screenshotError = messageOf(error) || '截图失败'
      const screenshotErrorCode = codeOf(error) || 'CAPTURE_FAILED'
      log(`${logged} shot_failed=${screenshotErrorCode}`)
      const note = `「${call.action}」已经执行，但动作后的截图没取到（${screenshotError}）。不要重复执行同一个动作（会变成重复点击/重复输入）；先 action=screenshot 重新看一眼画面再决定下一步。`
      return { ...factsOf(scene, viewOf(display)), ...done, screenshotError, screenshotErrorCode, note }
    }
  }

  async function action(call: ComputerCall) {
    if (!isComputerAction(call.action)) throw computerError('INVALID_ACTION', `未知动作「${call.action}」`)
    const hands = handsOf(getUser32())
    const displays = await capture.listDisplays()
    const scene = sceneOf(call, hands, displays)
    if (call.action === 'screenshot') return screenshot(scene)
    if (call.action === 'wait_until') return waitUntil(scene)
    if (call.action === 'list_windows') return describeWindows(hands, displays, scene.view)
    return call.action === 'wait' ? act(scene) : inTurn('hands', () => act(scene))
  }

  return { action }
}
