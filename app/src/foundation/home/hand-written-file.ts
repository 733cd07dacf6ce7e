// Files that people write by hand. A mistake costs no start, but its author is told of it: the file, the place, what belongs there.

import { existsSync, readFileSync } from 'node:fs'
import { readJsonFile, throwIfOutOfHandles } from '../base/json-file.ts'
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

function mistakesIn(value: Record<string, unknown>, form: FileForm, at = ''): string[] {
  return Object.entries(value).flatMap(([field, given]) => {
    const place = `${at}${field}`
    const wanted = form[field]
    if (wanted === undefined) return `「${place}」不起作用；可用的是 ${Object.keys(form).join('、')}`
    if (typeof wanted === 'string') {
      const [mistake, fits] = FORMS[wanted]
      return fits(given) ? [] : `「${place}」${mistake}`
    }
    if (isRecord(given)) return mistakesIn(given, wanted, `${place}.`)
    return given === null ? [] : `「${place}」应为对象`
  })
}

/** Whoever writes such a file anew would lose what could not be read. */
export function holdsMistakes(path: string, form: FileForm): boolean {
  const value = readJsonFile(path)
  return isRecord(value) && mistakesIn(value, form).length > 0
}

/** Null for a file that is missing or holds no record. */
export function readHandWrittenFile(path: string, form: FileForm): Record<string, unknown> | null {
  if (!existsSync(path)) return null
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''))
    if (!isRecord(value)) throw new Error('应为一个 JSON 对象')
    for (const mistake of mistakesIn(value, form)) noteFileMistake(path, mistake)
    return value
  } catch (error) {
    throwIfOutOfHandles(error)
    noteFileMistake(path, `没有生效：${messageOf(error)}`)
    return null
  }
}
