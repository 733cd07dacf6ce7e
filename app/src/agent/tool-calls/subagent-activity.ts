// When any sub-agent of this process last made progress: one that does keeps its call from being taken for a stall.

let lastActivityAt = 0

export function noteSubagentActivity() {
  lastActivityAt = Math.max(lastActivityAt, Date.now())
}

/** 0 before the first sub-agent. */
export const subagentActivityAt = () => lastActivityAt
