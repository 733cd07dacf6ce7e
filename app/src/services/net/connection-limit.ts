// How many connections a door takes: each holds a file handle, and without one the program can neither read nor answer.
import type { Server, Socket } from 'node:net'

const MAX_CONNECTIONS = 256
/** So that one machine can't shut the others out. */
const MAX_CONNECTIONS_PER_HOST = 64

export function limitConnections(server: Server) {
  const hosts = new Map<Socket, string | undefined>()
  server.maxConnections = MAX_CONNECTIONS
  server.on('connection', (socket) => {
    const host = socket.remoteAddress
    if ([...hosts.values()].filter((other) => other === host).length >= MAX_CONNECTIONS_PER_HOST)
      return void socket.destroy()
    hosts.set(socket, host)
    socket.once('close', () => hosts.delete(socket))
  })
}
