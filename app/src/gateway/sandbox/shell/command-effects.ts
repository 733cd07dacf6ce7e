// Follows a command line as its shell would, through folders, variables and the lines that it hands to other shells, and
// gathers what it is going to do. Nothing is run.
import { readCmdLine } from './cmd-reader.ts'
import { expandCommand, expandWord, type Values } from './expansion.ts'
import { resolveToken, SOME_NAME } from './places.ts'
import { readPosixLine, readPowerShellLine } from './posix-reader.ts'
import { baseNameOf, deedsOf } from './programs/known-programs.ts'
import { changesFiles, type Deeds, ifAny } from './programs/program.ts'
import { bareText, type Dialect, MAX_NESTING, type Script, type Step } from './syntax.ts'
import { createWriteTargets, type Surroundings, type WriteTarget } from './write-targets.ts'

export interface CommandEffects {
  /** Every command that is started, with its arguments. */
  commands: string[][]
  /** How often `&&` and `||` stand in the line itself. */
  chained: number
  /** Leans towards yes: a wrong suspicion costs one question, a missed write goes unasked. */
  mayWrite: boolean
  usesNetwork: boolean
  /** The label of an install that lands outside the workspace, or empty. */
  install: string
  targets: WriteTarget[]
}

interface Shell {
  dialect: Dialect
  /** Where it may be: more than one place after a `cd` that may not have happened. */
  folders: string[]
  /** For `cd -`. */
  previous: string[]
  /** For `popd`. */
  pushed?: { folders: string[]; below: Shell['pushed'] }
}

/** How a step ended: what it printed, and where the shell is if it failed. */
interface Outcome {
  printed: string[]
  ifFailed: string[]
}

const READERS = { posix: readPosixLine, powershell: readPowerShellLine, cmd: readCmdLine }
/** Models write these lines, and a short one can unfold without end. A line of the greatest length needs a tenth. */
const WORK_MAX_CHARS = 1_000_000
const ASSIGNMENT_RE = /^([a-z_]\w*)=(.*)$/is
/** Variables that tell the command behind them where to write. */
const OUTPUT_VARIABLE_RE = /^(?:GIT_DIR|GIT_WORK_TREE|DESTDIR|PREFIX|GOBIN|\w*(?:OUT|OUTPUT|TARGET)_?(?:DIR|FILE)?)$/

const union = (a: string[], b: string[]) => [...new Set([...a, ...b])]

export function readCommandEffects(command: string, surroundings: Surroundings): CommandEffects {
  const { dialect, folder, homeDir, machine } = surroundings
  const isOnWindows = dialect === 'cmd'
  const targets = createWriteTargets(surroundings, spend)
  const effects: CommandEffects = {
    commands: [],
    chained: 0,
    mayWrite: false,
    usesNetwork: false,
    install: '',
    targets: targets.list,
  }
  const variables = new Map<string, string[]>()
  const keyOf = (name: string) => (isOnWindows ? name.toUpperCase() : name)
  let work = 0
  let depth = 0

  function spend(characters: number) {
    work += characters + 1
    if (work > WORK_MAX_CHARS) throw new RangeError('too much to follow')
  }

  function deeper<T>(follow: () => T): T {
    if (++depth > MAX_NESTING) throw new RangeError('nested too deeply')
    const result = follow()
    depth--
    return result
  }

  function valuesIn(shell: Shell, input: string[]): Values {
    return {
      spend,
      printedBy: (script) => followScript(script, { ...shell }, []),
      ofVariable(name) {
        const key = keyOf(name)
        if (variables.has(key)) return variables.get(key)
        if (key === 'PWD' || key === 'CD') return shell.folders
        if (key === 'OLDPWD') return shell.previous
        if (key === 'HOME' || key === 'USERPROFILE') return [homeDir || '~']
        if (key === '_') return input.length > 0 ? input : [SOME_NAME]
        const value = machine?.variable(name)
        return value ? [value] : undefined
      },
    }
  }

  /** Returns what it printed. */
  function followScript(script: Script, shell: Shell, input: string[]): string[] {
    let printed: string[] = []
    let piped: string[] | null = null
    /** Where the shell is if the steps since the last `;` were left out. */
    let passedBy: string[] = []
    for (const step of script) {
      const { joint } = step
      const isApart = piped !== null || joint === '|' || joint === '&'
      const outcome: Outcome = deeper(() => followStep(step, isApart ? { ...shell } : shell, piped ?? input))
      // A filter such as `sort` or `head` hands on what it was fed.
      const output: string[] = outcome.printed.length > 0 ? outcome.printed : (piped ?? [])
      piped = joint === '|' ? output : null
      if (piped) continue
      printed = union(printed, output)
      spend(printed.length + passedBy.length + shell.folders.length)
      if (joint === '&&') passedBy = union(passedBy, outcome.ifFailed)
      else {
        const reached = shell.folders
        shell.folders = union(reached, union(passedBy, outcome.ifFailed))
        passedBy = joint === '||' ? reached : []
      }
    }
    return printed
  }

  function followStep(step: Step, shell: Shell, piped: string[]): Outcome {
    const values = valuesIn(shell, piped)
    const expand = (words: Step['words']) => words.flatMap((word) => expandWord(word, values))
    const input = step.documents.length > 0 ? expand(step.documents) : piped
    expand(step.inputs) // for the commands in them
    record({ writes: ifAny(expand(step.outputs)) }, shell.folders)

    const { folders } = shell
    if (step.group) {
      const { script, isSubshell } = step.group
      return { printed: followScript(script, isSubshell ? { ...shell } : shell, input), ifFailed: shell.folders }
    }
    const [first, name, , ...items] = step.words
    if (bareText(first) === 'for') {
      variables.set(keyOf(bareText(name)), items.length > 0 ? expand(items) : [SOME_NAME])
      return { printed: [], ifFailed: [] }
    }
    const readings = expandCommand(step.words, values)
    if (assign(readings, input)) return { printed: [], ifFailed: [] }
    const ifFailed = changeFolder(readings, shell)
    if (ifFailed) return { printed: [], ifFailed }
    const printed = readings.flatMap((words) => followCommand(words, shell, input))
    // So that `mkdir a && cd a` is known to end in `a`.
    return { printed, ifFailed: readings[0]?.[0] === 'mkdir' ? [] : folders }
  }

  /** False unless the command does nothing but set variables. */
  function assign(readings: string[][], input: string[]): boolean {
    const [program = '', ...names] = readings[0]!
    if (program === 'read') {
      for (const name of names) variables.set(name, input.length > 0 ? input : [SOME_NAME])
      return true
    }
    const skipped = /^(?:export|local|declare|readonly|set)$/i.test(program) ? 1 : 0
    if (!skipped && !readings[0]!.every((word) => ASSIGNMENT_RE.test(word))) return false
    const assigned = readings.flatMap((words) => words.slice(skipped).map((word) => ASSIGNMENT_RE.exec(word) ?? []))
    for (const [, name] of assigned) if (name) variables.set(keyOf(name), [])
    for (const [, name, value = ''] of assigned) if (name) variables.get(keyOf(name))!.push(value)
    return true
  }

  /** Where the shell is if the change fails; null for any other command. */
  function changeFolder(readings: string[][], shell: Shell): string[] | null {
    const { folders, previous, pushed } = shell
    const program = readings[0]![0]!.toLowerCase()
    if (program === 'popd' || program === 'pop-location') {
      Object.assign(shell, { folders: pushed?.folders ?? folders, pushed: pushed?.below })
      return []
    }
    const isDrive = isOnWindows && /^[a-z]:$/.test(program)
    if (!isDrive && !/^(?:cd|chdir|pushd|set-location|push-location)$/.test(program)) return null
    const reached = readings.flatMap((words) => {
      const operands = words.slice(1).filter((word) => !/^-./.test(word) && !(isOnWindows && /^\/d$/i.test(word)))
      // cmd.exe takes the rest of the line, blanks and all, and stays where it is without one.
      const token = isDrive
        ? `${words[0]}\\`
        : shell.dialect === 'cmd'
          ? operands.join(' ') || '.'
          : (operands[0] ?? '~')
      return token === '-' ? previous : folders.map((from) => resolveToken(token, from, homeDir))
    })
    spend(reached.join().length)
    Object.assign(shell, { folders: union(reached, []), previous: folders })
    if (program.startsWith('push')) shell.pushed = { folders, below: pushed }
    return reached.every(targets.mayBeThere) ? [] : folders
  }

  /** Returns what it printed. */
  function followCommand(words: string[], shell: Shell, input: string[]): string[] {
    spend(words.join().length + input.join().length)
    const start = words.findIndex((word) => !ASSIGNMENT_RE.test(word))
    if (start < 0) return []
    const [program = '', ...args] = words.slice(start)
    const name = baseNameOf(program)
    effects.commands.push([program, ...args])
    if (name === 'pwd') return shell.folders

    const deeds = deedsOf(program, { name, args, input, isOnWindows })
    const { folder: own, prints = [], runs = [], shell: handed } = deeds
    const folders = own ? shell.folders.map((from) => resolveToken(own, from, homeDir)) : shell.folders
    record(deeds, folders)
    const settings = words.slice(0, start).map((word) => ASSIGNMENT_RE.exec(word)!)
    targets.add(
      { mentions: settings.filter(([, key]) => OUTPUT_VARIABLE_RE.test(key!)).map(([, , value]) => value!) },
      folders,
    )

    const inner = { ...shell, folders, dialect: handed?.dialect ?? shell.dialect }
    for (const [at, value] of handed?.parameters?.entries() ?? []) variables.set(String(at), [value])
    if (handed?.parameters?.[1]) variables.set('@', handed.parameters.slice(1))
    return deeper(() => [
      ...prints,
      ...runs.flatMap((command) => followCommand(command, inner, input)),
      // `eval` stays in its shell.
      ...(handed?.lines ?? []).flatMap((line) => followLine(line, name === 'eval' ? shell : inner)),
    ])
  }

  function followLine(line: string, shell: Shell): string[] {
    spend(line.length)
    return followScript(READERS[shell.dialect](line), shell, [])
  }

  function record(deeds: Deeds, folders: string[]) {
    targets.add(deeds, folders)
    effects.mayWrite ||= changesFiles(deeds)
    effects.usesNetwork ||= deeds.usesNetwork === true
    effects.install ||= deeds.install ?? ''
  }

  try {
    const script = READERS[dialect](command)
    effects.chained = countChained(script)
    followScript(script, { dialect, folders: [folder], previous: [folder] }, [])
  } catch (error) {
    if (!(error instanceof RangeError)) throw error
    // What can't be followed may write anywhere.
    effects.mayWrite = true
    const path = `${SOME_NAME}${command.slice(0, 80)}`
    effects.targets.push({ token: path, path, route: null, kind: 'file' })
  }
  return effects
}

function countChained(script: Script): number {
  const inStep = ({ joint, group }: Step) =>
    Number(joint === '&&' || joint === '||') + countChained(group?.script ?? [])
  return script.reduce((count, step) => count + inStep(step), 0)
}
