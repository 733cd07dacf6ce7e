// The hosts that can't be had here: Wayland and macOS. X11 is driven for real in the gateway's test.
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { ComputerParams } from '../../../src/services/computer/call.ts'
import type { ScreenHost } from '../../../src/services/computer/remote/host-screen.ts'
import { buildInputCommand } from '../../../src/services/computer/remote/input-command.ts'
import { describeProbe, parseProbeOutput } from '../../../src/services/computer/remote/probe.ts'
import { createRemoteScreen } from '../../../src/services/computer/remote/remote-screen.ts'

/**
 * The CRLF line ends make the parser cope with them. POINT_W=144 is half the width of the
 * 288-pixel picture used in the last test, which gives a scale of 2.
 */
const MAC = 'OS=Darwin\r\nPOINT_W=144\r\nHAS_cliclick=1\r\nPROBE_OK=1'
/**
 * The final newline lets a test append one more tool. HAS_xdotool=1 does not count as a way to
 * give input here, because WAYLAND is set.
 */
const WAYLAND = 'OS=Linux\nDISPLAY=:0\nWAYLAND=wayland-0\nHAS_grim=1\nHAS_xdotool=1\n'

// Each row gets one step further than the one before it. Only the last can still capture the
// screen, through grim, so its lack of input is not fatal.
test.each([
  ['', 'REMOTE_SCREEN_PROBE_INCOMPLETE', true],
  ['OS=MINGW64_NT\nHAS_import=1', 'REMOTE_SCREEN_OS_UNSUPPORTED', true],
  ['OS=Linux', 'REMOTE_SCREEN_NO_DISPLAY', true],
  ['OS=Linux\nDISPLAY=:0', 'REMOTE_SCREEN_CAPTURE_UNAVAILABLE', true],
  [WAYLAND, 'REMOTE_SCREEN_INPUT_UNAVAILABLE', false],
])('what a host lacks: %j', (output, code, fatal) => {
  expect(describeProbe(parseProbeOutput(output))).toMatchObject({ code, fatal })
})

// Modifiers go down in the order given and come up in reverse. A click without a coordinate lands
// at the pointer, and typed text has its spaces and backslashes escaped.
test.each<[string, ComputerParams, string]>([
  [MAC, { action: 'key', key: 'Ctrl+Shift+T' }, "cliclick 'kd:ctrl' 'kd:shift' 'kp:T' 'ku:shift' 'ku:ctrl'"],
  [MAC, { action: 'double_click', modifiers: ['win'] }, "cliclick 'kd:cmd' c:. c:. 'ku:cmd'"],
  [MAC, { action: 'type', text: 'a b\\' }, String.raw`cliclick 't:a\ b\\'`],
  [
    `${WAYLAND}HAS_ydotool=1`,
    { action: 'right_click', coordinate: [1, 2] },
    'ydotool mousemove -a 1 2 && for i in $(seq 1); do ydotool click 0xC1; done',
  ],
])('the command line: %#', (output, params, line) => {
  expect(buildInputCommand(parseProbeOutput(output), params, ([x, y]) => ({ x: Number(x), y: Number(y) }))).toBe(line)
})

// One character that the tool cannot type makes the builder throw, so not even the leading 'a '
// gets a command line.
test('a Wayland host is not said to have typed what its tool leaves out', () => {
  const caps = parseProbeOutput(`${WAYLAND}HAS_ydotool=1`)
  expect(() => buildInputCommand(caps, { action: 'type', text: 'a 好' }, () => ({ x: 0, y: 0 }))).toThrow('没有输入')
})

test('a Retina screen is addressed in points, also from within a region', async () => {
  const png = await sharp({ create: { width: 288, height: 180, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  const commands: string[] = []
  const host: ScreenHost = {
    key: 'me@mac:22#s',
    withHands: (task) => task(),
    async exec(command) {
      commands.push(command)
      // Every command gets the probe's output with code 0, so the same answer serves the probe and
      // the captures after it.
      return { code: 0, stdout: MAC, stderr: '', truncated: false, settledBy: 'close' }
    },
    files: {
      readFile: async (path, encoding = '') => ({
        ...{ path, encoding, offset: 0, size: png.length, truncated: false },
        data: png.toString('base64'),
      }),
    },
  }
  const screen = createRemoteScreen()
  const visionBudget = { maxEdge: 1568, maxBase64Chars: 100_000 }
  await screen.action({ action: 'screenshot', visionBudget }, host)
  // The region is x, y, width and height in pixels of the full picture. Halved, it becomes
  // 10,5,20,15 in points.
  await screen.action({ action: 'screenshot', region: [20, 10, 40, 30], visionBudget }, host)
  // The coordinate belongs to the last picture, which shows the region. 144 of 288 pixels is half
  // of its 20 points, so x is 10 + 10 = 20, and y stays at the region's top, 5.
  await screen.action({ action: 'click', coordinate: [144, 0], visionBudget }, host)
  expect(commands).toContainEqual(expect.stringContaining("-x -R 10,5,20,15 '/tmp/.zolvar-screen-me_mac_22_s.png'"))
  expect(commands).toContain('cliclick c:20,5')
})
