// The variables of a line, each with all the values that it may have.
import { formatText } from './escapes.ts'
import { SOME_NAME } from './places.ts'
import { readArguments } from './programs/program.ts'
import type { Shell } from './working-folder.ts'
import type { Surroundings } from './write-targets.ts'

const ASSIGNMENT_RE = /^(?<name>[a-z_]\w*)(?:\[(?<key>[^\]]*)\])?(?<plus>\+?)=(?<value>.*)$/is
const DECLARATION_RE = /^(?:export|local|declare|readonly|set)$/i
/** Variables that tell the command behind them where to write. */
const OUTPUT_VARIABLE_RE = /^(?:GIT_DIR|GIT_WORK_TREE|DESTDIR|PREFIX|GOBIN|\w*(?:OUT|OUTPUT|TARGET)_?(?:DIR|FILE)?)$/

/** Variables whose value the command behind them runs. */
const COMMAND_VARIABLE_RE =
  /^(?:GIT_(?:PAGER|EDITOR|SEQUENCE_EDITOR|SSH_COMMAND|EXTERNAL_DIFF|ASKPASS)|(?:MAN)?PAGER|EDITOR|VISUAL|LESSOPEN|(?:BASH_)?ENV)$/

const orSomeName = (values: string[]) => (values.length > 0 ? values : [SOME_NAME])

export function createVariables({ dialect, homeDir, machine }: Surroundings, spend: (characters: number) => void) {
  const known = new Map<string, string[]>()
  /** Other names of variables: `declare -n other=name`. */
  const references = new Map<string, string>()
  /** `$0`, `$1` and so on. */
  let parameters: string[] = []
  const keyOf = (name: string) => references.get(name) ?? (dialect === 'cmd' ? name.toUpperCase() : name)

  const set = (name: string, values: string[]) => void known.set(keyOf(name), [...orSomeName(values)])

  /** Nothing when neither the line nor the machine tells. */
  function get(name: string, shell: Shell, input: string[]): string[] | undefined {
    const key = keyOf(name.replace(/\[.*/s, ''))
    if (known.has(key)) return known.get(key)
    if (key === 'PWD' || key === 'CD') return shell.folders
    if (key === 'OLDPWD') return shell.previous
    if (key === 'HOME' || key === 'USERPROFILE') return [homeDir || '~']
    if (key === '_') return orSomeName(input)
    if (key === 'IFS') return [' \t\n']
    if (key === '@' || key === '*') return parameters.slice(1)
    const parameter = parameters[key === 'BASH_SOURCE' ? 0 : Number.parseInt(key, 10)]
    if (parameter !== undefined) return [parameter]
    const value = machine?.variable(name)
    return value ? [value] : undefined
  }

  /** False unless the command does nothing but set variables. */
  function assign(readings: string[][], input: string[]): boolean {
    const [words = []] = readings
    const { command } = withoutAssignments(words) // `IFS=: read a b`
    if (/^(?:read|mapfile|readarray)$/.test(command[0] ?? ''))
      readInto(command, /^IFS=(.*)/s.exec(words[0]!)?.[1] ?? ` ${known.get('IFS')?.join('') ?? ''}`, input)
    else if (command[0] === 'printf' && command[1] === '-v')
      set(command[2] ?? '', [formatText(command.slice(3), spend)])
    else if (command[0] === 'shift') parameters = parameters.slice(Number(words[1]) || 1)
    else if (words[0] === 'set' && /^(?:--$|[^-+=][^=]*$)/.test(words[1] ?? ''))
      parameters = words.slice(words[1] === '--' ? 1 : 0)
    else if (DECLARATION_RE.test(words[0] ?? '') || words.every((word) => ASSIGNMENT_RE.test(word)))
      for (const word of new Set(readings.flat())) addValue(word, /^-\w*n/.test(words[1] ?? ''))
    else return false
    return true
  }

  /** Each line of the input gives every name one value, and the last name all that is left. */
  function readInto([program, ...args]: string[], marks: string, input: string[]) {
    const valued = program === 'read' ? '-d -i -n -N -p -t -u' : '-c -C -d -n -O -s -u'
    const { operands: names, has } = readArguments(args, valued)
    const lines = input.flatMap((text) => text.split('\n')).filter(Boolean)
    const fields = lines.map((line) =>
      [...marks].reduce((texts, mark) => texts.flatMap((text) => text.split(mark)), [line]),
    )
    if (has('-a')) set(names[0] ?? '', fields.flat())
    else if (names.length > 1)
      for (const [at, name] of names.entries()) {
        const end = at < names.length - 1 ? at + 1 : undefined
        const values = fields.map((parts) => parts.slice(at, end).join(marks[0]))
        set(name, values)
      }
    // With another mark for its end a value may have many lines.
    else set(names[0] ?? (program === 'read' ? 'REPLY' : 'MAPFILE'), has('-d') ? [...input, ...lines] : lines)
  }

  /** The former values stay: the assignment may stand in a branch that is not taken. */
  function addValue(assignment: string, isReference: boolean) {
    const { name, key, plus, value = '' } = ASSIGNMENT_RE.exec(assignment)?.groups ?? {}
    if (name === undefined) return
    if (isReference) return void references.set(name, keyOf(value))
    const values = known.get(keyOf(name)) ?? []
    if (plus && values.length > 0)
      return set(
        name,
        values.map((text) => text + value),
      )
    values.push(value, ...(key ? [key] : [])) // `${!a[@]}` are the keys
    known.set(keyOf(name), values)
  }

  function withParameters<T>(given: string[] | undefined, follow: () => T): T {
    const outer = parameters
    parameters = given ?? outer
    const result = follow()
    if (given) parameters = outer
    return result
  }

  return { get, set, assign, withParameters }
}

/** A command without the assignments before it, and what these give it to write and to run. */
export function withoutAssignments(words: string[]): { command: string[]; outputs: string[]; lines: string[] } {
  const outputs: string[] = []
  const lines: string[] = []
  for (const [at, word] of words.entries()) {
    const { name, value = '' } = ASSIGNMENT_RE.exec(word)?.groups ?? {}
    if (name === undefined) return { command: words.slice(at), outputs, lines }
    if (COMMAND_VARIABLE_RE.test(name)) lines.push(name === 'BASH_ENV' ? `. ${value}` : value.replace(/^\|+-?/, ''))
    if (OUTPUT_VARIABLE_RE.test(name)) outputs.push(value)
  }
  return { command: [], outputs, lines: [] }
}
