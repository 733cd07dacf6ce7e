// The values of agent-shared.json that the host and the core both compute with; the only reader of that file.
import shared from './agent-shared.json' with { type: 'json' }

const section = <T extends object>(values: T): Readonly<T> => Object.freeze({ ...values })

export const tokenEstimate = section(shared.tokenEstimate)
export const compaction = section(shared.compaction)
export const readLimits = section(shared.readLimits)
export const rpc = section(shared.rpc)
export const snippets = section(shared.snippets)
export const reasoning = section(shared.reasoning)
export const llmErrors = section(shared.llmErrors)
export const contextOverflowPatterns: readonly string[] = Object.freeze([...shared.contextOverflowPatterns])
