// The size, place, time zone, language and permissions that the automation engine's pages are given.
import type { BrowserContext, BrowserContextOptions, Page } from 'playwright-core'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { actionOf } from '../call-args.ts'
import { CHROME_USER_AGENT, type EmulateArgs, type EngineDeps, type ViewportArgs } from '../engine.ts'
import type { SessionKit } from '../shared/session-kit.ts'
import {
  type EmulatedPermission,
  noEmulation,
  normalizeEmulation,
  normalizeViewport,
  VIEWPORT_DEFAULT,
  type Viewport,
} from '../viewport.ts'
import type { PageCall, Session } from './session.ts'

/**
 * Only the names that differ are listed; `driverNamesOf` passes the rest through unchanged. The
 * kit keeps the untranslated names, so translate at each call to the driver and not before
 * storing.
 */
const DRIVER_NAMES: Partial<Record<EmulatedPermission, string>> = {
  'clipboard-sanitized-write': 'clipboard-write',
  midiSysex: 'midi-sysex',
}
const SIZE_ONLY_NOTE =
  'Playwright 引擎只覆盖视口尺寸；移动端布局与 deviceScaleFactor 需要新的浏览器上下文，请改用 engine=browserview。'
const NEW_CONTEXT_NOTE =
  '时区与语言属于浏览器上下文，对已打开的页面不生效：先用 browser_tabs 关闭本会话的全部标签，再重新 browser_navigate；或改用 engine=browserview。'

const driverNamesOf = (permissions: EmulatedPermission[]) => permissions.map((name) => DRIVER_NAMES[name] ?? name)

export function createEmulation(kitOf: EngineDeps['kitOf']) {
  // Null stands for the default size. Just width and height reach the driver, whatever else the
  // viewport holds, which is what `SIZE_ONLY_NOTE` tells the agent.
  function resize(page: Page, viewport: Viewport | null) {
    const { width, height } = viewport ?? VIEWPORT_DEFAULT
    return page.setViewportSize({ width, height })
  }

  // Gives a page the size kept in the session's kit. With none kept, the page stays at the size
  // its context was opened with.
  async function applyViewportToPage({ journalKey }: Session, page: Page) {
    const { viewport } = kitOf(journalKey)
    if (viewport) await resize(page, viewport).catch(() => {}) // it has closed again
  }

  async function setViewport({ page, session }: PageCall, args: ViewportArgs) {
    const viewport = args.reset ? null : normalizeViewport(args)
    // Kept before the resize, so that `applyViewportToPage` finds it for other pages even if this
    // page rejects the new size. A reset stores null.
    kitOf(session.journalKey).viewport = viewport
    await resize(page, viewport)
    if (viewport) return { ok: true, viewport, note: SIZE_ONLY_NOTE }
    return { ok: true, viewport: VIEWPORT_DEFAULT, reset: true }
  }

  /** Waits for no page: it may hang. */
  function stageViewport(page: Page | undefined, args: ViewportArgs) {
    const viewport = args.reset ? null : normalizeViewport(args)
    // Nobody awaits this resize, so without the catch a page that closes meanwhile would raise an
    // unhandled rejection.
    if (page) resize(page, viewport).catch(() => {})
    return { ok: true, viewport, staged: true, ...(!viewport && { reset: true }) }
  }

  // Read when a context is created, the one moment at which locale and time zone can take effect.
  // The viewport here is the default on purpose: a size kept in the kit is put on each page by
  // `applyViewportToPage`.
  function contextOptions(journalKey: string): BrowserContextOptions {
    const { locale, timezone, geolocation, permissions } = kitOf(journalKey).emulation
    return {
      viewport: VIEWPORT_DEFAULT,
      userAgent: CHROME_USER_AGENT,
      acceptDownloads: true,
      locale: locale || 'zh-CN',
      timezoneId: timezone || undefined,
      geolocation: geolocation ?? undefined,
      permissions: driverNamesOf(permissions),
    }
  }

  // Geolocation and permissions are applied to the open context at once. Time zone and locale are
  // merely checked for validity here and kept for `contextOptions`. Each setting is tried on its
  // own, so one failure does not stop the others.
  async function set(context: BrowserContext, kit: SessionKit, args: EmulateArgs) {
    const { geolocation, timezone, locale, permissions } = normalizeEmulation(args)
    const errors: string[] = []
    // False means either not asked for or failed; only a failure also adds a line to `errors`.
    async function attempt(name: string, isWanted: unknown, apply: () => unknown): Promise<boolean> {
      if (!isWanted) return false
      try {
        await apply()
        return true
      } catch (error) {
        errors.push(`${name}: ${messageOf(error)}`)
        return false
      }
    }
    const grant = () => context.grantPermissions(driverNamesOf(permissions))
    // A name that the browser does not know would keep every later context from opening.
    const applied = {
      geolocation: await attempt('geolocation', geolocation, () => context.setGeolocation(geolocation)),
      timezone: await attempt('timezone', timezone, () => Intl.DateTimeFormat('en', { timeZone: timezone })),
      locale: await attempt('locale', locale, () => Intl.getCanonicalLocales(locale)),
      permissions: (await attempt('permissions', permissions.length, grant)) ? permissions.length : 0,
    }
    const before = kit.emulation
    // A setting that was not applied keeps its former value, while permissions add up without
    // duplicates. If the kit holds `midiSysex` and a call grants `midiSysex` and
    // `clipboard-sanitized-write`, `applied.permissions` is 2 and the kit then holds two names,
    // not three.
    kit.emulation = {
      geolocation: applied.geolocation ? geolocation : before.geolocation,
      timezone: applied.timezone ? timezone : before.timezone,
      locale: applied.locale ? locale : before.locale,
      permissions: [...new Set([...before.permissions, ...(applied.permissions ? permissions : [])])],
    }
    // `ok` is false as soon as one setting failed, though the others have been applied and kept.
    return {
      ok: !errors.length,
      applied,
      ...(errors.length > 0 && { errors }),
      ...((applied.timezone || applied.locale) && { note: NEW_CONTEXT_NOTE }),
    }
  }

  async function emulate({ session: { context, journalKey } }: PageCall, args: EmulateArgs) {
    const action = actionOf(args, 'set')
    const kit = kitOf(journalKey)
    if (action === 'reset') {
      kit.emulation = noEmulation()
      // Settled rather than awaited together, so a context that refuses one of the two does not
      // fail the reset. The kit is already empty by then, and the next context starts from the
      // defaults.
      await Promise.allSettled([context.setGeolocation(null), context.clearPermissions()])
    }
    const outcome = action === 'reset' || action === 'status' ? { ok: true } : await set(context, kit, args)
    // The kit is read after the change, so the answer shows what is now in force for the session,
    // not what was asked for. For `status` it is the whole answer besides `ok` and the action.
    return { ...outcome, action, ...kit.emulation }
  }

  return { applyViewportToPage, setViewport, stageViewport, contextOptions, emulate }
}
