// Keeps the phases of a streaming answer small on their way to the page. Each delta holds the whole text so far; only
// what it adds travels. One shortener and one restorer serve one run, whose messages arrive in order.
import type { LoopPhaseMessage } from './chat-turn.ts'

type Texts = Record<'content' | 'reasoning', string>

export type WirePhaseMessage = LoopPhaseMessage & {
  /** How many characters of the last delta's texts stand before those that this one carries. */
  kept?: Record<keyof Texts, number>
}

export function createPhaseShortener() {
  let last: Texts = { content: '', reasoning: '' }
  return (message: LoopPhaseMessage): WirePhaseMessage => {
    if (message.phase !== 'llm_delta') return message
    const { data } = message
    const keptOf = (name: keyof Texts) => (data[name].startsWith(last[name]) ? last[name].length : 0)
    const kept = { content: keptOf('content'), reasoning: keptOf('reasoning') }
    last = data
    const added = { content: data.content.slice(kept.content), reasoning: data.reasoning.slice(kept.reasoning) }
    return { ...message, data: { ...data, ...added }, kept }
  }
}

export function createPhaseRestorer() {
  let last: Texts = { content: '', reasoning: '' }
  return ({ kept, ...message }: WirePhaseMessage): LoopPhaseMessage => {
    if (message.phase !== 'llm_delta' || !kept) return message
    const whole = (name: keyof Texts) => last[name].slice(0, kept[name]) + message.data[name]
    last = { content: whole('content'), reasoning: whole('reasoning') }
    return { ...message, data: { ...message.data, ...last } }
  }
}
