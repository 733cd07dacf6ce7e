/*
 * Drives the pan and tilt code without a camera: on Linux through a shell script found on PATH as
 * v4l2-ctl, for DirectShow through a hand-made COM object. The script keeps its position in a
 * state file beside itself, so the moves within one test build on each other and cannot be
 * reordered. The tool test enters through the agent's handler instead and checks how arguments are
 * read.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createMainToolHandlers } from '../../../src/agent/main-tools/registry.ts'
import { createDesktopCameraPtz } from '../../../src/services/cameras/ptz/camera-ptz.ts'
import { cameraControlSession } from '../../../src/services/cameras/ptz/directshow.ts'
import { createLinuxTransport } from '../../../src/services/cameras/ptz/v4l2.ts'
import type { ComObject } from '../../../src/services/shell/windows/com.ts'
import { idleGateway, toolServices } from '../../fixtures/agent/turn-services.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const SETTLE = { settleTimeoutMs: 30_000, pollMs: 30 }

/** A head that pans at once, whose tilt is stuck, and that is unplugged by a turn to 99°. */
const V4L2_CTL = `#!/bin/bash
cd "$(dirname "$0")"; pan_absolute=234000; [ -e state ] && . ./state
[ "$2" = /dev/video1 ] || exit 0
[ $pan_absolute = 356400 ] && { echo unplugged >&2; exit 1; }
[ "$3" = --set-ctrl ] && { echo "\${4//,/;}" >> state; exit; }
echo "   pan_absolute 0x009a0908 (int)    : min=-468000 max=468000 step=3600 default=0 value=$pan_absolute"
echo "  tilt_absolute 0x009a0909 (int)    : min=-324000 max=324000 step=3600 default=0 value=0"
echo "  zoom_absolute 0x009a090d (int)    : min=0 max=100 step=1 default=0 value=0"`

/**
 * The script counts 3600 to a degree: 234000 is 65° and 468000 is 130°. A write is appended to the
 * state file with commas turned into semicolons, so the next run can source it. Tilt prints as 0
 * whatever was written, and a node other than /dev/video1 prints nothing.
 */
function linuxHead(nodes = ['/dev/video0', '/dev/video1']) {
  const bin = tempDir()
  writeFileSync(join(bin, 'v4l2-ctl'), V4L2_CTL, { mode: 0o755 })
  // The new folder goes in front, so this script is found first, and with no state file yet the
  // head starts at 65°.
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`)
  return createDesktopCameraPtz(
    'linux',
    createLinuxTransport(async () => nodes),
  )
}

test('a move reports what was read back, and nothing when that fails', async () => {
  const head = linuxHead()
  // Both calls start together, so the second meets the first still at work. The first asks for
  // video0, which lists no controls, and is answered by /dev/video1.
  const [status, meanwhile] = await Promise.all([head.status({ device: 'video0' }), head.status({})])
  expect(status).toMatchObject({ device: '/dev/video1', position: { pan: 65 }, supports: { pan: true, zoom: false } })
  expect(meanwhile).toMatchObject({ errorCode: 'DESKTOP_CAMERA_PTZ_BUSY', retryable: true })
  expect(await head.apply({ ...SETTLE, panDelta: -35 })).toMatchObject({
    reached: true,
    note: expect.stringContaining('/dev/video1：下达 pan 30；读回 pan 30，tilt 0（下达前 水平 65°，俯仰 0°）。已停稳'),
  })
  // The target comes from pan 130.5, held to 130, and not from 30 + 1 = 31. Tilt still reads 0
  // after the wish for -20, hence a miss of 20 although the head has settled.
  expect(await head.apply({ ...SETTLE, pan: 130.5, panDelta: 1, tilt: '-20' })).toMatchObject({
    ...{ target: { pan: 130, tilt: -20 }, after: { pan: 130, tilt: 0 } },
    ...{ settled: true, reached: false, miss: 20 },
  })
  // 130 - 31 = 99, which is 356400 to the script. The write itself succeeds; the next run sources
  // that value and exits with an error, so no position may be reported.
  expect(await head.apply({ ...SETTLE, panDelta: -31 })).toMatchObject({
    error: '云台动作失败：unplugged',
    retryable: false,
  })
})

test.each([
  [{ pan: '' }, '这次没有给要转到哪里'],
  [{ tiltDelta: 'up' }, 'tilt 不是数字。'],
  [{ zoom: 2 }, '不支持 zoom 控制（支持的：pan / tilt）'],
  [{ pan: 200 }, 'pan 只能到 -130..130（单位：度），这次要的是 200。'],
])('refused: %j', async (wish, error) => {
  expect(await linuxHead().apply({ ...SETTLE, ...wish })).toMatchObject({ error: expect.stringContaining(error) })
})

test('the tool reads its action, and a camera without motors is named', async () => {
  const { desktop_camera_ptz: turn } = createMainToolHandlers(toolServices(idleGateway()))
  expect(await turn?.({ action: 'rotate' }, {})).toMatchObject({ errorCode: 'INVALID_ARG' })
  // The complaint about tilt shows that ' Step ' was accepted despite its spaces and capital.
  expect(await turn?.({ action: ' Step ', pan: 1, tilt_delta: 'x' }, {})).toMatchObject({ error: 'tilt 不是数字。' })
  expect(await linuxHead(['/dev/video0']).status({})).toMatchObject({ errorCode: 'DESKTOP_CAMERA_PTZ_NO_PTZ' })
})

test('DirectShow: an axis that fails is absent, and a write stops at the first refusal', async () => {
  const written: unknown[] = []
  const control: ComObject = {
    call(slot, property, ...rest) {
      // Only property 0 answers. Returning before the push below also keeps refused writes out of
      // the record.
      if (property !== 0) return 0x8007001f
      if (slot === 4) written.push(...rest)
      const values = slot === 3 ? [-130, 130, 1, 0, 2] : [20, 2]
      // Results go back through one-element arrays, filled by position: for slot 3 the third cell
      // gets 1, which is read as the step.
      for (const [at, cell] of rest.entries()) if (cell instanceof Int32Array) cell[0] = values[at]!
      return 0
    },
    [Symbol.dispose]() {},
  }
  const session = cameraControlSession(control, control)
  const ranges = { pan: { min: -130, max: 130, step: 1, default: 0 } }
  expect(await session.readAll()).toEqual({ position: { pan: 20 }, ranges })
  // Pan goes first, rounded from 29.5 to 30, and stays written even though the refused tilt makes
  // the whole call reject.
  await expect(session.write({ pan: 29.5, tilt: 1 })).rejects.toThrow('设备当前不响应')
  expect(written).toEqual([30, 2])
})
