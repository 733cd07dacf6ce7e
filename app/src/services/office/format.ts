// What every kind of document offers to the command, and how its files are opened.
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join, parse, resolve } from 'node:path'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { codedError } from '../../foundation/base/coded-error.ts'
import { isInUse } from '../../foundation/base/file-in-use.ts'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { textOfFile } from '../files/file-content.ts'

export interface Input {
  path: string
  bytes: Buffer
}

export interface Options {
  /** Such as `1-3,7`. */
  pages?: string
  sheet?: string
  /** A folder that gets the pictures of what is read. */
  images?: string
  overwrite?: boolean
  /** Formulas over the tables. */
  calc?: string[]
  /** The text is compared with another one's: where pages begin and end is no difference. */
  compare?: boolean
  /** What the answer says besides. */
  remarks?: string[]
}

export interface Format {
  /** As Markdown, with whatever a reader of the printed page would miss: notes, comments, tracked changes. */
  read(input: Input, options: Options): Promise<string>
  /** What the formulas of `--calc` come to over its tables. */
  answer?(input: Input, options: Options): Promise<string>
  make(sources: Input[], options: Options): Promise<Uint8Array>
  /** A copy of the file, as the sources behind it say. All that they don't name stays as it is. */
  change?(file: Input, sources: Input[], options: Options): Promise<Uint8Array>
}

/** The message is all that the agent gets to see: it says what to do next. */
export function refuse(message: string): never {
  throw codedError('OFFICE_REFUSED', message)
}

const MAX_INPUT_BYTES = 200 * 1024 * 1024
/** A small archive can hold a file of any size. */
const MAX_UNPACKED_BYTES = 1024 * 1024 * 1024

export function readInput(path: string): Input {
  // It lies beside each document that is open, and would pass for a damaged one.
  if (parse(path).name.startsWith('~$')) refuse(`这不是文档，是 Office 打开文档时放的临时文件，跳过它：${path}`)
  try {
    if (statSync(path).size > MAX_INPUT_BYTES) refuse(`文件超过 200 MB，太大了：${path}。请用户先拆分它`)
    return { path, bytes: readFileSync(path) }
  } catch (error) {
    if (codeOf(error) === 'ENOENT') refuse(`没有这个文件：${path}`)
    if (codeOf(error) === 'EISDIR') refuse(`这是文件夹：${path}。用 --input 给出里面的文件`)
    throwUnlessInUse(error, path)
  }
}

/** Word and Excel let nobody else write to the file that they show. */
export function throwUnlessInUse(error: unknown, path: string): never {
  if (!isInUse(error)) throw error
  refuse(`打不开：${path}。它可能正被别的程序使用，或没有权限；请用户先关闭它`)
}

export const decodeText = (bytes: Buffer) => (textOfFile(bytes)?.text ?? bytes.toString()).replace(/^\ufeff/, '')

/** What JSON holds at a key, and a number also as it is written there. */
type Reviver = (key: string, value: unknown, written: { source?: string }) => unknown

export function readJson({ path, bytes }: Input, reviver?: Reviver): unknown {
  try {
    return JSON.parse(decodeText(bytes), reviver as Parameters<typeof JSON.parse>[1])
  } catch (error) {
    refuse(`JSON 写错了：${path}（${messageOf(error)}）`)
  }
}

const OLE_MARK = Buffer.from('d0cf11e0a1b11ae1', 'hex')
const ENCRYPTED = Buffer.from('EncryptedPackage', 'utf16le')

/** That of .doc, .xls and .ppt, which also wraps a newer file that has a password. */
export function isOldFormat({ path, bytes }: Input): boolean {
  const isOld = bytes.subarray(0, OLE_MARK.length).equals(OLE_MARK)
  if (isOld && bytes.includes(ENCRYPTED)) refuseLocked(path)
  return isOld
}

export function refuseLocked(path: string): never {
  refuse(`文件有密码：${path}。请用户打开它、去掉密码后另存一份`)
}

export function refuseDamaged(path: string): never {
  refuse(`文件已损坏，打不开：${path}。请用户用 Office 或 WPS 打开、修复后另存一份，或重新获取它`)
}

/** The parts of a Word, Excel or PowerPoint file, by their names in the archive and in its order. */
export type Parts = Map<string, Uint8Array>

export function openParts(input: Input): Parts {
  const { path, bytes } = input
  if (isOldFormat(input)) refuse(`这是旧格式的文件：${path}。请用户用 Office 或 WPS 另存为 .docx、.xlsx 或 .pptx`)
  let unpacked = 0
  try {
    const files = unzipSync(bytes, {
      filter({ originalSize }) {
        unpacked += originalSize
        return unpacked <= MAX_UNPACKED_BYTES
      },
    })
    if (unpacked <= MAX_UNPACKED_BYTES) return new Map(Object.entries(files))
  } catch {
    refuseDamaged(path)
  }
  refuse(`文件的内容太大了：${path}。请用户先拆分它`)
}

export const packParts = (parts: Parts) => zipSync(Object.fromEntries(parts))

export const partText = (parts: Parts, name: string) => strFromU8(parts.get(name) ?? new Uint8Array())
export const setPartText = (parts: Parts, name: string, text: string) => parts.set(name, strToU8(text))

/** Nothing for a document without any. */
export const picturesLeft = (count: number) => (count ? [`有 ${count} 张图片没有取出。要看就加 --images "文件夹"`] : [])

/** Writes a picture of the document to the folder for them, and answers with its path. */
export function savePicture({ path }: Input, folder: string, ending: string, bytes: Uint8Array): string {
  const target = join(resolve(folder), `${parse(path).name}-${ending}`)
  mkdirSync(resolve(folder), { recursive: true })
  writeFileSync(target, bytes)
  return target
}
