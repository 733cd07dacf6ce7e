// The name under which Windows knows the program: on its notices, and on the taskbar, where it would count as the browser.
import { installedExecutable } from '../../../foundation/base/app-root.ts'
import { comFailure, guid, passText, receive, S_OK, startCom } from './com.ts'
import { bindLibrary, lazily } from './native.ts'
import { setUserValue } from './registry.ts'

export const APP_USER_MODEL_ID = 'com.tessmoor.agent'
const DISPLAY_NAME = 'Zolvar Agent'

const PROPERTY_STORE = guid('886d8eeb-8cf2-4446-8d02-cdba1dbdcf99')
const SET_VALUE_SLOT = 6
const APP_PROPERTIES = guid('9f4c2855-9f79-4b39-a8d0-e1d42de1d5f3')
const PROPERTY = { command: 2, icon: 3, name: 4, id: 5 }

const shell32 = lazily(() =>
  bindLibrary<{
    SetCurrentProcessExplicitAppUserModelID(id: string): number
    SHGetPropertyStoreForWindow(window: number, interfaceId: Buffer, out: BigUint64Array): number
  }>('shell32.dll', {
    SetCurrentProcessExplicitAppUserModelID: 'uint32 $(str16)',
    SHGetPropertyStoreForWindow: 'uint32 $(intptr_t, void*, void*)',
  }),
)

/** Done once; after a failure it is tried again. Without the name in the registry a notice would show the bare id. */
export const ensureWindowsNotificationAppId = lazily(() => {
  setUserValue(`Software\\Classes\\AppUserModelId\\${APP_USER_MODEL_ID}`, 'DisplayName', DISPLAY_NAME)
  const hr = shell32().SetCurrentProcessExplicitAppUserModelID(APP_USER_MODEL_ID)
  if (hr !== S_OK) throw comFailure('SetCurrentProcessExplicitAppUserModelID', hr)
  return true
})

/** Pinned, the button then starts this program. Where Windows refuses, it stays the browser's. */
export function claimTaskbarButton(window: number) {
  const executable = installedExecutable()
  if (!executable) return
  startCom()
  using store = receive((out) => shell32().SHGetPropertyStoreForWindow(window, PROPERTY_STORE, out)).object
  const values: [property: number, text: string][] = [
    [PROPERTY.command, `"${executable}"`],
    [PROPERTY.icon, `${executable},0`],
    [PROPERTY.name, DISPLAY_NAME],
    [PROPERTY.id, APP_USER_MODEL_ID], // last: it makes the taskbar read the others
  ]
  for (const [property, text] of values) {
    const key = Buffer.concat([APP_PROPERTIES, Uint8Array.of(property, 0, 0, 0)])
    passText(text, (variant) => store?.call(SET_VALUE_SLOT, key, variant))
  }
}
