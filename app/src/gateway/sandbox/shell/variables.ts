// The variables of a line, each with all the values that it may have.
import { SOME_NAME } from './places.ts'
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

export function createVariables({ dialect, homeDir, machine }: Surroundings) {
  const known = new Map<string, string[]>()
  /** Other names of variables: `declare -n other=name`. */
  const references = new Map<string, string>()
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
    const value = machine?.variable(name)
    return value ? [value] : undefined
  }

  /** False unless the command does nothing but set variables. */
  function assign(readings: string[][], input: string[]): boolean {
    const [words = []] = readings
    const { command } = withoutAssignments(words) // `IFS=: read a b`
    if (/^(?:read|mapfile|readarray)$/.test(command[0] ?? '')) {
      const names = command.slice(1).filter((word) => !word.startsWith('-'))
      const isSplit = names.length > 1 || command.some((word) => /^-\w*a/.test(word))
      const marks = /^IFS=(.*)/s.exec(words[0]!)?.[1] ?? (isSplit ? ' ' : '')
      const parts = [...marks, '\n'].reduce((texts, mark) => texts.flatMap((text) => text.split(mark)), input)
      for (const name of names) set(name, parts)
    } else if (command[0] === 'printf' && command[1] === '-v') set(command[2] ?? '', command.slice(3))
    else if (command[0] === 'shift') setParameters(known.get('@') ?? [])
    else if (words[0] === 'set' && words[1] === '--') setParameters(words.slice(1))
    else if (DECLARATION_RE.test(words[0] ?? '') || words.every((word) => ASSIGNMENT_RE.test(word)))
      for (const word of new Set(readings.flat())) addValue(word, /^-\w*n/.test(words[1] ?? ''))
    else return false
    return true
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

  /** `$0`, `$1` and so on. */
  function setParameters(parameters: string[]) {
    for (const [at, value] of parameters.entries()) set(String(at), [value])
    set('@', parameters.slice(1))
  }

  return { get, set, assign, setParameters }
}

/** A command without the assignments before it, and what these give it to write and to run. */
export function withoutAssignments(words: string[]): { command: string[]; outputs: string[]; lines: string[] } {
  const outputs: string[] = []
  const lines: string[] = []
  for (const [at, word] of words.entries()) {
    const { name, value = '' } = ASSIGNMENT_RE.exec(word)?.groups ?? {}
    if (name === undefined) return { command: words.slice(at), outputs, lines }
    if (COMMAND_VARIABLE_RE.test(name)) lines.push(value.replace(/^\|+-?/, ''))
    if (OUTPUT_VARIABLE_RE.test(name)) outputs.push(value)
  }
  return { command: [], outputs, lines: [] }
}
