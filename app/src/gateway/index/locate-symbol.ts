// Where a symbol stands, by the most exact source that knows: a language server, the graph, or a text search.
// A source that fails only leaves its candidates out.
import { readFile } from 'node:fs/promises'
import { posix } from 'node:path'
import { isInAgentCopy } from '../../foundation/workspace/own-folder.ts'
import { grepWorkspace } from '../../services/files/search.ts'
import {
  asWholeName,
  breEscape,
  DEF_NAME_RE,
  DEFLIKE_RE,
  firstIdentifier,
  lineOf,
} from '../../services/files/symbol-text.ts'
import type { LspQueryResult } from '../../services/lsp/navigate-service.ts'
import { isRemoteAgentUsable } from '../../services/remote/remote-agent-client.ts'
import type { RpcHandlerDeps } from '../handler-deps.ts'

/** Beyond it the graph answers: a cold language server on a host takes many seconds. */
const REMOTE_READ_SYMBOL_LSP_TIMEOUT_MS = 3000
const GRAPH_LIMIT = 30
/** All the symbols of a file, for a line anywhere in it. */
const GRAPH_FILE_LIMIT = 400
const GRAPH_TIMEOUT_MS = 30_000
const GREP_LIMIT = 60

export interface SymbolCandidate {
  name: string
  kind: string
  relPath: string
  startLine: number
  endLine: number
  /** A text search knows only where a symbol begins. */
  source: 'lsp' | 'lsp-remote' | 'graph' | 'grep' | 'grep-remote'
}

export interface SymbolRequest {
  name: string
  /** 0 for none. */
  line: number
  /** Relative to the workspace where it lies in there, with "/"; '' for none. */
  path: string
  /** Null on an SSH host. */
  local: { root: string; absPath: string } | null
}

const orNone = (found: Promise<SymbolCandidate[]>) => found.catch(() => [])

function outlineOf(answer: LspQueryResult | undefined, path: string, source: SymbolCandidate['source']) {
  if (!answer?.ok || answer.kind !== 'symbols') return []
  return answer.symbols.map(({ name, kind, line, endLine, path: own }): SymbolCandidate => {
    return { name, kind, relPath: own || path, startLine: line, endLine: endLine || line, source }
  })
}

async function fromLanguageServer({ ctx, getRemoteAgentInfo }: RpcHandlerDeps, { name, path, local }: SymbolRequest) {
  const operation = 'documentSymbol'
  if (!path) return []
  if (local) {
    const query = { operation, workspaceRoot: local.root, absPath: local.absPath }
    return outlineOf(await ctx.lspDiagnostics?.queryPosition(query), path, 'lsp')
  }
  const info = getRemoteAgentInfo()
  if (name || !isRemoteAgentUsable(info)) return []
  const client = ctx.getRemoteAgentClient(info)
  const answer = await client.call('lsp.query', { operation, filePath: path }, REMOTE_READ_SYMBOL_LSP_TIMEOUT_MS)
  return outlineOf(answer as LspQueryResult | undefined, path, 'lsp-remote')
}

async function fromGraph({ resolveCodebaseContext, invokeIndexCore }: RpcHandlerDeps, { name, path }: SymbolRequest) {
  // Asked for a path, the graph lists that file: a common name may not be among the first of its kind.
  const searches = [
    ...(path ? [{ query: path, limit: GRAPH_FILE_LIMIT }] : []),
    ...(name ? [{ query: name, limit: GRAPH_LIMIT }] : []),
  ]
  const context = resolveCodebaseContext()
  const answers = await Promise.all(
    searches.map((search) => invokeIndexCore(context, 'graph.symbol_search', search, GRAPH_TIMEOUT_MS)),
  )
  return answers
    .flatMap(({ results }) => results)
    .map(({ name, kind, path: relPath, startLine, endLine }): SymbolCandidate => {
      return { name, kind, relPath, startLine, endLine, source: 'graph' }
    })
}

async function fromTextSearch(deps: RpcHandlerDeps, request: SymbolRequest): Promise<SymbolCandidate[]> {
  const { line, path, local } = request
  const readText = async () =>
    local ? readFile(local.absPath, 'utf8') : ((await deps.getRemoteFs()?.readFile(path))?.data ?? '')
  const name = request.name || firstIdentifier(lineOf(await readText(), line))
  if (!name) return []
  const search = { pattern: asWholeName(name, breEscape(name)), path: path || undefined, maxResults: GREP_LIMIT }
  const found = await (local
    ? grepWorkspace(local.root, { ...search, regex: true })
    : deps.grepViaRemoteExec(deps.cwdForCall(), search))
  const isDefinition = ({ text }: { text: string }) =>
    DEF_NAME_RE.exec(text)?.[2] === name ? 2 : Number(DEFLIKE_RE.test(text))
  const [best] = (found?.ok ? (found.matches ?? []) : []).toSorted(
    (a, b) => isDefinition(b) - isDefinition(a) || a.line - b.line,
  )
  if (!best || (local && isDefinition(best) < 2)) return []
  const place = { relPath: best.path || path, startLine: best.line, endLine: best.line }
  return [{ name, kind: 'symbol(grep)', ...place, source: local ? 'grep' : 'grep-remote' }]
}

/** Sources may name a path from different folders. */
function isSameFile(candidate: string, wanted: string): boolean {
  const [a, b] = [posix.join('/', candidate), posix.join('/', wanted)]
  return !wanted || a.endsWith(b) || b.endsWith(a)
}

/** The line wins over the name. Of several the smallest: a definition is smaller than what holds it. */
function choose(candidates: SymbolCandidate[], { name, line, path }: SymbolRequest): SymbolCandidate | undefined {
  const inFile = (some: SymbolCandidate[]) => {
    const exact = some.filter(({ relPath }) => relPath === path)
    return exact.length ? exact : some.filter(({ relPath }) => isSameFile(relPath, path))
  }
  const smallest = (some: SymbolCandidate[]) =>
    some.toSorted((a, b) => a.endLine - a.startLine - (b.endLine - b.startLine))[0]
  const around = inFile(candidates).filter(({ startLine, endLine }) => startLine <= line && line <= endLine)
  if (around.length) return smallest(around)
  if (!name) return inFile(candidates).toSorted((a, b) => a.startLine - b.startLine)[0]
  const equal = candidates.filter((candidate) => candidate.name === name)
  const named = equal.length ? equal : candidates.filter((candidate) => candidate.name.includes(name))
  return smallest(inFile(named)) ?? smallest(named)
}

export async function locateSymbolForRead(deps: RpcHandlerDeps, request: SymbolRequest) {
  const known = [...(await orNone(fromLanguageServer(deps, request))), ...(await orNone(fromGraph(deps, request)))]
  const chosen = choose(known, request)
  // No index has seen what a worker writes into its copy.
  if (chosen || (request.local && !isInAgentCopy(request.local.root))) return chosen
  if (!request.local) deps.requireSshForCall()
  return (await orNone(fromTextSearch(deps, request)))[0]
}
