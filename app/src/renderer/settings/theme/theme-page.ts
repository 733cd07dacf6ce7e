// The theme page: the window's look, and the switches for how a turn is shown. Every change holds at once.
import { readStored } from '../../core/stored-keys.ts'
import { pickTtsModel } from '../../models/model-capabilities.ts'
import { saveSettings, settings } from '../../models/settings-store.ts'
import { setTracePref, type TracePrefs, tracePrefs } from '../../trace/trace-prefs.ts'
import { onDataClick } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { appearanceSliders, applyTheme, bindSlider, restoreSlider } from './appearance.ts'

/**
 * Ties the controls of the theme page to the stored look, the trace preferences and the settings.
 * `initThemePage` applies the stored look and binds the controls, while `renderThemePage` only
 * brings the controls in line with the present state.
 */
const traceSwitches = () =>
  [...document.querySelectorAll<HTMLInputElement>('[data-trace-pref]')].map((box) => ({
    box,
    name: box.dataset.tracePref as keyof TracePrefs,
  }))

const autoReadSwitch = () => $<HTMLInputElement>('tts-auto-read')

/**
 * Without a model that can read aloud, the switch is disabled and the hint appears, but the saved
 * choice stays and is still shown.
 */
function syncTtsAutoReadControl() {
  const canRead = pickTtsModel(settings) !== null
  autoReadSwitch().checked = settings.ttsAutoRead
  autoReadSwitch().disabled = !canRead
  $('tts-auto-read-hint').hidden = canRead
}

export function renderThemePage() {
  for (const { range, tag, label } of appearanceSliders()) tag.textContent = label(range.valueAsNumber)
  for (const { box, name } of traceSwitches()) box.checked = tracePrefs[name]
  syncTtsAutoReadControl()
}

export function initThemePage() {
  applyTheme(readStored('theme'))
  onDataClick($('theme-choice'), 'theme-value', applyTheme)
  for (const slider of appearanceSliders()) {
    // Setting a range from code fires no `input` event, so the restoring applies the value itself.
    restoreSlider(slider)
    bindSlider(slider)
  }
  for (const { box, name } of traceSwitches()) box.addEventListener('change', () => setTracePref(name, box.checked))
  // `settings` is read when the switch changes, so the other settings are saved as they are by
  // then.
  autoReadSwitch().addEventListener('change', () =>
    saveSettings({ ...settings, ttsAutoRead: autoReadSwitch().checked }),
  )
}
