// Notices through the desktop's notification service.

import { pathToFileURL } from 'node:url'
import type { MessageBus } from 'dbus-native'
import { fieldsOf } from '../../../foundation/base/unknown-value.ts'
import { WINDOW_CLASS } from '../browser/profile.ts'
import type { Notice } from '../shell.ts'
import { onSignal } from './session-bus.ts'

const SERVICE = 'org.freedesktop.Notifications'
const ADDRESS = { destination: SERVICE, path: '/org/freedesktop/Notifications', interface: SERVICE }
/**
 * As the notice's expiry time, -1 leaves it to the service how long the notice stays.
 */
const SERVICE_DECIDES = -1

/** Where it is read as markup, a model's text must not become a link or a picture. */
export const escapeMarkup = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

export async function connectNotices(bus: MessageBus) {
  const clickActions = new Map<unknown, () => void>()
  // The signals tell of other programs' notices too; their ids are not in the map and do nothing.
  // Listening begins before the first notice can be sent.
  await onSignal(bus, SERVICE, 'ActionInvoked', ({ body }) => clickActions.get(body?.[0])?.())
  // Without this the click handlers of closed notices would pile up for as long as the connection
  // lasts.
  await onSignal(bus, SERVICE, 'NotificationClosed', ({ body }) => clickActions.delete(body?.[0]))

  return async function notify({ title, body, iconPath, onClick }: Notice): Promise<boolean> {
    try {
      const capabilities = await bus.invoke<string[]>({ ...ADDRESS, member: 'GetCapabilities' })
      // A service without markup would show the escapes themselves, `&lt;` for `<`, so there the
      // text goes out unchanged.
      const text = capabilities.includes('body-markup') ? escapeMarkup(body) : body
      const [icon, actions, hints] = [
        pathToFileURL(iconPath).href,
        ['default', '打开'],
        { 'desktop-entry': WINDOW_CLASS },
      ]
      // The 0 after the program's name means that no earlier notice is replaced.
      const id = await bus.invoke<number>({
        ...ADDRESS,
        member: 'Notify',
        signature: 'susssasa{sv}i',
        body: ['Zolvar Agent', 0, icon, title, text, actions, hints, SERVICE_DECIDES],
      })
      clickActions.set(id, onClick)
      return true
    } catch (error) {
      // Only the lack of a service is an answer of false; other failures reach the caller as
      // errors.
      if (fieldsOf(error).dbusName === 'org.freedesktop.DBus.Error.ServiceUnknown') return false
      throw error
    }
  }
}
