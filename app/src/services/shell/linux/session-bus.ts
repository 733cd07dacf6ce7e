// The user's message bus, over which tray and notices are had.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Message, MessageBus } from 'dbus-native'

const CALL_WAIT_MS = 5000

export interface SessionBus {
  bus: MessageBus
  dbus: typeof import('dbus-native')
}

function busAddress(): string | undefined {
  const { DBUS_SESSION_BUS_ADDRESS: named, XDG_RUNTIME_DIR: folder } = process.env
  // A named address wins. Otherwise the usual socket is tried, but only if it exists, and an empty
  // variable counts as unset.
  return named || (folder && existsSync(join(folder, 'bus')) ? `unix:path=${join(folder, 'bus')}` : undefined)
}

/** Null when the session has none. */
export async function openSessionBus(): Promise<SessionBus | null> {
  const address = busAddress()
  if (!address) return null
  try {
    const { default: dbus } = await import('dbus-native')
    const bus = dbus.sessionBus({ busAddress: address, timeout: CALL_WAIT_MS })
    bus.connection.on('error', () => {}) // the calls fail too
    // A round trip, so that a bus that does not answer is found here and gives null, not at the
    // first real call.
    await bus.getId()
    return { bus, dbus }
  } catch {
    return null
  }
}

/**
 * The local listener comes first, so no signal is lost once the bus begins to deliver. It filters
 * for itself because all matches share one connection, and it stays until that closes.
 */
export async function onSignal(bus: MessageBus, iface: string, member: string, listener: (signal: Message) => void) {
  bus.connection.on(
    'message',
    (message) => message.interface === iface && message.member === member && listener(message),
  )
  await bus.addMatch(`type='signal',interface='${iface}',member='${member}'`)
}
