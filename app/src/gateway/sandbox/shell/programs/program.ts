// What the tables say of a program, and how they read its arguments.
import { isHarmlessTarget } from '../places.ts'
import type { Dialect } from '../syntax.ts'

export interface Call {
  /** Lower case, without folder and ending. */
  name: string
  args: string[]
  /** What is known of the texts that it is fed. */
  input: string[]
  /** What the line itself has written into these files. */
  textIn(files: string[]): string[]
  /** Told the length of a text that is made. */
  spend(characters: number): void
  isOnWindows: boolean
}

/** What one call does, with paths as it names them. An empty list of writes says that it changes things unnamed. */
export interface Deeds {
  /** It changes to this folder first. */
  folder?: string
  writes?: string[]
  /** Folders in which it writes as it likes. */
  fills?: string[]
  /** Folders that it makes. */
  makes?: string[]
  /** Of a link it is the link that goes, not what it leads to. */
  removes?: string[]
  /** Written only if they are there: the file in `cp a b`, should `b` be a folder. */
  overwrites?: string[]
  /** Texts that may be paths, and may be written. */
  mentions?: string[]
  /** What is known of the text that it writes. */
  text?: string[]
  /** New names for what is elsewhere. */
  links?: { path: string; to: string }[]
  /** The paths in its output, which another command may be handed. */
  prints?: string[]
  /** Commands that it starts, word by word. */
  runs?: string[][]
  /** Lines that it hands to a shell, what `$0`, `$1` and so on are there, and whether they stand in a file. */
  shell?: { lines: string[]; dialect?: Dialect; parameters?: string[]; isScript?: boolean }
  /** For the user: the kind of install that lands outside the workspace although no path says so. */
  install?: string
  usesNetwork?: boolean
}

export type Program = (call: Call) => Deeds

/** Each key holds the names of the programs that behave alike. */
export type ProgramTable = Record<string, Program>

export const changesFiles = ({ writes, fills, makes, removes, install }: Deeds) =>
  Boolean(writes ?? fills ?? makes ?? removes ?? install)

export const wordSet = (words: string): ReadonlySet<string> => new Set(words.split(' '))

export type Arguments = ReturnType<typeof readArguments>

/**
 * Options and operands by the usual rules: `-abc`, `-o x`, `-ox`, `--out x`, `--out=x`, `--`. `valued` names the options
 * that take a value, and the questions take such lists too. A program that starts another has no options behind the
 * first operand.
 */
export function readArguments(args: readonly string[], valued = '', { endsAtOperand = false } = {}) {
  const takesValue = wordSet(valued)
  const options: { name: string; value?: string }[] = []
  let operands: string[] = []
  for (let at = 0; at < args.length; at++) {
    const arg = args[at]!
    const isOperand = arg === '-' || !arg.startsWith('-')
    if (arg === '--' || (isOperand && endsAtOperand)) {
      operands = operands.concat(args.slice(isOperand ? at : at + 1))
      break
    }
    if (isOperand) operands.push(arg)
    else if (takesValue.has(arg)) options.push({ name: arg, value: args[++at] })
    else if (arg.startsWith('--')) {
      const [, name = arg, value] = /^([^=]*)=(.*)$/s.exec(arg) ?? []
      // A long option may be cut short.
      const whole = takesValue.has(name) ? name : [...takesValue].find((known) => value && known.startsWith(name))
      options.push({ name: whole ?? name, value })
    } else
      for (let letter = 1; letter < arg.length; letter++) {
        const name = `-${arg[letter]}`
        options.push({ name, value: takesValue.has(name) ? arg.slice(letter + 1) || args[++at] : undefined })
        if (takesValue.has(name)) break
      }
  }

  function named(names: string) {
    const wanted = wordSet(names)
    return options.filter(({ name }) => wanted.has(name))
  }

  return {
    operands,
    has: (names: string) => named(names).length > 0,
    values: (names: string) => named(names).flatMap(({ value }) => value ?? []),
  }
}

/** Quoted commands that a program's own options or code have it run. */
export const runsLines = (lines: string[]): Pick<Deeds, 'shell'> =>
  lines.length > 0 ? { shell: { lines, dialect: 'posix' } } : {}

/** Nothing for none, so that output that is shown (`-`) or thrown away doesn't count as a write. */
export function ifAny(paths: string[]): string[] | undefined {
  const files = paths.filter((path) => path !== '-' && !isHarmlessTarget(path))
  return files.length > 0 ? files : undefined
}

export const orHere = (folders: string[]) => (folders.length > 0 ? folders : ['.'])

export const lastNameOf = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? ''

/** A path as seen from a folder that an option names. */
export const within = (folder: string, path: string) =>
  /^(?:[\\/~\0]|[a-z]:)/i.test(path) ? path : `${folder}/${path}`
