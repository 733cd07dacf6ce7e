// The phone page: it reads the computer's conversations, hands it tasks and follows them. Nothing runs here.
import './older-browsers.ts'
import { $ } from '../ui/dom.ts'
import { initIcons } from '../ui/icons.ts'
import { dropArrivedText, initComposer } from './conversation/composer.ts'
import { initMessages } from './conversation/messages.ts'
import { initSessions } from './conversation/sessions.ts'
import { catchUp, handleEvent, takeOverTasks } from './conversation/task-events.ts'
import { initDrawers } from './frame/drawers.ts'
import { initFollowScrolling } from './frame/follow-scroll.ts'
import { initSettings, showVersion } from './frame/settings.ts'
import { initCamera } from './link/camera.ts'
import { initConnection } from './link/connection.ts'
import { unpack } from './stored.ts'
import { initTraceSheet } from './trace/trace-sheet.ts'
import { initMobileVoice } from './voice/voice-input.ts'

/**
 * Some browsers lay their keyboard over the page, instead of making the page smaller. They may tell the new height a frame
 * late, and after the keyboard has gone not at all.
 */
function keepAboveKeyboard() {
  const fit = () =>
    requestAnimationFrame(() => {
      const { height, scale } = visualViewport!
      document.body.style.height = document.activeElement === $('input') ? `${height * scale}px` : ''
      if (scale === 1) scrollTo(0, 0)
    })
  visualViewport?.addEventListener('resize', fit)
  $('input').addEventListener('blur', fit)
}

unpack()
initIcons()
initDrawers()
initSettings()
initFollowScrolling()
initSessions()
initMessages()
initTraceSheet()
initComposer()
initMobileVoice()
initCamera()
keepAboveKeyboard()
initConnection({
  onPaired(info) {
    void showVersion()
    void takeOverTasks(info)
  },
  onEvent: handleEvent,
  onReturn() {
    catchUp()
    dropArrivedText().catch(() => {}) // the next return tries again
  },
})
