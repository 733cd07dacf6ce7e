// One look through the paired phone's camera: a photo, or a sentence that tells the model that it saw nothing.
import { clampCount } from '../../foundation/base/clamp.ts'
import { codeOf, fieldsOf, textOf, trimmed, trimmedString } from '../../foundation/base/unknown-value.ts'
import { normalizeVisionImageMime } from '../../foundation/llm/outbound-images.ts'
import { cameraFailure, MAX_BASE64_CHARS, photoEdge } from './photo.ts'

export const CAMERA_CAPABILITY = 'camera'
const CAPTURE = 'camera.capture'

export interface PhoneRequestOptions {
  capability?: string
  timeoutMs?: number
}

/** Of the phone bridge, what a look needs. */
export interface PhoneLine {
  hasClient(capability: string): boolean
  request(method: string, params: object, options: PhoneRequestOptions): Promise<unknown>
}

export type CameraFacing = 'user' | 'environment'

/**
 * Shared by two paths: the check before a look, and a phone that is lost by the time the bridge is
 * asked.
 */
const NO_PHONE = cameraFailure(
  'CAMERA_NO_DEVICE',
  '手机端没有连上，所以看不到画面。请让用户用手机浏览器扫码打开手机页面（电脑窗口标题栏的「连接」）后再试；在此之前不要假设自己看到过任何画面。',
)

/**
 * Translates the bridge's error codes into finished answers. The codes may differ on the two
 * sides: the bridge's CAMERA_UNAVAILABLE, a camera that does not open, is answered as
 * CAMERA_NO_CAMERA. A Map finds nothing for a code such as 'constructor', where a plain object
 * would find an inherited member.
 */
const BRIDGE_ERROR_MAP = new Map(
  Object.entries({
    NO_CLIENT: NO_PHONE,
    TIMEOUT: cameraFailure(
      'CAMERA_TIMEOUT',
      '手机端在限定时间内没有回图（可能锁屏、切到后台或相机被别的应用占用）。可以再试一次；连续两次失败就改用文字向用户确认，不要反复空等。',
    ),
    CAMERA_DENIED: cameraFailure(
      'CAMERA_DENIED',
      '用户在手机上拒绝了相机权限（或系统里把这个权限关了），所以没有拍到。重试没有用：请让用户在手机浏览器的网站设置里（或系统设置里给浏览器）允许相机。',
    ),
    CAMERA_BUSY: cameraFailure(
      'CAMERA_BUSY',
      '手机上的相机正被占用（上一次拍摄还没收尾，或别的应用正在用相机）。等一会儿再拍一次；不要连着重试。',
    ),
    CAMERA_UNAVAILABLE: cameraFailure(
      'CAMERA_NO_CAMERA',
      '手机端打不开这颗摄像头（机型没有该朝向的相机，或被系统相机服务拒绝）。换一个 focus 再拍一次通常可以绕开前置/后置缺失。',
    ),
  }),
)

/**
 * Failures found on this side, before the request or in the phone's reply. Here CAMERA_UNAVAILABLE
 * means that there is no bridge at all, unlike the same code in the map above.
 */
const OWN_FAILURES = {
  CAMERA_UNAVAILABLE:
    '这台机器没有手机桥，无法调用手机摄像头。请改用其它方式（例如让用户描述，或用 computer 看屏幕）。',
  CAMERA_NO_BRIDGE:
    '手机连着，但浏览器只让加密的页面使用摄像头。手机上会弹出打开加密页面的提示（没看到就点一下麦克风按钮）：请让用户照着打开后再拍，或改用文字描述。',
  CAMERA_BUSY: '上一次拍照还没有回来，这次没有拍。等它返回后再决定要不要再看，不要并发连拍。',
  CAMERA_EMPTY: '手机端回了空图（相机可能刚被唤醒还没出帧）。再拍一次通常就好。',
  CAMERA_TOO_LARGE: '手机回传的这张图太大（超过单张上限），没有进入视觉通道。让用户把手机拿远一点或降低画质后重拍。',
  CAMERA_BAD_FORMAT: '手机回传的图片格式上游不支持（只接受 jpeg/png/webp），这张图不能给你看。',
}

const ownFailure = (code: keyof typeof OWN_FAILURES) => cameraFailure(code, OWN_FAILURES[code])

/**
 * A code that the map does not know becomes CAMERA_FAILED with the bridge's own message, or with a
 * stock phrase when that is empty.
 */
function describeBridgeError(error: unknown) {
  const reason = textOf(fieldsOf(error).message) || '未知原因'
  return (
    BRIDGE_ERROR_MAP.get(codeOf(error)) ??
    cameraFailure('CAMERA_FAILED', `手机端拍照失败：${reason}。可以重试一次，或改用文字向用户确认。`)
  )
}

/**
 * The whole word must match, in upper or lower case: 'Selfie' asks for the front camera, while
 * 'front door' and a missing focus ask for the rear one.
 */
const facingForFocus = (focus: unknown): CameraFacing =>
  /^(face|selfie|front)$/i.test(trimmed(focus)) ? 'user' : 'environment'

const pixelsOf = (value: unknown) => clampCount(textOf(value), 0, Number.MAX_SAFE_INTEGER, 0)

/**
 * The reply comes from another device as unknown data, so its fields are read one by one and
 * nothing else of it is passed on.
 */
function normalizeCapture(data: unknown) {
  const photo = fieldsOf(data)
  const base64 = trimmedString(photo.base64)
  if (!base64) return ownFailure('CAMERA_EMPTY')
  if (base64.length > MAX_BASE64_CHARS) return ownFailure('CAMERA_TOO_LARGE')
  // A reply that names no type is taken for JPEG; a type that is named but not supported is
  // refused.
  const mime = normalizeVisionImageMime(photo.mime || 'image/jpeg')
  if (!mime) return ownFailure('CAMERA_BAD_FORMAT')
  // The side that the phone reports, which is not compared with the one asked for. In the note,
  // anything but 'user' reads as the rear camera.
  const facing = textOf(photo.facing)
  return {
    ok: true as const,
    base64,
    mime,
    width: pixelsOf(photo.width),
    height: pixelsOf(photo.height),
    facing,
    capturedAt: Number(textOf(photo.capturedAt)) || Date.now(),
    note: `已让手机${facing === 'user' ? '前置' : '后置'}摄像头拍了一张（拍摄瞬间手机上会显示提示，不做常开预览）。`,
  }
}

/** The bridge may start later than its users, so it is looked up at each look. */
export function createPhoneCameraSource({ getBridge }: { getBridge?: () => PhoneLine | null | undefined }) {
  let inFlight = false

  /** Never rejects. A second look is refused, not queued. */
  async function capture({ focus, maxEdge, timeoutMs }: { focus?: unknown; maxEdge?: number; timeoutMs?: number }) {
    const bridge = getBridge?.()
    if (!bridge) return ownFailure('CAMERA_UNAVAILABLE')
    // Asked before the camera capability, so that a missing phone and a connected phone without a
    // usable camera get different advice.
    if (!bridge.hasClient('')) return NO_PHONE
    if (!bridge.hasClient(CAMERA_CAPABILITY)) {
      // Not awaited, and its rejection is swallowed: the answer below does not depend on it. It is
      // sent before the flag is set, so it does not make the next look busy.
      bridge.request(CAPTURE, {}, {}).catch(() => {}) // the phone then offers its user the page that has one
      return ownFailure('CAMERA_NO_BRIDGE')
    }
    if (inFlight) return ownFailure('CAMERA_BUSY')
    // Set with no await since the check, so that two calls cannot both send a request. The
    // `finally` clears it after a failure too.
    inFlight = true
    try {
      // Without a usable `maxEdge` the phone is asked for 1280; other values are held between 320
      // and 2048.
      const wanted = { facing: facingForFocus(focus), maxEdge: photoEdge(maxEdge) }
      const options = { capability: CAMERA_CAPABILITY, timeoutMs }
      // Awaited inside the `try`, so that a rejection of the bridge becomes an answer and the flag
      // stays set until the reply is there.
      return normalizeCapture(await bridge.request(CAPTURE, wanted, options))
    } catch (error) {
      return describeBridgeError(error)
    } finally {
      inFlight = false
    }
  }

  return { capture }
}
