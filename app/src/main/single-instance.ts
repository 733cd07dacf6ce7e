// One main process for a data directory: a second launch tells the first to show its window.
import { openSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { birthOf } from '../foundation/base/birth-of.ts'
import { fieldsOf, messageOf } from '../foundation/base/unknown-value.ts'
import type { Log } from '../foundation/logs/log.ts'
import { pipeOf } from '../gateway/endpoint.ts'
import { yieldForeground } from '../services/shell/windows/user32.ts'

const SINGLE_INSTANCE_PIPE = 'com.tessmoor.zolvaragent'
const SOCKET_FILE = 'instance.sock'
const LONGEST_SOCKET_PATH = 100
const MESSAGE = 'show'
const ENDING = 'ending'
const PROBE_IDLE_MS = 600
const NOTIFY_IDLE_MS = 1500
const SECOND_LOOK_MS = 100

export interface SingleInstanceDeps {
  userData: string
  log: Pick<Log, 'info' | 'warn'>
  /** With the other launch's arguments, where it has told them. */
  onSecondLaunch(argumentsText: string): void
  /** Then nobody can be shown a window: the other launch waits, and opens its own. */
  isEnding(): boolean
}

/** Never rejects. A duplicate has told the running instance already, and only has to exit. */
export async function claimSingleInstance(deps: SingleInstanceDeps): Promise<'primary' | 'duplicate'> {
  const { userData, log } = deps
  try {
    const address = addressOf(userData)
    const probed = socketBirth(address)
    let probe = await notifyRunningInstance(address, PROBE_IDLE_MS)
    while (probe === 'ended') probe = await notifyRunningInstance(address, PROBE_IDLE_MS)
    if (probe === 'abandoned') {
      // So is one that is just being opened. The wait differs, so that of several launches one is first to look again.
      await sleep(SECOND_LOOK_MS * (1 + Math.random()))
      probe = await notifyRunningInstance(address, PROBE_IDLE_MS)
    }
    if (probe === 'told') return 'duplicate'
    // Another launch may have put its own socket in that place meanwhile.
    if (probe === 'abandoned' && socketBirth(address) === probed) rmSync(address, { force: true })
    if (await listen(address, deps)) {
      log.info('单实例管道已就绪')
      return 'primary'
    }
    await notifyRunningInstance(address, NOTIFY_IDLE_MS) // it started at the same moment
    return 'duplicate'
  } catch (error) {
    log.warn(`单实例管道异常: ${messageOf(error)}`)
    return 'primary'
  }
}

function addressOf(userData: string): string {
  if (process.platform === 'win32') return pipeOf(userData, SINGLE_INSTANCE_PIPE)
  const path = join(userData, SOCKET_FILE)
  if (Buffer.byteLength(path) <= LONGEST_SOCKET_PATH || process.platform !== 'linux') return path
  return `/proc/self/fd/${openSync(userData, 'r')}/${SOCKET_FILE}` // the same file by a shorter way
}

/** A pipe has no file, and ends with its process. */
const socketBirth = (address: string) => (process.platform === 'win32' ? undefined : birthOf(address))

/** A socket is abandoned when the process that listened on it was killed. One that is ending is waited for. */
function notifyRunningInstance(address: string, idleMs: number): Promise<'told' | 'ended' | 'abandoned' | 'nobody'> {
  const message = process.platform === 'win32' ? MESSAGE : [MESSAGE, ...process.argv.slice(2)].join(' ')
  return new Promise((resolve) => {
    let outcome: 'nobody' | 'told' | 'ended' = 'nobody'
    const socket = connect(address, () => {
      outcome = 'told'
      if (process.platform === 'win32') yieldForeground()
      socket.write(message)
    })
    socket.setTimeout(idleMs, () => socket.destroy())
    socket.on('data', () => {
      outcome = 'ended'
      socket.setTimeout(0)
    })
    socket.on('error', (error) => fieldsOf(error).code === 'ECONNREFUSED' && resolve('abandoned'))
    socket.on('close', () => resolve(outcome))
  })
}

/** False when another process has the address. */
function listen(address: string, { onSecondLaunch, isEnding }: SingleInstanceDeps): Promise<boolean> {
  const server = createServer((socket) => {
    socket.on('error', () => {}) // the other launch exits without waiting
    socket.once('data', (bytes) => {
      if (isEnding()) return void socket.write(ENDING) // it closes with this process
      socket.destroy()
      onSecondLaunch(String(bytes).slice(MESSAGE.length).trim())
    })
  })
  return new Promise((resolve, reject) => {
    server.on('error', (error) => {
      const { code } = fieldsOf(error)
      if (code === 'EADDRINUSE' || code === 'EACCES') resolve(false)
      else reject(error)
    })
    server.unref().listen(address, () => {
      process.once('exit', () => server.close()) // removes the socket's file
      resolve(true)
    })
  })
}
