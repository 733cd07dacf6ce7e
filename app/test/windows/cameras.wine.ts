// COM and batch files for the cameras. Run by `npm run test:windows`.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { runFfmpeg } from '../../src/services/cameras/ffmpeg.ts'
import { createDesktopCameraPtz } from '../../src/services/cameras/ptz/camera-ptz.ts'
import { createWin32Transport } from '../../src/services/cameras/ptz/directshow.ts'
import { guid } from '../../src/services/shell/windows/com.ts'

/** There is no camera here, but ordinary filters are named and opened in the same way. */
const FILTER_CATEGORY = guid('083863F1-70DE-11d0-BD40-00A0C911CE86')

test('without a camera the head says so', async () => {
  const answer = await createDesktopCameraPtz().status({})
  // An answer that is ok would make the expression false, so one comparison checks both the
  // refusal and its code.
  assert.equal(!answer.ok && answer.errorCode, 'DESKTOP_CAMERA_PTZ_NO_DEVICE')
})

test('devices are listed by name and opened; one without the control has no motors', async () => {
  const transport = createWin32Transport(FILTER_CATEGORY)
  assert.match((await transport.listDevices()).all.join(), /Null Renderer/)
  // Part of the name is enough to find the filter. NO_PTZ means that it was found but lacks the
  // control, while NO_DEVICE below means that no name matched.
  await assert.rejects(transport.open('Null Rend'), { code: 'NO_PTZ' })
  await assert.rejects(transport.open('nothing'), { code: 'NO_DEVICE' })
})

test("a device's name passes a batch file unchanged", async () => {
  const [script, wrapper] = [join(tmpdir(), 'print.cjs'), join(tmpdir(), 'my ffmpeg.cmd')]
  writeFileSync(script, 'console.log(JSON.stringify(process.argv.slice(2)))')
  // The batch file hands all its arguments to Node, whose script prints them as JSON. Its own name
  // has a blank, so the program's path needs quoting too.
  writeFileSync(wrapper, `@"${process.execPath}" "${script}" %*\r\n`)
  // Unquoted, the blanks would split these arguments and the & would end the command in cmd.exe.
  const args = ['video=Cam (front) & more', "scale='min(640,iw)':-2"]
  const { stdout, stderr } = await runFfmpeg(wrapper, args, { timeoutMs: 60_000 })
  assert.equal(stdout.toString().trim(), JSON.stringify(args), stderr)
})
