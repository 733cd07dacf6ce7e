// The texts that words stand for. Where a value is one of several, as in a loop, there is a reading for each.
import { SOME_NAME, UNKNOWN } from './places.ts'
import type { Script, Word, WordPart } from './syntax.ts'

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
  const choices = words.map((word) => {
    const [part] = word
    const isSplit = word.length === 1 && part?.kind === 'variable' && !part.isQuoted
    return expandWord(word, values).map((text) => (isSplit ? text.split(/\s+/) : [text]))
  })
  return sideBySide(choices, values.spend).map((reading) => reading.flat())
}

function expandPart(part: WordPart, values: Values): string[] {
  if (part.kind === 'text') return part.isQuoted ? [part.text] : expandBraces(part.text, values)
  if (part.kind === 'output') {
    const printed = values.printedBy(part.script)
    return printed.length > 0 ? printed : [SOME_NAME]
  }
  return values.ofVariable(part.name) ?? (part.fallback ? expandWord(part.fallback, values) : [UNKNOWN + part.text])
}

function expandBraces(text: string, { spend }: Values): string[] {
  if (!text.includes(',')) return [text]
  const pieces = text.split(/\{([^{},]*,[^{}]*)\}/).map((piece, at) => (at % 2 ? piece.split(',') : [piece]))
  return sideBySide(pieces, spend).map((texts) => texts.join(''))
}
