// The heartbeat: its vitals and records, its switches, and a wake by hand.
import type { AliveDevices, AliveOption, AliveStatus } from '../../entrances/alive/controls.ts'
import type { AliveEvent, AliveSample } from '../../entrances/alive/events.ts'
import type { Sense } from '../../entrances/alive/settings.ts'
import type { HistoryRequest } from '../../entrances/alive/store.ts'
import type { Phase } from '../../entrances/alive/vitals/state.ts'
import { type IpcReply, push, request } from '../channel.ts'

/** Every change answers with the whole status, from which the page redraws. */
export type StatusReply = IpcReply<{ status: AliveStatus }>

export interface AliveHistory {
  samples: AliveSample[]
  /** In the window, before thinning. */
  total: number
}

export const ALIVE_CHANNELS = {
  aliveStatus: request<void, StatusReply>()('alive:status'),
  /** The newest events, oldest first. */
  aliveDecisions: request<{ limit?: number }, IpcReply<{ events: AliveEvent[] }>>()('alive:decisions'),
  aliveHistory: request<HistoryRequest, IpcReply<AliveHistory>>()('alive:history'),
  /** Reads no file. */
  aliveBadge: request<void, IpcReply<{ enabled: boolean; phase?: Phase }>>()('alive:badge'),
  aliveSetEnabled: request<{ enabled: boolean }, StatusReply>()('alive:set-enabled'),
  /** Answers when the turn has ended. */
  aliveWakeOnce: request<void, StatusReply>()('alive:wake-once'),
  aliveReset: request<void, StatusReply>()('alive:reset'),
  aliveSetSense: request<{ name: Sense; enabled: boolean }, StatusReply>()('alive:set-sense'),
  aliveSetOption: request<{ name: AliveOption; value: string | boolean }, StatusReply>()('alive:set-option'),
  aliveDevices: request<void, IpcReply<AliveDevices>>()('alive:devices'),
  aliveNote: request<void, IpcReply<{ text: string }>>()('alive:note'),
  onAliveRan: push<{ sessionId: string; ts: number }>()('alive:ran'),
}
