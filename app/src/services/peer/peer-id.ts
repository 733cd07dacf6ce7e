// What an id says. That of a peer which can prove itself is the fingerprint of its key; one of another form, of an agent
// that speaks only the plain protocol, can be claimed by anybody.

export const isProvable = (peerId: string) => /^peer_[0-9a-f]{32}$/.test(peerId)

/** By which two people tell whether they mean the same machine. Empty for an id that proves nothing. */
export const digitsOf = (peerId: string) => (isProvable(peerId) ? peerId.slice(5, 21).match(/.{4}/g)!.join(' ') : '')

/** No name is taken for one: a machine that calls itself so would get another one's letters. */
export const isPeerId = (text: string) => /^peer_[0-9a-f]{8,}$/.test(text)
