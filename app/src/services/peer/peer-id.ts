// What an id says. That of a peer which can prove itself is the fingerprint of its key; one of another form, of an agent
// that speaks only the plain protocol, can be claimed by anybody.
const PROVABLE_ID = /^peer_[0-9a-f]{32}$/

export const isProvable = (peerId: string) => PROVABLE_ID.test(peerId)

/** By which two people tell whether they mean the same machine. Empty for an id that proves nothing. */
export const digitsOf = (peerId: string) =>
  isProvable(peerId) ? peerId.slice('peer_'.length).match(/.{4}/g)!.slice(0, 4).join(' ') : ''
