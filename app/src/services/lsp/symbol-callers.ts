// Who in a workspace calls a symbol: by a language server's call hierarchy, and where that gives nothing, by references.
import { resolve } from 'node:path'
import { readPlainText } from '../../foundation/base/plain-file.ts'
import { fieldsOf, messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { indexOfIdentifier, lineOf } from '../files/symbol-text.ts'
import type { ClientPool } from './client-pool.ts'
import { languageOfPath } from './language-registry.ts'
import { fileKey, relativeTo } from './paths.ts'
import { pathOfUri, placeOf } from './protocol.ts'

/**
 * Turns a file, a line and a name into a position, and the server's answer into call sites with
 * paths relative to the workspace. Incoming calls are asked for first; references are requested
 * only if no caller inside the workspace is left. Both answers pass through the same filter, so
 * they share one form, and the `mode` tells them apart. Unusable input and errors come back as
 * `ok: false` with an empty list.
 */
const DEFAULT_RESOLVE_TIMEOUT_MS = 20_000

export interface SymbolCallersQuery {
  workspaceRoot: string
  /** The file that defines the symbol, and its line there, from 1. */
  absPath: string
  line?: number
  name: string
  timeoutMs?: number
}

export interface CallerSite {
  callerPath: string
  /** Empty for a site found by references. */
  callerSymbol: string
  calleeName: string
  /**
   * From 1. In `callHierarchy` mode it is where the calling symbol begins, not the line of the
   * call; in `references` mode it is the reference itself.
   */
  line: number
  confidence: number
}

export type SymbolCallersResult =
  | { ok: true; mode: 'callHierarchy' | 'references'; server: string; language: string; sites: CallerSite[] }
  | { ok: false; error: string; server?: string; sites: CallerSite[] }

export async function resolveSymbolCallers(
  query: SymbolCallersQuery,
  { getClient }: Pick<ClientPool, 'getClient'>,
): Promise<SymbolCallersResult> {
  const name = query.name.trim()
  if (!query.workspaceRoot || !query.absPath || !name)
    return { ok: false, error: 'workspaceRoot、absPath、name 必填', sites: [] }
  const [root, absPath] = [resolve(query.workspaceRoot), resolve(query.absPath)]
  const language = languageOfPath(absPath)
  if (!language) return { ok: false, error: 'unsupported_language', sites: [] }
  const { languageId, serverKey: server } = language
  const line = query.line || 1

  /** Each once, and only those inside the workspace. */
  function sitesOf(places: Record<string, unknown>[]): CallerSite[] {
    const sites = new Map<string, CallerSite>()
    // Items of the call hierarchy and plain locations both fit: a location merely has no name,
    // which leaves `callerSymbol` empty.
    for (const { uri, selectionRange, range = selectionRange, name: caller } of places) {
      const path = pathOfUri(uri)
      const callerPath = path && relativeTo(root, path)
      // Skips three cases at once: a URI that is no file, a path outside the root, and '' for the
      // root itself.
      if (!callerPath) continue
      const site = { callerPath, callerSymbol: trimmed(caller), calleeName: name, line: placeOf(range).line }
      sites.set(JSON.stringify(site), { ...site, confidence: 1 })
    }
    return [...sites.values()]
  }

  // Reference answers may still contain the definition. Paths are compared without letter case,
  // since a server may spell a drive or folder differently.
  const isDefinition = (site: CallerSite) =>
    site.line === line && fileKey(resolve(root, site.callerPath)) === fileKey(absPath)

  try {
    const text = readPlainText(absPath)
    const lineText = lineOf(text, line)
    // The whole identifier goes before a mere match of letters. In `const rerun = run`, a plain
    // search for `run` stops at 8, inside `rerun`, while the identifier is at 14. If the line
    // lacks the name, column 0 is asked about.
    const character = [indexOfIdentifier(lineText, name), lineText.indexOf(name)].find((index) => index >= 0) ?? 0
    const timeoutMs = query.timeoutMs || DEFAULT_RESOLVE_TIMEOUT_MS
    const request = { absPath, languageId, text, line, character, timeoutMs }
    const client = getClient(root, server)
    const answer = { ok: true as const, server, language: languageId }

    // Each call wraps its caller in `from`; that item has the URI, range and name that `sitesOf`
    // reads.
    const callers = sitesOf((await client.getIncomingCalls(request)).map((call) => fieldsOf(fieldsOf(call).from)))
    if (callers.length) return { ...answer, mode: 'callHierarchy', sites: callers }
    const references = sitesOf((await client.getReferences(request, false)).map(fieldsOf))
    return { ...answer, mode: 'references', sites: references.filter((site) => !isDefinition(site)) }
  } catch (error) {
    return { ok: false, error: messageOf(error), server, sites: [] }
  }
}
