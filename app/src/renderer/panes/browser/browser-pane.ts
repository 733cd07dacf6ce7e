// The frame around the agent's browser: its controls, and what the view engine pushes. Every action is a gateway call.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { ViewStatePush } from '../../../services/browser/view/controller.ts'
import { bridge } from '../../core/bridge.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, labelButton, t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { browserDisplayUrl, drawChrome, showViewport, updateBrowserChrome, urlInput } from './chrome.ts'
import { openAddress, openForAgent, pinBrowserPanel, rememberPage } from './pane-opening.ts'
import {
  activeTabAddress,
  browserTabsCall,
  initBrowserTabs,
  isNewTabMode,
  renderBrowserTabs,
  setBrowserNewTabMode,
} from './tabs.ts'
import { clampBrowserPanelWidthToChatMin, initViewPlace, syncBrowserBounds } from './view-place.ts'

/** The name of the call and the log of its steps are for the agent. */
const AUTOMATION_DETAILS_RE = /^page\.\w+: |\s*Call log:.*/gs

/** Whatever the user does with the controls pins the pane. */
function act(errorTitle: LabelKey, work: () => Promise<unknown>) {
  // Pinned before the work starts, so a call that fails has pinned the pane too.
  pinBrowserPanel()
  // The message "page.goto: timed out", followed by a call log, reaches the user as "timed out".
  work().catch((error) =>
    showAgentToast(t(errorTitle), messageOf(error).replace(AUTOMATION_DETAILS_RE, ''), { variant: 'error' }),
  )
}

/**
 * Failures are thrown, so that act shows them under its title. The two codes with a text of their
 * own are tested before the general failure, whose message comes from the gateway.
 */
async function browserNavAction(action: 'back' | 'forward' | 'reload') {
  const { ok, error, errorCode, url, title, engine } = await gatewayCall(`browser.${action}`, {})
  if (errorCode === 'HISTORY_EMPTY') throw new Error(t(action === 'back' ? 'browser_no_back' : 'browser_no_forward'))
  if (errorCode === 'FORM_RESUBMISSION') throw new Error(t('browser_sends_form'))
  if (!ok) throw new Error(error)
  // The view has pushed its state already, with a failure to load that this answer lacks.
  if (engine === 'playwright') updateBrowserChrome({ url, title, engine })
}

async function openInNewTab(url: string) {
  // The mode ends before the call, so the blur at the end doesn't count as giving up the new tab.
  // If no tab was made, the address box isn't rewritten here.
  setBrowserNewTabMode(false)
  if (!(await browserTabsCall({ action: 'new', url }, 'browser_new_tab_failed'))) return
  // A tab that has no address yet shows the one that was typed.
  urlInput().value = activeTabAddress() || url
  urlInput().blur()
}

function onUrlKey(event: KeyboardEvent) {
  // Outside the new-tab mode Escape is left to its default. Inside it, it gives up the tab and
  // brings back the active tab's address.
  if (event.key === 'Escape' && isNewTabMode) {
    event.preventDefault()
    leaveNewTabMode()
  }
  // While an input method is composing, Enter confirms the characters and must not open a
  // half-written address.
  if (event.key !== 'Enter' || event.isComposing) return
  event.preventDefault()
  const url = urlInput().value.trim()
  // A blank address does nothing and doesn't pin the pane.
  if (url) act('browser_open_failed', () => (isNewTabMode ? openInNewTab(url) : openAddress(url)))
}

function enterNewTabMode() {
  pinBrowserPanel()
  // The mode is set before the box is emptied and focused, because the blur listener goes by it to
  // tell an abandoned new tab from an ordinary visit to the box.
  setBrowserNewTabMode(true)
  urlInput().value = ''
  urlInput().focus()
}

function leaveNewTabMode() {
  setBrowserNewTabMode(false)
  urlInput().value = activeTabAddress()
}

function showHeaded({ playwrightHeaded }: { playwrightHeaded: boolean }) {
  // The attribute is also where the setting is kept on the page: toggleHeaded reads it to find the
  // opposite.
  $('browser-engine').ariaPressed = String(playwrightHeaded)
  labelButton($('browser-engine'), 'browser_headed', playwrightHeaded ? 'browser_headed_on' : 'browser_headed_off')
}

async function toggleHeaded() {
  // Asks for the opposite of what is shown, then draws what the gateway answers. If the call
  // rejects, the button keeps its state.
  showHeaded(await gatewayCall('browser.configure', { playwrightHeaded: $('browser-engine').ariaPressed !== 'true' }))
}

async function resetViewport() {
  await gatewayCall('browser.viewport', { reset: true })
  // After the call, so that a reset that rejects doesn't take the size off the display.
  showViewport(null)
  showAgentToast(t('browser_viewport_reset'), t('browser_viewport_reset_body'))
}

function onBrowserState(state: ViewStatePush) {
  // A push for another session is dropped, as it would draw that session's page and tabs over this
  // one. A push without a session id is taken for the current one.
  if (state.sessionId && state.sessionId !== currentSessionId) return
  updateBrowserChrome(state)
  renderBrowserTabs(state.tabs)
  // A state without an address still updates the controls, but leaves the remembered page alone.
  if (state.url) rememberPage({ url: browserDisplayUrl(state.url), title: state.title })
}

/** The engines outlive a reload of the page. */
async function showEngineStatus() {
  // The bridge may lack this call; the result is then undefined and the controls stay as they are.
  const status = await bridge.browserGetStatus?.()
  if (!status) return
  showHeaded(status)
  showViewport(status.browserview.viewport)
}

export function onBrowserPaneShown() {
  if (!isPaneVisible('browser')) return
  // The width is settled first, since the bounds of the view depend on it.
  clampBrowserPanelWidthToChatMin()
  syncBrowserBounds()
}

export function initBrowserPanel() {
  const onClick = (id: string, listener: () => void) => $(id).addEventListener('click', listener)
  urlInput().addEventListener('keydown', onUrlKey)
  // Leaving the box blank gives up the new tab. With something typed the mode stays, so the user
  // can look elsewhere and come back to it.
  urlInput().addEventListener('blur', () => isNewTabMode && !urlInput().value.trim() && leaveNewTabMode())
  initBrowserTabs()
  onClick('browser-new-tab', enterNewTabMode)
  for (const action of ['back', 'forward', 'reload'] as const)
    onClick(`browser-${action}`, () => act('browser_action_failed', () => browserNavAction(action)))
  onClick('browser-engine', () => act('browser_configure_failed', toggleHeaded))
  onClick('browser-viewport-chip', () => act('browser_viewport_failed', resetViewport))
  // Gives the button a definite state before the engine's status arrives, or for good if it never
  // does.
  showHeaded({ playwrightHeaded: false })
  showEngineStatus().catch(() => {}) // the controls stay as they begin
  bridge.onBrowserAutoOpen?.(openForAgent)
  bridge.onBrowserState?.(onBrowserState)
  onPageEvent('zolvar:language-change', () => {
    // Set to the value it already has, to have its texts drawn in the new language.
    setBrowserNewTabMode(isNewTabMode)
    renderBrowserTabs()
    drawChrome()
  })
  initViewPlace()
}
