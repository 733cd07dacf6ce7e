// There is no camera here: a script plays Windows's device list, and hands the rest to the real ffmpeg with a test picture.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { createDesktopCameraSource } from '../../../src/services/cameras/desktop-camera.ts'
import { resolveFfmpegPath } from '../../../src/services/cameras/ffmpeg.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * printf repeats its format for each pair of arguments, giving four device lines on stderr. The
 * listing case must come first; other calls have dshow swapped for lavfi, and only the OBSBOT name
 * becomes a test picture.
 */
const SCRIPT = `#!/bin/bash
case "$*" in
  *-list_devices*) printf '[dshow] "%s" (%s)\\r\\n' 'OBS Virtual Camera' video Mic audio 'OBSBOT Tiny' video Asleep video >&2;;
  *video=Asleep*) sleep 100;;
  *) set -- "\${@/dshow/lavfi}"; exec ffmpeg "\${@/video=OBSBOT Tiny/testsrc=size=1920x1080}";;
esac`

function openSource() {
  const script = join(tempDir(), 'ffmpeg')
  writeFileSync(script, SCRIPT, { mode: 0o755 })
  return createDesktopCameraSource({ platform: 'win32', env: { ZOLVAR_FFMPEG: script } })
}

// The virtual camera is listed first and Mic is audio, yet the look without a name takes OBSBOT
// Tiny. Its 1920x1080 picture shrinks by 1024/1920, so the height is 576.
test.skipIf(!resolveFfmpegPath())('one frame of the first real camera, one look at a time', async () => {
  const source = openSource()
  const [shot, second] = await Promise.all([source.capture({ maxEdge: 1024, timeoutMs: 50_000 }), source.capture()])
  expect(second).toMatchObject({ errorCode: 'DESKTOP_CAMERA_BUSY' })
  expect(shot).toMatchObject({ ok: true, device: 'OBSBOT Tiny', width: 1024, height: 576 })
  expect(await sharp(Buffer.from(shot.ok ? shot.base64 : '', 'base64')).metadata()).toMatchObject({ format: 'jpeg' })

  // Part of a name is enough to choose a device. This name reaches lavfi unchanged, where it is no
  // valid source, so ffmpeg itself fails.
  expect(await source.capture({ device: 'Virtual', timeoutMs: 50_000 })).toMatchObject({
    errorCode: 'DESKTOP_CAMERA_FAILED',
    error: expect.stringContaining('OBS Virtual Camera'),
  })
  expect(await source.capture({ device: 'Asleep', timeoutMs: 1 })).toMatchObject({
    errorCode: 'DESKTOP_CAMERA_TIMEOUT',
  })
})

// An ffmpeg path that leads nowhere is an error, with no search for another one. /bin/true
// succeeds but prints nothing, which counts as an empty device list.
test.each([
  [{ platform: 'aix' }, 'DESKTOP_CAMERA_UNSUPPORTED'],
  [{ env: { ZOLVAR_FFMPEG: '/nowhere' } }, 'DESKTOP_CAMERA_NO_FFMPEG'],
  [{ platform: 'darwin', env: { ZOLVAR_FFMPEG: '/bin/true' } }, 'DESKTOP_CAMERA_NO_DEVICE'],
] as const)('no picture: %j', async (deps, errorCode) => {
  expect(await createDesktopCameraSource(deps).capture()).toMatchObject({ ok: false, errorCode, retryable: false })
})
