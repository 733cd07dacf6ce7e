// Files that people write by hand. A mistake costs no start, but its author is told of it: the file, the place, what belongs there.

import { existsSync, readFileSync } from 'node:fs'
import { throwIfOutOfHandles } from '../base/json-file.ts'
import { isRecord, messageOf } from '../base/unknown-value.ts'

/** What a field may be, and what is said of one that is not. */
const FORMS = {
  对象: ['应为对象', isRecord],
  列表: ['应为列表', Array.isArray],
  数字: ['应为数字', Number.isFinite],
  文本: ['应为文本', (value: unknown) => typeof value === 'string' || value === null],
} as const

/** By the name of each field: its form, or its own fields. */
export interface FileForm {
  [field: string]: keyof typeof FORMS | FileForm
}

const told = new Set<string>()
const untold: string[] = []
let tell: ((mistake: string) => void) | undefined

/** Hears also of what was found before. */
export function onFileMistake(listener: (mistake: string) => void) {
  tell = listener
  for (const mistake of untold.splice(0)) listener(mistake)
}

/** Once for each mistake: the file is read again and again. */
export function noteFileMistake(path: string, mistake: string) {
  const text = `${path}：${mistake}`
  if (told.has(text)) return
  told.add(text)
  if (tell) tell(text)
  else untold.push(text)
}

function checkForm(path: string, value: Record<string, unknown>, form: FileForm, at = '') {
  for (const [field, given] of Object.entries(value)) {
    const place = `${at}${field}`
    const wanted = form[field]
    if (wanted === undefined) noteFileMistake(path, `「${place}」不起作用；可用的是 ${Object.keys(form).join('、')}`)
    else if (typeof wanted === 'string') {
      const [mistake, fits] = FORMS[wanted]
      if (!fits(given)) noteFileMistake(path, `「${place}」${mistake}`)
    } else if (isRecord(given)) checkForm(path, given, wanted, `${place}.`)
    else if (given !== null) noteFileMistake(path, `「${place}」应为对象`)
  }
}

/** Null for a file that is missing or holds no record. */
export function readHandWrittenFile(path: string, form: FileForm): Record<string, unknown> | null {
  if (!existsSync(path)) return null
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''))
    if (!isRecord(value)) throw new Error('应为一个 JSON 对象')
    checkForm(path, value, form)
    return value
  } catch (error) {
    throwIfOutOfHandles(error)
    noteFileMistake(path, `没有生效：${messageOf(error)}`)
    return null
  }
}
