// Turns a camera on Linux through v4l2-ctl. Zoom is left out: its unit differs from driver to driver.
import { runFfmpeg } from '../ffmpeg.ts'
import { listVideoDevices } from '../video-devices.ts'
import { axisEntries, type PtzSnapshot, type PtzTransport } from './transport.ts'

const ARCSEC_PER_DEG = 3600
const COMMAND_TIMEOUT_MS = 5000
const CONTROL_LINE = /^[ \t]*(pan|tilt)_absolute\s+0x[\da-f]+\s+\(int\)\s*:(.*)/gim

async function v4l2Ctl(node: string, ...args: string[]): Promise<string> {
  const { code, stdout, stderr } = await runFfmpeg('v4l2-ctl', ['-d', node, ...args], { timeoutMs: COMMAND_TIMEOUT_MS })
  if (code !== 0) throw new Error(stderr.trim() || `v4l2-ctl 退出码 ${code}`)
  return stdout.toString()
}

function parseV4l2Ctrls(text: string): PtzSnapshot {
  const snapshot: PtzSnapshot = { position: {}, ranges: {} }
  for (const [, name = '', rest = ''] of text.matchAll(CONTROL_LINE)) {
    const fields = new Map(rest.matchAll(/(?<=^|\s)(\w+)=(-?\d+)(?=\s|$)/g).map(([, key, value]) => [key, value]))
    if (!(Number(fields.get('max')) > Number(fields.get('min')))) continue
    const degrees = (key: string) => Math.round(Number(fields.get(key) ?? 0) / ARCSEC_PER_DEG)
    const axis = name.toLowerCase() === 'pan' ? 'pan' : 'tilt'
    snapshot.position[axis] = degrees('value')
    snapshot.ranges[axis] = {
      min: degrees('min'),
      max: degrees('max'),
      step: degrees('step') || 1,
      default: degrees('default'),
    }
  }
  return snapshot
}

const readControls = async (node: string) => parseV4l2Ctrls(await v4l2Ctl(node, '--list-ctrls'))

export function createLinuxTransport(listNodes: () => Promise<string[]> = listVideoDevices): PtzTransport {
  return {
    label: 'v4l2-ctl',

    /** A camera often has a second node for metadata, without the controls. */
    async listDevices() {
      const all = await listNodes()
      const ptz: string[] = []
      for (const node of all) if ((await readControls(node).catch(() => null))?.ranges.pan) ptz.push(node)
      return { all, ptz }
    },

    open: async (node) => ({
      readAll: () => readControls(node),
      async write(values) {
        const settings = axisEntries(values).map(([axis, to]) => `${axis}_absolute=${Math.round(to * ARCSEC_PER_DEG)}`)
        await v4l2Ctl(node, '--set-ctrl', settings.join(','))
      },
      [Symbol.dispose]() {},
    }),
  }
}
