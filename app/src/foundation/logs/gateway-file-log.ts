// The gateway's own log file in its readable folder.
import { join } from 'node:path'
import { getRotatingLog } from './rotating-log.ts'

/** `forwardLog` receives every message first. */
export function createGatewayFileLogger(readableDir: string, forwardLog?: (message: string) => void) {
  const file = getRotatingLog(join(readableDir, 'gateway.log'))
  return (message: unknown) => {
    const text = String(message ?? '')
    forwardLog?.(text)
    file?.write(`[${new Date().toISOString()}] ${text}\n`)
  }
}
