// Navigation through language servers: definitions, references, hover and symbols, as small records with paths relative
// to the workspace and places counted from 1. A failure is an answer with a code, so that callers can try other means.

import { readdir } from 'node:fs/promises'
import { resolve } from 'node:path'
import { readPlainText } from '../../foundation/base/plain-file.ts'
import { withSlashes } from '../../foundation/base/slashes.ts'
import { fieldsOf, isGiven, listOf, messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { CODE_KEYWORDS, firstIdentifier, identifierAt, indexOfIdentifier, lineOf } from '../files/symbol-text.ts'
import type { ClientPool } from './client-pool.ts'
import { languageOfPath, type ServerKey } from './language-registry.ts'
import type { LspClient, PositionRequest } from './lsp-client.ts'
import { isUnderRoot, relativeTo } from './paths.ts'
import { fileUriFromAbs, pathOfUri, placeOf } from './protocol.ts'

/**
 * Turns one loosely typed query into a language-server request, and the server's answer into plain
 * records. The operation is checked first; a workspace symbol search then takes a path of its own
 * that asks several servers in turn, while the other operations need a file, read its text, settle
 * on a column and ask one client. Both paths end in the same normalizers, which make URIs into
 * paths and count places from 1. No state is kept here between calls: the clients come from the
 * pool that the caller passes in.
 */
const DEFAULT_NAV_TIMEOUT_MS = 20_000
export const MAX_LOCATIONS = 80
export const MAX_SYMBOLS = 120
/**
 * The servers are asked one after another, each with the whole time limit, so this bounds the wait
 * as well: at the default of 20 seconds, four silent servers take about 80.
 */
const MAX_SERVERS_PER_SYMBOL_QUERY = 4

const OPERATIONS = [
  'goToDefinition',
  'findReferences',
  'goToImplementation',
  'hover',
  'typeDefinition',
  'documentSymbol',
  'workspaceSymbol',
] as const
/**
 * `workspaceSymbol` has no position to ask about. With it excluded, the switch in `ask` covers
 * every name that is left, and under strict null checks a newly added operation without a case
 * there fails to compile.
 */
type PositionOperation = Exclude<(typeof OPERATIONS)[number], 'workspaceSymbol'>

/** In the order of the protocol's numbers. */
const SYMBOL_KINDS = (
  'file module namespace package class method property field constructor enum interface function variable constant ' +
  'string number boolean array object key null enumMember struct event operator typeParameter'
).split(' ')

export interface LspQuery {
  operation?: string
  workspaceRoot?: string | null
  /** For `workspaceSymbol` only a hint at the server to ask. */
  absPath?: string
  /**
   * Counted from 1, like `character`. A missing, zero, negative or non-numeric line is taken as 1.
   */
  line?: number
  character?: number
  query?: string
  timeoutMs?: number
}

export interface LspLocation {
  path: string
  line: number
  character: number
}

export interface LspSymbol extends LspLocation {
  name: string
  kind: string
  endLine: number
  container: string
  depth: number
}

export interface LspHover {
  contents: string
  range: { startLine: number; startCharacter: number; endLine: number; endCharacter: number } | null
}

/**
 * A null hover is a success: the server answered, but with no text to show.
 */
export type LspFindings =
  | { kind: 'locations'; locations: LspLocation[] }
  | { kind: 'symbols'; symbols: LspSymbol[] }
  | { kind: 'hover'; hover: LspHover | null }

/**
 * A position query fills in `server` and `language`, a workspace symbol search `servers` and
 * `query`. A failure names its server only when the query to that server failed, not when the
 * input was refused beforehand.
 */
export type LspQueryResult =
  | ({ ok: true; server?: string; language?: string; servers?: string[]; query?: string } & LspFindings)
  | { ok: false; errorCode: string; error: string; server?: string }

type Clients = Pick<ClientPool, 'getClient' | 'listClients'>

export const lspFailure = (errorCode: string, error: string) => ({ ok: false as const, errorCode, error })

export async function queryLspPosition(query: LspQuery, clients: Clients): Promise<LspQueryResult> {
  // The value found is the literal from the list, not the caller's string, which is what narrows
  // the type for `ask`. The match is exact, letter case included.
  const operation = OPERATIONS.find((name) => name === trimmed(query.operation))
  if (!operation) return lspFailure('LSP_BAD_OPERATION', `operation 必须是 ${OPERATIONS.join(' / ')}`)
  // NaN and 0 are both falsy, so a missing, unreadable or zero limit gives the default.
  const timeoutMs = Number(query.timeoutMs) || DEFAULT_NAV_TIMEOUT_MS
  // Has to come before the check for a file below, because this operation works without one.
  if (operation === 'workspaceSymbol') return queryWorkspaceSymbols(query, timeoutMs, clients)
  if (!query.workspaceRoot || !query.absPath) return lspFailure('LSP_WORKSPACE_REQUIRED', '需要工作区与文件路径')

  const [root, absPath] = [resolve(query.workspaceRoot), resolve(query.absPath)]
  const language = languageOfPath(absPath)
  if (!language)
    return lspFailure(
      'LSP_UNSUPPORTED',
      '该文件类型没有 Language Server（支持 TS/JS/TSX/Python/Rust/Go）。请改用 grep、read_symbol 或 graph。',
    )
  const { languageId, serverKey } = language
  let text: string
  try {
    text = readPlainText(absPath)
  } catch (error) {
    return lspFailure('LSP_READ_FAILED', messageOf(error))
  }
  // From here on `line` counts from 1 but `character` from 0; the client is given this mixed pair.
  const line = Math.max(1, Number(query.line) || 1)
  const character = resolveCharacter0(lineOf(text, line), query.character)
  const request = { absPath, languageId, text, line, character, timeoutMs }
  try {
    // Getting the client stands inside the try too, so that a failure there also becomes an answer
    // with a code and the server's name.
    const findings = await ask(clients.getClient(root, serverKey), operation, request, root)
    return { ok: true, ...findings, server: serverKey, language: languageId }
  } catch (error) {
    return { ...lspFailure('LSP_QUERY_FAILED', messageOf(error)), server: serverKey }
  }
}

async function ask(
  client: LspClient,
  operation: PositionOperation,
  request: PositionRequest,
  root: string,
): Promise<LspFindings> {
  const located = (answer: unknown) => ({ kind: 'locations' as const, locations: normalizeLocations(answer, root) })
  switch (operation) {
    case 'goToDefinition':
      return located(await client.getDefinition(request))
    case 'findReferences':
      return located(await client.getReferences(request, true))
    case 'goToImplementation':
      return located(await client.getImplementation(request))
    case 'typeDefinition':
      return located(await client.getTypeDefinition(request))
    case 'hover':
      return { kind: 'hover', hover: normalizeHover(await client.getHover(request)) }
    case 'documentSymbol': {
      // Nested symbols carry no URI, so the file that was asked about is passed as the default.
      // The walk is lazy: `take` ends it after 120 symbols and the rest of the tree isn't visited.
      const symbols = walkSymbols(await client.getDocumentSymbols(request), root, fileUriFromAbs(request.absPath))
      return { kind: 'symbols', symbols: symbols.take(MAX_SYMBOLS).toArray() }
    }
  }
}

/** Moves a column (from 1) to the start (from 0) of the identifier that is meant: models count columns badly. */
export function resolveCharacter0(lineText: string, character?: number): number {
  // Column 5 becomes index 4; a missing column or 0 becomes index 0.
  const start = Math.max(0, (Number(character) || 0) - 1)
  const name = identifierAt(lineText, start)
  // The search starts one name's length before the column, far enough back to reach the start of a
  // name that the column falls into. In `const total = 1`, column 9 is index 8, inside `total`;
  // the search from 8 - 5 = 3 finds it at 6. A keyword is no symbol to ask about, so it counts as
  // not found.
  const near = CODE_KEYWORDS.has(name) ? -1 : indexOfIdentifier(lineText, name, start - name.length)
  // Tries the name near the column, then the first identifier of the line, then the column as
  // given. The test is `>= 0` because index 0 is a valid find.
  return [near, indexOfIdentifier(lineText, firstIdentifier(lineText))].find((index) => index >= 0) ?? start
}

// ---- Symbols of the workspace --------------------------------------------------------------------------------------

async function queryWorkspaceSymbols(request: LspQuery, timeoutMs: number, clients: Clients): Promise<LspQueryResult> {
  // The caller branches off before its own check of the root, so it is checked here.
  if (!request.workspaceRoot) return lspFailure('LSP_WORKSPACE_REQUIRED', '需要工作区')
  const query = trimmed(request.query)
  if (!query) return lspFailure('LSP_MISSING_QUERY', 'workspaceSymbol 需要 query（要搜的符号名）')
  const root = resolve(request.workspaceRoot)
  const symbols: LspSymbol[] = []
  const servers: string[] = []
  const reasons: string[] = []
  // One at a time, so that the loop can stop as soon as the list is full. The order from
  // `serversToAsk` decides who is heard before the limit cuts in.
  for (const key of (await serversToAsk(root, request.absPath, clients)).slice(0, MAX_SERVERS_PER_SYMBOL_QUERY)) {
    const asked = clients.getClient(root, key).getWorkspaceSymbols(query, timeoutMs)
    const answer = await withTimeout(asked, timeoutMs, { mode: 'null' })
    // Only null counts as no answer. An empty list puts the server among those that answered.
    if (answer === null) reasons.push(`${key}: 超时或无结果`)
    else servers.push(key)
    // Each server may add only what still fits: after 100 symbols from the first, the second adds
    // at most 20. The count can't go below zero, since the loop ends once the list is full. A null
    // answer yields nothing.
    symbols.push(...walkSymbols(answer, root).take(MAX_SYMBOLS - symbols.length))
    if (symbols.length >= MAX_SYMBOLS) break
  }
  // One answering server is enough for success, even with no symbols, so callers can tell "no such
  // symbol" from "nobody to ask".
  if (servers.length) return { ok: true, kind: 'symbols', symbols, servers, query }
  return lspFailure(
    'LSP_UNAVAILABLE',
    `没有可用的 Language Server（${reasons.join('; ')}）。可先 lsp 任一定位操作或打开源文件启动，或改用 graph find_symbol / grep。`,
  )
}

async function serversToAsk(root: string, hint: string | undefined, clients: Clients): Promise<ServerKey[]> {
  // Clients whose workspace is this root or lies inside it, those already initialized first, since
  // only the first few servers are asked. `filter` makes a new array, so the sort leaves the
  // pool's list as it was.
  const inUse = clients
    .listClients()
    .filter(({ workspaceRoot }) => isUnderRoot(workspaceRoot, root))
    .sort((a, b) => Number(b.initialized) - Number(a.initialized))
  // A hint replaces the clients in use instead of adding to them. If its file type has no server
  // the list is empty, and the files in the root decide, not the pool.
  const keys = (hint ? [languageOfPath(hint)] : inUse).flatMap((known) => known?.serverKey ?? [])
  // Several clients may share a server key. The set keeps the first of each and so preserves the
  // order.
  return keys.length ? [...new Set(keys)] : detectWorkspaceServerKeys(root)
}

/**
 * Looks only at names directly in the root. A folder with `main.py` and `package.json` gives both
 * servers, one with only `requirements.txt` gives Python, and one without a Python marker gives
 * TypeScript, as does a folder that can't be read.
 */
async function detectWorkspaceServerKeys(root: string): Promise<ServerKey[]> {
  const names = await readdir(root).catch(() => [])
  const has = (pattern: RegExp) => names.some((name) => pattern.test(name))
  if (!has(/^(?:pyproject\.toml|requirements\.txt)$|\.py$/i)) return ['typescript']
  return has(/^(?:package|[tj]sconfig)\.json$/i) ? ['typescript', 'python'] : ['python']
}

// ---- The servers' answers ------------------------------------------------------------------------------------------

const itemsOf = (answer: unknown) => (isGiven(answer) ? [answer].flat() : []).map(fieldsOf)

/**
 * A URI that names no file stays as its text, and a file outside the root keeps its full path.
 * `??` matters here: the root itself gives '', which is a valid result.
 */
function relPathFromUri(uri: unknown, root: string): string {
  const path = pathOfUri(uri)
  return path === null ? textOf(uri) : (relativeTo(root, path) ?? withSlashes(path))
}

function normalizeLocations(answer: unknown, root: string): LspLocation[] {
  const found = new Map<string, LspLocation>()
  // Takes both shapes of the protocol, a location with `uri` and `range` and a link with the
  // `target` fields, alone or in a list.
  for (const { targetUri, uri = targetUri, targetSelectionRange, targetRange, range } of itemsOf(answer)) {
    if (!uri) continue
    const location = { path: relPathFromUri(uri, root), ...placeOf(targetSelectionRange ?? targetRange ?? range) }
    // The text works as a key because each location is built with its fields in the same order.
    // Places that differ only in their end count as one, and the map keeps the server's order.
    found.set(JSON.stringify(location), location)
    if (found.size === MAX_LOCATIONS) break
  }
  return [...found.values()]
}

/** Each before its children. Nested symbols name no file; flat ones carry their location. */
function* walkSymbols(
  answer: unknown,
  root: string,
  defaultUri?: string,
  container = '',
  depth = 0,
): Generator<LspSymbol> {
  for (const item of itemsOf(answer)) {
    // A flat symbol has its URI and range in `location`; a nested one has its range on the item
    // and takes the URI from the default.
    const { uri = item.uri ?? defaultUri, range = item.range ?? item.selectionRange } = fieldsOf(item.location)
    const name = textOf(item.name)
    // Without any URI the symbol itself is left out, but its children are still walked. Kinds
    // count from 1: kind 5 reads index 4, `class`, and a number outside the list gives `unknown`.
    if (uri)
      yield {
        name,
        kind: SYMBOL_KINDS[Number(item.kind) - 1] ?? 'unknown',
        path: relPathFromUri(uri, root),
        line: placeOf(range).line,
        endLine: placeOf(range, 'end').line,
        character: placeOf(item.selectionRange ?? range).character,
        container,
        depth,
      }
    yield* walkSymbols(listOf(item.children), root, defaultUri, name, depth + 1)
  }
}

function normalizeHover(answer: unknown): LspHover | null {
  const { contents: pieces, range } = fieldsOf(answer)
  // Hover contents may be one string, one object with a `value`, or a list that mixes them; all
  // become a list of texts.
  const texts = [pieces].flat().map((piece) => (typeof piece === 'string' ? piece : textOf(fieldsOf(piece).value)))
  const contents = texts.filter(Boolean).join('\n\n').trim()
  if (!contents) return null
  if (!range) return { contents, range: null }
  const [start, end] = [placeOf(range), placeOf(range, 'end')]
  return {
    contents,
    range: { startLine: start.line, startCharacter: start.character, endLine: end.line, endCharacter: end.character },
  }
}
