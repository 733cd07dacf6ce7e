// What the host-only tools answer whose service is not part of this program. They stay in the tool list, so that the model
// can tell a service that is off from one that does not exist.
import type { MainToolHandlers } from './registry.ts'

type Names = readonly string[]

/** A family that is built later takes its names out of here. */
const SERVICES_OFF: readonly (readonly [names: Names, errorCode: string, error: string])[] = [
  [
    ['desktop_camera_look'],
    'DESKTOP_CAMERA_UNSUPPORTED',
    '这台机器没有接入本机摄像头。请改用其它方式（让用户描述，或用 computer 看屏幕）。',
  ],
  [
    ['desktop_camera_ptz'],
    'DESKTOP_CAMERA_PTZ_UNSUPPORTED',
    '这台机器没有接入本机云台。可以改用手机摄像头（camera_look）或 computer 看屏幕。',
  ],
]

export function createServiceOffHandlers(): MainToolHandlers {
  const handlers: MainToolHandlers = {}
  for (const [names, errorCode, error] of SERVICES_OFF)
    for (const name of names) handlers[name] = async () => ({ ok: false, error, errorCode, retryable: false })
  return handlers
}
