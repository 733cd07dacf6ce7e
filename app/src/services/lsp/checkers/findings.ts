// What a run of a command-line checker yields, and how its findings are shared out among files.

import { foldersUpFrom } from '../../../foundation/base/folders-up-from.ts'
import { type DiagnosticLimits, firstOf, isError, type LspDiagnostic, limitDiags } from '../diagnostic.ts'
import { absolutePath, relativeTo } from '../paths.ts'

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
  records: ReportedDiagnostic[]
  /** The files of which it can tell, where it does not look at all that it is asked about. */
  judged?: string[]
  /** An error kept it from looking at the other files. */
  isCutShort?: boolean
}
export type CheckerReport = ReturnType<typeof checkerReport>

/** A checker that did not run has found nothing, which is not the same as a clean file. */
export type CheckerRun = CheckerReport | CheckerFailure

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

interface CheckedProject {
  /** Where the checker ran. */
  projectRoot: string
  /** Checkers name files by their real place, which may lie behind a link. */
  realRoot?: string
}

/** What follows the root, if the file is in the project. */
function placeOf(name: string, { projectRoot, realRoot = projectRoot }: CheckedProject): string | null {
  const path = absolutePath(name, realRoot)
  return relativeTo(realRoot, path) ?? relativeTo(projectRoot, path)
}

/** All that a name may mean, in small letters. The same file name is not enough: a project has many an `index.ts`. */
function placesOf(name: string, project: CheckedProject, foldersAbove: string[]): string[] {
  const place = placeOf(name, project)?.toLowerCase()
  const isAbsolute = name.startsWith('/')
  if (place === undefined) {
    // Of a host's root it is not known what links lead to it.
    const parts = isAbsolute ? name.toLowerCase().split('/') : []
    return parts.map((_, at) => parts.slice(at).join('/'))
  }
  // cargo counts from the top of its own workspace, which may lie above the crate.
  const above = isAbsolute ? [] : foldersAbove.filter((folder) => place.startsWith(folder))
  return [place, ...above.map((folder) => place.slice(folder.length))]
}

/**
 * Answers the names that mean a file. Each is resolved once, not for each file that is looked up: a project may have
 * thousands of both.
 */
export function createNameLookup(names: Iterable<string>, project: CheckedProject): (file: string) => string[] {
  const { projectRoot } = project
  let known: Map<string, string[]> | undefined
  function readNames() {
    const foldersAbove = foldersUpFrom(projectRoot).map((folder) => `${relativeTo(folder, projectRoot)}/`.toLowerCase())
    const byPlace = new Map<string, string[]>()
    for (const name of new Set(names))
      for (const place of placesOf(name, project, foldersAbove)) byPlace.getOrInsertComputed(place, () => []).push(name)
    return byPlace
  }
  return (file) => (known ??= readNames()).get(relativeTo(projectRoot, file)?.toLowerCase() ?? '') ?? []
}

export const NOT_JUDGED = 'tsc 没有检查这个文件的类型：它不在 tsconfig 的范围内，或别处的语法错误中断了检查'

const withoutFile = ({ file: _, ...diagnostic }: ReportedDiagnostic): LspDiagnostic => diagnostic

export interface ProjectScanItem {
  file: string
  diagnostics: LspDiagnostic[]
}

export function checkerReport({ records, judged, isCutShort = false }: CheckerFindings, project: CheckedProject) {
  const { projectRoot } = project
  const byName = Map.groupBy(records, ({ file }) => file)
  const findingsOf = (names: string[]) => names.flatMap((name) => byName.get(name)!.map(withoutFile))
  const namesOf = createNameLookup(byName.keys(), project)
  const judgedNamesOf = createNameLookup(judged ?? [], project)

  /** The files of the project that have findings, those with errors first. */
  function listFiles(limits: DiagnosticLimits & { maxFiles?: number }): ProjectScanItem[] {
    const byPlace = Map.groupBy(byName.keys(), (name) => placeOf(name, project)?.toLowerCase())
    const items = [...byPlace].flatMap(([place, names]) => {
      const diagnostics = place ? limitDiags(findingsOf(names), limits) : []
      return diagnostics.length ? { file: absolutePath(placeOf(names[0]!, project)!, projectRoot), diagnostics } : []
    })
    return firstOf(
      items.sort((a, b) => compareByErrors(a, b) || a.file.localeCompare(b.file)),
      limits.maxFiles,
    )
  }

  return {
    ok: true as const,
    projectRoot,
    rawCount: records.length,
    isCutShort,
    listFiles,
    findingsOf: (file: string) => findingsOf(namesOf(file)),
    /** Without findings, only a file that was looked at is clean. A plain script may well be none of tsc's business. */
    hasJudged: (file: string) => !judged || !/\.[cm]?tsx?$/i.test(file) || judgedNamesOf(file).length > 0,
  }
}

export const compareByErrors = (a: ProjectScanItem, b: ProjectScanItem) =>
  Number(b.diagnostics.some(isError)) - Number(a.diagnostics.some(isError))
