// The turns that peers' messages start: how many a peer may have, and the way of each answer back to who asked.

import { strangerIn } from '../../agent/turn/session-turns.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { PeerHost } from '../../services/peer/events.ts'
import type { OwedReplies } from '../../services/peer/owed-replies.ts'
import type { InboundPeer } from '../../services/peer/server.ts'
import { decisionAbout } from '../../services/peer/trust.ts'
import { newMessageId, type PeerEnvelope } from '../../services/peer/wire.ts'
import type { AgentService, AgentServiceEvent } from '../agent-service.ts'

/** Stands first in the reply, so that half an answer does not pass for a whole one. */
const BROKEN_OFF: Partial<Record<AgentServiceEvent['type'], string>> = {
  'task.failed': '（这一轮执行失败，没有完整的回答。）',
  'task.stopped': '（这一轮被中止，没有完整的回答。）',
}

const UNFINISHED = '（这一轮停下时任务还没有做完，回答可能不完整；再来信可以让它接着做。）'

/** Without it the other agent would wait for an answer that never comes. */
const REFUSED_REPLY = '（这条消息现在没能自动处理，已留在那边的会话里，等那边的人看到。）'
const CUT_NOTE = '\n\n（回答太长，只传来了开头；全文在对方那台机器的会话里。）'

/** Between two notes of what a turn has said so far. */
const NOTE_PAUSE_MS = 1000

const cutTo = (maxChars: number, reply: string) =>
  reply.length > maxChars ? reply.slice(0, Math.max(0, maxChars - CUT_NOTE.length)) + CUT_NOTE : reply

/** How long a refused letter waits for those before it, so that they stand in the order of their arrival. */
const ORDER_WAIT_MS = 5000

interface PeerTurnRequest {
  peer: InboundPeer
  env: PeerEnvelope
  sessionId: string
  letter: string
  /** No turn has run, so none has stored the letter. */
  onRefused(): Promise<unknown>
}

interface PendingPeerTurn extends PeerTurnRequest {
  replyId: string
  text: string
  notePause?: NodeJS.Timeout
  /** Settles once its letter is in the session. */
  stored: PromiseWithResolvers<void>
  earlierStored: Promise<unknown>
}

export type TaskIntake = Pick<AgentService, 'submitTask' | 'stopTask' | 'on'>
export type AutomaticTurns = ReturnType<typeof createAutomaticTurns>

export function createAutomaticTurns(
  { store, limits, log }: PeerHost,
  { agentService, replies }: { agentService: TaskIntake; replies: OwedReplies },
) {
  const turnBudget = new Map<string, number[]>()
  const pendingTurns = new Map<string, PendingPeerTurn>()
  const submissions = new Set<Promise<unknown>>()

  const turnsIn = (sessionId: string) => [...pendingTurns.values()].filter((turn) => turn.sessionId === sessionId)

  /** False when the peer has had its turns for now. */
  function chargeBudget(peerId: string) {
    const { peerTurnBudgetPerHour, peerTurnBudgetWindowMs } = limits()
    const recent = turnBudget.get(peerId)?.filter((at) => Date.now() - at < peerTurnBudgetWindowMs) ?? []
    if (recent.length >= peerTurnBudgetPerHour) return false
    turnBudget.set(peerId, [...recent, Date.now()])
    return true
  }

  async function submit(request: PeerTurnRequest) {
    const { letter: text, sessionId, env } = request
    const peer = { name: env.from.name || env.from.peerId, id: request.peer.peerId }
    const { requestId } = await agentService.submitTask({ text, sessionId, source: 'peer', peer })
    const earlierStored = Promise.all(turnsIn(sessionId).map(({ stored }) => stored.promise))
    const replyId = newMessageId()
    pendingTurns.set(requestId, { ...request, replyId, text: '', stored: Promise.withResolvers(), earlierStored })
    const { peerId, host, port } = request.peer
    const way = { peerId, host, port, inReplyTo: env.id, fromSessionId: sessionId, toSessionId: env.from.sessionId }
    replies.owe({ id: replyId, ...way, hops: env.hops + 1 })
    return requestId
  }

  function startTurn(request: PeerTurnRequest) {
    const submission = submit(request).finally(() => submissions.delete(submission))
    submissions.add(submission)
    return submission
  }

  function noteSoFar(turn: PendingPeerTurn) {
    const { replyId, text } = turn
    replies.noteSoFar(replyId, cutTo(limits().peerMaxMessageChars / 2, text))
    turn.notePause = setTimeout(() => {
      turn.notePause = undefined
      if (turn.text !== text) noteSoFar(turn)
    }, NOTE_PAUSE_MS).unref()
  }

  async function followTask(event: AgentServiceEvent) {
    // An executor may report before the submission has told us the task's id.
    if (!pendingTurns.has(event.requestId)) await Promise.allSettled(submissions)
    const turn = pendingTurns.get(event.requestId)
    if (!turn) return
    if (event.streamContent) turn.text = event.streamContent
    if (event.streamContent && !turn.notePause) noteSoFar(turn)
    if (event.trace) turn.stored.resolve()
    if (event.type !== 'task.completed' && !BROKEN_OFF[event.type]) return
    pendingTurns.delete(event.requestId)
    clearTimeout(turn.notePause)
    await (event.refused ? keepLetter(turn) : sendReply(turn, event))
  }

  async function keepLetter({ replyId, earlierStored, onRefused, stored }: PendingPeerTurn) {
    await withTimeout(earlierStored, ORDER_WAIT_MS, { mode: 'null' })
    await onRefused().finally(stored.resolve)
    await replies.pay(replyId, REFUSED_REPLY)
  }

  async function sendReply({ replyId, text }: PendingPeerTurn, end: AgentServiceEvent) {
    const note = end.unfinished ? UNFINISHED : BROKEN_OFF[end.type]
    const reply = (note ? `${note}\n\n${text}` : text || end.summary || '').trim()
    if (reply) return replies.pay(replyId, cutTo(limits().peerMaxMessageChars, reply))
    replies.forgive(replyId)
    log(`peer turn ${end.requestId} finished with empty reply; nothing to send back`)
  }

  /** How far the chain of messages has come that a turn of this session is answering; 0 when no peer has started it. */
  function hopsInSession(sessionId: string) {
    if (!strangerIn(sessionId)) return 0 // letters wait there for the end of the user's own
    return Math.max(0, ...turnsIn(sessionId).map(({ env }) => env.hops))
  }

  /** Those under way and those that wait: nothing goes on here for a machine that the user has turned away. */
  function stopUnwelcomeTurns() {
    const isWelcome = ({ peer }: PendingPeerTurn) =>
      store.settings().enabled && decisionAbout(store, peer.peerId) === 'allow'
    const unwelcome = [...pendingTurns].filter(([, turn]) => !isWelcome(turn))
    for (const [requestId] of unwelcome.reverse()) agentService.stopTask({ requestId, reason: '这台机器不再被允许' })
  }

  agentService.on('event', (event) => {
    followTask(event).catch((error) => log(`peer turn ${event.requestId} could not be ended: ${messageOf(error)}`))
  })

  return { chargeBudget, startTurn, stopUnwelcomeTurns, hopsInSession, forgetTurns: () => pendingTurns.clear() }
}
