// The window has no system frame: the buttons of its own title bar, and of the dialogs that fill it, stand in for one.
import { bridge } from '../core/bridge.ts'
import { $ } from '../ui/dom.ts'
import { labelButton, t } from '../ui/i18n.ts'
import { icon } from '../ui/icons.ts'
import { setHtml } from '../ui/markup.ts'

const WINDOW_CONTROLS = ['min', 'max', 'back', 'close'] as const

const controlsOf = (kind: (typeof WINDOW_CONTROLS)[number]) =>
  document.querySelectorAll<HTMLElement>(`[data-win-control="${kind}"]`)

/** Each maximise button shows the state of the one window, never the size of its dialog. */
async function syncWindowMaxButtons() {
  const maximized = await bridge.windowIsMaximized?.().catch(() => undefined)
  if (maximized === undefined) return
  for (const button of controlsOf('max')) {
    setHtml(button, icon(maximized ? 'restore' : 'max'))
    button.classList.toggle('is-restored', maximized)
    labelButton(button, maximized ? 'restore' : 'maximize')
  }
}

/** A tray may come and go, so the button asks whenever it is about to be used. */
async function syncCloseButton() {
  const toTray = await bridge.windowClosesToTray?.().catch(() => undefined)
  if (toTray !== undefined) labelButton($('win-close'), toTray ? 'close_tray' : 'close_quit')
}

async function updateTitlebarVersion() {
  const version = (await bridge.getVersion?.().catch(() => ''))?.trim()
  if (version) document.title = `${t('app_title')} V${version}`
}

/** A dialog's close and back buttons get their icons here, and their actions from the dialog. */
export function setupTitlebar() {
  for (const kind of WINDOW_CONTROLS)
    for (const button of controlsOf(kind)) {
      button.classList.add('titlebar-btn-win')
      setHtml(button, icon(kind))
    }
  const toggleMaximize = () => bridge.windowToggleMaximize?.()
  for (const button of controlsOf('min')) button.addEventListener('click', () => bridge.windowMinimize?.())
  for (const button of controlsOf('max')) button.addEventListener('click', toggleMaximize)
  $('win-close').addEventListener('click', () => bridge.windowHide?.())
  for (const type of ['pointerenter', 'focus']) $('win-close').addEventListener(type, syncCloseButton)
  for (const bar of document.querySelectorAll('.titlebar-drag'))
    bar.addEventListener('dblclick', ({ target }) => (target as Element).closest('button') || toggleMaximize())
  bridge.onWindowMaxState?.(syncWindowMaxButtons)
  void syncWindowMaxButtons()
  void updateTitlebarVersion()
}
