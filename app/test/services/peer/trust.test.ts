/*
 * Checks that letters held for an undecided sender survive a failed delivery. Three are buffered,
 * the sender is allowed, and the handler throws for the second; allowing the sender again must
 * deliver just that one.
 */
import { expect, test } from 'vitest'
import { AGENT_LIMITS_DEFAULTS } from '../../../src/foundation/settings/agent-limits-schema.ts'
import { createPeerStore } from '../../../src/services/peer/store.ts'
import { createPeerTrust } from '../../../src/services/peer/trust.ts'
import type { PeerEnvelope } from '../../../src/services/peer/wire.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a letter that could not be delivered when its sender was let in is still held, and offered again', async () => {
  const store = createPeerStore(tempDir(), () => {})
  const arrived: string[] = []
  let isLocked = true
  const host = {
    store,
    emit() {},
    log() {},
    peers: () => [],
    findPeer: () => undefined,
    isStarted: () => true,
    limits: () => AGENT_LIMITS_DEFAULTS,
  }
  const { bufferUntrusted, trustPeer, pendingTrustList } = createPeerTrust(
    host,
    async (_, { id }) => {
      // The held letters leave the list before the first is handed over, so none can be taken
      // twice in the meantime.
      expect(pendingTrustList()).toEqual([])
      if (id === 'two' && isLocked) throw new Error('the ledger is locked')
      arrived.push(id)
    },
    () => {},
  )
  const peer = { peerId: 'eve', name: 'Eve', role: '', host: '10.0.0.1', port: 0, at: 0 }
  for (const id of ['one', 'two', 'three']) bufferUntrusted(peer, { id, text: id } as PeerEnvelope)

  // The failure of 'two' neither stops 'three' nor rejects the call: two were delivered, and the
  // third is put back.
  expect(await trustPeer('eve', 'allow')).toBe(2)
  expect(pendingTrustList()).toMatchObject([{ peerId: 'eve', preview: 'two', count: 1 }])
  isLocked = false
  expect(await trustPeer('eve', 'allow')).toBe(1)
  expect([arrived, pendingTrustList()]).toEqual([['one', 'three', 'two'], []])
})
