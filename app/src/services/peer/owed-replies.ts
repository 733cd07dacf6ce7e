// The answers that peers wait for. Each is kept across a restart, and sent until its peer has taken it or it is too old.
import { DAY_MS } from '../../foundation/base/durations.ts'
import type { Delivery, PeerTarget } from './client.ts'
import type { PeerHost } from './events.ts'
import type { OwedReply } from './store.ts'
import { decisionAbout } from './trust.ts'
import type { EnvelopeInput } from './wire.ts'

/** What the peer is told when this machine ended before its turn did. */
const CUT_OFF_REPLY = '（对方的程序在回答途中退出了，没有完整的回答；需要的话请再问一次。）'
/** Who asked on Friday, and closed the laptop, comes back on Monday. */
const KEEP_MS = 7 * DAY_MS

export type OwedReplies = ReturnType<typeof createOwedReplies>

export function createOwedReplies(
  { store, limits, emit, log }: PeerHost,
  exchange: (target: PeerTarget, envelope: EnvelopeInput) => Promise<Delivery>,
) {
  let owed: readonly OwedReply[] = []
  /** Their turns go on, or they are on their way. */
  const held = new Set<string>()
  /** The stored ones are this process's. Those of another program on the same data are its own to send. */
  let isKeeper = false
  let release: (() => void) | null = null
  let timer: NodeJS.Timeout | undefined

  function change(id: string, next?: OwedReply) {
    owed = [...owed.filter((reply) => reply.id !== id), ...(next ? [next] : [])]
    if (isKeeper) store.keepOwedReplies(owed)
  }

  function takeStored() {
    release = store.holdOwedReplies()
    isKeeper = release !== null
    if (isKeeper) owed = [...new Map([...store.owedReplies(), ...owed].map((reply) => [reply.id, reply])).values()]
  }

  async function deliver(reply: OwedReply) {
    const { id, peerId, host, port, text, inReplyTo, fromSessionId, toSessionId, hops } = reply
    // The user may have turned it away since it asked.
    if (decisionAbout(store, peerId) !== 'allow') return forgive(id)
    held.add(id)
    const envelope = { id, type: 'reply', text, inReplyTo, fromSessionId, toSessionId, hops } as const
    const { ok, error = null } = await exchange({ peerId, host, port }, envelope) // first to the program that asked, which may wait
    held.delete(id)
    // Who does not let this machine in has refused the answer; everything else may pass.
    const isOver = ok || error === 'NOT_TRUSTED' || Date.now() - reply.since > KEEP_MS
    if (isOver) change(id)
    else if (!reply.failed) change(id, { ...reply, failed: true })
    if (isOver || !reply.failed)
      emit({ kind: 'reply-sent', peerId, ok, error, sessionId: fromSessionId, again: !isOver })
    if (!ok) log(`reply to ${peerId} was not taken (${error})${isOver ? '; given up' : '; it will be sent again'}`)
  }

  function forgive(id: string) {
    held.delete(id)
    change(id)
  }

  function sendWaiting() {
    if (!release) takeStored()
    return Promise.all(owed.filter(({ id }) => !held.has(id)).map(deliver))
  }

  return {
    /** Whether another program on the same data was there first. */
    areKeptElsewhere: () => !isKeeper,
    /** When the turn that will answer begins. */
    owe(reply: Omit<OwedReply, 'text' | 'since'>) {
      held.add(reply.id)
      change(reply.id, { ...reply, text: CUT_OFF_REPLY, since: Date.now() })
    },
    /** What the turn has said until now. Ends the program before the turn, the peer gets that, and need not ask for it all again. */
    noteSoFar(id: string, text: string) {
      const asked = held.has(id) && owed.find((reply) => reply.id === id)
      if (asked) change(id, { ...asked, text: `${CUT_OFF_REPLY}\n\n${text}` })
    },
    async pay(id: string, text: string) {
      const asked = owed.find((reply) => reply.id === id)
      if (!asked) return
      const reply = { ...asked, text, since: Date.now() }
      change(id, reply)
      await deliver(reply)
    },
    forgive,
    start() {
      timer = setInterval(sendWaiting, limits().peerDiscoveryIntervalMs).unref()
      void sendWaiting()
    },
    stop() {
      clearInterval(timer)
      held.clear()
      release?.()
      release = null
    },
  }
}
