// Follows a command line as its shell would, through folders, variables and the lines that it hands to other shells, and
// gathers what it is going to do. Nothing is run.
import { readCmdLine } from './cmd-reader.ts'
import { expandCommand, expandWord, type Values } from './expansion.ts'
import { routeOf, SOME_NAME } from './places.ts'
import { readPosixLine, readPowerShellLine } from './posix-reader.ts'
import { baseNameOf, deedsOf } from './programs/known-programs.ts'
import { changesFiles, type Deeds, ifAny } from './programs/program.ts'
import { bareText, MAX_NESTING, type Script, type Step } from './syntax.ts'
import { createVariables, withoutAssignments } from './variables.ts'
import { createFolderChange, type Shell } from './working-folder.ts'
import { createWriteTargets, type Surroundings, type WriteTarget } from './write-targets.ts'
import { createWrittenFiles } from './written-files.ts'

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

/** How a step ended: what it printed, and where the shell is if it failed. */
interface Outcome {
  printed: string[]
  ifFailed: string[]
}

const SILENT: Outcome = { printed: [], ifFailed: [] }
const READERS = { posix: readPosixLine, powershell: readPowerShellLine, cmd: readCmdLine }
/** What they are given runs in the same shell. */
const STAYS_RE = /^(?:eval|source|\.)$/
/** Models write these lines, and a short one can unfold without end. */
const WORK_MAX_CHARS = 500_000

const union = (a: string[], b: string[]) => [...new Set([...a, ...b])]

export function readCommandEffects(text: string, surroundings: Surroundings): CommandEffects {
  const { dialect, folder, homeDir } = surroundings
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
  const variables = createVariables(surroundings, spend)
  const files = createWrittenFiles(homeDir, spend)
  const functions = new Map<string, Script>()
  /** The functions and lines that are being followed. */
  const open: (Script | string)[] = []
  const changeFolder = createFolderChange({ homeDir, mayBeThere: targets.mayBeThere, spend })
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
      fileOf: (script) => files.createPipe(followScript(script, { ...shell }, input)),
      ofVariable: (name) => variables.get(name, shell, input),
    }
  }

  /** Returns what it printed. */
  function followScript(script: Script, shell: Shell, input: string[]): string[] {
    let printed: string[] = []
    let piped: string[] | null = null
    /** Where the shell is if the steps since the last `;` were left out. */
    let passedBy: string[] = []
    /** Where it has been at the start of each branch. */
    let beforeBranches: string[] = []
    for (const step of script) {
      const { joint, startsBranch } = step
      if (startsBranch) shell.folders = beforeBranches = union(beforeBranches, shell.folders)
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
    shell.folders = union(shell.folders, beforeBranches)
    return printed
  }

  function followStep(step: Step, shell: Shell, piped: string[]): Outcome {
    const values = valuesIn(shell, piped)
    const expand = (words: Step['words']) => words.flatMap((word) => expandWord(word, values))
    const { folders } = shell
    const fed = [...expand(step.documents), ...files.read(expand(step.inputs), folders)]
    const outputs = expand(step.outputs)
    record({ writes: ifAny(outputs) }, folders)
    const outcome = followWords(step, shell, fed.length > 0 ? fed : piped, values)
    files.write(outputs, folders, outcome.printed.length > 0 ? outcome.printed : piped)
    return outcome
  }

  function followWords(step: Step, shell: Shell, input: string[], values: Values): Outcome {
    const { folders } = shell
    if (step.group && step.defines) {
      functions.set(step.defines, step.group.script)
      return SILENT
    }
    if (step.group) {
      const { script, isSubshell } = step.group
      return { printed: followScript(script, isSubshell ? { ...shell } : shell, input), ifFailed: shell.folders }
    }
    const [first, name, , ...items] = step.words
    if (bareText(first) === 'for') {
      // Without a list it goes through the parameters.
      const list = step.words.length > 2 ? expandCommand(items, values).flat() : values.ofVariable('@')
      variables.set(bareText(name), list ?? [])
      return SILENT
    }
    if (step.words.length === 0) return { printed: input, ifFailed: [] } // `$(< file)`
    const readings = expandCommand(step.words, values)
    if (variables.assign(readings, input)) return SILENT
    const ifFailed = changeFolder(readings, shell)
    if (ifFailed) return { printed: [], ifFailed }
    const printed = readings.flatMap((words) => followCommand(words, shell, input))
    if (shell.dialect === 'posix')
      variables.set(
        '_',
        readings.flatMap((words) => words.at(-1) ?? []),
      )
    // So that `mkdir a && cd a` is known to end in `a`.
    return { printed, ifFailed: readings[0]?.[0] === 'mkdir' ? [] : folders }
  }

  /** Returns what it printed. */
  function followCommand(words: string[], shell: Shell, input: string[]): string[] {
    spend(words.join().length + input.join().length)
    const { command, outputs, lines } = withoutAssignments(words)
    const [program, ...args] = command
    if (program === undefined) return []
    const body = functions.get(program)
    if (body && !isRepeated(body)) return variables.withParameters(command, () => followBody(body, shell, input))

    const name = baseNameOf(program)
    effects.commands.push(command)
    if (name === 'pwd') return shell.folders
    if (name === 'alias') args.forEach(defineAlias)
    const textIn = (paths: string[]) =>
      paths.flatMap((path) => (path === '/dev/stdin' ? input : files.read([path], shell.folders)))
    const script = /[\\/]/.test(program) ? textIn([program]) : []
    if (script.length > 0) {
      const [, interpreter = 'sh'] = /^#! *(.+)/.exec(script[0]!) ?? []
      return followCommand([...interpreter.split(/\s+/), ...command], shell, input)
    }

    const deeds = deedsOf(program, { name, args, input, textIn, spend, isOnWindows })
    const { folder: own, prints = [], runs = [], shell: handed } = deeds
    const folders = own ? shell.folders.map((from) => routeOf(own, from, homeDir)) : shell.folders
    record(deeds, folders)
    targets.add({ mentions: outputs }, folders)
    if (deeds.text) files.write([...(deeds.writes ?? []), ...(deeds.overwrites ?? [])], folders, deeds.text)

    const inner = { ...shell, folders, dialect: handed?.dialect ?? shell.dialect }
    const given = handed?.lines ?? []
    const reader = STAYS_RE.test(name) ? shell : inner
    // A shell that is fed its lines has nothing else to read.
    const unread = given === input ? [] : input
    const before = effects.targets.length
    const printed = deeper(() => [
      ...prints,
      ...lines.flatMap((line) => followLine(line, { ...shell })),
      ...runs.flatMap((command) => followCommand(command, inner, input)),
      ...variables.withParameters(handed?.parameters, () => given.flatMap((line) => followLine(line, reader, unread))),
    ])
    // What a script does with values from elsewhere isn't seen, whoever wrote it.
    if (handed?.isScript)
      for (const target of effects.targets.splice(before)) if (target.route !== null) effects.targets.push(target)
    return printed
  }

  function defineAlias(definition: string) {
    const [, alias, line] = /^([^=]+)=(.*)$/s.exec(definition) ?? []
    if (alias) functions.set(alias, readPosixLine(`${line} "$@"`))
  }

  function followLine(line: string, shell: Shell, input: string[] = []): string[] {
    spend(line.length)
    return isRepeated(line) ? [] : followBody(line, shell, input)
  }

  function followBody(body: Script | string, shell: Shell, input: string[]): string[] {
    open.push(body)
    const printed = followScript(typeof body === 'string' ? READERS[shell.dialect](body) : body, shell, input)
    open.pop()
    return printed
  }

  /** What calls itself is followed twice: the second time shows what it hands itself. */
  const isRepeated = (body: Script | string) => open.filter((other) => other === body).length > 1

  function record(deeds: Deeds, folders: string[]) {
    targets.add(deeds, folders)
    effects.mayWrite ||= changesFiles(deeds)
    effects.usesNetwork ||= deeds.usesNetwork === true
    effects.install ||= deeds.install ?? ''
  }

  try {
    const script = READERS[dialect](text)
    effects.chained = countChained(script)
    followScript(script, { dialect, folders: [folder], previous: [folder] }, [])
  } catch (error) {
    if (!(error instanceof RangeError)) throw error
    // What can't be followed may write anywhere.
    effects.mayWrite = true
    const path = `${SOME_NAME}${text.slice(0, 80)}`
    effects.targets.push({ token: path, path, route: null, kind: 'file' })
  }
  return effects
}

function countChained(script: Script): number {
  const inStep = ({ joint, group }: Step) =>
    Number(joint === '&&' || joint === '||') + countChained(group?.script ?? [])
  return script.reduce((count, step) => count + inStep(step), 0)
}
