// Calls into COM objects through their method tables. All of it is synchronous, on the thread that first used it.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { bindLibrary, lazily, loadKoffi } from './native.ts'

export const S_OK = 0
const S_FALSE = 1
const RPC_E_CHANGED_MODE = 0x80010106
const COINIT_APARTMENTTHREADED = 2
const CLSCTX_INPROC_SERVER = 1
const POINTER_BYTES = 8
const RELEASE_SLOT = 2
const VT_BSTR = 8n
const VT_LPWSTR = 31n

/** Pointers, null among them, or 32-bit numbers. */
type Argument = ArrayBufferView | null | number

export interface ComObject extends Disposable {
  /** Answers the HRESULT, without a sign. */
  call(slot: number, ...args: Argument[]): number
}

interface Ole32 {
  CoInitializeEx(reserved: null, model: number): number
  CoCreateInstance(classId: Buffer, outer: null, context: number, interfaceId: Buffer, out: BigUint64Array): number
}

interface OleAut32 {
  SysAllocString(text: string): bigint
  SysStringLen(text: bigint): number
  SysFreeString(text: bigint): void
}

export const comFailure = (stage: string, hr: number) =>
  codedError('COM_FAILED', `${stage} 失败（HRESULT 0x${hr.toString(16).padStart(8, '0')}）`, { hr, stage })

/** From its usual text; the first three groups are stored with their low byte first. */
export const guid = (text: string) =>
  Buffer.concat(text.split('-').map((group, at) => Buffer.from(group, 'hex')[at < 3 ? 'reverse' : 'subarray']()))

/** Never undone: the apartment belongs to the thread, and others may use it. */
export const startCom = lazily(() => {
  const ole32 = bindLibrary<Ole32>('ole32.dll', {
    CoInitializeEx: 'uint32 $(void*, uint32)',
    CoCreateInstance: 'uint32 $(void*, void*, uint32, void*, void*)',
  })
  const hr = ole32.CoInitializeEx(null, COINIT_APARTMENTTHREADED)
  if (![S_OK, S_FALSE, RPC_E_CHANGED_MODE].includes(hr)) throw comFailure('CoInitializeEx', hr)
  const strings = bindLibrary<OleAut32>('oleaut32.dll', {
    SysAllocString: 'void* $(str16)',
    SysStringLen: 'uint32 $(void*)',
    SysFreeString: 'void $(void*)',
  })
  return { ...ole32, ...strings }
})

const prototypes = new Map<string, ReturnType<ReturnType<typeof loadKoffi>['proto']>>()

function objectAt(pointer: bigint): ComObject {
  const koffi = loadKoffi()
  function call(slot: number, ...args: Argument[]): number {
    const types = ['void*', ...args.map((arg) => (typeof arg === 'number' ? 'int32' : 'void*'))]
    const prototype = prototypes.getOrInsertComputed(types.join(), () => koffi.proto('uint32', types))
    const method = koffi.decode(koffi.decode(pointer, 'void*'), slot * POINTER_BYTES, 'void*')
    return koffi.call(method, prototype, pointer, ...args)
  }
  return { call, [Symbol.dispose]: () => void call(RELEASE_SLOT) }
}

/** Runs a call that hands out an object. The object is null unless the call succeeded; its taker releases it. */
export function receive(make: (out: BigUint64Array) => number) {
  const out = new BigUint64Array(1)
  const hr = make(out)
  return { hr, object: hr === S_OK && out[0] ? objectAt(out[0]) : null }
}

export const createInstance = (classId: Buffer, interfaceId: Buffer) =>
  receive((out) => startCom().CoCreateInstance(classId, null, CLSCTX_INPROC_SERVER, interfaceId, out))

/** Runs a call that fills a VARIANT. Empty unless that is a text. */
export function receiveText(fill: (variant: BigUint64Array) => number): string {
  const variant = new BigUint64Array(3)
  const hr = fill(variant)
  const [tag = 0n, text] = variant
  if (hr !== S_OK || (tag & 0xffffn) !== VT_BSTR || !text) return ''
  try {
    return loadKoffi().decode(text, 'char16_t', startCom().SysStringLen(text))
  } finally {
    startCom().SysFreeString(text)
  }
}

/** Runs a call that takes a text as a PROPVARIANT, and copies it. */
export function passText(text: string, take: (variant: BigUint64Array) => unknown) {
  const pointer = startCom().SysAllocString(text)
  try {
    take(BigUint64Array.of(VT_LPWSTR, pointer, 0n))
  } finally {
    startCom().SysFreeString(pointer)
  }
}
