// Reads what the checkers print. Each reader answers null for output which shows that the checker did not do its work.
import { posix } from 'node:path'
import { fieldsOf, listOf, parseJsonOrUndefined, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { Severity } from '../diagnostic.ts'
import { withoutTypeScriptOpinions } from '../opinions.ts'
import { placeOf } from '../protocol.ts'
import { type CheckerOutput, joinedOutput, type ReportedDiagnostic } from './findings.ts'

/**
 * An empty list is an answer, namely that nothing was found. Callers must not treat null the same
 * way.
 */
export type OutputReader = (output: CheckerOutput) => ReportedDiagnostic[] | null

const LONG_MESSAGE_CHARS = 400
const LISTED_PATH_MAX_CHARS = 480

/**
 * The plain form is `src/a.ts(3,5): error TS2322: ...`, the pretty one `src/a.ts:3:5 - error
 * TS2322: ...`. A drive letter's colon stays in the file name, because digits must follow the
 * colon that ends it.
 */
const TSC_FORMS = [
  /^(?<file>.+?)\((?<line>\d+),(?<col>\d+)\):\s+(?<level>error|warning)\s+(?<code>TS\d+):\s+(?<message>.*)$/,
  /^(?<file>.+?):(?<line>\d+):(?<col>\d+)\s+-\s+(?<level>error|warning)\s+(?<code>TS\d+):\s+(?<message>.*)$/,
]
/**
 * The rule in the closing brackets is optional. In `/w/a.py:2:1 - error: "x" is not defined
 * (reportUndefinedVariable)` it becomes the code and is cut from the message.
 */
const PYRIGHT_FORM =
  /^(?<file>.+?):(?<line>\d+):(?<col>\d+)\s+-\s+(?<level>error|warning|information):\s+(?<message>.*?)(?:\s\((?<code>\w+)\))?$/
/**
 * `[^#]` passes over the `# package` headings. The prefix in `vet: ./a.go:3:2: undefined: x` is
 * dropped, which leaves `./a.go` as the file.
 */
const GO_VET_FORM = /^(?:vet: )?(?<file>[^#].*?\.go):(?<line>\d+):(?<col>\d+):\s*(?<message>.*)$/

const PRETTIER_NOISE_LINE_RE =
  /^(?:npx|npm|node)\s|^\[error\]|^\(node:\d+\)|cannot find module|ENOENT|checking formatting|code style issues found|warn\s+deprecated|npm warn/i
/**
 * Shell errors often hold a slash and would pass for a path: `/bin/sh: npx: not found` is kept out
 * by this.
 */
const PRETTIER_SHELL_ERR_RE =
  /没有那个文件|no such file or directory|not found|permission denied|is a directory|不是内部或外部命令|^[\w.-]+:\s*(?:[\u4e00-\u9fff]|no such file)/i

type Found = Partial<Record<'file' | 'line' | 'col' | 'level' | 'message' | 'code', unknown>>

function recordOf(source: string, { file, line, col, level, message, code }: Found): ReportedDiagnostic {
  // Any other level, and a missing one, counts as an error. Ruff's findings come without a level
  // and rely on this.
  const severity: Severity = level === 'warning' ? 'warning' : level === 'information' ? 'info' : 'error'
  // A place that is missing, zero or not a number becomes 1, so that line and column stay 1-based.
  const place = { line: Number(line) || 1, col: Number(col) || 1 }
  return { file: textOf(file), severity, ...place, message: trimmed(message), code: textOf(code), source }
}

const shortened = (message: unknown) => trimmed(message).slice(0, LONG_MESSAGE_CHARS)

const linesOf = (output: CheckerOutput) =>
  joinedOutput(output)
    .split('\n')
    .map((line) => line.trim())

/**
 * A line that doesn't fit the form has no groups, and the empty list makes it vanish.
 */
const linesLike = (form: RegExp, output: CheckerOutput) =>
  linesOf(output).flatMap<Found>((line) => form.exec(line)?.groups ?? [])

/** These checkers fail when they find something. A failure without a finding has another cause. */
const unlessFailed = (records: ReportedDiagnostic[], { code }: CheckerOutput) =>
  records.length || code === 0 ? records : null

/** Warnings of the package runner or the runtime may stand around it, and may hold brackets. */
function findJsonArray(output: CheckerOutput): Record<string, unknown>[] | null {
  // The widest stretch is tried first. For `[warn] old` followed by a line `[{"a":1}]` it starts
  // at `[warn]` and doesn't parse. The second pattern then takes the array that opens at the start
  // of a line. If neither gives an array, the answer is null.
  const text = joinedOutput(output)
  const stretches = [
    text.slice(text.indexOf('['), text.lastIndexOf(']') + 1),
    /^\[(?:\]|\{.*\]|$[\s\S]*?^\])/m.exec(text)?.[0],
  ]
  return (
    stretches
      .values()
      .map((stretch) => parseJsonOrUndefined(stretch ?? ''))
      .find(Array.isArray)
      ?.map(fieldsOf) ?? null
  )
}

export const parseTscOutput: OutputReader = (output) =>
  unlessFailed(
    withoutTypeScriptOpinions(
      TSC_FORMS.flatMap((form) => linesLike(form, output)).map((found) => recordOf('typescript', found)),
    ),
    output,
  )

/** Any of these ends a run of tsc before it looks at types: of the parser, and of a configuration that it can't use. */
const PARSER_CODE = /^TS(?:100[2-5]|1010|1109|1110|112[4-9]|113\d|114[0146]|116[01]|1185|138[12]|143\d|17008|17014)$/
/**
 * One finding of another kind shows that tsc got past its configuration. The length is tested
 * because `every` is true for an empty list.
 */
const isUnusableConfig = (records: ReportedDiagnostic[]) =>
  records.length > 0 && records.every(({ code }) => /^TS5\d{3}$/.test(code))

/** With `--listFiles`: what the project consists of, without its packages. */
export function filesJudgedByTsc(output: CheckerOutput, records: ReportedDiagnostic[]) {
  // After such a run, silence about a file proves nothing, so only the files named in findings
  // count as judged.
  const isCutShort = records.some(({ code }) => PARSER_CODE.test(code)) || isUnusableConfig(records)
  const named = records.map(({ file }) => file)
  if (isCutShort) return { isCutShort, judged: named }
  // Takes absolute paths with forward slashes and an extension: `/w/src/a.ts` counts,
  // `/w/node_modules/x/index.d.ts` does not.
  const listed = linesOf(output).filter((line) => /^(?:\/|[a-z]:\/)(?!.*\/node_modules\/).+\.\w+$/i.test(line))
  return { judged: [...named, ...listed] }
}

export function referencesOf({ stdout }: CheckerOutput): string[] {
  // Cutting from the first `{` to the last `}` drops what a package runner prints around the
  // configuration.
  const config = parseJsonOrUndefined(stdout.slice(stdout.indexOf('{'), stdout.lastIndexOf('}') + 1))
  // A reference without a path gives an empty string, which the `|| []` removes.
  return listOf(fieldsOf(config).references).flatMap((reference) => textOf(fieldsOf(reference).path) || [])
}

export const parsePyrightTextOutput: OutputReader = (output) =>
  unlessFailed(
    linesLike(PYRIGHT_FORM, output).map((found) => recordOf('pyright', found)),
    output,
  )

export const parsePyrightJsonOutput: OutputReader = ({ stdout }) => {
  // `generalDiagnostics` is preferred, and `diagnostics` stands in when it is absent. Only stdout
  // is parsed, so warnings on stderr can't spoil the JSON.
  const { diagnostics, generalDiagnostics: findings = diagnostics } = fieldsOf(parseJsonOrUndefined(stdout))
  if (!Array.isArray(findings)) return null
  return findings.map(fieldsOf).map(({ file, severity, range, message, rule }) => {
    const { line, character } = placeOf(range)
    return recordOf('pyright', { file, level: severity, line, col: character, message, code: rule })
  })
}

/**
 * The array itself is the proof that eslint ran, so the exit code isn't looked at. Files without
 * messages add nothing. Syntax errors have no rule either, which is why the filter also looks at
 * the text.
 */
export const parseEslintJsonOutput: OutputReader = (output) =>
  findJsonArray(output)?.flatMap(({ filePath, messages }) =>
    listOf(messages)
      .map(fieldsOf)
      .filter(({ ruleId, message }) => ruleId || !textOf(message).startsWith('File ignored')) // no fault of the file
      .map(({ severity, line, column, message, ruleId }) => {
        const level = severity === 2 ? 'error' : severity === 1 ? 'warning' : 'information'
        return recordOf('eslint', { file: filePath, level, line, col: column, message, code: ruleId })
      }),
  ) ?? null

export const parseRuffJsonOutput: OutputReader = (output) =>
  findJsonArray(output)?.map(({ filename, location, message, code }) => {
    const { row, column } = fieldsOf(location)
    return recordOf('ruff', { file: filename, line: row, col: column, message, code })
  }) ?? null

/**
 * Cargo prints one JSON object per line. Other lines, such as those of the build itself, don't
 * have the wanted `reason` and are dropped.
 */
export const parseCargoJsonMessages: OutputReader = (output) => {
  const records = linesOf(output).flatMap((text) => {
    const { reason, message: finding } = fieldsOf(parseJsonOrUndefined(text))
    const { level, spans, message, code } = fieldsOf(finding)
    const placed = listOf(spans)
      .map(fieldsOf)
      .filter((span) => span.file_name)
    // The primary span is where the compiler puts the blame. Messages without a span, such as the
    // closing count of errors, have no file to belong to and are left out.
    const span = placed.find((span) => span.is_primary) ?? placed[0]
    if (reason !== 'compiler-message' || !span || (level !== 'error' && level !== 'warning')) return []
    const { file_name: file, line_start: line, column_start: col } = span
    // The code is nested: `{"code":"E0308"}` gives `E0308`.
    return recordOf('cargo', { file, line, col, level, message: shortened(message), code: fieldsOf(code).code })
  })
  return unlessFailed(records, output)
}

/**
 * Vet prints no level. Without the one set here, `recordOf` would make every finding an error.
 */
export const parseGoVetOutput: OutputReader = (output) =>
  unlessFailed(
    linesLike(GO_VET_FORM, output).map((found) =>
      recordOf('go vet', { ...found, level: 'warning', message: shortened(found.message) }),
    ),
    output,
  )

/** One file that prettier can't read, or that has gone, says nothing about the others. */
const BLAMES_A_FILE = /^\[error\] (?:No files matching|.+: SyntaxError)/m

const unformatted = (file: string) =>
  recordOf('prettier', {
    file,
    level: 'warning',
    message: 'File is not formatted according to Prettier',
    code: 'prettier/format',
  })

function looksLikePrettierListedPath(line: string): boolean {
  // Control characters, such as the escape of a colour code, don't belong in a listed path.
  if (line.length > LISTED_PATH_MAX_CHARS || /\p{Cc}/u.test(line)) return false
  // A path needs a slash or an extension: `src/a.ts` and `a.ts` pass, `Done` doesn't. A bare
  // `Makefile` is missed too.
  return !PRETTIER_NOISE_LINE_RE.test(line) && !PRETTIER_SHELL_ERR_RE.test(line) && /\/|\.[a-z\d]{1,12}$/i.test(line)
}

/** Of `--list-different`. Prettier exits with 1 for unformatted files, and so does a package runner that has failed. */
export const parsePrettierListOutput: OutputReader = (output) => {
  const listed = linesOf(output).map((line) => line.replace(/^\[warn\]\s+/i, ''))
  const records = listed.filter(looksLikePrettierListedPath).map(unformatted)
  // This comes before the look at the exit code, so that one unreadable file doesn't discard the
  // paths listed beside it.
  if (BLAMES_A_FILE.test(joinedOutput(output))) return records
  // Exit code 1 counts only with at least one listed path. Above 1, even listed paths are not
  // believed.
  return output.code > 1 ? null : unlessFailed(records, output)
}

/** Of `--check` for this one file. */
export const prettierCheckReader =
  (file: string): OutputReader =>
  (output) => {
    const text = joinedOutput(output)
    // Only the last part of the path is compared, so the printed path may be written differently:
    // for `src/a.ts` the output must hold `a.ts`. Exit code 1 without this match ends as null.
    const isNamed = output.code === 1 && /code style issues found/i.test(text) && text.includes(posix.basename(file))
    return unlessFailed(isNamed ? [unformatted(file)] : [], output)
  }
