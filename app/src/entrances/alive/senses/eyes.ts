// The first look of a wake: at most one frame of the camera and one of the screen, held in memory only. It never fails.

import { capabilityEnabled } from '../../../agent/catalog/capabilities.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { ChatContentPart } from '../../../foundation/core-client/core-protocol.ts'
import { imageDataUrl } from '../../../foundation/llm/outbound-images.ts'
import type { HostPermissions } from '../../../gateway/sandbox/host-permissions.ts'
import { createDesktopCameraSource } from '../../../services/cameras/desktop-camera.ts'
import { MAX_BASE64_CHARS } from '../../../services/cameras/photo.ts'
import { listVideoDevices, pickDevice } from '../../../services/cameras/video-devices.ts'
import { grabDisplay, listDisplays } from '../../../services/computer/capture.ts'
import { encodeWithinBudget } from '../../../services/files/image-codec.ts'
import type { AliveSettings } from '../settings.ts'

export interface WakeShot {
  tool: 'wake_camera' | 'wake_screen'
  ok: boolean
  device?: string
  width?: number
  height?: number
  errorCode?: string
  error?: string
}

export interface WakeLook {
  /** One for each source that is wanted, the camera first. */
  seen: WakeShot[]
  parts: ChatContentPart[]
}

type Frame = { ok: true; device: string; width: number; height: number; mime: string; base64: string }
type Glance = Frame | { ok: false; errorCode: string; error: string }

const unseen = (errorCode: string, error: string): Glance => ({ ok: false, errorCode, error })

const wantedSources = ({ wakeLookCamera, wakeLookScreen }: AliveSettings): WakeShot['tool'][] => [
  ...(wakeLookCamera ? (['wake_camera'] as const) : []),
  ...(wakeLookScreen ? (['wake_screen'] as const) : []),
]

/** Two locks: the sense and the permission. */
async function lookThroughCamera(settings: AliveSettings, permissions: HostPermissions, maxEdge: number) {
  if (!settings.senses.eyes) return unseen('SENSE_DISABLED', '「眼睛」这个感官是关着的')
  if (!capabilityEnabled('desktopCamera', permissions))
    return unseen('PERMISSION_DENIED', '「设置 → 权限 → 本机摄像头」没打开')
  return createDesktopCameraSource().capture({ device: settings.cameraDevice, maxEdge })
}

async function lookAtScreen(permissions: HostPermissions, maxEdge: number): Promise<Glance> {
  if (!capabilityEnabled('osControl', permissions))
    return unseen('PERMISSION_DENIED', '「设置 → 权限 → 电脑控制」没打开')
  const [primary] = await listDisplays()
  if (!primary) return unseen('WAKE_LOOK_NO_DISPLAY', '没找到显示器')
  const image = await encodeWithinBudget(await grabDisplay(primary), { maxEdge, maxBase64Chars: MAX_BASE64_CHARS })
  return image.base64
    ? { ...image, ok: true, device: `display ${primary.index}` }
    : unseen('WAKE_LOOK_EMPTY', '截图是空的')
}

export async function captureWakeShots(settings: AliveSettings, permissions: HostPermissions, maxEdge: number) {
  const look: WakeLook = { seen: [], parts: [] }
  for (const tool of wantedSources(settings)) {
    const glance = await Promise.try<Glance, []>(() =>
      tool === 'wake_camera' ? lookThroughCamera(settings, permissions, maxEdge) : lookAtScreen(permissions, maxEdge),
    ).catch((error) => unseen('WAKE_LOOK_FAILED', messageOf(error)))
    if (!glance.ok) {
      look.seen.push({ tool, ok: false, errorCode: glance.errorCode, error: glance.error })
      continue
    }
    const { device, width, height, mime, base64 } = glance
    look.seen.push({ tool, ok: true, device, width, height })
    look.parts.push({ type: 'image_url', image_url: { url: imageDataUrl(mime, base64) } })
  }
  return look
}

/** For a model that takes no images. */
export function unseenShots(settings: AliveSettings): WakeLook {
  const error = '这一轮用的文本模型没声明能看图（设置 → 定义模型：把那个模型的类型标成「全模态」）'
  return {
    seen: wantedSources(settings).map((tool) => ({ tool, ok: false, errorCode: 'MODEL_NOT_VISION', error })),
    parts: [],
  }
}

/** With the one that a look would use. */
export async function listCameras(saved: string) {
  const video = await listVideoDevices()
  return { video, cameraDevice: pickDevice(video, saved || process.env['ZOLVAR_DESKTOP_CAMERA']) }
}
