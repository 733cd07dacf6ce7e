// Who calls a symbol, and what it calls.
import type { CalleeSite, CallerSite, CodeSymbol } from '../../../foundation/core-client/core-protocol.ts'
import type { Database } from '../../store/database.ts'
import { calledNameQuery, createSymbolReader, type SymbolReader, unpackCalls } from '../outlines.ts'
import { type CallTargets, CONFIDENCE, createCallJudge } from './call-targets.ts'
import { fileWeight } from './file-weight.ts'
import { isMemberOf, splitOwner } from './symbols.ts'

/**
 * Limits the sites of an answer, and in findCallees also the definitions whose calls are read.
 */
const MAX_SITES = 200
/** A name such as `get` is called nearly everywhere. */
const MAX_FILES = 300
/**
 * Above all that CONFIDENCE gives, whose highest is 0.95 for the same file.
 */
const PROVEN = 1

export interface WantedSymbol {
  /** 0: by name, in `path` if one is given. */
  id: number
  /**
   * May carry an owner, which splitOwner parts from it.
   */
  name: string
  path: string
}

interface SourceFile {
  fileId: number
  path: string
}

/** `isNarrow`: the question is about these definitions, not about everything of their name. */
function symbolsMeant({ withId }: SymbolReader, wanted: WantedSymbol, definitionsOf: (name: string) => CodeSymbol[]) {
  // An id that no stored symbol has any more falls through to the search by name.
  const byId = wanted.id ? withId(wanted.id) : undefined
  if (byId) return { name: byId.name, targets: [byId], isNarrow: true }
  const { name, owner } = splitOwner(wanted.name)
  const all = definitionsOf(name)
  // The added slashes make the path match whole segments only: "a.ts" fits "src/a.ts" but not
  // "src/ba.ts".
  const narrowed = all.filter(
    (symbol) =>
      (!wanted.path || `/${symbol.path}`.endsWith(`/${wanted.path}`)) && (!owner || isMemberOf(symbol, owner)),
  )
  // If path and owner fit nothing, the question widens to all definitions of the name instead of
  // coming back empty.
  const isNarrow = !!(wanted.path || owner) && narrowed.length > 0
  return { name, targets: isNarrow ? narrowed : all, isNarrow }
}

/**
 * `truncated` is left out, not set to false, when nothing was cut. Callers must pass more than
 * MAX_SITES sites, or set isCut, for a cut to show.
 */
const capped = <Site>(sites: Site[], isCut = false) => ({
  sites: sites.slice(0, MAX_SITES),
  ...((isCut || sites.length > MAX_SITES) && { truncated: true }),
})

/**
 * Files that call the name are fetched first, then each call is judged and ranked, and only the
 * best become sites. Proven calls are merged in last, so that they can raise or join what was
 * judged by name.
 */
export function findCallers(db: Database, wanted: WantedSymbol): { sites: CallerSite[]; truncated?: boolean } {
  const symbols = createSymbolReader(db)
  const { definitionsOf, judgeFor } = createCallJudge(db, symbols)
  const { name, targets, isNarrow } = symbolsMeant(symbols, wanted, definitionsOf)
  const targetIds = new Set(targets.map(({ id }) => id))
  // The files that hold or import a target come first, so that they are not among those left out.
  const files = db
    .prepare<SourceFile & { calls: Uint8Array }>(`
      WITH home AS (SELECT id FROM files WHERE kind = 'graph' AND path IN (SELECT value FROM json_each(:homes))),
        callers AS (
          SELECT rowid AS fileId FROM calledNames WHERE calledNames MATCH :match
          ORDER BY rowid IN home OR rowid IN (SELECT fromId FROM edges WHERE toId IN home) DESC LIMIT ${MAX_FILES + 1})
      SELECT fileId, path, calls FROM callers CROSS JOIN outlines USING (fileId) CROSS JOIN files ON id = fileId`)
    .all({ match: calledNameQuery(name), homes: JSON.stringify(targets.map(({ path }) => path)) })

  const written = files.flatMap((file) => {
    const judge = judgeFor(file.fileId, file.path)
    // Within one file and for one name the verdict depends on the receiver alone, so repeated
    // calls on the same receiver are judged once.
    const judged = new Map<string, CallTargets>()
    const weight = fileWeight(file.path)
    return unpackCalls(file.calls, name).flatMap(({ line, receiver }) => {
      const { targets: meant, confidence } = judged.getOrInsertComputed(receiver, () => judge(name, receiver))
      // For a narrow question a call stays only if one of the definitions it may mean is a target.
      // Otherwise each call of the name stays, even one that no definition fits.
      const fits = !isNarrow || meant.some(({ id }) => targetIds.has(id))
      return fits ? { fileId: file.fileId, path: file.path, line, confidence, weight } : []
    })
  })
  // Weight can outrank confidence: 0.95 in a file of weight 0.5 counts 0.475 and falls behind 0.7
  // at weight 1. Ties go by file and line, which keeps the order stable.
  written.sort((a, b) => b.confidence * b.weight - a.confidence * a.weight || a.fileId - b.fileId || a.line - b.line)

  const symbolsIn = new Map<number, CodeSymbol[]>()
  const enclosing = (fileId: number, line: number) =>
    symbolsIn
      .getOrInsertComputed(fileId, symbols.inFile)
      .findLast(({ startLine, endLine }) => startLine <= line && endLine >= line)
  const siteOf = ({ fileId, path, line }: SourceFile & { line: number }, confidence: number): CallerSite => ({
    callerPath: path,
    callerSymbol: enclosing(fileId, line)?.name ?? '',
    calleeName: name,
    line,
    confidence,
  })
  // One more than the limit is kept so that `capped` can tell there were more. Cutting before
  // siteOf also spares reading the symbols of files that drop out.
  const sites = written.slice(0, MAX_SITES + 1).map((site) => siteOf(site, site.confidence))

  const proven = db.prepare<SourceFile & { line: number; callerSymbol: string }>(`
    SELECT fileId, path, line, callerSymbol FROM provenCalls JOIN files ON id = fileId
    WHERE calleeId IN (SELECT value FROM json_each(?))`)
  for (const row of proven.all(JSON.stringify([...targetIds]))) {
    // A call hierarchy names the caller and its first line, not the line of the call.
    const same = sites.filter(
      ({ callerPath, line, callerSymbol }) =>
        callerPath === row.path && (line === row.line || (!!callerSymbol && callerSymbol === row.callerSymbol)),
    )
    for (const site of same) site.confidence = PROVEN
    // A proven call that matches no site goes to the front, where the cap can't cut it off first.
    // Later rows are compared with it too, so a repeated row adds nothing.
    if (!same.length) sites.unshift(siteOf(row, PROVEN))
  }
  // The query fetches one file beyond MAX_FILES, so a longer result means that files were left
  // out, even if few sites remain.
  return capped(sites, files.length > MAX_FILES)
}

/** `calleePath` is empty for what is defined outside of the root, or in several places that can't be told apart. */
export function findCallees(db: Database, wanted: WantedSymbol): { sites: CalleeSite[]; truncated?: boolean } {
  const symbols = createSymbolReader(db)
  const { definitionsOf, judgeFor } = createCallJudge(db, symbols)
  const callsIn = db.prepare<{ fileId: number; calls: Uint8Array }>(
    `SELECT fileId, calls FROM files JOIN outlines ON fileId = id WHERE kind = 'graph' AND path = ?`,
  )
  // Calls are picked by line range, so those inside a function nested in the symbol count as its
  // own.
  const sitesIn = ({ path, name: callerSymbol, startLine, endLine }: CodeSymbol) =>
    callsIn.all(path).flatMap(({ fileId, calls }) =>
      unpackCalls(calls)
        .filter(({ line }) => line >= startLine && line <= endLine)
        .map(({ name, line, receiver }) => {
          const { targets, confidence } = judgeFor(fileId, path)(name, receiver)
          // From onlyOne (0.7) upwards there is at least one target, so the first can be read.
          // Behind an unknown receiver a same-file match still passes with 0.95 × 0.8 = 0.76,
          // while a sole definition drops to 0.56 and leaves the path empty.
          const calleePath = confidence >= CONFIDENCE.onlyOne ? targets[0]!.path : ''
          return { calleeName: name, calleePath, line, callerSymbol, callerPath: path }
        }),
    )
  const callers = symbolsMeant(symbols, wanted, definitionsOf).targets.slice(0, MAX_SITES)
  // Sites stay in the order of the definitions and then of their calls, without ranking, so the
  // cap cuts from the end.
  return capped(callers.flatMap(sitesIn))
}
