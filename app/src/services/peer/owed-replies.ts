// The answers that peers wait for. Each is kept across a restart, and sent until its peer has taken it or it is too old.
import { DAY_MS } from '../../foundation/base/durations.ts'
import type { Delivery, PeerTarget } from './client.ts'
import type { PeerHost } from './events.ts'
import type { OwedReply } from './store.ts'
import type { EnvelopeInput } from './wire.ts'

/** What the peer is told when this machine ended before its turn did. */
const CUT_OFF_REPLY = '（对方的程序在回答途中退出了，没有完整的回答；需要的话请再问一次。）'
const KEEP_MS = DAY_MS

export type OwedReplies = ReturnType<typeof createOwedReplies>

export function createOwedReplies(
  { store, limits, peers, emit, log }: PeerHost,
  exchange: (target: PeerTarget, envelope: EnvelopeInput) => Promise<Delivery>,
) {
  /** Their turns go on, or they are on their way. */
  const held = new Set<string>()
  let timer: NodeJS.Timeout | undefined

  const change = (id: string, next?: OwedReply) =>
    store.setOwedReplies([...store.owedReplies().filter((reply) => reply.id !== id), ...(next ? [next] : [])])

  /** The peer may have moved since it asked. */
  const addressOfPeer = ({ peerId, host, port }: OwedReply): PeerTarget => {
    const seen = peers().find((peer) => peer.peerId === peerId && peer.port)
    return { peerId, host: seen?.host ?? host, port: seen?.port ?? port }
  }

  async function deliver(reply: OwedReply) {
    const { id, peerId, text, inReplyTo, fromSessionId, toSessionId, hops } = reply
    held.add(id)
    const envelope = { id, type: 'reply', text, inReplyTo, fromSessionId, toSessionId, hops } as const
    const { ok, error = null } = await exchange(addressOfPeer(reply), envelope)
    held.delete(id)
    // Who does not let this machine in has refused the answer; everything else may pass.
    const isOver = ok || error === 'NOT_TRUSTED' || Date.now() - reply.since > KEEP_MS
    if (isOver) change(id)
    else if (!reply.failed) change(id, { ...reply, failed: true })
    if (isOver || !reply.failed)
      emit({ kind: 'reply-sent', peerId, ok, error, sessionId: fromSessionId, again: !isOver })
    if (!ok) log(`reply to ${peerId} was not taken (${error})${isOver ? '; given up' : '; it will be sent again'}`)
  }

  const sendWaiting = () =>
    Promise.all(
      store
        .owedReplies()
        .filter(({ id }) => !held.has(id))
        .map(deliver),
    )

  return {
    /** When the turn that will answer begins. */
    owe(reply: Omit<OwedReply, 'text' | 'since'>) {
      held.add(reply.id)
      change(reply.id, { ...reply, text: CUT_OFF_REPLY, since: Date.now() })
    },
    async pay(id: string, text: string) {
      const owed = store.owedReplies().find((reply) => reply.id === id)
      if (!owed) return
      const reply = { ...owed, text, since: Date.now() }
      change(id, reply)
      await deliver(reply)
    },
    forgive(id: string) {
      held.delete(id)
      change(id)
    },
    start() {
      timer = setInterval(sendWaiting, limits().peerDiscoveryIntervalMs).unref()
      void sendWaiting()
    },
    stop() {
      clearInterval(timer)
      held.clear()
    },
  }
}
