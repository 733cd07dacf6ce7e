// What a run of a command-line checker yields, and how its findings are shared out among files.
import { withSlashes } from '../../../foundation/base/slashes.ts'
import { type DiagnosticLimits, firstOf, isError, type LspDiagnostic, limitDiags } from '../diagnostic.ts'
import { absolutePath, fileKey, foldersUpFrom, isUnderRoot, relativeTo } from '../paths.ts'

export type Linter = 'eslint' | 'ruff' | 'prettier'
export type RemoteEngine = 'tsc' | Linter
export type ScanEngine = RemoteEngine | 'pyright'

export interface ReportedDiagnostic extends LspDiagnostic {
  /** As the checker names it. */
  file: string
}

export interface CheckerOutput {
  code: number
  stdout: string
  stderr: string
}

export interface CheckerFailure {
  ok: false
  error: string
  /** The end of its output. */
  detail: string
  /** Null when the command did not come to its end. */
  exitCode: number | null
  timedOut?: true
}

export interface CheckerFindings {
  ok: true
  /** Where it ran. */
  projectRoot: string
  records: ReportedDiagnostic[]
  /** The files of which it can tell, where it does not look at all that it is asked about. */
  judged?: string[]
  /** An error kept it from looking at the other files. */
  isCutShort?: boolean
}

/** A checker that did not run has found nothing, which is not the same as a clean file. */
export type CheckerRun = CheckerFindings | CheckerFailure

/** The files that each checker is asked about one by one. */
export const CHECKED_FILES: Record<RemoteEngine, RegExp> = {
  tsc: /\.(?:[jt]sx?|[cm]js)$/i,
  eslint: /\.(?:[jt]sx?|[cm]js|vue)$/i,
  ruff: /\.py$/i,
  prettier: /\.(?:[jt]sx?|[cm]js|vue|json|md|s?css|less|html|ya?ml)$/i,
}

const TAIL_CHARS = 400

export const joinedOutput = ({ stdout, stderr }: CheckerOutput) => `${stdout}\n${stderr}`

export function checkerFailure(error: string, output?: CheckerOutput): CheckerFailure {
  const text = output ? joinedOutput(output).trim() : ''
  const detail = text.length > TAIL_CHARS ? `…${text.slice(-TAIL_CHARS)}` : text
  return { ok: false, error, detail, exitCode: output?.code ?? null }
}

/** A target as a checker's argument. With a dash at its start it would be an option. */
export function targetArgument(target: string, projectRoot: string): string {
  const path = relativeTo(projectRoot, target) || target
  return /^[-@!]/.test(path) ? `./${path}` : path
}

/** The same file name is not enough: a project has many an `index.ts`. */
export function pathsMatch(reported: string, target: string, projectRoot: string): boolean {
  const wanted = fileKey(target)
  // Where the root is reached through a link, checkers name the real place.
  if (reported.startsWith('/') && !isUnderRoot(reported, projectRoot))
    return fileKey(reported).endsWith(`/${relativeTo(projectRoot, target)?.toLowerCase()}`)
  // cargo counts from the top of its own workspace, which may lie above the crate.
  return foldersUpFrom(projectRoot).some((folder) => fileKey(absolutePath(reported, folder)) === wanted)
}

export const NOT_JUDGED = 'tsc 没有检查这个文件的类型：它不在 tsconfig 的范围内，或别处的语法错误中断了检查'

/** Without findings, only a file that was looked at is clean. A plain script may well be none of tsc's business. */
export const isJudged = ({ judged, projectRoot }: CheckerFindings, target: string) =>
  !judged || !/\.[cm]?tsx?$/i.test(target) || judged.some((file) => pathsMatch(file, target, projectRoot))

const withoutFile = ({ file: _, ...diagnostic }: ReportedDiagnostic): LspDiagnostic => diagnostic

export function findingsOfFile({ projectRoot, records }: CheckerFindings, target: string, limits: DiagnosticLimits) {
  const byFile = Map.groupBy(records, ({ file }) => file)
  const own = [...byFile].flatMap(([file, found]) => (pathsMatch(file, target, projectRoot) ? found : []))
  return limitDiags(own.map(withoutFile), limits)
}

export interface ProjectScanItem {
  file: string
  diagnostics: LspDiagnostic[]
}

/** The files of the project that have findings, those with errors first. */
export function groupByFile(
  { projectRoot, records }: CheckerFindings,
  limits: DiagnosticLimits & { maxFiles?: number },
): ProjectScanItem[] {
  const placed = records
    .map((record) => ({ ...record, file: absolutePath(record.file, projectRoot) }))
    .filter(({ file }) => relativeTo(projectRoot, file))
  const items = [...Map.groupBy(placed, ({ file }) => withSlashes(file).toLowerCase()).values()]
    .map((found) => ({ file: found[0]!.file, diagnostics: limitDiags(found.map(withoutFile), limits) }))
    .filter(({ diagnostics }) => diagnostics.length)
  return firstOf(
    items.sort((a, b) => compareByErrors(a, b) || a.file.localeCompare(b.file)),
    limits.maxFiles,
  )
}

export const compareByErrors = (a: ProjectScanItem, b: ProjectScanItem) =>
  Number(b.diagnostics.some(isError)) - Number(a.diagnostics.some(isError))
