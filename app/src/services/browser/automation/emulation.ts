// The size, place, time zone, language and permissions that the automation engine's pages are given.
import type { BrowserContext, BrowserContextOptions, Page } from 'playwright-core'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { actionOf } from '../call-args.ts'
import { CHROME_USER_AGENT, type EmulateArgs, type ViewportArgs } from '../engine.ts'
import {
  type EmulatedPermission,
  noEmulation,
  normalizeEmulation,
  normalizeViewport,
  VIEWPORT_DEFAULT,
  type Viewport,
} from '../viewport.ts'
import type { PageCall } from './session.ts'

const DRIVER_NAMES: Partial<Record<EmulatedPermission, string>> = {
  'clipboard-sanitized-write': 'clipboard-write',
  midiSysex: 'midi-sysex',
}
const SIZE_ONLY_NOTE =
  'Playwright 引擎只覆盖视口尺寸；移动端布局与 deviceScaleFactor 需要新的浏览器上下文，请改用 engine=browserview。'
const NEW_CONTEXT_NOTE =
  '时区与语言属于浏览器上下文，对已打开的页面不生效：先用 browser_tabs 关闭本会话的全部标签，再重新 browser_navigate；或改用 engine=browserview。'

const driverNamesOf = (permissions: EmulatedPermission[]) => permissions.map((name) => DRIVER_NAMES[name] ?? name)

export function createViewportOverride() {
  let override: Viewport | null = null

  function resize(page: Page) {
    const { width, height } = override ?? VIEWPORT_DEFAULT
    return page.setViewportSize({ width, height })
  }

  async function setViewport({ page }: PageCall, args: ViewportArgs) {
    override = args.reset ? null : normalizeViewport(args)
    await resize(page)
    if (override) return { ok: true, viewport: override, note: SIZE_ONLY_NOTE }
    return { ok: true, viewport: VIEWPORT_DEFAULT, reset: true }
  }

  /** Waits for no page: one of them may hang. */
  function stageViewport(pages: Page[], args: ViewportArgs) {
    override = args.reset ? null : normalizeViewport(args)
    for (const page of pages) resize(page).catch(() => {})
    return { ok: true, viewport: override, staged: true, ...(!override && { reset: true }) }
  }

  return {
    current: () => override,
    applyViewportToPage: async (page: Page) => override && resize(page).catch(() => {}), // it has closed again
    setViewport,
    stageViewport,
  }
}

export function createEmulation() {
  let state = noEmulation()

  const contextOptions = (): BrowserContextOptions => ({
    viewport: VIEWPORT_DEFAULT,
    userAgent: CHROME_USER_AGENT,
    acceptDownloads: true,
    locale: state.locale || 'zh-CN',
    timezoneId: state.timezone || undefined,
    geolocation: state.geolocation ?? undefined,
    permissions: driverNamesOf(state.permissions),
  })

  async function set(context: BrowserContext, args: EmulateArgs) {
    const { geolocation, timezone, locale, permissions } = normalizeEmulation(args)
    const errors: string[] = []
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
    // A name that the browser does not know would keep every later context from opening.
    const applied = {
      geolocation: await attempt('geolocation', geolocation, () => context.setGeolocation(geolocation)),
      timezone: await attempt('timezone', timezone, () => Intl.DateTimeFormat('en', { timeZone: timezone })),
      locale: await attempt('locale', locale, () => Intl.getCanonicalLocales(locale)),
      permissions: (await attempt('permissions', permissions.length, () =>
        context.grantPermissions(driverNamesOf(permissions)),
      ))
        ? permissions.length
        : 0,
    }
    state = {
      geolocation: applied.geolocation ? geolocation : state.geolocation,
      timezone: applied.timezone ? timezone : state.timezone,
      locale: applied.locale ? locale : state.locale,
      permissions: [...new Set([...state.permissions, ...(applied.permissions ? permissions : [])])],
    }
    return {
      ok: !errors.length,
      applied,
      ...(errors.length > 0 && { errors }),
      ...((applied.timezone || applied.locale) && { note: NEW_CONTEXT_NOTE }),
    }
  }

  function resetEmulation() {
    state = noEmulation()
  }

  async function emulate({ session: { context } }: PageCall, args: EmulateArgs) {
    const action = actionOf(args, 'set')
    if (action === 'reset') {
      resetEmulation()
      await Promise.allSettled([context.setGeolocation(null), context.clearPermissions()])
    }
    const outcome = action === 'reset' || action === 'status' ? { ok: true } : await set(context, args)
    return { ...outcome, action, ...state }
  }

  return { contextOptions, emulate, resetEmulation }
}
