// The texts that words stand for. Where a value is one of several, as in a loop, there is a reading for each.
import { SOME_NAME, UNKNOWN } from './places.ts'
import { bareText, plainWord, type Script, type Word, type WordPart } from './syntax.ts'

export interface Values {
  /** Nothing when the text doesn't tell. */
  ofVariable(name: string): string[] | undefined
  printedBy(script: Script): string[]
  /** The name of a file with what it prints. */
  fileOf(script: Script): string
  /** Told the length of every text that is made; it throws when they get out of hand. */
  spend(characters: number): void
}

/** The first choices of all lists, then the second ones, and so on. A shorter list stays at its last. */
function sideBySide<T>(lists: T[][], spend: Values['spend']): T[][] {
  const length = lists.reduce((most, list) => Math.max(most, list.length), 1)
  spend(length * lists.length)
  return Array.from({ length }, (_, at) => lists.map((list) => list[at] ?? list.at(-1)!))
}

const FIELD_END = '\x1f'
const LIST_NAME_RE = /[@*]\]?$/
/** The value of an assignment stays whole. */
const ASSIGNMENT_START_RE = /^[a-z_]\w*(?:\+?=|\[)/i

const isSplit = (part: WordPart) => part.kind !== 'text' && !part.isQuoted

/** `"$@"` is many words, but `"$*"` and `"a $@"` are one. */
function isManyWords(word: Word) {
  const [part] = word
  return word.length === 1 && part?.kind === 'variable' && (part.isQuoted ? /@\]?$/ : LIST_NAME_RE).test(part.name)
}

/** A value without quotes gets a `FIELD_END` in place of each of the marks. */
export function expandWord(word: Word, values: Values, marks = ''): string[] {
  const choices = word.map((part) => {
    const each = expandPart(part, values)
    const isJoined = part.kind === 'variable' && LIST_NAME_RE.test(part.name) && !isManyWords(word)
    const texts = isJoined || each.length === 0 ? [each.join(' '), ...each] : each
    if (!marks || !isSplit(part)) return texts
    return texts.map((text) => text.replace(/[\W_]/g, (mark) => (marks.includes(mark) ? FIELD_END : mark)))
  })
  return sideBySide(choices, values.spend).map((texts) => {
    values.spend(texts.reduce((sum, text) => sum + text.length, 0))
    return texts.join('')
  })
}

/** The readings of a command, each as its words. */
export function expandCommand(words: Word[], values: Values): string[][] {
  const marks = ` \t\n${values.ofVariable('IFS')?.join('') ?? ''}`
  const choices = expandAllBraces(words, values).map((word) => {
    const isWhole = !word.some(isSplit) || ASSIGNMENT_START_RE.test(bareText(word.slice(0, 1)))
    const fields = isWhole
      ? expandWord(word, values).map((text) => [text])
      : expandWord(word, values, marks).map((text) => text.split(FIELD_END).filter(Boolean))
    return isManyWords(word) ? [fields.flat().filter(Boolean)] : fields
  })
  return sideBySide(choices, values.spend).map((reading) => reading.flat())
}

function expandPart(part: WordPart, values: Values): string[] {
  if (part.kind === 'text') return [part.text]
  if (part.kind === 'output') {
    if (part.isFile) return [values.fileOf(part.script)]
    const printed = values.printedBy(part.script)
    return printed.length > 0 ? printed.map((line) => line.trimEnd()) : [SOME_NAME]
  }
  const { name, text, edit } = part
  const isDefault = /[-=]$/.test(edit?.operator ?? '')
  const known = values.ofVariable(name)
  const isEmpty = edit?.operator.startsWith(':') && known?.every((value) => !value)
  if (edit && isDefault && (!known || isEmpty)) return expandWord(edit.what, values)
  if (!known) return [UNKNOWN + text]
  const isPartOfList = edit?.operator === ':' && /[@*]/.test(name)
  if (!edit || isDefault || isPartOfList) return known
  const choices = [known, expandWord(edit.what, values), expandWord(edit.by, values)]
  return sideBySide(choices, values.spend).map(([value = '', what = '', by = '']) =>
    editValue(value, edit.operator, what, by, values.spend),
  )
}

function editValue(value: string, operator: string, what: string, by: string, spend: Values['spend']): string {
  if (value.includes(UNKNOWN)) return value
  if (operator === ':') {
    const [from, length] = what.split(':').map((number) => Number(number) || 0)
    return value.slice(from).slice(0, length)
  }
  if (!operator.startsWith('/')) return cutValue(value, operator, what)
  // Of a pattern with wildcards nobody knows what it meets.
  if (/[*?[]/.test(what)) return by.includes('..') ? UNKNOWN + by : value
  if (operator === '/#') return value.startsWith(what) ? by + value.slice(what.length) : value
  if (operator === '/%') return value.endsWith(what) ? value.slice(0, value.length - what.length) + by : value
  const parts = what ? value.split(what) : [value]
  spend(parts.length * by.length)
  return parts.join(by)
}

/** `#` cuts from the start, `%` from the end: as little as they can, and doubled as much. */
function cutValue(value: string, operator: string, what: string): string {
  const isFromStart = operator.startsWith('#')
  const mark = what.replace(isFromStart ? /^\*/ : /\*$/, '')
  if (/[*?[]/.test(mark)) return value
  const isLast = mark === what ? !isFromStart : isFromStart === (operator.length === 2)
  const at = isLast ? value.lastIndexOf(mark) : value.indexOf(mark)
  const end = at + mark.length
  if (at < 0 || (mark === what && (isFromStart ? at > 0 : end < value.length))) return value
  return isFromStart ? value.slice(end) : value.slice(0, at)
}

/** `a{b,c}` is two words. */
function expandAllBraces(words: Word[], values: Values): Word[] {
  return words.flatMap((word) => {
    const hasComma = word.some((part) => bareText([part]).includes(','))
    return hasComma ? expandBraces(word.flatMap(cutAtBraces), values) : [word]
  })
}

function cutAtBraces(part: WordPart): Word {
  const text = bareText([part])
  return text ? text.split(/([{,}])/).flatMap(plainWord) : [part]
}

function expandBraces(word: Word, values: Values): Word[] {
  values.spend(word.length)
  let cuts: number[] = []
  for (const [at, part] of word.entries()) {
    const mark = bareText([part])
    if (mark === '{') cuts = [at]
    else if (mark === ',' && cuts.length > 0) cuts.push(at)
    else if (mark === '}' && cuts.length > 1) {
      const [before, after] = [word.slice(0, cuts[0]), word.slice(at + 1)]
      return cuts.flatMap((cut, n) =>
        expandBraces([...before, ...word.slice(cut + 1, cuts[n + 1] ?? at), ...after], values),
      )
    } else if (mark === '}') cuts = []
  }
  return [word]
}
