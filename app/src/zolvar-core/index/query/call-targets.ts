// Which definitions a call may mean. It is judged by name and nearness, without types; `confidence` says how sure that is.
import { posix } from 'node:path'
import type { CodeSymbol } from '../../../foundation/core-client/core-protocol.ts'
import { languageOf } from '../../../foundation/workspace/source-files.ts'
import type { Database } from '../../store/database.ts'
import type { SymbolReader } from '../outlines.ts'

export const CONFIDENCE = { sameFile: 0.95, imported: 0.9, samePackage: 0.85, onlyOne: 0.7, anyOf: 0.4, unknown: 0.3 }
/** The object before the dot may be of any type. */
const UNKNOWN_RECEIVER = 0.8

export interface CallTargets {
  targets: readonly CodeSymbol[]
  confidence: number
}

/** Languages that can call each other's definitions are one family. */
const familyOf = (path: string) => languageOf(path)?.replace(/typescript|tsx/, 'javascript')
/** A header stands for the source file of its name. */
const unitOf = (path: string) => (languageOf(path) === 'cpp' ? posix.parse(path).name : path)
const isTopLevel = ({ name, qualifiedName }: CodeSymbol) => name === qualifiedName

/** What may stand before the dot: its type, or else its module, which is a file or, in Go, a folder. */
function qualifiersOf(symbol: CodeSymbol): string[] {
  const { dir, name } = posix.parse(symbol.path)
  return isTopLevel(symbol) ? [name, posix.basename(dir)] : symbol.qualifiedName.split('.').slice(-2, -1)
}

/** Definitions of one name that fit one form of call, ready to be asked for by place. */
function byPlace(all: CodeSymbol[]) {
  return {
    all,
    inUnit: Map.groupBy(all, ({ path }) => unitOf(path)),
    inFolder: Map.groupBy(all, ({ path }) => posix.dirname(path)),
  }
}

function groupByForm(all: CodeSymbol[]) {
  const qualified = new Map<string, CodeSymbol[]>()
  for (const symbol of all)
    for (const qualifier of new Set(qualifiersOf(symbol))) qualified.getOrInsert(qualifier, []).push(symbol)
  return {
    any: byPlace(all),
    methods: byPlace(all.filter(({ kind }) => kind === 'method')),
    plain: byPlace(all.filter(({ kind }) => kind !== 'method')),
    qualified,
  }
}

/** Keeps what it has read: make one for each question. */
export function createCallJudge({ prepare }: Database, { withName }: SymbolReader) {
  const imported = prepare<{ path: string }>('SELECT path FROM edges JOIN files ON id = toId WHERE fromId = ?')
  const definitions = new Map<string, CodeSymbol[]>()
  const forms = new Map<string, ReturnType<typeof groupByForm>>()

  // A constructor is called by the name of its class.
  const readDefinitions = (name: string) =>
    withName(name)
      .filter(({ kind }) => kind !== 'constructor')
      .toArray()
  const definitionsOf = (name: string) => definitions.getOrInsertComputed(name, readDefinitions)

  /** Judges the calls of one file. */
  function judgeFor(fileId: number, path: string) {
    const family = familyOf(path)
    const hasImplicitThis = family === 'java' || family === 'cpp'
    const sharesFolder = family === 'go' || family === 'java'
    let importedUnits: string[] | undefined

    function nearest(
      { all, inUnit, inFolder }: ReturnType<typeof byPlace>,
      fitsHere = (_: CodeSymbol) => true,
    ): CallTargets {
      if (!all.length) return { targets: all, confidence: CONFIDENCE.unknown }
      const here = inUnit.get(unitOf(path))?.filter((symbol) => symbol.path === path && fitsHere(symbol))
      if (here?.length) return { targets: here, confidence: CONFIDENCE.sameFile }
      importedUnits ??= imported.all(fileId).map((file) => unitOf(file.path))
      const taken = importedUnits.flatMap((unit) => inUnit.get(unit) ?? [])
      if (taken.length) return { targets: taken, confidence: CONFIDENCE.imported }
      const beside = sharesFolder && inFolder.get(posix.dirname(path))
      if (beside) return { targets: beside, confidence: CONFIDENCE.samePackage }
      return { targets: all, confidence: all.length === 1 ? CONFIDENCE.onlyOne : CONFIDENCE.anyOf }
    }

    return function judge(name: string, receiver: string): CallTargets {
      const { any, methods, plain, qualified } = forms.getOrInsertComputed(`${family} ${name}`, () =>
        groupByForm(definitionsOf(name).filter((symbol) => familyOf(symbol.path) === family)),
      )
      if (!receiver) return nearest(hasImplicitThis ? any : plain)
      if (receiver === 'this') return nearest(methods)
      const members = qualified.get(receiver)
      if (members) return nearest(byPlace(members))
      const { targets, confidence } = nearest(any, (symbol) => !isTopLevel(symbol))
      return { targets, confidence: Math.round(confidence * UNKNOWN_RECEIVER * 100) / 100 }
    }
  }

  return { definitionsOf, judgeFor }
}
