// Joins the heartbeat to the window and answers its channels. It is loaded when it is on, or when a page asks about it.

import type { Handlers } from '../../bridge/channel.ts'
import type { ALIVE_CHANNELS } from '../../bridge/channels/alive.ts'
import type { AliveControls } from '../../entrances/alive/controls.ts'
import type { AliveNotice } from '../../entrances/alive/events.ts'
import { readSettings } from '../../entrances/alive/settings.ts'
import type { PlansRuntime } from '../../entrances/plans/runtime.ts'
import type { Services } from '../../entrances/services.ts'
import { clampCount } from '../../foundation/base/clamp.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { Page } from '../../services/shell/shell.ts'
import type { DesktopFrame } from '../desktop.ts'
import { replyOf } from './reply.ts'

export type Alive = ReturnType<typeof startAlive>

export function startAlive(services: Services, { windowTray, trayNotify }: DesktopFrame, plans: PlansRuntime) {
  const { userData, log } = services
  const listeners: ((notice: AliveNotice) => void)[] = []
  let loading: Promise<AliveControls> | undefined
  let controls: AliveControls | undefined

  async function boot() {
    const { bootAliveRuntime } = await import('../../entrances/alive/controls.ts')
    controls = bootAliveRuntime({
      ...services,
      log: log.info,
      listPlans: () => plans.plansStore.list(),
      announce: (title, body) => void trayNotify.notifyUpdateTray(title, body),
      onNotice: (notice) => listeners.forEach((listener) => void listener(notice)),
      onRan: (sessionId) => windowTray.sendRendererEvent('alive:ran', { sessionId, ts: Date.now() }),
    })
    return controls
  }

  const load = () => (loading ??= boot())

  const resumed = Promise.try(async () => readSettings(userData).enabled && (await load()).setEnabled(true)).catch(
    (error) => log.warn(`[alive] 未能启动：${messageOf(error)}`),
  )

  return {
    load,
    resumed,
    onNotice: (listener: (notice: AliveNotice) => void) => void listeners.push(listener),
    /** Null while it is off. */
    snapshot() {
      if (!controls?.runtime.isRunning()) return null
      const { phase, fatigue } = controls.runtime.status()
      return { phase, fatigue }
    },
    stop: () => resumed.then(() => controls?.runtime.stop()),
  }
}

export function createAliveHandlers({ alive }: { alive: Alive }) {
  const reply = <Fields extends object>(use: (controls: AliveControls) => Fields | Promise<Fields>) =>
    replyOf(async () => use(await alive.load()))

  const change = (apply: (controls: AliveControls) => unknown) =>
    reply(async (controls) => {
      await apply(controls)
      return { status: controls.status() }
    })

  return {
    'alive:status': () => reply(({ status }) => ({ status: status() })),
    'alive:decisions': (_page, { limit }) =>
      reply(({ runtime }) => ({ events: runtime.decisions(clampCount(limit, 1, 200, 30)) })),
    'alive:history': (_page, window) => reply(({ runtime }) => runtime.history(window)),
    'alive:badge': async () => {
      await alive.resumed
      const phase = alive.snapshot()?.phase
      return { ok: true, enabled: !!phase, phase }
    },
    'alive:set-enabled': (_page, { enabled }) => change(({ setEnabled }) => setEnabled(enabled)),
    'alive:wake-once': () =>
      change(async ({ runtime }) => {
        const result = await runtime.wakeNow()
        if (!result.ok) throw new Error(result.error)
      }),
    'alive:reset': () => change(({ runtime }) => runtime.reset()),
    'alive:set-sense': (_page, { name, enabled }) => change(({ setSense }) => setSense(name, enabled)),
    'alive:set-option': (_page, { name, value }) => change(({ setOption }) => setOption(name, value)),
    'alive:devices': () => reply(({ listDevices }) => listDevices()),
    'alive:note': () => reply(({ note }) => ({ text: note() })),
  } satisfies Handlers<typeof ALIVE_CHANNELS, Page>
}
