// The texts that words stand for. Where a value is one of several, as in a loop, there is a reading for each.
import { SOME_NAME, UNKNOWN } from './places.ts'
import { bareText, plainWord, type Script, type Word, type WordPart } from './syntax.ts'

export interface Values {
  /** Nothing when the text doesn't tell. */
  ofVariable(name: string): string[] | undefined
  printedBy(script: Script): string[]
  /** Told the length of every text that is made; it throws when they get out of hand. */
  spend(characters: number): void
}

/** The first choices of all lists, then the second ones, and so on. A shorter list stays at its last. */
function sideBySide<T>(lists: T[][], spend: Values['spend']): T[][] {
  const length = lists.reduce((most, list) => Math.max(most, list.length), 1)
  spend(length * lists.length)
  return Array.from({ length }, (_, at) => lists.map((list) => list[at] ?? list.at(-1)!))
}

export function expandWord(word: Word, values: Values): string[] {
  const choices = word.map((part) => expandPart(part, values))
  return sideBySide(choices, values.spend).map((texts) => {
    values.spend(texts.reduce((sum, text) => sum + text.length, 0))
    return texts.join('')
  })
}

/** The readings of a command, each as its words. */
export function expandCommand(words: Word[], values: Values): string[][] {
  const choices = expandAllBraces(words, values).map((word) => {
    const part = word.length === 1 && word[0]?.kind !== 'text' ? word[0] : undefined
    if (part?.kind === 'variable' && /[@*]\]?$/.test(part.name)) return [expandWord(word, values)] // all at once
    const isSplit = part?.isQuoted === false
    return expandWord(word, values).map((text) => (isSplit ? text.split(/\s+/) : [text]))
  })
  return sideBySide(choices, values.spend).map((reading) => reading.flat())
}

function expandPart(part: WordPart, values: Values): string[] {
  if (part.kind === 'text') return [part.text]
  if (part.kind === 'output') {
    const printed = values.printedBy(part.script)
    return printed.length > 0 ? printed : [SOME_NAME]
  }
  const { name, text, edit } = part
  const known = values.ofVariable(name)
  const isDefault = /[-=]$/.test(edit?.operator ?? '')
  if (!known) return edit && isDefault ? expandWord(edit.what, values) : [UNKNOWN + text]
  const isPartOfList = edit?.operator === ':' && /[@*]/.test(name)
  if (!edit || isDefault || isPartOfList) return known
  const choices = [known, expandWord(edit.what, values), expandWord(edit.by, values)]
  return sideBySide(choices, values.spend).map(([value = '', what = '', by = '']) =>
    editValue(value, edit.operator, what, by, values.spend),
  )
}

function editValue(value: string, operator: string, what: string, by: string, spend: Values['spend']): string {
  if (value.includes(UNKNOWN)) return value
  if (operator === ':') return value.slice(Number(what) || 0)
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
