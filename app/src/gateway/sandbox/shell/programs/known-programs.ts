// What a call of any program does: by its table, or by what can be told of a program that is in none.
import { UNKNOWN } from '../places.ts'
import { FILE_PROGRAMS, filteredBy } from './files.ts'
import { git } from './git.ts'
import { LAUNCHERS } from './launchers.ts'
import { extractPathTokens } from './path-tokens.ts'
import {
  type Call,
  changesFiles,
  type Deeds,
  ifAny,
  lastNameOf,
  type ProgramTable,
  readArguments,
  wordSet,
} from './program.ts'
import { SYSTEM_PROGRAMS } from './system.ts'
import { openEnded, TOOL_PROGRAMS } from './tools.ts'
import { WINDOWS_PROGRAMS } from './windows.ts'

/** The paths that they are given lie on another machine, or in a container. */
const REMOTE_PROGRAMS: ProgramTable = {
  'ssh sftp ftp telnet nc ncat': (call) => ({ writes: namesWriter(call) ? [] : undefined, usesNetwork: true }),
  'docker podman kubectl adb'(call) {
    const [verb] = call.args
    if (verb === 'cp' || verb === 'pull')
      return {
        writes: call.args
          .slice(2)
          .slice(-1)
          .filter((path) => !/^[^/\\]{2,}:/.test(path)),
      }
    return { writes: outputsOf(call) ?? (verb === 'run' || namesWriter(call) || asksForChange(call) ? [] : undefined) }
  },
}

const PROGRAMS = new Map(
  [FILE_PROGRAMS, SYSTEM_PROGRAMS, WINDOWS_PROGRAMS, TOOL_PROGRAMS, LAUNCHERS, REMOTE_PROGRAMS, { git }]
    .flatMap((table) => Object.entries(table))
    .flatMap(([names, program]) => names.split(' ').map((name) => [name, program] as const)),
)

/** Called by a relative path, or with the ending of a script. */
const SCRIPT_RE = /^(?![a-z]:)[^\\/~]+[\\/]|\.(?:sh|bat|ps1)$/i

export function baseNameOf(program: string): string {
  const name = lastNameOf(program).toLowerCase()
  return name.replace(/\.(?:exe|cmd|bat|ps1)$/, '').replace(/^(python|pip)[\d.]+$/, '$1')
}

export function deedsOf(program: string, call: Call): Deeds {
  const known = PROGRAMS.get(call.name)
  // `./test` is the project's own script, whatever else has that name; `.venv/bin/pip` is pip.
  const isScript = SCRIPT_RE.test(program)
  if (known && (!isScript || /bin[\\/]|scripts\\/i.test(program))) return { prints: filteredBy(call), ...known(call) }
  const rewrites = call.args.some((arg) => /^--(?:write|fix|in-place)$/.test(arg))
  if (isScript || rewrites || program.startsWith(UNKNOWN) || namesWriter(call)) return openEnded(call)
  const outputs = outputsOf(call)
  if (!outputs && asksForChange(call)) return { writes: [] }
  return { writes: outputs, mentions: ['.', ...extractPathTokens(call.args, call.isOnWindows)] }
}

/** What a tool that manages something else is told to do with it: `kubectl delete`, `terraform apply`, `gh pr merge`. */
const CHANGING_VERBS = wordSet(
  'add apply attach build close commit create delete deploy destroy detach down drain drop edit exec import install ' +
    'kill load login logout merge move patch post promote prune publish pull purge push put rb release remove rename ' +
    'replace reset restart restore rollback rollout scale send set start stop sync tag taint trigger uninstall up ' +
    'update upgrade upload write',
)

const asksForChange = ({ args }: Call) =>
  readArguments(args)
    .operands.slice(0, 3)
    .some((word) => CHANGING_VERBS.has(word.toLowerCase()))

/** Whether a program that writes stands among the arguments, as in `strace rm x`. */
function namesWriter(call: Call): boolean {
  const words = call.args.flatMap((arg) => (call.name === 'ssh' ? arg.split(/\s+/) : arg))
  return words.some((word, at) => {
    const name = word.toLowerCase()
    const deeds = PROGRAMS.get(name)?.({ ...call, name, args: words.slice(at + 1, at + 4) })
    return deeds !== undefined && (changesFiles(deeds) || deeds.shell !== undefined)
  })
}

/** Only with a folder in it: `-o json` is a format. */
function outputsOf({ args }: Call): string[] | undefined {
  const options = '-o -out --out --output --outfile --output-file --outdir --out-dir --output-dir'
  return ifAny(
    readArguments(args, options)
      .values(options)
      .filter((path) => /^[.~\0]|^[^=]*[\\/]/.test(path)),
  )
}
