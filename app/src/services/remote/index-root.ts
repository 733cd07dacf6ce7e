// The root of an index operation on an SSH host. Each root has a database of its own, so nothing here is guessed.
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { isRemoteWorkspacePath, normalizeRemotePath, parseWorkspaceInput } from '../../foundation/workspace/target.ts'

export interface IndexRootQuestion {
  explicitRoot?: string | null
  scopeRoot?: string | null
  /** The operation, such as a method's name. */
  label?: string
  /** What the scope root is. */
  scopeLabel?: string
}

export interface IndexRootResolution {
  /** Empty when neither side names one. */
  root: string
  source: 'explicit' | 'scope'
}

const WINDOWS_PATH = /^(?:[a-z]:[\\/]|\\\\)/i

/** The POSIX path on the host, or empty. A path of a Windows desktop stays one, and so equals no root of a host. */
function normalizeIndexRoot(input: string | null | undefined, scopeRoot?: string): string {
  const text = trimmed(input)
  if (!text) return ''
  if (isRemoteWorkspacePath(text)) {
    const target = parseWorkspaceInput(text)
    return target?.kind === 'ssh' ? target.remotePath : ''
  }
  if (WINDOWS_PATH.test(text)) return text.replaceAll('\\', '/')
  return normalizeRemotePath(text.startsWith('/') ? text : `${normalizeIndexRoot(scopeRoot)}/${text}`)
}

/** Throws WORKSPACE_SCOPE_MISMATCH when the two roots differ. */
export function resolveIndexRoot({ explicitRoot, scopeRoot, ...labels }: IndexRootQuestion): IndexRootResolution {
  const scope = normalizeIndexRoot(scopeRoot)
  const explicit = normalizeIndexRoot(explicitRoot, scope)
  if (!explicit) return { root: scope, source: 'scope' }
  if (scope && scope !== explicit) throw indexRootMismatchError(explicit, scope, labels)
  return { root: explicit, source: 'explicit' }
}

function indexRootMismatchError(explicit: string, scope: string, { label, scopeLabel }: IndexRootQuestion) {
  const message =
    `${label ? `${label}：` : ''}索引根不一致——${scopeLabel || '本次作用域根'}是「${scope}」，请求的根是「${explicit}」。` +
    '两者对应两份不同的 index.sqlite（`<根>/.zolvar/index.sqlite`）：在错的库里建/查，只会得到「永远未建立」。'
  return codedError('WORKSPACE_SCOPE_MISMATCH', message, {
    retryable: false,
    suggestedFix:
      '不要重试；让调用方带上本会话的工作区根（sessionId + runWorkspaceRoot，SSH 会话是 worktree），或先切到目标工作区。',
    explicitRoot: explicit,
    scopeRoot: scope,
  })
}
