// The user's answers to the sandbox's questions: asked once for each session, category and place, kept for two hours.
// A session may work for several people. What one of them was allowed holds for no other, and for a stranger not for long.
import { lstatSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { getCallAtWork } from '../../foundation/core-client/run-cancel.ts'
import type { SandboxDecision } from './sandbox-policy.ts'

export const GRANT_TTL_MS = 2 * 60 * 60 * 1000
const APPROVAL_TIMEOUT_MS = 120_000
const MAX_AUDIT_ENTRIES = 200
/** So many places of one command the user is shown, and so many an approval is remembered for. */
const MAX_SHOWN_PLACES = 5
const MAX_ACT_CHARS = 20_000
const ANYWHERE = '-' // no session, or no place
const WAIT_ENDED = 'APPROVAL_WAIT_ENDED'
const BARE_FOLDER = /(?<=.)[\\/]\.$/ // without what lies in it
const MADE_ANEW = /(?<=.)[\\/]\.[\\/]$/ // and removed before

/** What the user is shown. */
export interface SandboxApprovalRequest {
  requestId: string
  mode: string
  category: string
  reason: string
  detail: string
  tool: string
  /** The absolute path that the approval is for; a late answer needs it too. */
  path: string
  /** The command, or what would be written. */
  act?: string
  /** The folders in which an approval holds for everything of the category. */
  covers: string[]
  /** For how long an approval holds; absent: for two hours. */
  holdsFor?: 'call' | 'turn'
  sessionId?: string
}
export type SandboxApprovalAnswer =
  boolean | { granted?: unknown; reason?: string; expired?: boolean } | null | undefined
export type SandboxApprovalChannel = (
  request: SandboxApprovalRequest,
) => SandboxApprovalAnswer | Promise<SandboxApprovalAnswer>

interface SandboxAskContext {
  sessionId?: string | null
  path?: string | null
  tool?: string
  /** The path is on the SSH host. */
  remote?: boolean
  act?: string
}

interface SandboxApprovalOutcome {
  granted: boolean
  /** An earlier approval answered. */
  remembered: boolean
  reason: string
  noChannel?: boolean
  expired?: boolean
}

export interface SandboxLateOutcome {
  ok: boolean
  granted?: boolean
  expired?: boolean
  reason: string
  sessionId?: string
  category?: string
  scope?: string
  mode?: string
  tool?: string
}

export interface SandboxApprovalsDeps {
  request?: SandboxApprovalChannel | null
  /** Names the stranger's turn in which the session is at the moment; empty: it works for the user. */
  getAsker?: (sessionId: string) => string
  log?: (line: string) => void
  now?: () => number
  timeoutMs?: number
}
export type SandboxApprovals = ReturnType<typeof createSandboxApprovals>

/** Whose approval it is. */
interface Holder {
  sessionId: string
  asker: string
}
interface Grant extends Holder {
  category: string
  scope: string
  at: number
}
interface PathGrant extends Holder {
  root: string
  remote: boolean
  at: number
}
/** What an approval is for, and what it is remembered by. */
interface Place {
  path: string
  scope: string
}
interface RequestRecord extends Holder {
  category: string
  places: Place[]
  at: number
  remote: boolean
  /** The place was named by the decision, not taken from a path. */
  named: boolean
  mode: string
  tool: string
}
interface AuditEntry {
  at: number
  kind: string
  [field: string]: unknown
}

const sessionKey = (sessionId: unknown) => String(sessionId ?? '').trim() || ANYWHERE

export function createSandboxApprovals({
  request,
  getAsker = () => '',
  log = () => {},
  now = Date.now,
  timeoutMs,
}: SandboxApprovalsDeps = {}) {
  const wait = Number(timeoutMs) || APPROVAL_TIMEOUT_MS
  const grants = new Map<string, Grant>()
  const paths = new Map<string, PathGrant>()
  /** When each folder was born that stood there before the user first allowed something in it. */
  const births = new Map<string, number>()
  const requests = new Map<string, RequestRecord>()
  const audit: AuditEntry[] = []
  let channel: SandboxApprovalChannel | null = null
  let counter = 0
  setRequest(request)

  /** What a stranger was allowed is for the one call. Only the use of a named thing, such as the browser, takes many. */
  function holderOf(sessionId: unknown, named = false): Holder {
    const session = sessionKey(sessionId)
    const turn = getAsker(session)
    return { sessionId: session, asker: turn && !named ? `${turn}|${getCallAtWork()?.id}` : turn }
  }

  const isLive = (record: { at: number }) => now() - record.at <= GRANT_TTL_MS

  function note(kind: string, fields: object) {
    audit.push({ at: now(), kind, ...fields })
    if (audit.length > MAX_AUDIT_ENTRIES) audit.shift()
  }

  function hasLive(key: string): boolean {
    const grant = grants.get(key)
    if (!grant) return false
    if (isLive(grant)) return true
    grants.delete(key)
    return false
  }

  function store({ sessionId, asker }: Holder, category: string, scope: string, onHost: boolean) {
    const grant = { sessionId, asker, category, scope, at: now() }
    grants.set(grantKey(grant, category, scope, onHost), grant)
  }

  function rememberPlaces(holder: Holder, places: readonly Place[], remote: boolean) {
    for (const { path, scope } of places) if (scope !== ANYWHERE) addPath(holder, path, remote)
  }

  function approve({ category, places, remote, named, ...holder }: RequestRecord) {
    for (const { path, scope } of places) {
      store(holder, category, scope, remote && !named)
      if (MADE_ANEW.test(path)) store(holder, category, path, remote && !named)
    }
    rememberPlaces(holder, places, remote)
  }

  /** Never rejects: whatever goes wrong is a refusal. */
  async function ask(
    decision: Partial<SandboxDecision>,
    { sessionId, path, tool = '', remote, act }: SandboxAskContext = {},
  ): Promise<SandboxApprovalOutcome> {
    const trimmed = String(sessionId ?? '').trim()
    const named = !!decision.scope
    const holder = holderOf(trimmed, named)
    const session = holder.sessionId
    const category = decision.category || 'write'
    const paths = !named && decision.paths?.length ? decision.paths : [path ?? '']
    const places = paths.map((path): Place => ({ path, scope: decision.scope || scopeOf(path) }))
    const mode = decision.mode ?? ''
    const onHost = remote === true && !named
    const isAllowed = (scope: string) => hasLive(grantKey(holder, category, scope, onHost))
    const open = places.filter(({ path, scope }) => {
      const name = nameOf(path)
      // Who may write in a folder may make others there, and a host doesn't say that a name is the folder that it made.
      const wider = named || !path ? [] : [scopeOf(name), `${name}/.`]
      if (MADE_ANEW.test(path)) wider.push(path)
      // Leave for a folder that was there before doesn't cover that a command removes it.
      const goes = decision.paths && !onHost && !BARE_FOLDER.test(path) && wasThere(session, resolve(name))
      return ![scope, ...wider].some((each) => isAllowed(each) && !(goes && BARE_FOLDER.test(each)))
    })
    const { path: firstPath, scope } = (open[0] ?? places[0])!
    if (!open.length) {
      rememberPlaces(holder, places, onHost)
      note('grant-reuse', { sessionId: session, category, scope, action: decision.action })
      return { granted: true, remembered: true, reason: '本会话此前已批准过同一位置的同类操作' }
    }
    if (!channel) {
      note('no-channel', { sessionId: session, category, scope })
      log(`SANDBOX_NO_APPROVAL_CHANNEL category=${category} session=${session}`)
      return { granted: false, remembered: false, noChannel: true, reason: '当前没有可用的确认界面' }
    }

    const requestId = `sbx-${++counter}-${now().toString(36)}`
    for (const [id, record] of requests) if (!isLive(record)) requests.delete(id)
    const shown = open.slice(0, MAX_SHOWN_PLACES)
    const record = {
      ...holder,
      category,
      places: shown,
      remote: remote === true,
      named,
      mode,
      tool,
      at: now(),
    }
    requests.set(requestId, record)
    const payload: SandboxApprovalRequest = {
      requestId,
      mode,
      category,
      reason: decision.reason ?? '',
      detail: places.length > 1 ? listPlaces(shown, open.length) : (decision.detail ?? ''),
      tool,
      path: nameOf(firstPath),
      covers: named ? [] : [...new Set(shown.map(({ scope }) => nameOf(scope)))].filter((scope) => scope !== ANYWHERE),
      ...(holder.asker && { holdsFor: named ? 'turn' : 'call' }),
      ...(act && { act: act.slice(0, MAX_ACT_CHARS) }),
      ...(trimmed && { sessionId: trimmed }),
    }
    log(`SANDBOX_ASK request=${requestId} category=${category} mode=${mode} session=${session} scope=${scope}`)

    const call = getCallAtWork()
    const comeBack = call?.leaveQueue?.()
    let answer: SandboxApprovalAnswer
    try {
      const open = channel
      answer = await withTimeout((async () => open(payload))(), wait, { message: '等待确认超时', code: WAIT_ENDED })
    } catch (error) {
      const { code, message } = error as { code?: string; message?: string }
      if (code === WAIT_ENDED) answer = { expired: true }
      else {
        const text = message ?? String(error)
        note('ask-error', { requestId, sessionId: session, category, error: text })
        return { granted: false, remembered: false, noChannel: true, expired: false, reason: `确认请求失败：${text}` }
      }
    }
    if (call?.stop.aborted) requests.delete(requestId) // its card has gone with the turn
    const reply = typeof answer === 'object' && answer ? answer : { granted: answer }
    if (reply.expired === true) {
      note('ask-timeout', { requestId, sessionId: session, category, error: '等待确认超时' })
      return { granted: false, remembered: false, noChannel: false, expired: true, reason: '等待确认超时' }
    }
    if (reply.granted === true) {
      await comeBack?.()
      approve(record)
      note('grant', { requestId, sessionId: session, category, scope, mode })
      log(`SANDBOX_GRANTED request=${requestId} category=${category} session=${session} scope=${scope}`)
      return { granted: true, remembered: false, reason: '用户同意' }
    }
    note('decline', { requestId, sessionId: session, category, scope, mode })
    log(`SANDBOX_DECLINED request=${requestId} category=${category} session=${session}`)
    return { granted: false, remembered: false, reason: reply.reason || '用户拒绝' }
  }

  /** An answer that comes after `ask` has given up counts for the agent's next attempt; nothing is run again. */
  function resolveLater(requestId: string, granted: boolean): SandboxLateOutcome {
    const record = requests.get(requestId)
    const isOver = record?.asker && record.asker !== holderOf(record.sessionId, record.named).asker
    if (!record || !isLive(record) || (granted && isOver)) {
      requests.delete(requestId)
      return { ok: false, expired: true, reason: '该确认已过期（超过有效时间），请重新让 Agent 执行' }
    }
    const { sessionId, category, mode, tool } = record
    const { scope } = record.places[0]!
    const about = { sessionId, category, scope, mode, tool }
    if (!granted) {
      note('decline-late', { requestId, sessionId, category, scope })
      log(`SANDBOX_DECLINED_LATE request=${requestId} category=${category} session=${sessionId}`)
      return { ok: true, granted: false, reason: '用户拒绝（本次执行已结束）', ...about }
    }
    approve(record)
    note('grant-late', { requestId, sessionId, category, scope })
    log(`SANDBOX_GRANT_LATE request=${requestId} category=${category} session=${sessionId} scope=${scope}`)
    return { ok: true, granted: true, reason: '已记住本会话对该位置的授权', ...about }
  }

  /** Anything but a function removes the channel: every question is refused then. */
  function setRequest(next: SandboxApprovalChannel | null | undefined) {
    channel = typeof next === 'function' ? next : null
  }

  /** Makes the path's directory one that the session may write to. */
  function rememberPath(
    sessionId: string | null | undefined,
    absPath: string | null | undefined,
    { remote }: { remote?: boolean } = {},
  ) {
    addPath(holderOf(sessionId), absPath, remote === true)
  }

  function wasThere(sessionId: string, path: string): boolean {
    const birth = birthOf(path)
    return birth !== GONE && (births.get(`${sessionId}|${path}`) ?? birth) === birth
  }

  function addPath({ sessionId, asker }: Holder, path: string | null | undefined, remote: boolean) {
    if (!path) return
    for (let at = resolve(path); !remote && !births.has(`${sessionId}|${at}`); at = dirname(at))
      births.set(`${sessionId}|${at}`, birthOf(at))
    const record = { sessionId, asker, root: scopeOf(path), remote, at: now() }
    const key = placeKey(record, record.root, remote)
    const known = paths.get(key)
    if (known && isLive(known)) return
    paths.delete(key) // so that a renewed directory takes its place at the end
    paths.set(key, record)
  }

  /** Local directories only: one on the SSH host must never become writable here. */
  function grantedPathsFor(sessionId: string | null | undefined): string[] {
    const holder = holderOf(sessionId)
    const roots: string[] = []
    for (const [key, record] of paths) {
      if (record.sessionId !== holder.sessionId || record.asker !== holder.asker) continue
      if (!isLive(record)) paths.delete(key)
      else if (!record.remote) roots.push(record.root)
    }
    return roots
  }

  function grantedFor(sessionId: string | null | undefined, category: string, scope: string = ANYWHERE): boolean {
    const holder = holderOf(sessionId)
    return hasLive(grantKey(holder, category, scope, false)) || hasLive(grantKey(holder, category, scope, true))
  }

  function grant(sessionId: string | null | undefined, category: string, scope: string = ANYWHERE) {
    store(holderOf(sessionId), category, scope, false)
  }

  function clearSession(sessionId: string | null | undefined) {
    const session = sessionKey(sessionId)
    for (const records of [grants, paths, requests])
      for (const [key, record] of records) if (record.sessionId === session) records.delete(key)
  }

  function clearAll() {
    grants.clear()
    paths.clear()
    requests.clear()
  }

  function snapshot() {
    return [...grants.values()]
      .filter((grant) => isLive(grant) && grant.asker === getAsker(grant.sessionId))
      .map(({ sessionId, category, scope, at }) => ({ sessionId, category, scope, grantedAt: at }))
  }

  return {
    ask,
    resolveLater,
    setRequest,
    rememberPath,
    grantedPathsFor,
    grantedFor,
    grant,
    clearSession,
    clearAll,
    snapshot,
    auditLog: () => [...audit],
    getAsker,
    timeoutMs: wait,
  }
}

function listPlaces(shown: readonly Place[], count: number): string {
  const list = shown.map(({ path }) => nameOf(path)).join(', ')
  return count > shown.length ? `${list} 等 ${count} 处` : list
}

const GONE = -1
/** Tells a folder from another one that has taken its place. Some network drives number the same one anew. */
function birthOf(path: string): number {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.birthtimeMs ?? GONE
  } catch {
    return 0 // only the administrator sees what is there
  }
}

/** As people write it. */
const nameOf = (path: string) => path.replace(MADE_ANEW, '').replace(BARE_FOLDER, '')

/** The directory that an approval for the path covers; never a whole volume. */
function scopeOf(path: string | null | undefined): string {
  if (!path) return ANYWHERE
  const cut = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'))
  const parent = cut > 0 ? path.slice(0, cut) : path
  return isVolumeRoot(parent) || BARE_FOLDER.test(path) ? path : parent
}

const isVolumeRoot = (path: string) => /^([a-z]:[\\/]?|[\\/]+|\\\\[^\\/]+\\[^\\/]+\\?)$/i.test(path)

// The same text names two directories on two machines, so a place on the SSH host has a key of its own.
const placeKey = ({ sessionId, asker }: Holder, scope: string, onHost: boolean) =>
  JSON.stringify([sessionId, asker, (scope || ANYWHERE).toLowerCase(), onHost])

const grantKey = (holder: Holder, category: string, scope: string, onHost: boolean) =>
  `${category.trim()}|${placeKey(holder, scope, onHost)}`
