// One frame of a camera of this computer, straight from ffmpeg into memory. The permission is its callers' business.
import { resolveFfmpegPath, runFfmpeg } from './ffmpeg.ts'
import { cameraFailure, MAX_BASE64_CHARS, photoEdge } from './photo.ts'
import { BACKENDS, type CameraBackend, listVideoDevices, pickDevice } from './video-devices.ts'

/** On the quantiser's scale: lower is finer. */
const JPEG_QUALITY = 3

/**
 * The keys are the error codes of the answers, and the texts tell the model what to do next. The
 * type of `failure` admits no code without a text here.
 */
const FAILURES = {
  DESKTOP_CAMERA_NO_FFMPEG:
    '这台机器上没有找到 ffmpeg，所以打不开本机摄像头。请让用户装 ffmpeg（或把路径写进环境变量 ZOLVAR_FFMPEG）；在此之前不要假设自己看到过画面。',
  DESKTOP_CAMERA_BUSY: '上一次取画面还没结束，这次没有拍。等它返回后再决定要不要再看，不要并发连拍。',
  DESKTOP_CAMERA_NO_DEVICE:
    '这台机器上没找到可用的摄像头（可能是没插、被禁用，或驱动没装）。可以改用手机摄像头（camera_look）或 computer 看屏幕。',
  DESKTOP_CAMERA_TIMEOUT:
    '摄像头在限定时间内没有出图（可能被别的程序占用，或设备睡着了）。可以再试一次；连续两次失败就改用文字问用户。',
  DESKTOP_CAMERA_TOO_LARGE: '这张图太大（超过单张上限），没有进入视觉通道。让用户调低分辨率后再拍。',
}

const failure = (code: keyof typeof FAILURES) => cameraFailure(code, FAILURES[code])

/**
 * A `timeoutMs` that is missing or 0 becomes 15 seconds in runFfmpeg, and one below a second is
 * raised to a second.
 */
interface CaptureOptions {
  device?: string
  maxEdge?: number
  timeoutMs?: number
}

/** From the frame header; zeros when there is none. */
function jpegSize(bytes: Buffer) {
  const isJpeg = bytes.length >= 4 && bytes.readUInt16BE(0) === 0xffd8
  // Walks from segment to segment, starting after the two bytes of the start marker. The bound
  // keeps the reads of height and width, up to `at + 8`, inside the buffer, so a truncated picture
  // ends in zeros and does not throw.
  for (let at = 2; isJpeg && at + 9 < bytes.length; ) {
    const marker = bytes.readUInt16BE(at)
    // In these frame headers the height comes five bytes after the marker's start and the width
    // seven.
    if (marker >= 0xffc0 && marker <= 0xffc3)
      return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) }
    // A segment's length counts its own two bytes but not the marker: one of length 16 at offset 2
    // leads to offset 20. Where no marker stands, the walk moves on by a single byte.
    at += marker < 0xff00 ? 1 : 2 + bytes.readUInt16BE(at + 2)
  }
  return { width: 0, height: 0 }
}

/**
 * The filter limits the width, never enlarges, and keeps the proportions with an even height:
 * 1920x1080 with an edge of 1280 becomes 1280x720. The quotes keep the comma inside `min` from
 * ending the filter.
 */
const captureArgs = ({ inputFormat, inputPrefix }: CameraBackend, device: string, edge: number) => [
  ...['-hide_banner', '-loglevel', 'error', '-nostdin'],
  ...['-f', inputFormat, '-i', inputPrefix + device],
  ...['-frames:v', '1', '-vf', `scale='min(${edge},iw)':-2`, '-q:v', String(JPEG_QUALITY)],
  ...['-f', 'image2pipe', '-vcodec', 'mjpeg', '-'],
]

/**
 * Quotes the last three lines of what ffmpeg reported. When it reported nothing, the brackets are
 * left out as well.
 */
function noPicture(stderr: string) {
  const tail = stderr.trim().split(/\r?\n/).slice(-3).join(' ')
  const error = `ffmpeg 没有取到画面${tail && `（${tail}）`}。确认摄像头没被别的程序独占后再试一次。`
  return cameraFailure('DESKTOP_CAMERA_FAILED', error)
}

export function createDesktopCameraSource({ platform = process.platform, env = process.env } = {}) {
  // Belongs to this source: two sources made separately do not hold each other back.
  let inFlight = false

  async function grab(backend: CameraBackend, ffmpegPath: string, options: CaptureOptions) {
    const devices = await listVideoDevices({ platform, ffmpegPath })
    // An empty device name counts as none given, and the environment's choice is then used.
    const device = pickDevice(devices, options.device || env.ZOLVAR_DESKTOP_CAMERA, platform)
    if (!device) return failure('DESKTOP_CAMERA_NO_DEVICE')
    const args = captureArgs(backend, device, photoEdge(options.maxEdge))
    const { stdout, stderr, timedOut } = await runFfmpeg(ffmpegPath, args, options)
    // Comes before the look at the output, because a run that was killed may have left part of a
    // picture.
    if (timedOut) return failure('DESKTOP_CAMERA_TIMEOUT')
    if (!stdout.length) return noPicture(stderr)
    const base64 = stdout.toString('base64')
    // The limit is in base64 characters, four for three bytes: a picture of 3,000,000 bytes counts
    // as 4,000,000.
    if (base64.length > MAX_BASE64_CHARS) return failure('DESKTOP_CAMERA_TOO_LARGE')
    return {
      ok: true as const,
      base64,
      mime: 'image/jpeg',
      ...jpegSize(stdout),
      device,
      capturedAt: Date.now(),
      note: `已用本机摄像头「${device}」抓了一张（一次性取帧，不做常开预览）。`,
    }
  }

  /** Never rejects. A second look is refused, not queued. */
  async function capture(options: CaptureOptions = {}) {
    const backend = BACKENDS[platform]
    if (!backend)
      return cameraFailure(
        'DESKTOP_CAMERA_UNSUPPORTED',
        `这个平台（${platform}）还没有接入本机摄像头。请改用手机摄像头（camera_look）或 computer 看屏幕。`,
      )
    const ffmpegPath = resolveFfmpegPath(env)
    if (!ffmpegPath) return failure('DESKTOP_CAMERA_NO_FFMPEG')
    if (inFlight) return failure('DESKTOP_CAMERA_BUSY')
    // Nothing is awaited between the check and this line, so two calls cannot both get past it.
    inFlight = true
    try {
      // The await matters: without it the flag would be cleared while ffmpeg still holds the
      // camera.
      return await grab(backend, ffmpegPath, options)
    } finally {
      inFlight = false
    }
  }

  return { capture }
}
