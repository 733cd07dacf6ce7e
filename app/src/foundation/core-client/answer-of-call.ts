// Which answer of the model a piece of work carries out. It chose all calls of one answer before it saw any result.
import { AsyncLocalStorage } from 'node:async_hooks'

const answers = new AsyncLocalStorage<object>()

export const runForAnswer = <T>(task: () => Promise<T>) => answers.run({}, task)
/** Undefined for a call that no model has chosen. */
export const getAnswerAtWork = () => answers.getStore()

export interface Given<Item> {
  last: Item
  /** What the model had when it gave the answer that `last` came from. */
  before?: Item
  answer?: object
}

export function give<Item>(given: Given<Item> | undefined, last: Item): Given<Item> {
  return { last, before: knownToCall(given), answer: answers.getStore() }
}

/** The last item that the model had when it chose the call. */
export const knownToCall = <Item>(given: Given<Item> | undefined): Item | undefined =>
  given?.answer && given.answer === answers.getStore() ? given.before : given?.last
