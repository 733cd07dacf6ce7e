// The agent's look through this computer's camera, and the turning of its head.
import { textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { cameraFailure } from '../../services/cameras/photo.ts'
import type { MainToolDeps, MainToolHandlers } from './main-tool.ts'

/**
 * Both modules are imported only when this runs, so nothing of the camera code is loaded until a
 * handler first needs it.
 */
async function loadCameras() {
  const { createDesktopCameraSource } = await import('../../services/cameras/desktop-camera.ts')
  const { createDesktopCameraPtz } = await import('../../services/cameras/ptz/camera-ptz.ts')
  return { source: createDesktopCameraSource(), ptz: createDesktopCameraPtz() }
}

export function createDesktopCameraHandlers({ userDataPath }: MainToolDeps): MainToolHandlers {
  // Holds the promise, not its result: two calls that arrive while the modules still load share
  // one load, and with it the same source and ptz.
  let cameras: ReturnType<typeof loadCameras> | undefined
  const getCameras = () => (cameras ??= loadCameras())

  return {
    // The arguments are ignored: the device comes from the run's senses, and the size and time
    // limits from its context tier.
    async desktop_camera_look(_args, { contextTierId, senses }) {
      const limits = getAgentLimits(userDataPath, contextTierId)
      return (await getCameras()).source.capture({
        device: senses?.cameraDevice,
        maxEdge: limits.desktopCameraShotMaxEdge,
        timeoutMs: limits.desktopCameraCaptureTimeoutMs,
      })
    },

    async desktop_camera_ptz({ action, pan, tilt, zoom, pan_delta, tilt_delta }, { contextTierId, senses }) {
      const { ptz } = await getCameras()
      const limits = getAgentLimits(userDataPath, contextTierId)
      const options = {
        device: senses?.cameraDevice,
        settleTimeoutMs: limits.desktopCameraPtzSettleTimeoutMs,
        pollMs: limits.desktopCameraPtzPollMs,
      }
      // Case and outer blanks don't matter, so " Move " counts as "move". Without an action the
      // call only asks for the status and moves nothing.
      switch (trimmed(action).toLowerCase() || 'status') {
        case 'status':
          return ptz.status(options)
        case 'move':
          return ptz.apply({ ...options, pan, tilt, zoom })
        case 'step':
          // Goes through the same apply as a move, but with differences in place of absolute
          // positions.
          return ptz.apply({ ...options, panDelta: pan_delta, tiltDelta: tilt_delta })
        case 'center':
          // Zoom is not passed on, so centring asks for pan 0 and tilt 0 only.
          return ptz.apply({ ...options, pan: 0, tilt: 0 })
        default:
          return cameraFailure(
            'INVALID_ARG',
            `action 只能是 status / move / step / center，这次是「${textOf(action)}」。`,
          )
      }
    },
  }
}
