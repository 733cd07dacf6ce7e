// Where values per context tier are kept: the page's local storage, and JSON files that only the main process reaches.
// The modules above this one run in both, so nothing here is imported from Node.js at load time.
import { retryWhileInUse } from '../base/file-in-use.ts'

interface PageWindow {
  localStorage?: { getItem(key: string): string | null; setItem(key: string, text: string): void }
  dispatchEvent(event: Event): boolean
}

/** Absent in the main process. Not `globalThis.localStorage`: Node.js has one too. */
export const pageWindow = () => (globalThis as { window?: PageWindow }).window

const nodeModule = <T>(id: string) =>
  typeof process === 'undefined' ? undefined : (process.getBuiltinModule?.(id) as T | undefined)
export const nodePath = () => nodeModule<typeof import('node:path')>('node:path')

export function readPageItem(key: string): string {
  try {
    return pageWindow()?.localStorage?.getItem(key) ?? ''
  } catch {
    return '' // storage is switched off: the factory values count
  }
}

export function writePageItem(key: string, text: string) {
  try {
    pageWindow()?.localStorage?.setItem(key, text)
  } catch {
    // Full or switched off: the value still holds until the page closes.
  }
}

/** Undefined when the file is missing, damaged or out of reach. */
export function readDataFile(userDataPath: string, fileName: string): unknown {
  const fs = nodeModule<typeof import('node:fs')>('node:fs')
  const path = nodePath()
  if (!fs || !path) return undefined
  try {
    return JSON.parse(fs.readFileSync(path.join(userDataPath, fileName), 'utf8').replace(/^\uFEFF/, ''))
  } catch {
    return undefined
  }
}

/** Whether there is a file that `readDataFile` can't read. */
export function isDataFileDamaged(userDataPath: string, fileName: string): boolean {
  const path = nodePath()?.join(userDataPath, fileName)
  const isThere = path && nodeModule<typeof import('node:fs')>('node:fs')?.existsSync(path)
  return !!isThere && readDataFile(userDataPath, fileName) === undefined
}

/** Replaces the file whole, in one step: another process may read it at any moment. */
export function writeDataFile(userDataPath: string, fileName: string, data: unknown) {
  const fs = nodeModule<typeof import('node:fs')>('node:fs')
  const path = nodePath()
  if (!fs || !path) throw new Error('文件读写只在主进程可用')
  const file = path.join(userDataPath, fileName)
  const temporary = `${file}.${process.pid}.tmp`
  fs.mkdirSync(userDataPath, { recursive: true })
  try {
    fs.writeFileSync(temporary, JSON.stringify(data, null, 2))
    retryWhileInUse(() => fs.renameSync(temporary, file))
  } catch (error) {
    fs.rmSync(temporary, { force: true })
    throw error
  }
}
