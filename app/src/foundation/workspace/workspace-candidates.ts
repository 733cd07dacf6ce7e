// The workspaces that a session can be moved to, as this machine's sessions know them, and how an input names one.

/** How many sessions callers ask the ledger for. */
export const KNOWN_WORKSPACE_LIMIT = 200

export interface WorkspaceCandidate {
  /** In the form in which a session stores it. */
  path: string
  name: string
}

export interface SessionWorkspaceRow {
  workspacePath?: string | null
  /** The project that a session's own worktree belongs to. */
  workspaceProjectPath?: string | null
}

export type CandidateMatch = WorkspaceCandidate | { ambiguous: WorkspaceCandidate[] } | null

/** Only to compare by, never to show or store. */
function normalizePathKey(path?: string | null): string {
  return (path ?? '')
    .trim()
    .replace(/[\\/]+$/, '')
    .replaceAll('/', '\\')
    .toLowerCase()
}

/** A drive, a network share or a path from the root; anything else is a project's name. */
export const isAbsoluteWorkspacePath = (input: string) => /^(?:[a-z]:[\\/]|\\\\|\/)/i.test(input)

export function baseNameOf(path?: string | null): string {
  return (path ?? '').trim().replaceAll('\\', '/').replace(/\/+$/, '').split('/').at(-1)!
}

export function candidatesFromSessionRows(
  rows?: readonly SessionWorkspaceRow[] | null,
  extraPaths?: readonly (string | null | undefined)[] | null,
): WorkspaceCandidate[] {
  const fromRows = (rows ?? []).map((row) => row?.workspaceProjectPath || row?.workspacePath)
  const byKey = new Map<string, WorkspaceCandidate>()
  for (const value of [...(extraPaths ?? []), ...fromRows]) {
    const path = (value ?? '').trim()
    const key = normalizePathKey(path)
    if (key && !byKey.has(key)) byKey.set(key, { path, name: baseNameOf(path) || path })
  }
  return [...byKey.values()]
}

/** A whole path, a whole name, or a part of one name only. */
export function matchCandidate(
  input?: string | null,
  candidates?: readonly WorkspaceCandidate[] | null,
): CandidateMatch {
  const wanted = (input ?? '').trim().toLowerCase()
  if (!wanted) return null
  const known = candidates ?? []
  const key = normalizePathKey(wanted)
  const samePath = known.find(({ path }) => normalizePathKey(path) === key)
  if (samePath) return samePath
  const sameName = known.filter(({ name }) => name.toLowerCase() === wanted)
  if (sameName.length === 1) return sameName[0]!
  const similar = known.filter(({ name }) => name.toLowerCase().includes(wanted))
  return similar.length > 1 ? { ambiguous: similar } : (similar[0] ?? null)
}

/** One line for the model or the user. */
export function candidateText(candidates?: readonly WorkspaceCandidate[] | null): string {
  if (!candidates?.length) return '（本机还没有可用的工作空间）'
  return candidates.map(({ name, path }) => `${name}（${path}）`).join('、')
}
