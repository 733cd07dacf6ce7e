// Who calls a symbol, and what it calls.
import type { CalleeSite, CallerSite, CodeSymbol } from '../../../foundation/core-client/core-protocol.ts'
import type { Database } from '../../store/database.ts'
import type { CallPlace } from '../build/outline.ts'
import { type CallTargets, CONFIDENCE, createCallJudge } from './call-targets.ts'
import { fileWeight } from './file-weight.ts'
import { isMemberOf, SELECT_SYMBOLS, splitOwner } from './symbols.ts'

const MAX_SITES = 200
/** A name such as `get` is called nearly everywhere. */
const MAX_FILES = 300
const PROVEN = 1

export interface WantedSymbol {
  /** 0: by name, in `path` if one is given. */
  id: number
  name: string
  path: string
}

interface SourceFile {
  fileId: number
  path: string
}

/** `isNarrow`: the question is about these definitions, not about everything of their name. */
function symbolsMeant(db: Database, wanted: WantedSymbol, definitionsOf: (name: string) => CodeSymbol[]) {
  const byId = db.prepare<CodeSymbol>(`${SELECT_SYMBOLS} WHERE s.id = ?`).get(wanted.id)
  if (byId) return { name: byId.name, targets: [byId], isNarrow: true }
  const { name, owner } = splitOwner(wanted.name)
  const all = definitionsOf(name)
  const narrowed = all.filter(
    (symbol) =>
      (!wanted.path || `/${symbol.path}`.endsWith(`/${wanted.path}`)) && (!owner || isMemberOf(symbol, owner)),
  )
  const isNarrow = !!(wanted.path || owner) && narrowed.length > 0
  return { name, targets: isNarrow ? narrowed : all, isNarrow }
}

const placesOf = (sites: string): CallPlace[] => JSON.parse(sites)

const capped = <Site>(sites: Site[], isCut = false) => ({
  sites: sites.slice(0, MAX_SITES),
  ...((isCut || sites.length > MAX_SITES) && { truncated: true }),
})

export function findCallers(db: Database, wanted: WantedSymbol): { sites: CallerSite[]; truncated?: boolean } {
  const { definitionsOf, judgeFor } = createCallJudge(db)
  const { name, targets, isNarrow } = symbolsMeant(db, wanted, definitionsOf)
  const targetIds = new Set(targets.map(({ id }) => id))
  const ids = JSON.stringify([...targetIds])
  // The files that hold or import a target come first, so that they are not among those left out.
  const files = db
    .prepare<SourceFile & { sites: string }>(`
      WITH home AS (SELECT fileId FROM symbols WHERE id IN (SELECT value FROM json_each(:ids))),
        callers AS (
          SELECT fileId FROM calls WHERE name = :name
          ORDER BY fileId IN home OR fileId IN (SELECT fromId FROM edges WHERE toId IN home) DESC LIMIT ${MAX_FILES + 1})
      SELECT fileId, path, sites FROM callers CROSS JOIN calls USING (fileId) CROSS JOIN files ON id = fileId
      WHERE name = :name`)
    .all({ name, ids })

  const written = files.flatMap((file) => {
    const judge = judgeFor(file.fileId, file.path)
    const judged = new Map<string, CallTargets>()
    const weight = fileWeight(file.path)
    return placesOf(file.sites).flatMap(([line, receiver]) => {
      const { targets: meant, confidence } = judged.getOrInsertComputed(receiver, () => judge(name, receiver))
      const fits = !isNarrow || meant.some(({ id }) => targetIds.has(id))
      return fits ? { fileId: file.fileId, path: file.path, line, confidence, weight } : []
    })
  })
  written.sort((a, b) => b.confidence * b.weight - a.confidence * a.weight || a.fileId - b.fileId || a.line - b.line)

  const enclosing = db.prepare<{ name: string }>(`
    SELECT name FROM symbols WHERE fileId = ?1 AND startLine <= ?2 AND endLine >= ?2 ORDER BY startLine DESC LIMIT 1`)
  const siteOf = ({ fileId, path, line }: SourceFile & { line: number }, confidence: number): CallerSite => ({
    callerPath: path,
    callerSymbol: enclosing.get(fileId, line)?.name ?? '',
    calleeName: name,
    line,
    confidence,
  })
  const sites = written.slice(0, MAX_SITES + 1).map((site) => siteOf(site, site.confidence))

  const proven = db.prepare<SourceFile & { line: number; callerSymbol: string }>(`
    SELECT fileId, path, line, callerSymbol FROM provenCalls JOIN files ON id = fileId
    WHERE calleeId IN (SELECT value FROM json_each(?))`)
  for (const row of proven.all(ids)) {
    // A call hierarchy names the caller and its first line, not the line of the call.
    const same = sites.filter(
      ({ callerPath, line, callerSymbol }) =>
        callerPath === row.path && (line === row.line || (!!callerSymbol && callerSymbol === row.callerSymbol)),
    )
    for (const site of same) site.confidence = PROVEN
    if (!same.length) sites.unshift(siteOf(row, PROVEN))
  }
  return capped(sites, files.length > MAX_FILES)
}

/** `calleePath` is empty for what is defined outside of the root, or in several places that can't be told apart. */
export function findCallees(db: Database, wanted: WantedSymbol): { sites: CalleeSite[]; truncated?: boolean } {
  const { definitionsOf, judgeFor } = createCallJudge(db)
  const callsBeside = db.prepare<{ fileId: number; name: string; sites: string }>(
    'SELECT fileId, name, sites FROM calls WHERE fileId = (SELECT fileId FROM symbols WHERE id = ?)',
  )
  const sitesIn = ({ id, path, name: callerSymbol, startLine, endLine }: CodeSymbol) =>
    callsBeside.all(id).flatMap(({ fileId, name, sites }) =>
      placesOf(sites)
        .filter(([line]) => line >= startLine && line <= endLine)
        .map(([line, receiver]) => {
          const { targets, confidence } = judgeFor(fileId, path)(name, receiver)
          const calleePath = confidence >= CONFIDENCE.onlyOne ? targets[0]!.path : ''
          return { calleeName: name, calleePath, line, callerSymbol, callerPath: path }
        }),
    )
  const callers = symbolsMeant(db, wanted, definitionsOf).targets.slice(0, MAX_SITES)
  return capped(callers.flatMap((caller) => sitesIn(caller).sort((a, b) => a.line - b.line)))
}
