// Texts in the user's own part of the registry.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { bindLibrary, lazily } from './native.ts'

const HKEY_CURRENT_USER = 0x80000001 | 0
const REG_SZ = 1
const OF_ANY_TYPE = 0xffff
const ERROR_FILE_NOT_FOUND = 2

const advapi32 = lazily(() =>
  bindLibrary<{
    RegGetValueW(root: number, key: string, name: string, types: number, type: null, data: null, bytes: null): number
    RegSetKeyValueW(root: number, key: string, name: string, type: number, data: Buffer, bytes: number): number
    RegDeleteKeyValueW(root: number, key: string, name: string): number
  }>('advapi32.dll', {
    RegGetValueW: 'int32 $(intptr_t, str16, str16, uint32, void*, void*, void*)',
    RegSetKeyValueW: 'int32 $(intptr_t, str16, str16, uint32, void*, uint32)',
    RegDeleteKeyValueW: 'int32 $(intptr_t, str16, str16)',
  }),
)

const failure = (key: string, status: number) =>
  codedError('REGISTRY_FAILED', `无法修改注册表 ${key}（错误 ${status}）`)

export const hasUserValue = (key: string, name: string) =>
  advapi32().RegGetValueW(HKEY_CURRENT_USER, key, name, OF_ANY_TYPE, null, null, null) === 0

export function setUserValue(key: string, name: string, text: string) {
  const data = Buffer.from(`${text}\0`, 'utf16le')
  const status = advapi32().RegSetKeyValueW(HKEY_CURRENT_USER, key, name, REG_SZ, data, data.length)
  if (status) throw failure(key, status)
}

export function deleteUserValue(key: string, name: string) {
  const status = advapi32().RegDeleteKeyValueW(HKEY_CURRENT_USER, key, name)
  if (status && status !== ERROR_FILE_NOT_FOUND) throw failure(key, status)
}
