// Starts and ends the process that counts key presses and clicks.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { APP_ROOT } from '../../foundation/base/app-root.ts'
import type { Log } from '../../foundation/logs/log.ts'
import type { ActivityPatch } from '../activity-stats.ts'

const COUNTER = join(APP_ROOT, 'src/main/monitor/input-counter.mjs')
/** Every movement of the mouse makes an object, for which the young heap would grow by tens of megabytes. */
const SMALL_HEAP = '--max-semi-space-size=1'
const ERROR_OUTPUT_LIMIT = 500

export function createInputHook(log: Pick<Log, 'info' | 'error'>, count: (counts: ActivityPatch) => void) {
  let counter: ChildProcess | undefined

  /** After a failure, the next call tries again. */
  function startKeystrokeMonitor() {
    if (counter) return
    if (process.platform === 'linux' && !process.env.DISPLAY) return log.info('没有 X 显示，不统计键盘/鼠标')
    const child = spawn(process.execPath, [SMALL_HEAP, COUNTER], { windowsHide: true })
    counter = child

    let errorOutput = ''
    child.stderr.on('data', (bytes: Buffer) => {
      errorOutput = (errorOutput + bytes).slice(0, ERROR_OUTPUT_LIMIT)
    })
    function fail(reason: string) {
      if (counter !== child) return
      counter = undefined
      log.error(`键盘监控启动失败: ${reason}`)
    }
    child.on('error', ({ message }) => fail(message))
    child.on('close', (code, signal) => fail(`${signal ?? code} ${errorOutput.trim()}`))

    createInterface(child.stdout)
      .once('line', () => log.info('键盘/鼠标监控已启动'))
      .on('line', (line) => {
        const [keystrokesToday, mouseClicksToday] = line.split(' ').map(Number)
        if (counter === child) count({ keystrokesToday, mouseClicksToday })
      })
  }

  async function stopKeystrokeMonitor() {
    const child = counter
    if (!child) return
    counter = undefined
    if (child.kill('SIGKILL')) await once(child, 'exit')
    log.info('键盘/鼠标监控已停止')
  }

  return { startKeystrokeMonitor, stopKeystrokeMonitor }
}
