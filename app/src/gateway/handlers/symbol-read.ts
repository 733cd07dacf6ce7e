// The source of one symbol with its line numbers, so that the model need not read the whole file.

import { readFile, stat } from 'node:fs/promises'
import { relative, resolve } from 'node:path'
import { clampCount } from '../../foundation/base/clamp.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { withSlashes } from '../../foundation/base/slashes.ts'
import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { ABSOLUTE_READ_MAX_BYTES } from '../../foundation/settings/read-limits.ts'
import { isLocalPathRef, normalizeFilePathInput } from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import { isUnderWorkspaceRoot } from '../../foundation/workspace/source-files.ts'
import { inferBlockEnd } from '../../services/files/symbol-text.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { locateSymbolForRead, type SymbolCandidate, type SymbolRequest } from '../index/locate-symbol.ts'
import { assertNoCredentialFile } from '../sandbox/credential-files.ts'

/**
 * Turns a symbol's name or a line inside it into a numbered excerpt of its source. A request is
 * first checked and its path brought into the form that the lookup expects, then the symbol is
 * located, its file is read from this machine or from the SSH host, and the excerpt is cut out.
 * The local part of the request, null for an SSH workspace, decides which reader runs and how a
 * failed lookup is worded. Bad parameters and forbidden paths throw, whereas a failed lookup, an
 * unreadable or oversized file and a stale position come back as results with ok false.
 */
const READ_IN_PIECES = 'read_symbol 无法整读。请改用 fs_read_file 指定 offset/maxBytes 分块读取。'
const INFERRED_END =
  '无 LSP/结构索引，符号体范围由 grep 命中行 + 缩进推理得到，末尾可能不精确；需要完整定义请 fs_read_file 多读几行。'

export interface ReadSymbolParams {
  filePath?: string
  name?: string
  /** Any line inside the symbol. */
  line?: number
  maxLines?: number
}

/**
 * The literal false lets callers tell a refusal from a read file by checking ok alone.
 */
const refused = (errorCode: string, error: string) => ({ ok: false as const, errorCode, error })

export function createSymbolReadHandlers(deps: RpcHandlerDeps) {
  const { ctx, cwdForCall, readRootsForCall } = deps

  // Policy comes first, since it yields the resolved path on which the credential check then runs.
  // Both throw on refusal.
  function readablePath(path: string, root: string): string {
    const allowed = assertAllowedPath(normalizeFilePathInput(path, root), readRootsForCall())
    assertNoCredentialFile(allowed, ctx.userDataPath)
    return allowed
  }

  function requestOf(params: ReadSymbolParams): SymbolRequest {
    const [filePath, name] = [trimmed(params.filePath), trimmed(params.name)]
    // Zero stands for no line: a missing or non-numeric value gives NaN and then 0, -3 is raised
    // to 0, and 12.7 becomes 12.
    const line = Math.max(0, Math.floor(Number(params.line)) || 0)
    if (!filePath && !name) throw codedError('MISSING_PARAM', '需要 filePath 或 name')
    // By now a path or a name is present. A name may come alone, but a line needs its file, and a
    // file alone points to no symbol.
    if (!name && !line)
      throw codedError(
        'MISSING_PARAM',
        '需要 name 或 line：只给 filePath 无法定位符号。读整个文件请用 fs_read_file（可配 offset/maxBytes）。',
      )
    if (isLocalPathRef(filePath))
      throw codedError(
        'LOCAL_PATH_UNSUPPORTED',
        'read_symbol 只覆盖会话工作空间的符号（LSP / 结构索引），不支持 local: 本机路径',
        {
          retryable: false,
          suggestedFix:
            '读本机文件用 fs_read_file（路径可带 local: 前缀，配 offset/maxBytes 分块读），本机不进会话索引。',
        },
      )
    const cwd = cwdForCall() ?? ''
    // Host paths skip the local checks, as they mean nothing on this disk. With cwd /srv/app, both
    // /srv/app/src/a.ts and ./src/a.ts become src/a.ts; an absolute path outside cwd stays
    // absolute.
    if (deps.resolveCallWorkspaceTarget()?.kind === 'ssh') {
      const path = withSlashes(filePath)
      return {
        name,
        line,
        path: path.startsWith(`${cwd}/`) ? path.slice(cwd.length + 1) : path.replace(/^\.\//, ''),
        local: null,
      }
    }
    const root = resolve(cwd)
    // An empty filePath stays empty instead of resolving to the root folder, so a request by name
    // alone remains one.
    const absPath = filePath && readablePath(filePath, root)
    return { name, line, path: absPath && shownPath(absPath, root), local: { root, absPath } }
  }

  async function readHere({ relPath, source }: SymbolCandidate, local: { root: string; absPath: string }) {
    // For a language server hit the file is the requested one, which requestOf has already
    // checked. Other sources name a file of their own, so it must pass the same checks before it
    // is read. This stands outside the try, so a forbidden path throws and does not turn into
    // FS_READ_FAILED.
    const file = source === 'lsp' ? local.absPath : readablePath(relPath, local.root)
    const path = shownPath(file, local.root)
    try {
      // The size is asked first so that a huge file is never loaded into memory.
      const { size } = await stat(file)
      if (size > ABSOLUTE_READ_MAX_BYTES)
        return refused('SYMBOL_FILE_TOO_LARGE', `文件 ${path} 过大（${size} 字节），${READ_IN_PIECES}`)
      return { ok: true as const, path, text: await readFile(file, 'utf8') }
    } catch (error) {
      return refused('FS_READ_FAILED', messageOf(error))
    }
  }

  async function readOnHost({ relPath: path }: SymbolCandidate) {
    const remote = deps.getRemoteFs()
    if (!remote) return refused('REMOTE_FS_UNAVAILABLE', '远程文件服务未就绪（SSH 未连接）')
    try {
      // The byte limit goes along with the request, and a truncated answer is refused: a cut text
      // would make the symbol look shorter or its position stale.
      const { data, truncated } = await remote.readFile(path, 'utf8', { maxBytes: ABSOLUTE_READ_MAX_BYTES })
      if (!truncated) return { ok: true as const, path, text: data }
      return refused(
        'SYMBOL_FILE_TOO_LARGE',
        `远程文件 ${path} 超过 ${ABSOLUTE_READ_MAX_BYTES} 字节，${READ_IN_PIECES}`,
      )
    } catch (error) {
      return refused('FS_READ_FAILED', messageOf(error))
    }
  }

  return {
    async 'fs.read_symbol'(params: ReadSymbolParams) {
      deps.assertFsReadEnabled()
      const request = requestOf(params)
      const symbol = await locateSymbolForRead(deps, request)
      if (!symbol) return notFound(request)
      // Both readers answer in the same shape, so a refusal can be returned as it is.
      const file = await (request.local ? readHere(symbol, request.local) : readOnHost(symbol))
      return file.ok ? excerptOf(symbol, file, clampCount(params.maxLines, 20, 2000, 400)) : file
    },
  } satisfies RpcHandlers
}

/**
 * Inside the root a path is shown relative and with forward slashes; outside it stays whole, as a
 * relative form would climb out with "..".
 */
const shownPath = (file: string, root: string) =>
  isUnderWorkspaceRoot(file, root) ? withSlashes(relative(root, file)) : file

/**
 * Line numbers count from 1 and endLine is inclusive, which is why the slice starts at startLine -
 * 1 and ends at endLine.
 */
function excerptOf(symbol: SymbolCandidate, { path, text }: { path: string; text: string }, cap: number) {
  const { name, kind, source, startLine } = symbol
  const lines = text.split(/\r?\n/)
  // The file may have shrunk since it was indexed; without this check the excerpt would be empty
  // yet marked ok.
  if (startLine > lines.length)
    return refused(
      'SYMBOL_STALE',
      `符号定位在 ${path}:${startLine}，但文件只有 ${lines.length} 行（索引可能已过期）。请用 grep 重新确认位置。`,
    )
  const isInferred = source === 'grep' || source === 'grep-remote'
  // One line beyond the cap tells whether the block goes on.
  const lastLine = Math.min(lines.length, isInferred ? inferBlockEnd(lines, startLine, cap + 1) : symbol.endLine)
  // With startLine 10, cap 400 and a block ending at 500, endLine is 409 and truncated is true. If
  // the block ends at 30, endLine is 30 and nothing is cut. The outer max keeps at least the first
  // line should the reported end lie before the start.
  const endLine = Math.max(startLine, Math.min(lastLine, startLine + cap - 1))
  const code = lines
    .slice(startLine - 1, endLine)
    .map((line, i) => `${String(startLine + i).padStart(5)}| ${line}`)
    .join('\n')
  const excerpt = {
    ok: true as const,
    path,
    name,
    kind,
    startLine,
    endLine,
    source,
    truncated: endLine < lastLine,
    code,
  }
  // An end guessed from indentation is flagged, so that the reader does not take the excerpt for
  // the exact definition.
  return isInferred
    ? { ...excerpt, degraded: true, note: (source === 'grep' ? '副本' : '远程') + INFERRED_END }
    : excerpt
}

function notFound({ name, line, local }: SymbolRequest) {
  const error = name
    ? `没找到符号「${name}」的精确范围${local ? '' : '（远程工作区无 LSP，结构索引可能未建）'}。`
    : `第 ${line} 行没有可定位的符号（该文件类型可能没有 Language Server，或结构索引未覆盖）。`
  const suggestedFix = local
    ? '先用 grep 确认名字拼写，或 graph find_symbol 看结构索引是否覆盖该类型；读整段代码用 fs_read_file + offset/maxBytes。'
    : '远程请改走两步：① grep 搜符号名（给 path / glob 限定范围拿到 file:line）② fs_read_file 配 offset/maxBytes 读定义附近。不要用同一个名字重复 read_symbol。'
  // Marked as not retryable because the same request would meet the same index; the suggestion
  // names other tools instead. Only a remote miss counts as degraded.
  return { ...refused('SYMBOL_NOT_FOUND', error), retryable: false, degraded: !local, suggestedFix }
}
