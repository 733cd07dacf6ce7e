// The model's road to the other agents of the network: who is there, messages to them, and leases.
import { textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { isLeftUnanswered, type PeerSendInput } from '../../services/peer/outbound.ts'
import type { PeerListEntry } from '../../services/peer/peer-list.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import type { ToolCallContext } from '../tool-calls/tool-call.ts'
import type { MainToolDeps, MainToolHandler, MainToolHandlers, ToolPeers } from './main-tool.ts'

export const PEER_UNAVAILABLE = { ok: false, error: '内网互通未启用', errorCode: 'PEER_UNAVAILABLE' } as const

/**
 * Keyed by the code that the coordinator returns. A code without an entry reaches the model as it
 * is.
 */
const SEND_FAILURES = new Map([
  ['PEER_NOT_FOUND', '没找到这个对端（可能不在线，或名字不对）'],
  ['PEER_IS_SELF', '这个地址就是这台机器自己'],
  ['PEER_UNREACHABLE', '连不上这个对端（不在线 / 防火墙挡住了 peer 端口）'],
  ['ACK_TIMEOUT', '消息发到了，但对端没在规定时间内回执（它可能正忙或刚重启）；这不是网络不通，稍后再试'],
  ['ROOM_CLOSED', '这个房间已经结束了，不能再往里发；要接着干就新开一个房间'],
  ['PEER_NOT_IN_ROOM', '这个对端不在该房间的成员里（先在 Bot 面板把它拉进来，或去掉 roomId 单独发）'],
  ['ROOM_NOT_FOUND', '没有这个房间（房间清单在 Bot 面板，id 以 r- 开头）'],
  ['NOT_TRUSTED', '对方还没确认这台机器（它那边会弹一次「允许 / 拒绝」，通过后会补投这条消息）'],
  ['PEER_REFUSED', '对方不接收这台机器的消息，这条没有留下，之后也不会补投'],
])
/**
 * Kept apart from the map above because a miss means something else here: `sendToRoom` then lists
 * the members that were not reached.
 */
const ROOM_FAILURES = new Map([
  ['ROOM_CLOSED', '这个房间已经结束了，不能再往里发'],
  ['ROOM_NOT_FOUND', '没有这个房间（房间清单在 peer_list 的 rooms 里，id 以 r- 开头）'],
  ['EMPTY_TEXT', '要发的内容是空的'],
  ['PEER_DISABLED', '内网互通没开启（连接 → Agent 互通 → 启用）'],
])
const NOTE_ON_PEERS =
  '同项目（sameProject=true）的对端可以问它正在改什么；它已声明的租约见 claims。' +
  '要一次交代给几个人：peer_send 只给 roomId（不给 peer）就是发给房间里所有人，结果按台返回。'
const NOTE_ON_NOBODY = '当前没有发现其他在线 Agent。若确定对方在线，可试 refresh=true 再列一次。'
/**
 * For a wait that ran out while a reply may still come. The next note is for a peer whose agent
 * will not answer by itself.
 */
const NOTE_ON_LATE_REPLY = '对方收下了消息，但在超时前没跑完一轮；稍后它的答复会作为你的下一条消息出现。'
const NOTE_ON_NO_REPLY = '对方收下了消息，但它的 agent 不会自动回答，要等那边的人看到。'

/**
 * Never below zero: a lease that has just run out, or a clock that is ahead on another machine,
 * would give a negative time. 1500 ms become 2, -400 ms become 0.
 */
const seconds = (ms: number) => Math.max(0, Math.round(ms / 1000))
const whoIsOnline = (peers: ToolPeers) => peers.status().peers.map(({ name, peerId }) => ({ name, peerId }))

/**
 * Turns loose arguments into fixed types. "8080" becomes 8080, while a missing or unreadable port
 * becomes 0, which `send` takes as no port. The text is not trimmed, so its line breaks and
 * indents survive.
 */
export function sendInputOf(args: ToolArgs): PeerSendInput {
  return {
    peer: trimmed(args.peer),
    host: trimmed(args.host),
    port: Number(trimmed(args.port)) || 0,
    text: textOf(args.text),
    expectReply: !!args.expectReply,
    timeoutMs: Number(trimmed(args.timeoutMs)) || 0,
    roomId: trimmed(args.roomId),
  }
}

function describePeer({ name, peerId, role, host, port, sameWorkspace, lastSeenAt, claims }: PeerListEntry) {
  // Taken once, so that all the ages and remaining times of an entry refer to the same moment.
  const now = Date.now()
  return {
    name,
    peerId,
    role,
    address: port ? `${host}:${port}` : '',
    sameProject: sameWorkspace,
    lastSeenSec: seconds(now - lastSeenAt),
    claims: claims.map(({ kind, key, note, expiresAt }) => ({
      kind,
      key,
      note,
      expiresInSec: seconds(expiresAt - now),
    })),
  }
}

async function list(coordinator: ToolPeers, { refresh, sameProjectOnly }: ToolArgs) {
  // `refresh` returns nothing to wait for, so the status read next holds what is known by then.
  // Peers found later appear in a later call.
  if (refresh) coordinator.refresh()
  const { peerId, name, role, trusted, ...status } = coordinator.status()
  const peers = status.peers.filter(({ sameWorkspace }) => sameWorkspace || !sameProjectOnly)
  // Looks through the trusted peers too, because a room member may be offline or filtered out of
  // `peers`. One without a known name is shown by its id.
  const nameOf = (member: string) => [...peers, ...trusted].find((peer) => peer.peerId === member)?.name || member
  const rooms = status.rooms
    .filter(({ active }) => active)
    .map(({ roomId, title, members }) => ({ roomId, title, members: members.map(nameOf), memberCount: members.length }))
  const note = peers.length ? NOTE_ON_PEERS : NOTE_ON_NOBODY
  return { ok: true, me: { peerId, name, role }, total: peers.length, peers: peers.map(describePeer), rooms, note }
}

async function claim(coordinator: ToolPeers, args: ToolArgs, { sessionId, workspacePath }: ToolCallContext) {
  // Session and workspace are spread last, so values of the same name among the model's arguments
  // cannot replace those of the call.
  const result = await coordinator.claim({ ...args, sessionId, workspacePath })
  if (result.ok) return result
  const failure = { ok: false, error: result.error, errorCode: result.error, retryable: false }
  // Only a conflict comes with holders. Other failures go back with the bare code as their text.
  if (result.error !== 'CLAIM_CONFLICT') return failure
  const holders = result.holders.map(({ peerName, peerId, kind, key, note }) => ({
    peerName: peerName || peerId,
    kind,
    key,
    note,
  }))
  const names = holders.map(({ peerName }) => peerName).join('、') || '对方'
  // The sentence replaces the code in `error`, while `errorCode` keeps `CLAIM_CONFLICT` from the
  // spread.
  return {
    ...failure,
    error: '该文件/任务已被同项目的其他 Agent 声明',
    diagnostics: { holders },
    suggestedFix: `先用 peer_send 问 ${names} 能否让给你，或改做别的文件；不要绕过租约直接改。`,
  }
}

async function sendToRoom(coordinator: ToolPeers, { roomId = '', text, hops }: PeerSendInput) {
  const {
    ok,
    error: errorCode = '',
    delivered,
    partial,
    ...report
  } = await coordinator.sendToRoom({ roomId, text, hops })
  const failed = report.failed.map(({ name, error }) => ({ name, error }))
  if (ok) {
    // Shown only for a partial delivery: with 3 members reached and 1 missed, the call is still
    // `ok`, and the note points the model to `failed`.
    const note = `发给了 ${delivered.length} 台，${failed.length} 台没送达（见 failed）。房间不会自动重试。`
    return { ok, delivered: delivered.map(({ name }) => name), failed, partial, ...(partial && { note }) }
  }
  const missed = failed.map(({ name, error }) => `${name}(${error})`).join('、')
  // A failure of the room itself is explained first. Otherwise each missed member is listed with
  // its code, as in "A(ACK_TIMEOUT)、B(PEER_UNREACHABLE)", and with no such list the bare code
  // remains.
  const error = ROOM_FAILURES.get(errorCode) ?? `全都没送达：${missed || errorCode}`
  return { ok, error, errorCode, retryable: false, diagnostics: { failed } }
}

async function sendToPeer(coordinator: ToolPeers, input: PeerSendInput) {
  const result = await coordinator.sendToPeer(input)
  if (result.ok) {
    // The defaults keep both fields in the answer, so having no reply reads as null and not as a
    // missing key.
    const { reply = null, timeout: timedOut = false } = result
    const peer = result.peer?.name || result.peer?.peerId || input.peer
    // Asked before the timeout is looked at, because the late-reply note would promise an answer
    // that is not coming by itself.
    if (isLeftUnanswered(result)) return { ok: true, delivered: true, peer, reply, note: NOTE_ON_NO_REPLY }
    const note = timedOut && { note: NOTE_ON_LATE_REPLY }
    return { ok: true, delivered: true, peer, reply, waitedForReply: input.expectReply, timedOut, ...note }
  }
  const { error: errorCode = 'PEER_SEND_FAILED', retryable = false, address, detail } = result
  // The peers now online go along, so the model can correct a wrong name without another call to
  // `peer_list`.
  const diagnostics = { peers: whoIsOnline(coordinator), address, detail }
  return { ok: false, error: SEND_FAILURES.get(errorCode) ?? errorCode, errorCode, retryable, diagnostics }
}

function missingTarget(coordinator: ToolPeers) {
  const peers = whoIsOnline(coordinator)
  const online = peers.length ? `。当前在线：${peers.map(({ name }) => name).join('、')}` : '（当前没有其他在线 Agent）'
  const error = `缺少对端：请给 peer（名称/peerId）或 host+port${online}`
  return { ok: false, errorCode: 'MISSING_ARG', retryable: false, error, diagnostics: { peers } }
}

async function send(coordinator: ToolPeers, args: ToolArgs, { sessionId = '' }: ToolCallContext) {
  // Session and hop count come from the running call, not from the model's arguments, so the model
  // cannot set the count itself.
  const input = { ...sendInputOf(args), sessionId, hops: coordinator.hopsInSession(sessionId) }
  // A single peer wins over a room, and the `roomId` still travels with the input. A host without
  // a port is no target: the call then falls through to the room, or to the missing-argument
  // answer.
  if (input.peer || (input.host && input.port)) return sendToPeer(coordinator, input)
  return input.roomId ? sendToRoom(coordinator, input) : missingTarget(coordinator)
}

export function createPeerHandlers({ peerCoordinator }: Pick<MainToolDeps, 'peerCoordinator'>): MainToolHandlers {
  const tool =
    (run: (coordinator: ToolPeers, args: ToolArgs, call: ToolCallContext) => Promise<unknown>): MainToolHandler =>
    async (args, call) =>
      peerCoordinator ? run(peerCoordinator, args, call) : { ...PEER_UNAVAILABLE }
  // The three tools are there even without a coordinator. Each call then gets its own copy of
  // `PEER_UNAVAILABLE`, so changing an answer leaves the shared constant alone.
  return { peer_list: tool(list), peer_claim: tool(claim), peer_send: tool(send) }
}
