// The programs that start another command, or hand a line to a shell.
import { decodeCharacters } from '../escapes.ts'
import { SOME_NAME } from '../places.ts'
import { extractPathTokens, pathsInCode } from './path-tokens.ts'
import { type Call, type Deeds, ifAny, type Program, type ProgramTable, readArguments, runsLines } from './program.ts'
import { asksOnlyForInfo } from './tools.ts'

/** `chdir` names the options that give the command its folder; `own` counts the operands before the command. */
const launcher =
  (valued = '', { chdir = '', own = 0 } = {}): Program =>
  ({ args }) => {
    // Reading ends at the first operand, so that options behind the command stay in its words:
    // `nice -n 5 rm -r x` runs `rm -r x`.
    const { operands, values } = readArguments(args, `${valued} ${chdir}`, { endsAtOperand: true })
    return { folder: values(chdir).at(-1), runs: [operands.slice(own)] }
  }

/**
 * The script's own text may be unknown, so the current folder counts as filled, and its arguments
 * only as paths that it may write.
 */
const runsScript = (args: string[], isOnWindows: boolean): Deeds => ({
  fills: ['.'],
  mentions: extractPathTokens(args, isOnWindows),
})

/** The words of a command as one line again. A single word is that line. */
const lineOf = (words: string[]) =>
  words.map((word) => (words.length > 1 && /\s/.test(word) ? `"${word}"` : word)).join(' ')

export const LAUNCHERS: ProgramTable = {
  'sudo doas': launcher('-u -g -p -h --user --group', { chdir: '-D --chdir' }),
  'env cross-env'(call) {
    const split = '-S --split-string'
    const { operands, values } = readArguments(call.args, `${split} -u --unset -C --chdir`, { endsAtOperand: true })
    const [line] = values(split)
    if (line === undefined) return launcher('-u --unset', { chdir: '-C --chdir' })(call)
    // What follows the split string is appended to it, so `env -S "node x" y` becomes the line
    // `node x y`.
    return { folder: values('-C --chdir').at(-1), shell: { lines: [[line, ...operands].join(' ')] } }
  },
  'exec nohup setsid builtin busybox call time': launcher('-a -f'),
  'nice ionice stdbuf watch': launcher('-n -c -i -o -e'),
  timeout: launcher('-s -k --signal --kill-after', { own: 1 }),
  flock({ args }) {
    // The first operand is the lock file and is dropped. Because reading ends there, a `-c` behind
    // it survives as a word for the next line to test.
    const [, ...words] = readArguments(args, '-w -E --timeout', { endsAtOperand: true }).operands
    return /^(?:-c|--command)$/.test(words[0] ?? '') ? runsLines(words.slice(1)) : { runs: [words] }
  },
  script({ args }) {
    const { operands, values } = readArguments(args, '-c --command -E -o -m -I -O -B -T')
    return { writes: ifAny(operands.length > 0 ? operands : ['typescript']), ...runsLines(values('-c --command')) }
  },
  // With `-v` or `-V` nothing is started; the names are only looked up.
  command: (call) => (/^-[vV]$/.test(call.args[0] ?? '') ? { prints: call.args.slice(1) } : launcher()(call)),
  'start runas'({ args }) {
    const isFolder = (at: number) => /^\/d$/i.test(args[at - 1] ?? '')
    // The first word in quotes is the title of the window.
    const isTitle = (at: number) => at === 0 && args.length > 1 && /^$|\s/.test(args[0]!)
    // In `start "My App" /d out node x` this passes over the title, the switch and its folder, and
    // stops at `node`, index 3. Quotes are gone by now, so a title shows only by being empty or
    // having a blank in it.
    const at = args.findIndex((arg, at) => !arg.startsWith('/') && !isFolder(at) && !isTitle(at))
    return at < 0 ? {} : { folder: args.slice(0, at).find((_, at) => isFolder(at)), runs: [args.slice(at)] }
  },
  xargs({ args, input, textIn }) {
    const valued = '-I -n -P -L -d -a -s -E --arg-file --delimiter'
    const { operands, has, values } = readArguments(args, valued, { endsAtOperand: true })
    const [mark] = values('-I')
    // An explicit delimiter wins. With `-I` or `-0` items end at line breaks, so names with blanks
    // stay whole: `a b` is one item there, but two by default.
    const [end = mark || has('-0 --null') ? '\n' : /\s+/] = values('-d --delimiter').map(decodeCharacters)
    const fed = [...input, ...textIn(values('-a --arg-file'))]
    // When nothing is known of the input, `SOME_NAME` stands in, so the command is still judged
    // with an operand.
    const items = fed.length > 0 ? fed.flatMap((text) => text.split(end)).filter(Boolean) : [SOME_NAME]
    if (!mark) return { runs: [[...operands, ...items]] }
    // With a mark there is one command for each item: `xargs -I {} mv {} out`, fed `a` and `b`,
    // runs `mv a out` and `mv b out`.
    return { runs: items.slice(0, 20).map((item) => operands.map((word) => word.replaceAll(mark, item))) }
  },

  'eval invoke-expression iex': ({ args }) => ({ shell: { lines: [args.join(' ')] } }),
  // Scripts of these names only set variables.
  'source .': ({ args: [script = '', ...rest], textIn, isOnWindows }) => ({
    ...(/(?:activate|env|nvm\.sh|rc|profile|os-release)$/.test(script) ? {} : runsScript(rest, isOnWindows)),
    shell: { lines: textIn([script]), dialect: 'posix', parameters: [script, ...rest], isScript: true },
  }),
  // Only the first operand is code; the signals follow it.
  trap: ({ args }) => ({ shell: { lines: readArguments(args).operands.slice(0, 1) } }),
  su: ({ args }) => ({
    shell: { lines: readArguments(args, '-c --command').values('-c --command'), dialect: 'posix' },
  }),
  'sh bash zsh dash fish ksh': posixShell,
  cmd({ args }) {
    const at = args.findIndex((arg) => /^\/[ck]/i.test(arg))
    if (at < 0) return {}
    // The command may be attached to the switch: `/cdir` leaves `dir`, while a bare `/c` leaves an
    // empty string that the filter drops.
    const words = [args[at]!.slice(2), ...args.slice(at + 1)].filter(Boolean)
    return { shell: { lines: [lineOf(words)], dialect: 'cmd' } }
  },
  'powershell pwsh': powerShell,
}

function posixShell({ args, input, textIn, isOnWindows }: Call): Deeds {
  if (asksOnlyForInfo(args)) return {}
  // `-o` needs its value here, or `pipefail` in `bash -o pipefail x.sh` would be taken for the
  // script.
  const { operands, has } = readArguments(args, '-o -O', { endsAtOperand: true })
  const [first, ...rest] = operands
  // `-c` is read as a plain flag, so joined forms such as `-ec` work and the line is the first
  // operand. What follows starts at `$0`: in `sh -c 'echo $0' a` that is `a`.
  if (has('-c')) return { shell: { lines: [first ?? ''], dialect: 'posix', parameters: rest } }
  if (has('-n')) return {} // only checks the syntax
  const isFed = first === undefined || has('-s')
  // `$0` comes first in the list. A script file supplies it as its own first operand, but a shell
  // that is fed its text has none, so `sh` is put in front.
  const parameters = isFed ? ['sh', ...operands] : operands
  const lines = isFed ? input : textIn([first])
  return { ...runsScript(rest, isOnWindows), shell: { lines, dialect: 'posix', parameters, isScript: !isFed } }
}

function powerShell({ args, isOnWindows }: Call): Deeds {
  if (asksOnlyForInfo(args)) return {}
  const takesValue = (arg = '') => /^-(?:ex|ep$|w|inp|out)/i.test(arg)
  // Finds the first word that is neither an option nor the value of one: `-ExecutionPolicy Bypass
  // -Command rm x` passes over `Bypass` and yields the line `rm x`.
  const at = args.findIndex((arg, at) => !arg.startsWith('-') && !takesValue(args[at - 1]))
  // Behind `-File` that word is a script, and only what follows it is an argument. With no such
  // word at all, `at` is -1 and the slice keeps every argument.
  if (at < 0 || /^-f/i.test(args[at - 1] ?? '')) return runsScript(args.slice(at + 1), isOnWindows)
  const line = args.slice(at).join(' ')
  const shell: Deeds['shell'] = { lines: [line], dialect: 'powershell' }
  // A call into .NET, such as `[IO.File]::Delete(…)`, is code like any other.
  return /\[(?:System\.)?IO\./i.test(line) ? { shell, fills: ['.'], mentions: pathsInCode(line) } : { shell }
}
