// Takes the one photo that the agent asks for: through the phone app, or with the browser's camera.

import type { Outcome } from '../../../entrances/mobile/protocol.ts'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../../foundation/base/random-suffix.ts'
import { fieldsOf, messageOf, textOf, trimmedString } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { CAMERA_CAPABILITY, type CameraFacing } from '../../../services/cameras/phone-camera.ts'
import { photoEdge } from '../../../services/cameras/photo.ts'
import { showToast } from '../frame/toast.ts'
import { t } from '../language.ts'
import { phoneApp } from './phone-app.ts'
import { offerSecurePage } from './secure-page.ts'

/** Shorter than the computer's own wait. */
const CAMERA_CAPTURE_TIMEOUT_MS = 18_000
/**
 * Both ways to capture hand this to withTimeout. Its code and message are the fields that
 * answerRequest reads from a failure.
 */
const TOO_LATE = { code: 'TIMEOUT', message: 'TIMEOUT' }
/**
 * Waited between the start of playback and the drawing of the frame. It counts against the time
 * limit.
 */
const SETTLE_MS = 280
const JPEG_QUALITY = 0.72

/** The browser's refusals, in the words of the app: the agent is told by them whether another try can help. */
const BROWSER_REFUSALS: Record<string, string> = {
  NotAllowedError: 'CAMERA_DENIED',
  NotReadableError: 'CAMERA_BUSY',
  NotFoundError: 'CAMERA_UNAVAILABLE',
}

interface Photo {
  base64: string
  width: number
  height: number
}

/**
 * Photos asked of the phone app, by request id. An entry lasts only as long as captureViaNative
 * waits for it.
 */
const waiters = new Map<string, PromiseWithResolvers<Photo>>()

async function captureViaNative(facing: CameraFacing, edge: number): Promise<Photo> {
  const id = `cam-${Date.now()}-${randomSuffix()}`
  const photo = Promise.withResolvers<Photo>()
  // Must come before the app is called: an answer given during that call would otherwise find no
  // waiter.
  waiters.set(id, photo)
  try {
    phoneApp().capturePhoto?.(id, facing, edge)
    return await withTimeout(photo.promise, CAMERA_CAPTURE_TIMEOUT_MS, TOO_LATE)
  } finally {
    // After this a late answer finds no waiter, and takeNativeResult drops it.
    waiters.delete(id)
  }
}

/**
 * The values come from outside the page's types, so each is converted here. A size that is no
 * number becomes 0, and a failure without a code becomes CAMERA_FAILED.
 */
function takeNativeResult(...[id, ok, base64, width, height, errorCode]: unknown[]) {
  const waiter = waiters.get(textOf(id))
  const code = textOf(errorCode) || 'CAMERA_FAILED'
  if (ok) waiter?.resolve({ base64: textOf(base64), width: Number(width) || 0, height: Number(height) || 0 })
  else waiter?.reject(codedError(code, code))
}

function encodeFrame(video: HTMLVideoElement, edge: number): Photo {
  const { videoWidth, videoHeight } = video
  // Without a frame both sides are 0, and the lines below would turn that into a black 1×1 picture
  // instead of a failure.
  if (!videoWidth || !videoHeight) throw new Error('相机没有出帧')
  // Fits the longer side into the edge and never enlarges. With an edge of 1600, 4000×3000 is
  // scaled by 0.4 to 1600×1200, while 640×480 stays as it is. The lower bound of 1 keeps a very
  // thin side from being rounded to 0.
  const scaled = (side: number) => Math.max(1, Math.round(side * Math.min(1, edge / Math.max(videoWidth, videoHeight))))
  const size = { width: scaled(videoWidth), height: scaled(videoHeight) }
  const canvas = Object.assign(document.createElement('canvas'), size)
  canvas.getContext('2d')?.drawImage(video, 0, 0, size.width, size.height)
  // A data URL has its base64 after the comma. A canvas that can't be encoded gives "data:,",
  // whose second part is empty.
  const [, base64] = canvas.toDataURL('image/jpeg', JPEG_QUALITY).split(',')
  if (!base64) throw new Error('编码失败')
  return { base64, ...size }
}

async function photograph(srcObject: MediaStream, edge: number): Promise<Photo> {
  const video = Object.assign(document.createElement('video'), { muted: true, playsInline: true, srcObject })
  await video.play()
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS))
  return encodeFrame(video, edge)
}

/** One that is allowed too late, or gives no picture because another app has it, must not stay on. */
async function captureViaGetUserMedia(facingMode: CameraFacing, edge: number): Promise<Photo> {
  // The clock starts before the browser asks for permission, so the user's thinking time is part
  // of the limit: an answer after 5 s leaves 13 s for the picture. If nothing is left, 1 ms is
  // still passed on.
  const endsAt = performance.now() + CAMERA_CAPTURE_TIMEOUT_MS
  // "ideal" is only a wish, and the stream may be larger. encodeFrame is what keeps to the edge.
  const wanted = { facingMode, width: { ideal: edge }, height: { ideal: edge } }
  const stream = await navigator.mediaDevices.getUserMedia({ video: wanted, audio: false })
  try {
    return await withTimeout(photograph(stream, edge), Math.max(1, endsAt - performance.now()), TOO_LATE)
  } finally {
    for (const track of stream.getTracks()) track.stop()
  }
}

/** Browsers offer no camera to a page that is neither local nor encrypted. */
function wayToCapture() {
  if (phoneApp().capturePhoto) return captureViaNative
  return isSecureContext && 'mediaDevices' in navigator ? captureViaGetUserMedia : null
}

/**
 * Worked out anew at each login, since connect sends it with the token.
 */
export const capabilities = () => (wayToCapture() ? [CAMERA_CAPABILITY] : [])

const refusal = (code: string, message: string): Outcome => ({ ok: false, error: { code, message } })

/** Never rejects: every request gets its response. */
export async function answerRequest(method: string, params: object): Promise<Outcome> {
  if (method !== 'camera.capture') return refusal('UNKNOWN_METHOD', `未知方法: ${method}`)
  const capture = wayToCapture()
  if (!capture) {
    if (!isSecureContext) offerSecurePage()
    return refusal('CAMERA_NO_BRIDGE', t('camera_unsupported'))
  }
  const asked = fieldsOf(params)
  // Anything but "user", a missing value too, means the camera on the back.
  const facing = asked.facing === 'user' ? 'user' : 'environment'
  showToast(t('camera_capturing'))
  try {
    const photo = await capture(facing, photoEdge(asked.maxEdge))
    return { ok: true, data: { ...photo, mime: 'image/jpeg', facing, capturedAt: Date.now() } }
  } catch (error) {
    const { name, code } = fieldsOf(error)
    // The browser's error name decides first: NotReadableError becomes CAMERA_BUSY. A name that
    // isn't in the table falls through to the error's own code, which is how the app's codes reach
    // the agent.
    const known = BROWSER_REFUSALS[textOf(name)] ?? trimmedString(code)
    return refusal(known || 'CAMERA_FAILED', messageOf(error) || '拍摄失败')
  }
}

export function initCamera() {
  Object.assign(window, { __zolvarCameraResult: takeNativeResult })
}
