// The viewport, place, time zone, locale and permissions that the agent has set for a session. Each new page of it gets them.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { Session } from '../../shell/browser/link.ts'
import type { View } from '../../shell/views/view.ts'
import { actionOf } from '../call-args.ts'
import type { EmulateArgs, ViewportArgs } from '../engine.ts'
import type { SessionKit } from '../shared/session-kit.ts'
import { BROWSER_PERMISSION_ALLOW } from '../url-policy.ts'
import { type Emulation, noEmulation, normalizeEmulation, normalizeViewport, type Viewport } from '../viewport.ts'
import { orNull, type ViewCall } from './view-call.ts'

/** The protocol's names, where they differ. Full screen needs no permission. */
const PERMISSION_NAMES: Record<string, string[]> = {
  fullscreen: [],
  'clipboard-read': ['clipboardReadWrite'],
  'clipboard-sanitized-write': ['clipboardSanitizedWrite'],
}
/**
 * Each name is a key of both the emulation and the answer of `set`, which tries them in this
 * order. Permissions stand apart because they are granted to a view, not sent to a session.
 */
const OVERRIDES = ['geolocation', 'timezone', 'locale'] as const
/**
 * Given to page.ask for each step separately, so a call that sets several values can take longer
 * than this in all.
 */
const ANSWER_WAIT_MS = 15_000

export interface EmulationDeps {
  /** Of the session that the view serves. */
  kit(): SessionKit
  livePages(): ViewCall['page'][]
  onViewportChanged(): void
}

/** An empty value ends the override. */
function override(session: Session, name: (typeof OVERRIDES)[number], { geolocation, timezone, locale }: Emulation) {
  if (name === 'timezone') return session.send('Emulation.setTimezoneOverride', { timezoneId: timezone })
  if (name === 'locale') return session.send('Emulation.setLocaleOverride', { locale })
  // Time zone and locale are ended by the same command that sets them; geolocation needs its own
  // clear command, since setting it without coordinates would emulate a position that is
  // unavailable.
  if (geolocation) return session.send('Emulation.setGeolocationOverride', geolocation)
  return session.send('Emulation.clearGeolocationOverride')
}

/**
 * The kit is the record and the pages follow it. New pages are brought up to date from the kit by
 * prepareView and replayOn, while the setters below change the kit and then tell the pages that
 * are already open.
 */
export function createEmulation({ kit, livePages, onViewportChanged }: EmulationDeps) {
  /** A frame that shares its process with another refuses what that one has set for both. */
  function replayOn(session: Session, names = OVERRIDES.filter((name) => kit().emulation[name])) {
    // Each refusal is dropped by itself, so one does not keep the remaining overrides from being
    // sent. Nothing is awaited.
    for (const name of names) override(session, name, kit().emulation).catch(() => {})
  }

  const grantPermissions = (view: View) =>
    view.grantPermissions(
      [...BROWSER_PERMISSION_ALLOW, ...kit().emulation.permissions].flatMap((name) => PERMISSION_NAMES[name] ?? name),
    )

  function prepareView(view: View) {
    const { viewport } = kit()
    // Without a recorded viewport the second entry is null, which Promise.all takes as done.
    return Promise.all([grantPermissions(view), viewport && view.display.emulate(viewport)])
  }

  /** Answers whether a page was there to take it. */
  async function recordViewport(viewport: Viewport | null) {
    // Recorded before any page is asked, so a page that opens meanwhile gets it too. It stays
    // recorded even if a page then fails and the caller gets VIEWPORT_FAILED.
    kit().viewport = viewport
    onViewportChanged()
    const pages = livePages()
    await Promise.all(pages.map((page) => page.ask(page.view.display.emulate(viewport), ANSWER_WAIT_MS))).catch(
      (error) => {
        throw codedError('VIEWPORT_FAILED', `设置视口失败：${messageOf(error)}`)
      },
    )
    // False means that the viewport is only recorded; prepareView gives it to the next page.
    return pages.length > 0
  }

  async function resetViewport() {
    // With no viewport recorded there is nothing to undo, so the pages aren't asked and no state
    // is pushed.
    if (kit().viewport) await recordViewport(null)
    return { ok: true, viewport: null, reset: true }
  }

  // Does the same work as setViewport, but also tells through `applied` whether an open page has
  // taken the viewport or it still waits for one.
  async function stageViewport(args: ViewportArgs) {
    if (args.reset) return { ...(await resetViewport()), staged: true }
    const viewport = normalizeViewport(args)
    return { ok: true, viewport, staged: true, applied: await recordViewport(viewport) }
  }

  async function setViewport(args: ViewportArgs) {
    if (args.reset) return resetViewport()
    const viewport = normalizeViewport(args)
    await recordViewport(viewport)
    return { ok: true, viewport }
  }

  function resetEmulation() {
    // Must be gathered before the kit is cleared. Afterwards the default of replayOn would find no
    // names, and no override would be ended. With only a time zone set, the list is ['timezone'],
    // and replayOn then sends the value of the cleared kit for it.
    const names = OVERRIDES.filter((name) => kit().emulation[name])
    kit().emulation = noEmulation()
    for (const { view } of livePages()) {
      for (const session of view.sessions()) replayOn(session, names)
      // The kit is already cleared, so this grants the standard list again without what the agent
      // had added. It isn't awaited: the reset answers before the pages have followed.
      grantPermissions(view).catch(() => {}) // its browser has gone
    }
  }

  async function set({ page }: ViewCall, asked: Emulation) {
    // The three flags tell what the page has accepted, whereas `permissions` is the number asked
    // for; a failed grant shows in `errors`.
    const applied = { geolocation: false, timezone: false, locale: false, permissions: asked.permissions.length }
    const errors: string[] = []
    // Turns a failed step into an entry in `errors` and false, so the steps after it are still
    // tried.
    const succeeds = (what: string, step: Promise<unknown>) =>
      page.ask(step, ANSWER_WAIT_MS).then(
        () => true,
        (error) => {
          orNull(error)
          errors.push(`${what}: ${messageOf(error)}`)
          return false
        },
      )
    // The other sessions of this page as well as those of the other open pages.
    const others = livePages().flatMap(({ view }) => view.sessions().filter((session) => session !== page.view.session))
    for (const name of OVERRIDES.filter((name) => asked[name])) {
      applied[name] = await succeeds(name, override(page.view.session, name, asked))
      // What the page refuses is neither recorded nor passed on. If it rejects a time zone, the
      // kit keeps its earlier one, and a locale asked for in the same call is still tried.
      if (!applied[name]) continue
      // Must come before replayOn, which reads the value from the kit and not from `asked`.
      kit().emulation = { ...kit().emulation, [name]: asked[name] }
      for (const session of others) replayOn(session, [name])
    }
    // Permissions add up over calls, without duplicates, until a reset. They are recorded before
    // the grant because grantPermissions reads them from the kit.
    kit().emulation.permissions = [...new Set([...kit().emulation.permissions, ...asked.permissions])]
    if (applied.permissions) await succeeds('grantPermissions', grantPermissions(page.view))
    const note = applied.permissions ? '权限模拟对已加载页面需 browser_reload 后生效' : undefined
    return { ok: !errors.length, applied, errors: errors.length ? errors : undefined, note }
  }

  async function emulate(call: ViewCall, args: EmulateArgs) {
    const action = actionOf(args, 'set')
    if (action === 'reset') resetEmulation()
    // An action other than `reset` and `status` is carried out as `set`; `status` changes nothing
    // and just reads the kit.
    const outcome = action === 'reset' || action === 'status' ? { ok: true } : await set(call, normalizeEmulation(args))
    return { ...outcome, action, ...kit().emulation, cdpAvailable: true }
  }

  return {
    replayOn,
    prepareView,
    setViewport,
    stageViewport,
    emulate,
  }
}
