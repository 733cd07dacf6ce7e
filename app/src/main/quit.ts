// The order in which the desktop program ends. It can begin at any moment: what has not started yet has no stop.
import { messageOf } from '../foundation/base/unknown-value.ts'
import { withTimeout } from '../foundation/base/with-timeout.ts'
import type { Log } from '../foundation/logs/log.ts'

/** The window goes first, so that the user does not wait and no page calls a service that has stopped. */
const QUIT_ORDER = [
  'plans',
  'tray',
  'monitor',
  'statistics',
  'pet',
  'shell',
  'heartbeat',
  'phones',
  'channels',
  'peers',
  'browser',
  'knowledge',
  'terminals',
  'services',
  'core',
  'ssh',
  'updates',
] as const
/** Longer than the core may take before it is killed. */
const STEP_LIMIT_MS = 8000

type QuitStep = (typeof QUIT_ORDER)[number]
export type QuitSequence = ReturnType<typeof createQuitSequence>

export function createQuitSequence(log: Pick<Log, 'info' | 'warn'>, exit: (code: number) => void = process.exit) {
  const stops = new Map<QuitStep, () => unknown>()
  let begun = false

  /** Waits for each step, since a child process or a file being written must not outlive the program's end. */
  async function run(exitCode: number) {
    log.info('应用退出')
    for (const step of QUIT_ORDER) {
      try {
        await withTimeout(
          Promise.try(() => stops.get(step)?.()),
          STEP_LIMIT_MS,
        )
      } catch (error) {
        log.warn(`退出时 ${step} 未能停止: ${messageOf(error)}`)
      }
    }
    log.info('应用已退出')
    exit(exitCode)
  }

  return {
    onStep: (step: QuitStep, stop: () => unknown) => void stops.set(step, stop),
    hasBegun: () => begun,
    begin(exitCode = 0) {
      if (begun) return
      begun = true
      void run(exitCode)
    },
  }
}
