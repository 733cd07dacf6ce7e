// How many connections a door takes from those who have not logged in: each holds a file handle, and without one the
// program can neither read nor answer.
import type { Server } from 'node:net'
import type { Duplex } from 'node:stream'

const MAX_STRANGERS = 256

/**
 * Whoever comes to a full door is let in for the oldest connection of the address that has the most: no few machines can
 * shut the others out.
 */
export function limitConnections(server: Server) {
  const strangers = new Map<Duplex, string | undefined>()
  server.on('connection', (socket) => {
    strangers.set(socket, socket.remoteAddress)
    socket.once('close', () => strangers.delete(socket))
    if (strangers.size <= MAX_STRANGERS) return
    const byHost = [...Map.groupBy(strangers.keys(), (each) => strangers.get(each)).values()]
    const [oldest] = byHost.reduce((most, each) => (each.length > most.length ? each : most))
    strangers.delete(oldest!)
    oldest!.destroy()
  })
  return {
    /** Call it with a connection that has logged in. */
    admit: (socket: Duplex) => void strangers.delete(socket),
    /** Ends all others. */
    turnAway() {
      for (const socket of strangers.keys()) socket.destroy()
    },
  }
}
