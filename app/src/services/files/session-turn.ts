// Which turn of its conversation an agent is in. What it was refused once, to have it look first, it may do at the second
// attempt, but only in the same turn: the next one knows nothing of the refusal.

const begun = new Map<string, number>()

export const noteTurnBegun = (sessionId: string) => void begun.set(sessionId, (begun.get(sessionId) ?? 0) + 1)

export const turnOfSession = (sessionId: string) => `${sessionId} ${begun.get(sessionId) ?? 0}`
