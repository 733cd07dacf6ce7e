// How the page tells of something: a line that passes, or a notification of the system.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { $ } from '../../ui/dom.ts'
import { phoneReport } from '../language.ts'
import { askApp } from '../link/phone-app.ts'

const SHOWN_MS = 4200

let timer: number | undefined

export function hideToast() {
  $('voice-toast').replaceChildren()
}

export function showToast(text: string) {
  $('voice-toast').textContent = phoneReport(text.trim())
  clearTimeout(timer)
  timer = setTimeout(hideToast, SHOWN_MS)
}

export const showFailure = (error: unknown) => showToast(messageOf(error))

/** Never asks for the permission. */
export function notify(title: string, body: string) {
  if (askApp('notify', title, body)) return
  try {
    if (Notification.permission === 'granted') new Notification(title, { body })
  } catch {
    // Most phones give a page none.
  }
}
