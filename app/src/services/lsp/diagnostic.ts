// One problem of a source file, as language servers, checkers, the store and the page all pass it on.

export type Severity = 'error' | 'warning' | 'info' | 'hint' | 'unknown'

export interface LspDiagnostic {
  severity: Severity
  /** From 1, as is the column, which counts UTF-16 code units. */
  line: number
  col: number
  message: string
  code: string
  source: string
}

export interface DiagnosticLimits {
  /** A word that is no severity keeps everything. */
  minSeverity?: string
  /** 0 keeps everything. */
  maxPerFile?: number
}

/** In the order of the protocol's numbers. */
export const SEVERITIES = ['error', 'warning', 'info', 'hint'] as const

/** A lower rank is more severe. */
export const severityRank = (name: string) => (SEVERITIES as readonly string[]).indexOf(name) + 1 || 9

/** It ends with an installation into a folder that nobody watches. */
export const missesPackage = ({ code }: LspDiagnostic) =>
  /^(?:reportMissing(?:Imports|ModuleSource)|(?:TS)?(?:2307|2580|2582|2591|2688|2792|7016))$/.test(code)

export const isError = ({ severity }: LspDiagnostic) => severity === 'error'

export function filterByMinSeverity<T extends LspDiagnostic>(items: readonly T[], minSeverity?: string): T[] {
  const threshold = severityRank(minSeverity || 'warning')
  return items.filter(({ severity }) => severityRank(severity) <= threshold)
}

/** The most severe first, then by place. */
export function limitDiags(items: readonly LspDiagnostic[], { minSeverity, maxPerFile = 20 }: DiagnosticLimits) {
  const sorted = filterByMinSeverity(items, minSeverity).sort(
    (a, b) => severityRank(a.severity) - severityRank(b.severity) || a.line - b.line || a.col - b.col,
  )
  return firstOf(sorted, maxPerFile)
}

/** All of them without a positive cap. */
export const firstOf = <T>(items: T[], cap = 0) => (cap > 0 ? items.slice(0, cap) : items)
