// What a command line consists of once it is read, whichever shell it was written for.

export type Dialect = 'posix' | 'cmd' | 'powershell'

export type WordPart =
  | { kind: 'text'; text: string; isQuoted: boolean }
  /** `text` is how it was written. */
  | { kind: 'variable'; name: string; text: string; isQuoted: boolean; edit?: Edit }
  /** What these commands print, or a file that holds it. */
  | { kind: 'output'; script: Script; isQuoted: boolean; isFile?: boolean }

export type Word = WordPart[]

/** What is made of the value: `${name:-what}`, `${name:2}`, `${name%what}`, `${name/what/by}`. */
export interface Edit {
  operator: string
  what: Word
  by: Word
}

/** One command, or commands in brackets or between keywords. */
export interface Step {
  words: Word[]
  group?: { script: Script; isSubshell: boolean }
  /** The group is the body of a function of this name. */
  defines?: string
  /** From here on the steps may be passed over: `then`, `else`, `do`, a case. */
  startsBranch?: boolean
  /** The files that its output is sent to. */
  outputs: Word[]
  /** The files that it is fed. */
  inputs: Word[]
  /** The texts that it is fed: here-documents. */
  documents: Word[]
  /** What joins it to the next step. */
  joint: ';' | '&&' | '||' | '|' | '&'
}

export type Script = Step[]

/** Brackets and quotes inside each other. A reader throws a RangeError beyond it. */
export const MAX_NESTING = 32

export const emptyStep = (): Step => ({ words: [], outputs: [], inputs: [], documents: [], joint: ';' })

export const isEmptyStep = ({ words, group, outputs, inputs, documents }: Step) =>
  !group && words.length + outputs.length + inputs.length + documents.length === 0

export const plainWord = (text: string): Word => [{ kind: 'text', text, isQuoted: false }]

/** Empty unless the word is nothing but text without quotes, as a keyword must be. */
export function bareText(word: Word | undefined): string {
  const part = word?.length === 1 ? word[0] : undefined
  return part?.kind === 'text' && !part.isQuoted ? part.text : ''
}

export function appendText(word: Word, text: string, isQuoted: boolean) {
  const last = word.at(-1)
  if (last?.kind === 'text' && last.isQuoted === isQuoted) last.text += text
  else word.push({ kind: 'text', text, isQuoted })
}

/** A place in a text that only moves forward. Its patterns are sticky. */
export function createScanner(text: string) {
  let at = 0

  function match(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = at
    return pattern.exec(text)
  }

  return {
    isAtEnd: () => at >= text.length,
    sees: (pattern: RegExp) => match(pattern) !== null,
    take(pattern: RegExp) {
      const found = match(pattern)
      if (found) at += found[0].length
      return found
    },
    takeCharacter: () => text[at++] ?? '',
  }
}
