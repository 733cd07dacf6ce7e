// Puts the heartbeat together, and gives the rest of the program its switches and its status.
import { existsSync } from 'node:fs'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import { createAliveRuntime } from './runtime.ts'
import { listAudioDevices, resolveMicDevice } from './senses/audio-devices.ts'
import { ensureWorkspace, readNote } from './senses/drawer.ts'
import { listCameras } from './senses/eyes.ts'
import { describeVoiceCapability } from './senses/voice.ts'
import { type AliveSettings, aliveLimits, readSettings, SENSES, WAKE_POWERS, writeSettings } from './settings.ts'
import { type AliveHost, modelFacts, wakeRootOf } from './wake/host.ts'
import { runWakeTurn } from './wake/turn-runner.ts'

export type AliveControls = ReturnType<typeof bootAliveRuntime>
export type AliveStatus = ReturnType<AliveControls['status']>
export type AliveDevices = Awaited<ReturnType<AliveControls['listDevices']>>
export type AliveOption = Exclude<keyof AliveSettings, 'enabled' | 'sessionId' | 'senses'>

const onOff = (on: boolean) => (on ? '开' : '关')

const OPTION_LOG_LINES: Record<AliveOption, (saved: AliveSettings, root: string) => string> = {
  voiceSpontaneous: (saved) => `主动出声/收音：${saved.voiceSpontaneous ? '允许' : '不允许'}`,
  micDevice: (saved) => `micDevice：${saved.micDevice || '(默认)'}`,
  cameraDevice: (saved) => `cameraDevice：${saved.cameraDevice || '(默认)'}`,
  wakeLookCamera: (saved) => `wakeLookCamera：${onOff(saved.wakeLookCamera)}`,
  wakeLookScreen: (saved) => `wakeLookScreen：${onOff(saved.wakeLookScreen)}`,
  setup: ({ setup }) => `设定：${setup ? `${setup.length} 字` : '(清空)'}`,
  modelRoute: (saved) => `唤醒轮模型：${saved.modelRoute || '(跟随默认)'}`,
  wakePower: (saved) => `唤醒轮权力：${saved.wakePower}`,
  wakeWorkspace: (saved, root) => `唤醒轮工作区：${saved.wakeWorkspace || '(自身抽屉)'} → ${root}`,
}

/** Starts nothing. A switch or an option that it refuses is an error. */
export function bootAliveRuntime(host: AliveHost) {
  const { userData, gateway, log } = host
  const runtime = createAliveRuntime({ ...host, turnRunner: (wake) => runWakeTurn(host, wake) })

  function status() {
    const settings = readSettings(userData)
    const models = loadModelSettings(userData)
    const { camera, desktopCamera, osControl } = gateway.getPermissions()
    const root = wakeRootOf(userData, settings)
    const desktopCameraPermission = desktopCamera === true
    return {
      ...runtime.status(),
      ...settings,
      ...modelFacts(models, settings.modelRoute),
      setupMaxChars: aliveLimits(userData).aliveSetupMaxChars,
      wakeRoot: root,
      /** So that the page can say why a switch that is on has no effect. */
      capabilities: {
        voice: describeVoiceCapability(models, settings.micDevice),
        look: { desktopCameraPermission, osControlPermission: osControl === true },
        power: { level: settings.wakePower, root, rootExists: existsSync(root), customRoot: !!settings.wakeWorkspace },
        eyes: { cameraPermission: camera === true, desktopCameraPermission },
      },
    }
  }

  function setEnabled(on: unknown) {
    const { enabled } = writeSettings(userData, { enabled: on })
    if (enabled) {
      ensureWorkspace(userData)
      runtime.start()
    } else void runtime.stop()
    log(`[alive] 总开关：${onOff(enabled)}`)
    return { enabled, running: runtime.isRunning() }
  }

  function setSense(name: string, on: unknown) {
    const sense = SENSES.find((known) => known === name)
    if (!sense) throw new Error(`未知感官：${name || '(空)'}`)
    const { senses } = writeSettings(userData, { senses: { ...readSettings(userData).senses, [sense]: on === true } })
    if (!senses.voice) runtime.hush()
    log(`[alive] 感官 ${sense}：${onOff(senses[sense])}`)
    return { senses }
  }

  function setOption(name: AliveOption, value: unknown) {
    if (!Object.hasOwn(OPTION_LOG_LINES, name)) throw new Error(`未知选项：${name || '(空)'}`)
    if (name === 'wakePower' && !WAKE_POWERS.some((power) => power === trimmed(value)))
      throw new Error(`wakePower 只能是 ${WAKE_POWERS.join(' / ')}`)
    const saved = writeSettings(userData, { [name]: value })
    if (!saved.voiceSpontaneous) runtime.hush()
    log(`[alive] ${OPTION_LOG_LINES[name](saved, wakeRootOf(userData, saved))}`)
  }

  /** May start ffmpeg, so only when the user asks. The two devices are those that would be used. */
  async function listDevices() {
    const { micDevice, cameraDevice } = readSettings(userData)
    const [audio, cameras] = await Promise.all([listAudioDevices(), listCameras(cameraDevice)])
    return { audio, micDevice: resolveMicDevice(micDevice), ...cameras }
  }

  return { runtime, status, setEnabled, setSense, setOption, listDevices, note: () => readNote(userData) }
}
