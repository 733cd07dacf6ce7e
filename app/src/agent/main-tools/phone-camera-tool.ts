// The agent's look through the paired phone's camera.
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { createPhoneCameraSource } from '../../services/cameras/phone-camera.ts'
import type { MainToolDeps, MainToolHandlers } from './main-tool.ts'

const NO_BRIDGE = '这台机器没有手机桥，无法调用手机摄像头。请改用其它方式（让用户描述，或用 computer 看屏幕）。'

export function createPhoneCameraHandlers({ getMobileBridge, userDataPath }: MainToolDeps): MainToolHandlers {
  const cameraSource = getMobileBridge && createPhoneCameraSource({ getBridge: getMobileBridge })
  return {
    async camera_look({ focus }, { contextTierId }) {
      if (!cameraSource) return { ok: false, errorCode: 'CAMERA_UNAVAILABLE', retryable: false, error: NO_BRIDGE }
      const { cameraShotMaxEdge, cameraCaptureTimeoutMs } = getAgentLimits(userDataPath, contextTierId)
      return cameraSource.capture({ focus, maxEdge: cameraShotMaxEdge, timeoutMs: cameraCaptureTimeoutMs })
    },
  }
}
