// The pages that browsers show, each over the connections that it loses and makes anew: a network that is gone for a
// moment, or a proxy that cuts a quiet connection, ends no turn.
import type { LoopPhaseMessage } from '../../agent/turn/chat-turn.ts'

/** A page that is closed or left says so, and is gone at once. */
const RETURN_LIMIT_MS = 30_000

type Emit = (event: object) => void

/** The page that made a call. */
export interface Caller {
  emit: Emit
  gone: AbortSignal
}

interface ConnectedPage {
  name: string
  /** Its latest connection; null while it has none. */
  link: { connection: object; emit: Emit } | null
  missed: object[]
  /** By the id of the call: one that comes again after a loss is not carried out again. */
  answers: Map<unknown, Promise<unknown>>
  gone: AbortController
  leaving?: NodeJS.Timeout
}

const isDelta = (event: object): event is LoopPhaseMessage => 'phase' in event && event.phase === 'llm_delta'

export function createConnectedPages() {
  const byName = new Map<string, ConnectedPage>()
  const byConnection = new WeakMap<object, ConnectedPage>()

  const newPage = (name = ''): ConnectedPage => ({
    name,
    link: null,
    missed: [],
    answers: new Map(),
    gone: new AbortController(),
  })

  function emitTo(page: ConnectedPage, event: object) {
    if (page.link) return page.link.emit(event)
    const last = page.missed.at(-1)
    // Each holds the whole text so far.
    if (last && isDelta(last) && isDelta(event) && last.cancelToken === event.cancelToken) page.missed.pop()
    page.missed.push(event)
  }

  /** At its login. Answers whether the page was here before, and its calls with it. */
  function connect(connection: object, name: string, emit: Emit) {
    const known = name ? byName.get(name) : undefined
    const page = known ?? newPage(name)
    if (name) byName.set(name, page)
    byConnection.set(connection, page)
    clearTimeout(page.leaving)
    page.link = { connection, emit }
    for (const event of page.missed.splice(0)) emit(event)
    return known !== undefined
  }

  function disconnect(connection: object, isLost: boolean) {
    const page = byConnection.get(connection)
    if (page?.link?.connection !== connection) return // it has come back before this one was given up
    const leave = () => {
      byName.delete(page.name)
      page.gone.abort()
    }
    page.link = null
    if (isLost && page.name) page.leaving = setTimeout(leave, RETURN_LIMIT_MS).unref()
    else leave()
  }

  async function answer(connection: object, callId: unknown, carryOut: (caller: Caller) => unknown): Promise<unknown> {
    const page = byConnection.get(connection)!
    const known = page.answers.get(callId)
    if (known) return known
    const answered = (async () => carryOut({ emit: (event) => emitTo(page, event), gone: page.gone.signal }))()
    if (callId !== null) page.answers.set(callId, answered)
    const forget = () => setTimeout(() => page.answers.delete(callId), RETURN_LIMIT_MS).unref()
    answered.then(forget, forget)
    return answered
  }

  return { connect, disconnect, answer }
}
