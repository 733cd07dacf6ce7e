// What may be a path among the arguments, or in the code, of a program that is free to do anything with them.
import { wordSet } from './program.ts'

/** Their values are patterns, messages, addresses and files that are only read. */
const NOT_WRITTEN = wordSet(
  '-k -m -t -g -run --grep --filter --message --title --body --testNamePattern --base --base-href --base-url ' +
    '--public-path --url --config --python --input --require --import',
)
const WINDOWS_SWITCH_RE = /^\/[^\\/:]*(?::|$)/

export function extractPathTokens(args: readonly string[], isOnWindows: boolean): string[] {
  return args.flatMap((arg, at) => {
    if (NOT_WRITTEN.has(args[at - 1] ?? '')) return []
    const [, name = '', value] = /^([\w./:-]+)=(.*)$/s.exec(arg) ?? []
    if (value !== undefined && !/^\.{0,2}\//.test(name)) return NOT_WRITTEN.has(name) ? [] : value
    if (isOnWindows && WINDOWS_SWITCH_RE.test(arg)) return arg.replace(WINDOWS_SWITCH_RE, '').replace(/^\w+=/, '')
    if (arg.startsWith('-')) return /^-[^-IL]([./~\0].*)/s.exec(arg)?.[1] ?? []
    return arg
  })
}

const PATH_REST = String.raw`[^\s'"\`)\]};&|,]*`
/** A slash before a blank or a slash divides, or begins a comment. */
const ROOTED_PATH_RE = new RegExp(String.raw`(?<![^\s='"\`([{;,>])(?:~?/[\w.]|[a-z]:[\\/]|\\\\\w+\\)${PATH_REST}`, 'gi')
/** `../x` is mostly an import, so it counts only where it is handed to something that changes files. */
const CHANGED_PATH_RE = new RegExp(
  String.raw`(?:open|path|write|append|rm|unlink|remove|dir|rename|copy|move|save)\w{0,12}[( ](?:['"][^'"\n]{0,200}['"], ?)?['"](\.\.${PATH_REST})`,
  'gi',
)

export function pathsInCode(code: string): string[] {
  return [...(code.match(ROOTED_PATH_RE) ?? []), ...Array.from(code.matchAll(CHANGED_PATH_RE), (found) => found[1]!)]
}

const TEXT = String.raw`['"\`]([^'"\`\n]{1,300})['"\`]`
/** Calls that do nothing but change the file or folder that they name. */
const CHANGE_CALL_RE = new RegExp(
  String.raw`\b(?:(?:write|append)File|createWriteStream|mkdir|makedirs|rm|unlink|os\.remove)\w*\(${TEXT}` +
    String.raw`|\b(?:open|Path)\(${TEXT}(?:, ?(?:mode=)?['"][wax]|\)\.(?:write|mkdir|touch|unlink))`,
  'g',
)

/** A script may name any path to read it, so only what it plainly changes counts. */
export const pathsChangedBy = (script: string) =>
  Array.from(script.matchAll(CHANGE_CALL_RE), (found) => (found[1] ?? found[2])!)

/** For code in which every path that leads out is suspect. */
export const quotedPathsIn = (code: string) => code.match(/\.\.\/[^\s'"`;|)]*/g) ?? []

/** The commands that code hands to a shell, as in `os.system("rm x")`. */
export const linesInCode = (code: string) =>
  Array.from(
    code.matchAll(/\b(?:system|popen|exec|execSync|check_output|run|call)[( ] ?(['"`])(.{1,999}?)\1/g),
    (found) => found[2]!,
  )
