// The settings drawer: theme, language, round titles, the connection and the computer's version.
import { fieldsOf } from '../../../foundation/base/unknown-value.ts'
import { $ } from '../../ui/dom.ts'
import { renderMessages } from '../conversation/messages.ts'
import { renderRunState } from '../conversation/run-state.ts'
import { renderSessions } from '../conversation/sessions.ts'
import { getLang, labelPage, t } from '../language.ts'
import { changeComputer, reconnect } from '../link/connection.ts'
import { askApp } from '../link/phone-app.ts'
import { store, stored } from '../stored.ts'
import { showsRoundTitles } from '../trace/rounds.ts'
import { showDrawer } from './drawers.ts'
import { showToast } from './toast.ts'

const choicesOf = (group: string) => $(group).querySelectorAll('button')

function markChoice(group: string, value: string) {
  // The toggle returns whether the class is now set, so the look and the pressed state cannot
  // differ.
  for (const button of choicesOf(group))
    button.ariaPressed = String(button.classList.toggle('active', button.value === value))
}

function applyTheme(wanted: string) {
  // Anything but "light", an unset value included, becomes dark and is stored as such.
  const theme = wanted === 'light' ? 'light' : 'dark'
  store('theme', theme)
  document.documentElement.dataset.theme = document.body.dataset.theme = theme
  markChoice('theme-choices', theme)
  // Read after the theme is set on the page, since the computed colour is then already the new
  // one.
  const barColour = getComputedStyle(document.body).backgroundColor
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', barColour)
}

/**
 * Stored first, because every text drawn below looks the language up through getLang. labelPage
 * covers only texts named in the markup; the three renders redo those that code has written, from
 * data already held.
 */
function applyLanguage(language: string) {
  store('language', language)
  labelPage()
  markChoice('language-choices', language)
  renderSessions()
  renderMessages()
  renderRunState()
}

function checkUpdate() {
  if (!askApp('checkForUpdates')) showToast(t('update_check_unsupported'))
}

/**
 * A failed request or an answer that is not JSON becomes null here and does not reject.
 */
export async function showVersion() {
  const answer = await fetch('/api/version')
    .then((response) => response.json())
    .catch(() => null)
  const { version } = fieldsOf(answer)
  if (version) $('settings-version').textContent = `v${version}`
}

export function initSettings() {
  applyLanguage(getLang())
  applyTheme(stored('theme'))
  for (const button of choicesOf('theme-choices')) button.addEventListener('click', () => applyTheme(button.value))
  for (const button of choicesOf('language-choices'))
    button.addEventListener('click', () => applyLanguage(button.value))

  const roundTitles = $<HTMLInputElement>('settings-trace-round-titles')
  roundTitles.checked = showsRoundTitles()
  // Redraws the live trace at once, so a running task need not report before the choice shows.
  roundTitles.addEventListener('change', () => {
    store('traceRoundTitles', roundTitles.checked)
    renderRunState()
  })

  // The keys are the ends of the button ids: "check-update" belongs to "settings-check-update".
  const actions = { reconnect, 'change-computer': changeComputer, 'check-update': checkUpdate }
  for (const [name, action] of Object.entries(actions))
    $(`settings-${name}`).addEventListener('click', () => {
      showDrawer(null)
      action()
    })
}
