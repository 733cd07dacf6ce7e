// The turns that peers' messages start: how many a peer may have, and the way of each answer back to who asked.

import { strangerIn } from '../../agent/turn/session-turns.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { PeerHost } from '../../services/peer/events.ts'
import type { PeerOutbound } from '../../services/peer/outbound.ts'
import type { Sighting } from '../../services/peer/peer-list.ts'
import { decisionAbout } from '../../services/peer/trust.ts'
import type { PeerEnvelope } from '../../services/peer/wire.ts'
import type { AgentService, AgentServiceEvent } from '../agent-service.ts'

/** Stands first in the reply, so that half an answer does not pass for a whole one. */
const UNFINISHED = '（这一轮没有做完，回答可能不完整。）'
const CUT_NOTE = '\n\n（回答太长，只传来了开头。）'

interface PeerTurnRequest {
  peer: Sighting
  env: PeerEnvelope
  sessionId: string
  letter: string
  /** No turn has run, so none has stored the letter. */
  onRefused(): Promise<unknown>
}

interface PendingPeerTurn extends PeerTurnRequest {
  text: string
}

export type TaskIntake = Pick<AgentService, 'submitTask' | 'stopTask' | 'on'>
export interface AutomaticTurnsDeps extends Pick<PeerOutbound, 'exchangeAnywhere'> {
  agentService: TaskIntake
}
export type AutomaticTurns = ReturnType<typeof createAutomaticTurns>

export function createAutomaticTurns(
  { store, limits, emit, log }: PeerHost,
  { agentService, exchangeAnywhere }: AutomaticTurnsDeps,
) {
  const turnBudget = new Map<string, number[]>()
  const pendingTurns = new Map<string, PendingPeerTurn>()
  const submissions = new Set<Promise<unknown>>()

  const isWelcome = ({ peer }: PeerTurnRequest) =>
    store.settings().enabled && decisionAbout(store, peer.peerId) === 'allow'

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
    pendingTurns.set(requestId, { ...request, text: '' })
    return requestId
  }

  function startTurn(request: PeerTurnRequest) {
    const submission = submit(request).finally(() => submissions.delete(submission))
    submissions.add(submission)
    return submission
  }

  async function followTask(event: AgentServiceEvent) {
    // An executor may report before the submission has told us the task's id.
    if (!pendingTurns.has(event.requestId)) await Promise.allSettled(submissions)
    const turn = pendingTurns.get(event.requestId)
    if (!turn) return
    if (event.streamContent) turn.text = event.streamContent
    if (!['task.completed', 'task.failed', 'task.stopped'].includes(event.type)) return
    pendingTurns.delete(event.requestId)
    if (event.refused) return void (await turn.onRefused())
    const isWhole = event.type === 'task.completed' && !event.unfinished
    const answer = isWhole ? turn.text || event.summary || '' : `${UNFINISHED}\n\n${turn.text}`
    await sendReply(turn, answer.trim())
  }

  /** Once: it stays in the session, and the user is told when it did not arrive. */
  async function sendReply(turn: PendingPeerTurn, answer: string) {
    const { peer, env, sessionId } = turn
    const { peerId, host, port } = peer
    if (!answer) return log(`peer turn for ${peerId} finished with empty reply; nothing to send back`)
    if (!isWelcome(turn)) return
    const maxChars = limits().peerMaxMessageChars
    const text = answer.length > maxChars ? answer.slice(0, maxChars - CUT_NOTE.length) + CUT_NOTE : answer
    const way = { inReplyTo: env.id, fromSessionId: sessionId, toSessionId: env.from.sessionId, hops: env.hops + 1 }
    const { ok, error = null } = await exchangeAnywhere({ peerId, host, port }, { type: 'reply', text, ...way })
    emit({ kind: 'reply-sent', peerId, ok, error, sessionId })
  }

  /** How far the chain of messages has come that a turn of this session is answering; 0 when no peer has started it. */
  function hopsInSession(sessionId: string) {
    if (!strangerIn(sessionId)) return 0 // letters wait there for the end of the user's own
    const turns = [...pendingTurns.values()].filter((turn) => turn.sessionId === sessionId)
    return Math.max(0, ...turns.map(({ env }) => env.hops))
  }

  /** Those under way and those that wait: nothing goes on here for a machine that the user has turned away. */
  function stopUnwelcomeTurns() {
    const unwelcome = [...pendingTurns].filter(([, turn]) => !isWelcome(turn))
    for (const [requestId] of unwelcome.reverse()) agentService.stopTask({ requestId })
  }

  agentService.on('event', (event) => {
    followTask(event).catch((error) => log(`peer turn ${event.requestId} could not be ended: ${messageOf(error)}`))
  })

  return { chargeBudget, startTurn, stopUnwelcomeTurns, hopsInSession, forgetTurns: () => pendingTurns.clear() }
}
