// How often each address on the network may call on this machine, so that one that never stops can't keep it busy.

/** Addresses can be made up too. */
const MAX_ADDRESSES = 4096

export function createAllowance(maxCalls: number, windowMs: number) {
  const calls = new Map<string, number>()
  let windowEnd = 0

  return {
    /** False when the address has had its share of this window. */
    take(address: string, cost = 1) {
      if (Date.now() >= windowEnd) calls.clear()
      const count = calls.get(address) ?? (calls.size < MAX_ADDRESSES ? 0 : maxCalls)
      if (count >= maxCalls) return false
      if (!calls.size) windowEnd = Date.now() + windowMs
      calls.set(address, count + cost)
      return true
    },
  }
}
