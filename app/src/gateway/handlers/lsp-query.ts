// Navigation in the call's workspace. On an SSH host the daemon's language servers are asked; without them the structure
// index or a text search answers, and says so.
import { dirname } from 'node:path'
import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { normalizeFilePathInput } from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import type { GrepOptions } from '../../services/files/search.ts'
import {
  asWholeName,
  breEscape,
  DEF_KEYWORD_BRE,
  DEF_NAME_RE,
  DEFLIKE_RE,
  firstIdentifier,
  identifierAt,
  KIND_BY_KEYWORD,
  lineOf,
} from '../../services/files/symbol-text.ts'
import {
  type LspQueryResult,
  type LspSymbol,
  lspFailure,
  MAX_LOCATIONS,
  MAX_SYMBOLS,
} from '../../services/lsp/navigate-service.ts'
import { isRemoteAgentUsable } from '../../services/remote/remote-agent-client.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { assertNoCredentialFile } from '../sandbox/credential-files.ts'

const REMOTE_LSP_TIMEOUT_MS = 60_000
const INDEX_TIMEOUT_MS = 30_000
const INDEX_SYMBOLS = 30
const DEFINITION_LINES = 200

/**
 * For these operations grepLocations prefers hits that look like definitions. Other operations,
 * such as a search for references, keep the full list of hits.
 */
const DEFINITION_OPERATIONS = ['goToDefinition', 'typeDefinition', 'goToImplementation']

export interface LspQueryParams {
  operation?: string
  filePath?: string
  /** Both from 1. */
  line?: number
  character?: number
  query?: string
}

/** Other spellings, which callers on the socket use. */
export interface LspQueryAliases {
  op?: string
  file_path?: string
  path?: string
  column?: number
  col?: number
}

/**
 * The mark degraded tells the caller that names or text were matched and no language server was
 * asked; note says so in words.
 */
type LspQueryAnswer = LspQueryResult & { degraded?: true; note?: string }

const MISSING_PATH = lspFailure('MISSING_PATH', 'filePath 必填（定义/引用/hover 类操作需要 filePath + line）')
const BY_GREP = { ok: true, servers: ['grep(remote)'], degraded: true } satisfies Partial<LspQueryAnswer>

/**
 * A search for workspace symbols is the one operation that can do without a file.
 */
const lacksFile = ({ operation, filePath }: LspQueryParams) => operation !== 'workspaceSymbol' && !filePath

export function createLspQueryHandlers(deps: RpcHandlerDeps) {
  const { ctx, cwdForCall } = deps

  function queryHere({ filePath, ...params }: LspQueryParams): Promise<LspQueryAnswer> | LspQueryAnswer {
    if (!ctx.lspDiagnostics) return lspFailure('LSP_UNAVAILABLE', 'LSP 未启用')
    if (lacksFile({ ...params, filePath })) return MISSING_PATH
    // Relative input is resolved against the call's folder before the check against the read
    // roots, and from here on the checked path is used. Without a filePath, as in workspaceSymbol,
    // absPath stays undefined and both file checks are passed over.
    const absPath =
      filePath && assertAllowedPath(normalizeFilePathInput(filePath, cwdForCall()), deps.readRootsForCall())
    if (absPath) assertNoCredentialFile(absPath, ctx.userDataPath)
    // A call without a workspace folder falls back to the folder that holds the file.
    const workspaceRoot = cwdForCall() ?? (absPath && dirname(absPath))
    return ctx.lspDiagnostics.queryPosition({ ...params, workspaceRoot, absPath })
  }

  /** Null when the host has no language server to answer. */
  async function askDaemon(params: LspQueryParams): Promise<LspQueryResult | null> {
    const info = deps.getRemoteAgentInfo()
    // Null lets queryOnHost go on to the index or grep, whereas a returned failure ends the query
    // there.
    if (!params.operation || !isRemoteAgentUsable(info)) return null
    // This is an answer and not null, so a request without its file does not fall through to a
    // text search.
    if (lacksFile(params)) return MISSING_PATH
    const answer = (await ctx
      .getRemoteAgentClient(info)
      .call('lsp.query', params, REMOTE_LSP_TIMEOUT_MS)) as LspQueryResult
    if (answer.ok) return answer
    // A server that is not installed there fails its first request.
    const isMissing =
      answer.errorCode === 'LSP_QUERY_FAILED' && /^language server (?:unavailable|exited)/.test(answer.error)
    // A failure without a code, or one that says no server is available, becomes null and opens
    // the way to the fallbacks. Other failures come from a server that did run, so the caller gets
    // to see them.
    return isMissing || !answer.errorCode || answer.errorCode === 'LSP_UNAVAILABLE' ? null : answer
  }

  async function searchIndex(query: string): Promise<LspQueryAnswer> {
    // An empty query gets its own error code, which queryOnHost passes on as the final answer.
    if (!query) return lspFailure('LSP_MISSING_QUERY', 'workspaceSymbol 需要 query（符号名）')
    try {
      const context = deps.resolveCodebaseContext()
      const { results } = await deps.invokeIndexCore(
        context,
        'graph.symbol_search',
        { query, limit: INDEX_SYMBOLS },
        INDEX_TIMEOUT_MS,
      )
      // The index gives a line range but no column, so topSymbol fills in column 1 and no
      // container.
      const symbols = results.map(({ name, kind, path, startLine, endLine }) =>
        topSymbol({ name, kind, path, line: startLine, endLine }),
      )
      return { ok: true, kind: 'symbols', symbols, servers: ['graph(remote)'], query, degraded: true }
    } catch (error) {
      // Caught here and not left to queryOnHost, whose catch would drop the reason and give the
      // general message instead.
      return lspFailure('LSP_UNAVAILABLE', `远程结构索引不可用：${messageOf(error)}`)
    }
  }

  // A search that failed and one that found nothing look the same to the callers: both give an
  // empty list.
  async function grep(options: GrepOptions) {
    const result = await deps.grepViaRemoteExec(cwdForCall(), options)
    return result?.ok ? result.matches : []
  }

  async function grepSymbols(filePath: string): Promise<LspQueryAnswer | null> {
    const hits = await grep({
      pattern: DEF_KEYWORD_BRE,
      path: deps.getRemoteFs()?.resolve(filePath),
      maxResults: DEFINITION_LINES,
    })
    // The grep pattern finds candidate lines by keyword; DEF_NAME_RE then takes keyword and name
    // from the text. Lines where it finds no name are dropped, and an unlisted keyword gives the
    // kind 'unknown'.
    const symbols = hits.flatMap(({ path, line, text }) => {
      const [, keyword = '', name] = DEF_NAME_RE.exec(text) ?? []
      return name ? topSymbol({ name, kind: KIND_BY_KEYWORD[keyword] ?? 'unknown', path, line, endLine: line }) : []
    })
    // Null and not an empty list, so that queryOnHost reports the missing language server instead
    // of a file without symbols.
    if (!symbols.length) return null
    const note = '远程无 Language Server，已用 grep 按定义关键字列出符号，非语义结果。'
    return { ...BY_GREP, kind: 'symbols', symbols: symbols.slice(0, MAX_SYMBOLS), note }
  }

  async function nameAt({ filePath, line, character = 1 }: LspQueryParams): Promise<string> {
    const file = filePath ? await deps.getRemoteFs()?.readFile(filePath, 'utf8') : null
    const text = lineOf(file?.data ?? '', Number(line) || 1)
    // Columns count from 1 and identifierAt is given an offset from 0, so column 5 becomes offset
    // 4. Column 1 is also the default for a missing column, so it takes the first identifier of
    // the line, as does a position with no identifier.
    return (character > 1 && identifierAt(text, character - 1)) || firstIdentifier(text)
  }

  async function grepLocations(params: LspQueryParams): Promise<LspQueryAnswer | null> {
    // A name given by the caller wins and saves reading the file on the host.
    const name = params.query || (await nameAt(params))
    // Without a name there is nothing to match, so no search is run. The name is escaped because
    // it becomes part of a basic regular expression.
    const hits = name ? await grep({ pattern: asWholeName(name, breEscape(name)), maxResults: MAX_LOCATIONS }) : []
    if (!hits.length) return null
    const definitions = DEFINITION_OPERATIONS.includes(params.operation ?? '')
      ? hits.filter(({ text }) => DEFLIKE_RE.test(text))
      : []
    // If none of the hits looks like a definition, the whole list is returned: of 12 hits with 3
    // definitions 3 remain, with 0 definitions 12. The column is the index plus 1, so index 6
    // gives 7; a name that is not found gives -1 + 1 = 0, which becomes 1.
    const locations = (definitions.length ? definitions : hits).map(({ path, line, text }) => ({
      path,
      line,
      character: text.indexOf(name) + 1 || 1,
    }))
    const note =
      '远程无 Language Server，已用 grep 按名匹配（可能混入引用或同名符号），非语义结果；建议再用 grep 带 context 复核。'
    return { ...BY_GREP, kind: 'locations', locations, query: name, note }
  }

  async function answerWithoutServer(params: LspQueryParams): Promise<LspQueryAnswer | null> {
    const { operation, filePath, query = '' } = params
    if (operation === 'workspaceSymbol') return searchIndex(query)
    if (operation === 'documentSymbol') return filePath ? grepSymbols(filePath) : null
    // A text search cannot tell what a hover would show. An unknown or missing operation ends up
    // here as well and is treated as a search by name.
    return operation === 'hover' ? null : grepLocations(params)
  }

  async function queryOnHost(params: LspQueryParams): Promise<LspQueryAnswer> {
    return (
      (await askDaemon(params).catch(() => null)) ??
      (await answerWithoutServer(params).catch(() => null)) ??
      lspFailure(
        'LSP_UNAVAILABLE',
        '远程没有可用的 Language Server（需在远程安装 rust-analyzer / gopls，或让工作区 node_modules 带上 ts/py server）。' +
          'workspaceSymbol 已尝试远程结构索引；其他定位请用 grep / graph / read_symbol。',
      )
    )
  }

  return {
    async 'lsp.query'(given: LspQueryParams & LspQueryAliases): Promise<LspQueryAnswer> {
      deps.assertFsReadEnabled()
      // The main spelling wins over its aliases. Strings use || so that an empty one gives way to
      // the next spelling; the column uses ??, so a given 0 is kept and later read like column 1.
      const params = {
        operation: trimmed(given.operation || given.op),
        filePath: trimmed(given.filePath || given.file_path || given.path) || undefined,
        line: given.line,
        character: given.character ?? given.column ?? given.col,
        query: trimmed(given.query),
      }
      return deps.resolveCallWorkspaceTarget()?.kind === 'ssh' ? queryOnHost(params) : queryHere(params)
    },
  } satisfies RpcHandlers
}

/**
 * Fills the fields that an index row or a grep hit cannot supply, so both kinds of result have the
 * full symbol shape.
 */
const topSymbol = (symbol: Omit<LspSymbol, 'character' | 'container' | 'depth'>): LspSymbol => ({
  ...symbol,
  character: 1,
  container: '',
  depth: 0,
})
