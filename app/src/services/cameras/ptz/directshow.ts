// Turns a camera on Windows through DirectShow's IAMCameraControl. No object is held from one action to the next.
import { codedError } from '../../../foundation/base/coded-error.ts'
import {
  type ComObject,
  comFailure,
  createInstance,
  guid,
  receive,
  receiveText,
  S_OK,
} from '../../shell/windows/com.ts'
import { findByName, isVirtualCamera } from '../video-devices.ts'
import { AXES, axisEntries, type PtzSession, type PtzSnapshot, type PtzTransport } from './transport.ts'

const CLSID_SystemDeviceEnum = guid('62BE5D10-60EB-11d0-BD3B-00A0C911CE86')
const CLSID_VideoInputDeviceCategory = guid('860BB310-5D01-11D0-BD3B-00A0C911CE86')
const IID_ICreateDevEnum = guid('29840822-5B84-11D0-BD3B-00A0C911CE86')
const IID_IBaseFilter = guid('56a86895-0ad4-11ce-b03a-0020af0ba770')
const IID_IPropertyBag = guid('55272A00-42CB-11CE-8135-00AA004BB851')
const IID_IAMCameraControl = guid('C6E13370-30AC-11d0-A18C-00A0C9118956')

const SLOTS = {
  QueryInterface: 0,
  CreateClassEnumerator: 3,
  Next: 3,
  BindToObject: 8,
  BindToStorage: 9,
  Read: 3,
  GetRange: 3,
  Set: 4,
  Get: 5,
}
const PROPS = { pan: 0, tilt: 1, zoom: 3 }
/** In automatic mode the device moves by itself, and a written value would not hold. */
const CONTROL_MANUAL = 2
const FRIENDLY_NAME = Buffer.from('FriendlyName\0', 'utf16le')

const HR_MESSAGES = new Map([
  [0x80070005, '没有权限打开这个摄像头（可能被别的程序独占）'],
  [0x8007001f, '设备当前不响应（可能被别的程序独占，或刚插拔）'],
  [0x80070002, '找不到这个设备（可能已经拔出）'],
  [0x80070015, '设备还没准备好（刚插上时常见，稍等一下再试）'],
  [0x80004005, '设备驱动返回了失败（这个控制它可能不支持）'],
])

function deviceFailure(stage: string, hr: number) {
  const failure = comFailure(stage, hr)
  return Object.assign(failure, { message: HR_MESSAGES.get(hr) ?? failure.message })
}

function friendlyNameOf(moniker: ComObject): string {
  using bag = receive((out) => moniker.call(SLOTS.BindToStorage, null, null, IID_IPropertyBag, out)).object
  return bag ? receiveText((variant) => bag.call(SLOTS.Read, FRIENDLY_NAME, variant, null)).trim() : ''
}

/** The monikers live as long as `held`. */
function enumerate(held: DisposableStack, category: Buffer) {
  const { hr, object: system } = createInstance(CLSID_SystemDeviceEnum, IID_ICreateDevEnum)
  if (!system) throw deviceFailure('CoCreateInstance(SystemDeviceEnum)', hr)
  held.use(system)
  const monikers = held.use(receive((out) => system.call(SLOTS.CreateClassEnumerator, category, out, 0)).object)
  const next = () => monikers && held.use(receive((out) => monikers.call(SLOTS.Next, 1, out, null)).object)
  const devices: { name: string; moniker: ComObject }[] = []
  for (let moniker = next(); moniker; moniker = next()) devices.push({ name: friendlyNameOf(moniker), moniker })
  return devices.filter(({ name }) => name)
}

function bindFilter(wanted: string, category: Buffer): ComObject {
  using held = new DisposableStack()
  const devices = enumerate(held, category)
  const names = devices.map(({ name }) => name)
  const device = devices.find(({ name }) => name === findByName(names, wanted))
  if (!device) throw codedError('NO_DEVICE', `找不到名为「${wanted}」的视频输入设备`)
  const { hr, object } = receive((out) => device.moniker.call(SLOTS.BindToObject, null, null, IID_IBaseFilter, out))
  if (!object) throw deviceFailure('BindToObject(IBaseFilter)', hr)
  return object
}

/** Calls a method that fills so many numbers. Empty when it fails. */
function askNumbers(control: ComObject, slot: number, property: number, count: number): number[] {
  const cells = Array.from({ length: count }, () => new Int32Array(1))
  return control.call(slot, property, ...cells) === S_OK ? cells.flatMap((cell) => [...cell]) : []
}

export function cameraControlSession(control: ComObject, held: Disposable): PtzSession {
  return {
    async readAll() {
      const snapshot: PtzSnapshot = { position: {}, ranges: {} }
      for (const axis of AXES) {
        const [min = 0, max = 0, step = 0, usual = 0] = askNumbers(control, SLOTS.GetRange, PROPS[axis], 5)
        const [value] = askNumbers(control, SLOTS.Get, PROPS[axis], 2)
        if (value === undefined || max <= min) continue
        snapshot.position[axis] = value
        snapshot.ranges[axis] = { min, max, step, default: usual }
      }
      return snapshot
    },

    async write(values) {
      for (const [axis, value] of axisEntries(values)) {
        const hr = control.call(SLOTS.Set, PROPS[axis], Math.round(value), CONTROL_MANUAL)
        if (hr !== S_OK) throw deviceFailure(`IAMCameraControl::Set(${axis})`, hr)
      }
    },

    [Symbol.dispose]: () => held[Symbol.dispose](),
  }
}

export function createWin32Transport(category = CLSID_VideoInputDeviceCategory): PtzTransport {
  return {
    label: 'DirectShow IAMCameraControl',

    /** Whether one has motors shows only when it is opened. */
    async listDevices() {
      using held = new DisposableStack()
      const all = enumerate(held, category).map(({ name }) => name)
      return { all, ptz: all.filter((name) => !isVirtualCamera(name, 'win32')) }
    },

    async open(device) {
      using held = new DisposableStack()
      const filter = held.use(bindFilter(device, category))
      const { hr, object } = receive((out) => filter.call(SLOTS.QueryInterface, IID_IAMCameraControl, out))
      if (!object) throw codedError('NO_PTZ', '设备没有摄像头控制', { hr })
      return cameraControlSession(held.use(object), held.move())
    },
  }
}
