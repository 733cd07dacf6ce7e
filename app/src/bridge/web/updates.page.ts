// The update check in a browser: the server's one answer is told as the states that a desktop would push.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { PackageCheck } from '../../services/update/apt-check.ts'
import type { UpdateUiState } from '../channels/updates.ts'
import type { Bridge } from '../channels.ts'

/**
 * Keeps the last state in a closure that the three methods share. A check pushes 'checking', then
 * 'idle' or 'error', and each push stores the state before it tells the listeners, so
 * `getUpdateState` serves a page that subscribes too late.
 */
export function createWebUpdateMethods(
  askServer: () => Promise<PackageCheck>,
): Pick<Bridge, 'checkForUpdates' | 'getUpdateState' | 'onAppUpdateState'> {
  const listeners = new Set<(state: UpdateUiState) => void>()
  let state: UpdateUiState = {}

  function push(next: UpdateUiState) {
    state = { ...next, at: Date.now() }
    // The copy fixes who is told in this round, even if a listener adds or removes one meanwhile.
    for (const listener of [...listeners]) {
      try {
        listener(state)
      } catch (error) {
        console.warn(`[zolvar-headless] 更新状态订阅抛错：${messageOf(error)}`)
      }
    }
  }

  return {
    async checkForUpdates() {
      push({ phase: 'checking', message: '正在检查更新…' })
      try {
        const { ok, message, error } = await askServer()
        push(ok ? { phase: 'idle', message } : { phase: 'error', message: error })
      } catch (error) {
        push({ phase: 'error', message: `检查更新失败：${messageOf(error)}` })
      }
      // The outcome has been pushed by now, hence nothing is pending. A failed check also resolves
      // this way, and shows only in the state.
      return { ok: true, pending: false }
    },
    getUpdateState: async () => state,
    onAppUpdateState(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
