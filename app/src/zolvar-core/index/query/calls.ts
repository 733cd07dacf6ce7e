// Who calls what. A call is stored as a name; which definition it means is judged here, without types, and
// `confidence` says how sure that is.
import { posix } from 'node:path'
import type { CalleeSite, CallerSite, CodeSymbol } from '../../../foundation/core-client/core-protocol.ts'
import { languageOf } from '../../../foundation/workspace/source-files.ts'
import type { Database } from '../../store/database.ts'
import type { CallPlace } from '../build/outline.ts'
import { keyOfName } from '../database.ts'
import { fileWeight } from './file-weight.ts'
import { isMemberOf, SELECT_SYMBOLS, splitOwner } from './symbols.ts'

const MAX_SITES = 200
/** A name such as `get` is called nearly everywhere. */
const MAX_FILES = 500
const CONFIDENCE = {
  proven: 1,
  sameFile: 0.95,
  imported: 0.9,
  samePackage: 0.85,
  onlyOne: 0.7,
  anyOf: 0.4,
  unknown: 0.3,
}
/** The object before the dot may be of any type. */
const UNKNOWN_RECEIVER = 0.8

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

/** Languages that can call each other's definitions are one family. */
const familyOf = (path: string) => languageOf(path)?.replace(/typescript|tsx/, 'javascript')
/** A header stands for the source file beside it. */
const unitOf = (path: string) => path.replace(/^(?:.*\/)?([^/]*)\.[ch](?:[ch]|pp|xx)?$/, '$1')

function createCallReader(db: Database) {
  const named = db.prepare<CodeSymbol>(`${SELECT_SYMBOLS} WHERE s.key = ? AND s.name = ?`)
  const imported = db.prepare<{ path: string }>('SELECT path FROM edges JOIN files ON id = toId WHERE fromId = ?')
  const definitions = new Map<string, ReturnType<typeof groupDefinitions>>()
  const importsByFile = new Map<number, string[]>()

  function groupDefinitions(name: string) {
    // A constructor is called by the name of its class.
    const all = named.all(keyOfName(name), name).filter(({ kind }) => kind !== 'constructor')
    return {
      all,
      byFamily: Map.groupBy(all, ({ path }) => familyOf(path)),
      byUnit: Map.groupBy(all, ({ path }) => unitOf(path)),
      byFolder: Map.groupBy(all, ({ path }) => posix.dirname(path)),
    }
  }

  const definitionsOf = (name: string) => definitions.getOrInsertComputed(name, groupDefinitions)
  const importsOf = (fileId: number) =>
    importsByFile.getOrInsertComputed(fileId, () => imported.all(fileId).map(({ path }) => unitOf(path)))

  /** The definitions that a call may mean: the nearest ones that fit its form. */
  function resolve({ fileId, path }: SourceFile, name: string, receiver: string) {
    const { byFamily, byUnit, byFolder } = definitionsOf(name)
    const family = familyOf(path)
    const everywhere = byFamily.get(family) ?? []
    const hasImplicitThis = family === 'java' || family === 'cpp'
    const isOther = !!receiver && receiver !== 'this'
    const sharesFolder = family === 'go' || family === 'java'
    const rings = [
      [byUnit.get(unitOf(path))?.filter((symbol) => symbol.path === path) ?? [], CONFIDENCE.sameFile],
      [importsOf(fileId).flatMap((unit) => byUnit.get(unit) ?? []), CONFIDENCE.imported],
      [(sharesFolder && byFolder.get(posix.dirname(path))) || [], CONFIDENCE.samePackage],
      [everywhere, everywhere.length === 1 ? CONFIDENCE.onlyOne : CONFIDENCE.anyOf],
    ] as const
    const nearest = (fits: (symbol: CodeSymbol) => boolean, factor = 1) => {
      for (const [symbols, confidence] of rings) {
        const targets = symbols.filter(fits)
        if (targets.length) return { targets, confidence: Math.round(confidence * factor * 100) / 100 }
      }
      return null
    }
    const found = isOther
      ? (nearest((symbol) => isMemberOf(symbol, receiver) || isInModule(symbol, receiver)) ??
        nearest((symbol) => symbol.path !== path || symbol.name !== symbol.qualifiedName, UNKNOWN_RECEIVER))
      : nearest(({ kind }) => (receiver ? kind === 'method' : hasImplicitThis || kind !== 'method'))
    return found ?? { targets: [], confidence: CONFIDENCE.unknown }
  }

  /** `isNarrow`: the question is about these definitions, not about everything of their name. */
  function targetsOf(wanted: WantedSymbol) {
    const byId = wanted.id ? db.prepare<CodeSymbol>(`${SELECT_SYMBOLS} WHERE s.id = ?`).get(wanted.id) : undefined
    if (byId) return { name: byId.name, targets: [byId], isNarrow: true }
    const { name, owner } = definitionsOf(wanted.name).all.length ? { ...wanted, owner: '' } : splitOwner(wanted.name)
    const { all } = definitionsOf(name)
    const narrowed = all.filter(
      (symbol) =>
        (!wanted.path || `/${symbol.path}`.endsWith(`/${wanted.path}`)) && (!owner || isMemberOf(symbol, owner)),
    )
    const isNarrow = !!(wanted.path || owner) && narrowed.length > 0
    return { name, targets: isNarrow ? narrowed : all, isNarrow }
  }

  return { resolve, targetsOf }
}

/** `module.name()`, where the module is a file or, in Go, a folder. */
function isInModule({ name, qualifiedName, path }: CodeSymbol, module: string): boolean {
  return (
    name === qualifiedName && (`/${path}`.includes(`/${module}.`) || `/${posix.dirname(path)}`.endsWith(`/${module}`))
  )
}

const placesOf = (sites: string): CallPlace[] => JSON.parse(sites)

const capped = <Site>(sites: Site[], isCut = false) => ({
  sites: sites.slice(0, MAX_SITES),
  ...((isCut || sites.length > MAX_SITES) && { truncated: true }),
})

export function findCallers(db: Database, wanted: WantedSymbol): { sites: CallerSite[]; truncated?: boolean } {
  const { resolve, targetsOf } = createCallReader(db)
  const { name, targets, isNarrow } = targetsOf(wanted)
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
    const judged = new Map<string, ReturnType<typeof resolve>>()
    const weight = fileWeight(file.path)
    return placesOf(file.sites).flatMap(([line, receiver]) => {
      const { targets: meant, confidence } = judged.getOrInsertComputed(receiver, () => resolve(file, name, receiver))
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
    for (const site of same) site.confidence = CONFIDENCE.proven
    if (!same.length) sites.unshift(siteOf(row, CONFIDENCE.proven))
  }
  return capped(sites, files.length > MAX_FILES)
}

/** `calleePath` is empty for what is defined outside of the root, or in several places that can't be told apart. */
export function findCallees(db: Database, wanted: WantedSymbol): { sites: CalleeSite[]; truncated?: boolean } {
  const { resolve, targetsOf } = createCallReader(db)
  const callsBeside = db.prepare<{ fileId: number; name: string; sites: string }>(
    'SELECT fileId, name, sites FROM calls WHERE fileId = (SELECT fileId FROM symbols WHERE id = ?)',
  )
  const sitesIn = ({ id, path, name: callerSymbol, startLine, endLine }: CodeSymbol) =>
    callsBeside.all(id).flatMap(({ fileId, name, sites }) =>
      placesOf(sites)
        .filter(([line]) => line >= startLine && line <= endLine)
        .map(([line, receiver]) => {
          const { targets, confidence } = resolve({ fileId, path }, name, receiver)
          const calleePath = confidence >= CONFIDENCE.onlyOne ? targets[0]!.path : ''
          return { calleeName: name, calleePath, line, callerSymbol, callerPath: path }
        }),
    )
  const callers = targetsOf(wanted).targets.slice(0, MAX_SITES)
  return capped(callers.flatMap((caller) => sitesIn(caller).sort((a, b) => a.line - b.line)))
}
