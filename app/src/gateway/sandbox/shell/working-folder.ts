// Where a shell is as a line goes on: `cd` and its kin.
import { resolveToken } from './places.ts'
import type { Dialect } from './syntax.ts'

export interface Shell {
  dialect: Dialect
  /** Where it may be: more than one place after a `cd` that may not have happened. */
  folders: string[]
  /** For `cd -`. */
  previous: string[]
  /** For `popd`. */
  pushed?: { folders: string[]; below: Shell['pushed'] }
}

export interface FolderChangeDeps {
  homeDir: string
  mayBeThere(folder: string): boolean
  spend(characters: number): void
}

const CHANGE_RE = /^(?:cd|chdir|pushd|set-location|push-location)$/i
const BACK_RE = /^(?:popd|pop-location)$/i
const DRIVE_RE = /^[a-z]:$/i

export function createFolderChange({ homeDir, mayBeThere, spend }: FolderChangeDeps) {
  /** Where the shell is if the change fails; null for a command that is no change of folder. */
  return function changeFolder(readings: string[][], shell: Shell): string[] | null {
    const commands = readings.map((words) => (/^(?:command|builtin)$/.test(words[0] ?? '') ? words.slice(1) : words))
    const program = commands[0]?.[0] ?? ''
    const { dialect, folders, previous, pushed } = shell
    if (BACK_RE.test(program)) {
      shell.folders = pushed?.folders ?? folders
      shell.pushed = pushed?.below
      return []
    }
    const isDrive = dialect !== 'posix' && DRIVE_RE.test(program)
    if (!isDrive && !CHANGE_RE.test(program)) return null

    const operands = isDrive ? [`${program}\\`] : commands.map(([, ...args]) => folderOperand(args, dialect))
    const moves = operands
      .flatMap((operand) => (operand === '-' ? previous : operand))
      .flatMap((token) =>
        folders.map((from) => {
          spend(from.length + token.length)
          return { from, to: resolveToken(token, from, homeDir) }
        }),
      )
    shell.folders = [...new Set(moves.map(({ to }) => to))]
    shell.previous = folders
    if (/^push/i.test(program)) shell.pushed = { folders, below: pushed }
    return moves.filter(({ to }) => !mayBeThere(to)).map(({ from }) => from)
  }
}

function folderOperand(args: string[], dialect: Dialect): string {
  if (dialect !== 'cmd') return args.find((arg) => !/^-./.test(arg)) ?? '~'
  // cmd.exe takes the rest of the line, blanks and all, and stays where it is without one.
  return args.filter((arg) => !/^\/d$/i.test(arg)).join(' ') || '.'
}
