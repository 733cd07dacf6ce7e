// Turns one tool call into one call of a gateway method: which method, which parameters, and whether it carries the run's
// workspace and session.

import { isGiven, trimmed } from '../../foundation/base/unknown-value.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { isLocalFlag } from '../../foundation/workspace/host-local.ts'
import { type GatewayCaller, type GatewayMethod, invokeByName } from '../../gateway/methods.ts'
import { applyPatchUnsupported } from '../catalog/tool-args.ts'
import { fsEditArgsPresent, normalizeAgentToolName, type ToolArgs } from '../catalog/tool-names.ts'
import { BROWSER_ROWS } from './browser-calls.ts'
import { type Delegation, firstFilled, pick, type Row } from './delegation.ts'
import type { ToolCallContext } from './tool-call.ts'
import { changesStash, createCallPaths, deny, findMainWorkspaceIn } from './worker-write-scope.ts'

const fail = (error: string): Delegation => ({ answer: { error } })

// ---- Files, search, shell ---------------------------------------------------------------------------------------------

function resolveFsReadMaxBytes(args: ToolArgs, { userDataPath, contextTierId }: ToolCallContext = {}): number {
  const asked = Number(args.maxBytes)
  if (Number.isFinite(asked) && asked > 0) return Math.floor(asked)
  return getAgentLimits(userDataPath, contextTierId).fsReadDefaultMaxBytes
}

/** A worker's copy is nobody else's, and its repository keeps what stood there. */
const undoOf = ({ sessionId, undoTurnId, worktreePath }: ToolCallContext) =>
  worktreePath ? {} : { undoSessionId: sessionId, undoTurnId }
const localFlag = (args: ToolArgs) => (isLocalFlag(args.local) ? { local: true } : {})

const writeFile: Row = ({ args, ctx, paths }) => {
  if (typeof args.content !== 'string') return fail('fs_write_file 缺少有效 content（字符串）')
  const target = paths.resolveWriteTarget(args.filePath)
  if (target.denied) return { answer: target.denied }
  const toUtf8 = args.toUtf8 === true && { toUtf8: true }
  return { method: 'fs.write_file', params: { filePath: target.path, data: args.content, ...toUtf8, ...undoOf(ctx) } }
}

const editFile: Row = ({ args, ctx, paths }) => {
  const { ok, hasLegacy, hasEdits, oldString, newString } = fsEditArgsPresent(args)
  if (!ok) return fail('fs_edit 缺少 oldString 或 edits')
  const target = paths.resolveWriteTarget(firstFilled(args, 'filePath', 'path'))
  if (target.denied) return { answer: target.denied }
  return {
    method: 'fs.edit_file',
    params: {
      filePath: target.path,
      replaceAll: args.replaceAll === true || args.replace_all === true,
      ...undoOf(ctx),
      ...(hasLegacy && { oldString, newString }),
      ...(hasEdits && { edits: args.edits }),
    },
  }
}

const grep: Row = ({ args, paths }) => {
  const path = args.path ? paths.resolveReadTarget(args.path) : undefined
  const params = {
    runWorkspaceRoot: paths.searchRootFor(path),
    ...pick(args, ['pattern', 'glob', 'context']),
    path,
    regex: args.regex === true,
    caseInsensitive: args.caseInsensitive === true || args.case_insensitive === true,
    beforeContext: args.beforeContext ?? args.before_context,
    afterContext: args.afterContext ?? args.after_context,
    multiline: args.multiline === true,
    type: firstFilled(args, 'type', 'fileType', 'file_type'),
    count: args.count === true,
    maxResults: firstFilled(args, 'maxResults', 'limit'),
  }
  return { method: 'fs.grep', params }
}

const glob: Row = ({ args, paths }) => ({
  method: 'fs.glob',
  params: {
    runWorkspaceRoot: paths.searchRootFor(undefined),
    pattern: args.pattern,
    maxResults: firstFilled(args, 'maxResults', 'limit'),
  },
})

const readSymbol: Row = ({ args, paths }) => {
  const asked = firstFilled(args, 'filePath', 'file_path', 'path')
  const filePath = asked ? paths.resolveReadTarget(asked) : undefined
  return {
    method: 'fs.read_symbol',
    params: {
      runWorkspaceRoot: paths.searchRootFor(filePath),
      filePath,
      name: firstFilled(args, 'name', 'symbol', 'query', 'symbolName'),
      line: args.line,
      maxLines: firstFilled(args, 'maxLines', 'max_lines'),
    },
  }
}

const queryLanguageServer: Row = ({ args, paths }) => {
  const operation = firstFilled(args, 'operation', 'op')
  // A symbol of the workspace is found by name; a path beside it may be the workspace's folder.
  const filePath = firstFilled(args, 'filePath', 'file_path') || (operation !== 'workspaceSymbol' && args.path)
  return {
    method: 'lsp.query',
    params: {
      operation,
      line: args.line,
      character: args.character ?? args.column ?? args.col,
      query: args.query ?? firstFilled(args, 'symbol', 'name'),
      ...(trimmed(filePath || '') && { filePath: paths.resolveReadTarget(filePath) }),
    },
  }
}

const STASH_IS_SHARED = '命令没有执行：git stash 是整个仓库共用的，会和用户存在里面的改动混在一起。'

const runCommand: Row = ({ args, ctx, paths }) => {
  const { scope } = paths
  const local = localFlag(args)
  // The worker's copy on an SSH host is no folder of this machine.
  const cwd = scope?.remote && local.local ? { path: args.cwd as string } : paths.resolveExecCwd(args.cwd)
  if (cwd.denied) return { answer: cwd.denied }
  const match = scope && findMainWorkspaceIn(args.command, cwd.path || scope.root, scope)
  if (match)
    return {
      answer: deny(
        `命令里写了主工作区路径（${match}），本轮是 worktree 里的执行器，不能直接改主工作区。本轮的改动要落在副本里 —— 用相对路径（cwd 已在副本），或用 fs_edit / fs_write_file 写同一文件（这两个会自动映射到副本）。`,
      ),
    }
  if (scope && changesStash(args.command, cwd.path || scope.root)) return { answer: deny(STASH_IS_SHARED) }
  return {
    method: 'host.exec',
    params: {
      ...pick(args, ['command', 'timeoutMs', 'waitMs']),
      cwd: cwd.path,
      ...local,
      detached: Boolean(args.detached),
      keepOnTimeout: args.keepOnTimeout === true,
      keepWholeOutput: true,
      runId: ctx.runId || undefined,
      sessionId: ctx.sessionId || undefined,
    },
  }
}

const manageProcess: Row = ({ args, ctx }) => {
  const common = { sessionId: ctx.sessionId, ...localFlag(args) }
  switch (args.action) {
    case 'kill':
      return { method: 'host.proc_kill', params: { ...pick(args, ['id', 'pid']), ...common } }
    case 'output':
      return {
        method: 'host.proc_output',
        params: { ...pick(args, ['id', 'pid', 'offset', 'tailBytes', 'waitMs']), ...common },
      }
    default:
      return { method: 'host.proc_list', params: { includeFinished: args.includeFinished === true, ...common } }
  }
}

const computer: Row = ({ args, ctx: { runId, contextTierId } }) => {
  const params = pick(args, ['action', 'button', 'text', 'key', 'direction', 'amount', 'ms', 'display', 'target'])
  for (const key of ['coordinate', 'to', 'modifiers', 'region']) if (Array.isArray(args[key])) params[key] = args[key]
  for (const key of ['condition', 'handle', 'clickCount']) if (isGiven(args[key])) params[key] = args[key]
  return { method: 'computer.action', params: { ...params, runId, contextTierId } }
}

// ---- Code index ------------------------------------------------------------------------------------------------------

/** The methods of the operations, with what they take. A call for one fact must not start to build an index. */
const GRAPH_METHODS: Readonly<Record<string, readonly [method: GatewayMethod, keys: string[], fixed?: ToolArgs]>> = {
  module_deps: ['graph.module_deps', ['path', 'depth'], { autoIndex: false }],
  find_symbol: ['graph.symbol_search', ['query', 'kind', 'limit'], { autoIndex: false }],
  callers: ['graph.callers', ['path', 'name', 'symbolId'], { autoIndex: false }],
  callees: ['graph.callees', ['path', 'name', 'symbolId'], { autoIndex: false }],
  impact: ['graph.impact', ['path', 'depth'], { autoIndex: false }],
  lsp_callers: ['graph.lsp_resolve', ['path', 'name', 'symbolId', 'persist']],
}

const queryGraph: Row = ({ args, paths }) => {
  const operation = trimmed(firstFilled(args, 'operation', 'op'))
  if (!Object.hasOwn(GRAPH_METHODS, operation)) return fail(`未知 graph.operation: ${operation || '(空)'}`)
  const [method, keys, fixed] = GRAPH_METHODS[operation]!
  return { method, params: { ...pick(args, keys), workspaceRoot: paths.indexRootFor(args.workspaceRoot), ...fixed } }
}

// ---- All tools -------------------------------------------------------------------------------------------------------

const ROWS: ReadonlyMap<string, Row> = new Map<string, Row>([
  ['host_open_url', ({ args }) => ({ method: 'host.open_url', params: pick(args, ['url']), unscoped: true })],
  [
    'host_print_image',
    ({ args, paths }) => ({ method: 'host.print_image', params: { filePath: paths.resolvePath(args.filePath) } }),
  ],
  ['computer', computer],
  ['host_exec', runCommand],
  ['host_proc', manageProcess],
  [
    'fs_read_file',
    ({ args, ctx, paths }) => ({
      method: 'fs.read_file',
      params: {
        filePath: paths.resolveReadTarget(args.filePath),
        encoding: args.encoding || 'utf8',
        offset: args.offset,
        maxBytes: resolveFsReadMaxBytes(args, ctx),
        ...(ctx.subagentDepth && { bySubagent: true }),
      },
    }),
  ],
  ['fs_write_file', writeFile],
  ['fs_edit', editFile],
  [
    'fs_list_dir',
    ({ args, paths }) => ({ method: 'fs.list_dir', params: { dirPath: paths.resolveReadTarget(args.dirPath) } }),
  ],
  ['grep', grep],
  ['read_symbol', readSymbol],
  ['glob', glob],
  ['lsp', queryLanguageServer],
  // Who asks for a page again wants to know whether it has changed: the user has mended a price, or the agent the site.
  [
    'web_fetch',
    ({ args }) => ({
      method: 'web.fetch',
      params: { ...pick(args, ['url', 'maxChars']), skipCache: true },
    }),
  ],
  [
    'web_search',
    ({ args }) => ({
      method: 'web.search',
      params: pick(args, ['query', 'engine', 'site', 'page', 'fetchTop', 'maxChars']),
    }),
  ],
  [
    'codebase_search',
    ({ args, paths }) => ({
      method: 'codebase.search',
      params: { ...pick(args, ['query', 'limit']), workspaceRoot: paths.indexRootFor(args.workspaceRoot) },
    }),
  ],
  ['graph', queryGraph],
  [
    'apply_patch',
    () => {
      const { error, errorCode, suggestedFix } = applyPatchUnsupported()
      return { answer: { error, errorCode, suggestedFix } }
    },
  ],
  ...BROWSER_ROWS,
])

/** Failures of the gateway and of its handlers pass through as they were thrown. */
export async function delegateAgentToolViaGateway(
  gateway: GatewayCaller,
  name: string,
  args: unknown,
  ctx: ToolCallContext = {},
): Promise<unknown> {
  const call = normalizeAgentToolName(name, args)
  const row = ROWS.get(call.name)
  if (!row) return { error: `未知工具: ${call.name}` }
  const paths = createCallPaths(ctx)
  const delegation = row({ args: call.args, ctx, paths })
  if ('answer' in delegation) return delegation.answer
  const { method, params, unscoped } = delegation
  return invokeByName(gateway, method, unscoped ? params : paths.withRunWorkspace(params))
}
