// Shows the update state that the main process pushes: briefly in the title bar, and in every phase in the About tab.
import type { UpdateUiState } from '../../../bridge/channels/updates.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { aboutUpdateLabel, isIndeterminate, titlebarUpdateTexts } from './update-texts.ts'

/**
 * Paints one update state in two places, the title bar's indicator and the About tab's line and
 * button. Pushed and fetched states go through `applyAppUpdateState`, which stores them and paints
 * both. A click in the About tab paints only that panel, so the two places can differ, and each is
 * repainted from its own variable when the language changes.
 */
const UPDATE_NOTICE_MS = 12_000
const UPDATE_CHECK_WATCHDOG_MS = 20_000

const indicator = () => $('titlebar-update-progress-wrap')
const aboutButton = () => $<HTMLButtonElement>('help-update-check')

/**
 * Holds only what came from the main process. The "checking" that a click paints is kept out of
 * it, so that the watchdog can compare against real answers.
 */
let lastUpdateState: UpdateUiState = {}
/** The About tab also shows states that only it knows. */
let aboutState: UpdateUiState = {}
let updateNoticeTimer: number | undefined
let watchdogTimer: number | undefined

function setTitlebarUpdateProgress(state: UpdateUiState) {
  const wrap = indicator()
  const texts = titlebarUpdateTexts(state)
  wrap.hidden = !texts
  wrap.title = texts?.tooltip ?? ''
  // The phase written here is "idle" whenever there is no text, even if the state says "checking".
  // `installReadyUpdateFromTitlebar` reads it back to decide whether a click counts.
  Object.assign(wrap.dataset, { phase: texts ? state.phase : 'idle', indeterminate: isIndeterminate(state) })
  wrap.role = state.phase === 'ready' ? 'button' : null
  if (wrap.role) wrap.tabIndex = 0
  else wrap.removeAttribute('tabindex')
  setTextIfChanged($('titlebar-update-progress'), texts?.text ?? '')
  // Cleared for every state, or the timer of an old error would blank a newer download. When it
  // fires, only the indicator is emptied; `lastUpdateState` keeps the error.
  clearTimeout(updateNoticeTimer)
  if (state.phase === 'error') updateNoticeTimer = setTimeout(() => setTitlebarUpdateProgress({}), UPDATE_NOTICE_MS)
}

function updateAboutUpdatePanel(state: UpdateUiState) {
  aboutState = state
  const { phase = 'idle' } = state
  const [button, line] = [aboutButton(), $('help-update-state')]
  setTextIfChanged(line, aboutUpdateLabel(state))
  line.classList.toggle('warn', phase === 'error')
  setTextIfChanged(button, t(phase === 'ready' ? 'update_install' : 'update_check'))
  button.disabled = phase === 'checking' || phase === 'downloading' || phase === 'installing'
  button.dataset.phase = line.dataset.phase = phase
}

function applyAppUpdateState(state: UpdateUiState) {
  lastUpdateState = state
  setTitlebarUpdateProgress(state)
  updateAboutUpdatePanel(state)
}

/** A page that was loaded later has missed what was pushed. */
export async function refreshUpdateState() {
  const state = await bridge.getUpdateState().catch(() => null)
  if (state?.phase) applyAppUpdateState(state)
}

function reportMissingResult() {
  // No push at all counts as "checking" and is reported too; any other phase leaves the panel
  // alone.
  if ((lastUpdateState.phase ?? 'checking') !== 'checking') return
  updateAboutUpdatePanel({ phase: 'error', message: t('update_no_result') })
}

/** Its phases arrive as pushes, also that of an update which is downloaded already. */
async function checkForUpdates() {
  updateAboutUpdatePanel({ phase: 'checking' })
  clearTimeout(watchdogTimer)
  await bridge.checkForUpdates()
  // Started after the call has returned, so the 20 seconds do not include it. If the call rejects,
  // no timer starts and the click handler shows the error.
  watchdogTimer = setTimeout(reportMissingResult, UPDATE_CHECK_WATCHDOG_MS)
}

async function handleAboutUpdateClick() {
  try {
    await (aboutState.phase === 'ready' ? bridge.installUpdate?.() : checkForUpdates())
  } catch (error) {
    updateAboutUpdatePanel({ phase: 'error', message: messageOf(error) })
  }
}

function installReadyUpdateFromTitlebar(event: Event) {
  if (indicator().dataset.phase !== 'ready') return
  // Space would otherwise scroll the page.
  event.preventDefault()
  bridge.installUpdate?.().catch(() => {}) // a failure is pushed as a state
}

function relabel() {
  // A hidden indicator stays hidden: repainting it from `lastUpdateState` would bring back an
  // error whose notice has run out.
  if (!indicator().hidden) setTitlebarUpdateProgress(lastUpdateState)
  updateAboutUpdatePanel(aboutState)
}

export function initUpdateUI() {
  indicator().addEventListener('click', installReadyUpdateFromTitlebar)
  indicator().addEventListener('keydown', (event) => {
    if (event.key === 'Enter' || event.key === ' ') installReadyUpdateFromTitlebar(event)
  })
  indicator().addEventListener('dblclick', (event) => event.stopPropagation()) // the title bar would maximise
  aboutButton().addEventListener('click', handleAboutUpdateClick)
  bridge.onAppUpdateState(applyAppUpdateState)
  onPageEvent('zolvar:language-change', relabel)
  relabel()
  // Asked after the listener is set, so that no push falls between the two.
  void refreshUpdateState()
}
