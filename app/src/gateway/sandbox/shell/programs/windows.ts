// The commands of cmd.exe and PowerShell, and the two that POSIX has under the same name.
import { type Call, ifAny, orHere, type ProgramTable, readArguments, within, wordSet } from './program.ts'

/** Without the switches of either shell. */
const operandsOf = (args: readonly string[]) => args.filter((arg) => !/^[/-]/.test(arg))

/** A comma or semicolon parts two names like a blank. */
const namesOf = (args: readonly string[]) => operandsOf(args).flatMap((arg) => arg.split(/[,;=]/))

/**
 * On Windows `mkdir a,b` makes two folders. Elsewhere a comma is part of the name, and `-m` takes
 * a mode, so `mkdir -m 755 a` makes only `a`.
 */
const foldersOf = ({ args, isOnWindows }: Call) => (isOnWindows ? namesOf(args) : readArguments(args, '-m').operands)

/**
 * The value behind one of these is text, and has to be skipped or it would pass for a positional
 * path.
 */
const TEXT_PARAMETERS = wordSet('-value -encoding -itemtype -type -filter -include -exclude -erroraction -inputobject')

/** What a cmdlet is given as paths, by name or by position. */
function cmdletPaths(args: readonly string[]) {
  const positional: string[] = []
  const named = new Map<string, string>()
  for (let at = 0; at < args.length; at++) {
    // A value may be glued on with a colon. Only the first colon parts them, so `-Path:C:\x` gives
    // `C:\x`.
    const [, name = '', glued] = /^(-\w+)(?::(.*))?$/s.exec(args[at]!) ?? []
    const key = name.toLowerCase()
    // The order of these tests matters: `-DestinationPath` also ends in `path` and must be caught
    // as the target first. A switch such as `-Recurse` matches none and is dropped without taking
    // the next argument.
    if (!key) positional.push(args[at]!)
    else if (TEXT_PARAMETERS.has(key)) at += glued === undefined ? 1 : 0
    else if (/^-(?:dest|outf)/.test(key)) named.set('target', glued ?? args[++at] ?? '')
    else if (/path$/.test(key)) named.set('path', glued ?? args[++at] ?? '')
  }
  // A named path leaves the positional ones untouched, so in `Copy-Item -Path a b` the target is
  // `b`, just as in `Copy-Item a b`.
  const path = named.get('path') ?? positional.shift()
  return { paths: path?.split(',') ?? [], target: named.get('target') ?? positional.shift(), positional }
}

export const WINDOWS_PROGRAMS: ProgramTable = {
  'mkdir md': (call) => ({ makes: foldersOf(call) }),
  rmdir: (call) => ({ removes: foldersOf(call) }),
  'del erase rd': ({ args }) => ({ removes: namesOf(args) }),
  'copy xcopy': ({ args }) => ({ writes: orHere(operandsOf(args).slice(1).slice(-1)) }),
  // The source counts as well when `/mov` or `/move` empties it: `robocopy a b` fills `b`, with
  // `/move` both. Operands after the second are file patterns, not folders.
  robocopy: ({ args }) => ({ fills: operandsOf(args).slice(args.some((arg) => /^\/move?$/i.test(arg)) ? 0 : 1, 2) }),
  'move ren rename': ({ args }) => ({ writes: namesOf(args) }),
  mklink({ args }) {
    const [path = '', to = ''] = operandsOf(args)
    // The removal stands for the link's own entry, not for what it points to; `links` lets later
    // commands of the line be followed through it.
    return { removes: [path], links: [{ path, to }] }
  },
  // Without a `+` or `-` flag it only shows attributes. `operandsOf` already drops `-h`, but `+r`
  // has to be filtered out here.
  attrib: ({ args }) =>
    args.some((arg) => /^[+-]/.test(arg)) ? { writes: operandsOf(args).filter((arg) => arg[0] !== '+') } : {},
  'taskkill setx': () => ({ writes: [] }),

  'get-content gc select-string write-host write-output test-path select-object where-object': () => ({}),
  'get-childitem gci get-item': ({ args }) => ({ prints: orHere(cmdletPaths(args).paths) }),
  'remove-item ri rename-item'({ args, input }) {
    const { paths, target, positional } = cmdletPaths(args)
    // These have no destination, so what `cmdletPaths` took for a target goes back into the list:
    // `ri a b` removes both.
    return { removes: orHere([...paths, ...(target ? [target] : []), ...positional, ...input]) }
  },
  'set-content add-content clear-content out-file tee-object export-csv': ({ args }) => ({
    writes: cmdletPaths(args).paths,
  }),
  'new-item ni'({ args }) {
    const { paths, target } = cmdletPaths(args)
    return { writes: orHere(paths).map((path) => (target ? within(path, target) : path)) }
  },
  'copy-item move-item compress-archive expand-archive'({ name, args, input }) {
    const { paths, target } = cmdletPaths(args)
    // With piped sources the only positional argument is the destination, yet `cmdletPaths` files
    // it under `paths`. `gci | Copy-Item out` therefore writes `out`.
    const isPiped = input.length > 0 && !target
    return {
      writes: isPiped ? orHere(paths) : [target ?? '.'],
      removes: name === 'move-item' ? [...paths, ...input] : undefined,
    }
  },
  'invoke-webrequest invoke-restmethod iwr irm': ({ args }) => ({
    writes: ifAny(args.filter((_, at) => /^-outf/i.test(args[at - 1] ?? ''))),
    usesNetwork: true,
  }),
}
