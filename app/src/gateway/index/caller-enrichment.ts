// Completes the graph's callers of a project's central symbols with what a language server, or an SSH host, finds.
// It works in the background and never fails a build.
import { resolve } from 'node:path'
import { clampCount } from '../../foundation/base/clamp.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { CallerSite, CodeSymbol } from '../../foundation/core-client/core-protocol.ts'
import type { CallDeps } from '../call-deps.ts'
import type { CodebaseContext, IndexContexts, RemoteCodebaseContext } from './index-context.ts'
import { resolveRemoteGraphCallers } from './remote-callers.ts'

/**
 * Counted from the end of a run, whatever its outcome, so a run that failed also holds back the
 * next one for ten minutes.
 */
const GRAPH_LSP_ENRICH_COOLDOWN_MS = 10 * 60_000
export const REPO_MAP_TIMEOUT_MS = 30_000
const ENRICHED_KINDS = ['function', 'method', 'class']
const MAX_ERRORS = 5
const NO_SERVERS = 'LSP 未启用'

export type FoundCallers =
  | { ok: true; mode: string; server: string; language: string; sites: CallerSite[] }
  | { ok: false; error: string; mode?: string; code?: string }

export interface EnrichOptions {
  limit?: number
  /** For each symbol. */
  timeoutMs?: number
  wallMs?: number
}

/**
 * A true `ok` only says that the graph was indexed and the run went through. Symbols that failed
 * show in `attempted` minus `enriched`; `errors` keeps at most the first five messages, so it may
 * be shorter than that difference.
 */
export type EnrichSummary =
  | {
      ok: true
      indexed: true
      attempted: number
      enriched: number
      ingested: number
      indexedAt: number
      errors: string[]
    }
  | { ok: false; error: string; enriched?: 0; attempted?: 0 }

export interface EnrichmentJob {
  /** Infinity while it runs. */
  endedAt: number
  /**
   * Does not reject: a failed run resolves to `ok: false`, so whoever starts a job may leave this
   * unawaited.
   */
  promise: Promise<EnrichSummary>
}

export type CallerEnrichment = ReturnType<typeof createCallerEnrichment>

export function createCallerEnrichment(deps: CallDeps & IndexContexts) {
  const { ctx, invokeIndexCore, fetchIndexStatus } = deps
  /** By root. */
  const jobs = new Map<string, EnrichmentJob>()

  async function findHere(
    root: string,
    { path, startLine, name }: CodeSymbol,
    timeoutMs?: number,
  ): Promise<FoundCallers> {
    if (!ctx.lspDiagnostics) return { ok: false, error: NO_SERVERS }
    const query = { workspaceRoot: root, absPath: resolve(root, path), line: startLine, name, timeoutMs }
    return ctx.lspDiagnostics.resolveSymbolCallers(query)
  }

  async function findOnHost(
    context: RemoteCodebaseContext,
    symbol: CodeSymbol,
    timeoutMs?: number,
  ): Promise<FoundCallers> {
    const { name, path, id: symbolId } = symbol
    // The host's own graph is asked first, as it is cheaper than searching the files. A failed
    // call counts like an empty answer, and both lead to the text search.
    const known = await invokeIndexCore(context, 'graph.callers', { name, path, symbolId }).catch(() => null)
    if (!known?.sites.length) return resolveRemoteGraphCallers(deps, context, symbol, timeoutMs)
    return { ok: true, mode: 'graph_callers', server: 'remote-graph', language: 'mixed', sites: known.sites }
  }

  async function resolveGraphSymbolCallersAndIngest(
    context: CodebaseContext,
    symbol: CodeSymbol,
    { persist, timeoutMs }: { persist?: boolean; timeoutMs?: number },
  ) {
    const found = await (context.kind === 'remote'
      ? findOnHost(context, symbol, timeoutMs)
      : findHere(context.rootKey, symbol, timeoutMs))
    if (!found.ok) return { ...found, symbol, sites: [], ingested: 0 }
    // Only these three fields go to the core, without the text search's `calleeName` and
    // `confidence`. An empty `callerSymbol`, which is what that search gives, is dropped instead
    // of being stored as a name.
    const sites = found.sites.map(({ callerPath, line, callerSymbol }) => ({
      callerPath,
      line,
      ...(callerSymbol && { callerSymbol }),
    }))
    // Nothing is written when `persist` is exactly false or no site was found; leaving `persist`
    // out means yes. A failure to store is not caught here and rejects the whole call, even though
    // callers were found.
    const stored =
      persist !== false && sites.length
        ? await invokeIndexCore(context, 'graph.ingest_lsp_callers', {
            calleeSymbolId: symbol.id,
            calleeName: symbol.name,
            sites,
          })
        : null
    return { ...found, indexed: true, symbol, ingested: stored?.ingested ?? 0 }
  }

  async function runGraphLspEnrich(context: CodebaseContext, options: EnrichOptions): Promise<EnrichSummary> {
    const limit = clampCount(options.limit, 4, 40, 20)
    const timeoutMs = clampCount(options.timeoutMs, 3000, 20_000, 12_000)
    const { indexed, indexedAt } = await fetchIndexStatus(context, 'graph')
    if (!indexed) return { ok: false, error: 'graph_not_indexed', enriched: 0, attempted: 0 }
    // A failed or late map becomes null and then an empty list, so the run ends with `ok: true`
    // and `attempted: 0`, not with an error.
    const map = await invokeIndexCore(context, 'graph.repo_map', { limit }, REPO_MAP_TIMEOUT_MS).catch(() => null)
    // The core has applied the limit before the kinds are filtered, so fewer symbols than the
    // limit may remain: of 20 hubs with 6 of other kinds, 14 are tried.
    const symbols = (map?.hubSymbols ?? []).filter(({ kind }) => ENRICHED_KINDS.includes(kind)).slice(0, limit)

    const counts = { attempted: 0, enriched: 0, ingested: 0 }
    const errors: string[] = []
    // The clock starts after the status and the map have arrived. It is read only between symbols,
    // so a lookup under way at the deadline still finishes and the run can last that much longer.
    const deadline = Date.now() + clampCount(options.wallMs, 10_000, 120_000, 45_000)
    for (const symbol of symbols) {
      if (Date.now() > deadline) break
      counts.attempted++
      // The catch belongs to one symbol: its failure becomes an entry in `errors` and the loop
      // goes on with the next.
      const result = await resolveGraphSymbolCallersAndIngest(context, symbol, { timeoutMs }).catch(failureOf)
      if (result.ok) {
        counts.enriched++
        counts.ingested += result.ingested
      } else errors.push(result.error)
    }
    return { ok: true, indexed, ...counts, indexedAt, errors: errors.slice(0, MAX_ERRORS) }
  }

  /** The job that runs, one that ended a short while ago, or a new one. */
  function scheduleGraphLspEnrich(context: CodebaseContext, options: EnrichOptions = {}): EnrichmentJob {
    // Nobody has asked for this run: it must not start, or even fetch, the servers that the user has switched off.
    if (context.kind !== 'remote' && ctx.lspDiagnostics?.isEnabled() === false)
      return { endedAt: 0, promise: Promise.resolve({ ok: false, error: NO_SERVERS }) }
    const last = jobs.get(context.rootKey)
    // While a job runs, `Date.now() - Infinity` is `-Infinity`, below any cooldown, so that same
    // job is returned. One that ended 9 minutes ago (540000 ms) is returned too; after 11 minutes
    // a new one starts. The options of a call answered this way have no effect.
    if (last && Date.now() - last.endedAt < GRAPH_LSP_ENRICH_COOLDOWN_MS) return last
    const job = { endedAt: Infinity, promise: runGraphLspEnrich(context, options).catch(failureOf) }
    // The catch above makes this `then` run after failures as well; without it a failed job would
    // keep `endedAt` at Infinity and block its root for good. The object is changed in place
    // because the map and earlier callers hold the same one.
    void job.promise.then(() => Object.assign(job, { endedAt: Date.now() }))
    jobs.set(context.rootKey, job)
    return job
  }

  return { scheduleGraphLspEnrich, runGraphLspEnrich, resolveGraphSymbolCallersAndIngest }
}

const failureOf = (error: unknown) => ({ ok: false as const, error: messageOf(error) })
