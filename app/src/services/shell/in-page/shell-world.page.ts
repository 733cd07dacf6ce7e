// The entry of the shell's own world in a page.

import { ORIGIN, WORLD_OBJECT, type WorldMethods } from '../wire.ts'
import { settle, takeFile } from './ask-host.page.ts'
import { breakBrowserHabits } from './browser-habits.page.ts'
import { installEditMenu } from './edit-menu.page.ts'
import { tellFilePaths } from './file-paths.page.ts'
import { ask, withdraw } from './message-box.page.ts'
import { pick } from './pickers.page.ts'
import { paintView, placeView, setViewCursor } from './view-screen.page.ts'
import { repaint, setUp, watchWindowFrame } from './window-frame.page.ts'

async function readItem(item: ClipboardItem) {
  const base64ByType: Record<string, string> = {}
  // Bytes have no form in JSON, so each representation becomes base64 text under its MIME type.
  for (const type of item.types) base64ByType[type] = (await (await item.getType(type)).bytes()).toBase64()
  return base64ByType
}

const readClipboard = async () => Promise.all((await navigator.clipboard.read()).map(readItem))

// In a frame or on a foreign page nothing is set up: no methods for the host and no listeners.
if (window === top && location.origin === ORIGIN) {
  const methods: WorldMethods = {
    setUp,
    ask,
    withdraw,
    pick,
    readClipboard,
    writeClipboard: (text) => navigator.clipboard.writeText(text),
    readStored: (key) => localStorage.getItem(key),
    repaint,
    placeView,
    paintView,
    setViewCursor,
    takeFile,
    settle,
  }
  // The promises of `askHost` are settled through `settle` in this object, so it is in place
  // before the listeners that ask the host are added.
  Reflect.set(globalThis, WORLD_OBJECT, methods)
  breakBrowserHabits()
  installEditMenu()
  tellFilePaths()
  watchWindowFrame()
}
