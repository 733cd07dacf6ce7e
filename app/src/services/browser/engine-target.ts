// Which engine runs a call, and how a result tells where it ran.
import { trimmed } from '../../foundation/base/unknown-value.ts'

export const ENGINE_BROWSERVIEW = 'browserview'
export const ENGINE_PLAYWRIGHT = 'playwright'
const ENGINE_AUTO = 'auto'
export type Engine = typeof ENGINE_BROWSERVIEW | typeof ENGINE_PLAYWRIGHT

export const REASON = {
  EXPLICIT: 'explicit_request',
  AUTO_OWNER: 'auto_follows_navigation_owner',
  AUTO_DEFAULT: 'auto_default_browserview',
  BACKGROUND_SESSION: 'browserview_singleton_background_session',
  INVALID_REQUEST: 'invalid_engine_request',
  BLANK_CAPTURE: 'browserview_blank_capture',
  CAPTURE_SURFACE: 'browserview_capture_surface_error',
  NAVIGATE_FAILED: 'browserview_navigate_failed',
  CROSS_FRAME: 'cross_frame_iframe',
  PDF_HEADLESS: 'playwright_pdf_headless_only',
} as const
export type Reason = (typeof REASON)[keyof typeof REASON]

/**
 * Partial because only some reasons have a text for the model. For a reason without an entry, such
 * as EXPLICIT, applyTarget leaves downgradeNote out.
 */
export const REASON_NOTE: Partial<Record<Reason, string>> = {
  [REASON.BACKGROUND_SESSION]: '后台会话不能用 BrowserView（前台会话单例），已改用 Playwright。',
  [REASON.BLANK_CAPTURE]: 'BrowserView 画面全黑且页面无可见内容（确认未渲染），已改用 Playwright 重试。',
  [REASON.CAPTURE_SURFACE]: 'BrowserView 抓取面不可用，已改用 Playwright 重试。',
  [REASON.NAVIGATE_FAILED]: 'BrowserView 导航失败，已改用 Playwright。',
  [REASON.CROSS_FRAME]: '元素在主 frame 未找到且页面存在跨域 iframe，已改用 Playwright（支持跨 frame 定位）。',
  [REASON.PDF_HEADLESS]: 'Playwright 无头模式不支持 PDF，已改用 BrowserView。',
}

/**
 * Keys must be lower case, since normalizeRequested lowers the name before it looks it up. `auto`
 * is absent on purpose: it names no engine and is handled apart.
 */
const ENGINE_NAMES = new Map<string, Engine>([
  ['browserview', ENGINE_BROWSERVIEW],
  ['embedded', ENGINE_BROWSERVIEW],
  ['view', ENGINE_BROWSERVIEW],
  ['browser', ENGINE_BROWSERVIEW],
  ['playwright', ENGINE_PLAYWRIGHT],
  ['pw', ENGINE_PLAYWRIGHT],
])

export interface BrowserTarget {
  engine: Engine
  requested: Engine | typeof ENGINE_AUTO
  explicit: boolean
  reason: Reason
  /** The call runs on another engine than the one that it named, or was moved while it ran. */
  downgraded: boolean
  backgroundSession: boolean
  sessionId: string | null
  /** The same for two calls exactly when they reached the same browser. */
  instanceId: string
  warning?: string
}

export type TargetFields = {
  target: BrowserTarget
  engine: Engine
  instanceId: string
  backgroundSession?: true
  downgraded?: true
  downgradeReason?: Reason
  downgradeNote?: string
  warning?: string
}

/**
 * A null or blank session id becomes `default`, so a Playwright call without a session gets
 * `playwright#default`. Both resolveTarget and retarget build the id here, which keeps the ids
 * comparable.
 */
const instanceIdFor = (engine: Engine, sessionId: string | null) => `${engine}#${trimmed(sessionId) || 'default'}`

function normalizeRequested(value: unknown): Pick<BrowserTarget, 'requested' | 'explicit' | 'warning'> {
  const name = trimmed(value).toLowerCase()
  const engine = ENGINE_NAMES.get(name)
  if (engine) return { requested: engine, explicit: true }
  // Nothing given and `auto` mean the same and bring no warning. An unknown name also falls back
  // to auto, but with a warning instead of an exception, so the call still runs.
  if (!name || name === ENGINE_AUTO) return { requested: ENGINE_AUTO, explicit: false }
  return { requested: ENGINE_AUTO, explicit: false, warning: `未知 engine 取值 "${name}"，已按 auto 处理` }
}

/** A named engine wins, else the one that owns the session's page. The view serves only the foreground session. */
export function resolveTarget(input: {
  requested: unknown
  sessionId: string | null
  ownerEngine: Engine
  isBackgroundSession: boolean
}): BrowserTarget {
  const { sessionId, ownerEngine, isBackgroundSession } = input
  const { requested, explicit, warning } = normalizeRequested(input.requested)
  const wanted = requested === ENGINE_AUTO ? ownerEngine : requested
  // The background rule comes last and so overrides both a named engine and the owner of the page.
  const engine = isBackgroundSession ? ENGINE_PLAYWRIGHT : wanted

  // The order of the tests matters. A warning goes first, so an unknown name is reported even in a
  // background session. `auto` never equals an engine, so the second test holds only for a named
  // engine that was granted, including Playwright asked for in the background. What remains is an
  // auto call in the foreground, which ran on its owner's engine.
  function reason(): Reason {
    if (warning) return REASON.INVALID_REQUEST
    if (engine === requested) return REASON.EXPLICIT
    if (isBackgroundSession) return REASON.BACKGROUND_SESSION
    return engine === ENGINE_PLAYWRIGHT ? REASON.AUTO_OWNER : REASON.AUTO_DEFAULT
  }

  // Only a named engine can be downgraded here. With `view` in a background session, wanted is
  // browserview, engine is playwright, the reason is BACKGROUND_SESSION and downgraded is true.
  // With `auto` in the same session the engine and the reason are the same, but downgraded is
  // false, so applyTarget adds no downgrade fields.
  return {
    engine,
    requested,
    explicit,
    reason: reason(),
    downgraded: explicit && engine !== requested,
    backgroundSession: isBackgroundSession,
    sessionId,
    instanceId: instanceIdFor(engine, sessionId),
    ...(warning && { warning }),
  }
}

/**
 * Gives a result the fields that tell where it ran. The optional ones are left out rather than set
 * to false, so a field of that name already in the result stays. An engine that the result itself
 * reports wins over the target's at the top level, while `target` is passed on unchanged.
 */
export function applyTarget<Result extends object>(
  result: Result & { engine?: Engine },
  target: BrowserTarget,
): Result & TargetFields {
  const downgradeNote = target.downgraded && REASON_NOTE[target.reason]
  return {
    ...result,
    target,
    engine: result.engine ?? target.engine,
    instanceId: target.instanceId,
    ...(target.backgroundSession && { backgroundSession: true }),
    ...(target.downgraded && { downgraded: true, downgradeReason: target.reason }),
    ...(downgradeNote && { downgradeNote }),
    ...(target.warning && { warning: target.warning }),
  }
}

/** After the call has moved to the other engine. */
export function retarget<Result extends object>(
  result: Result & { engine?: Engine },
  target: BrowserTarget,
  { engine, reason }: { engine: Engine; reason: Reason },
): Result & TargetFields {
  // The id contains the engine's name, so it must be built anew; the one spread from the old
  // target would still point to the first engine.
  const instanceId = instanceIdFor(engine, target.sessionId)
  // Downgraded is forced to true even if the call was auto, because that flag is what makes
  // applyTarget add the reason and its note.
  const answer = applyTarget<Result>(result, { ...target, engine, reason, downgraded: true, instanceId })
  // Removes only the top-level warning; the one inside `target` stays. The answer is a new object,
  // so the caller's result is not changed.
  delete answer.warning
  return answer
}
