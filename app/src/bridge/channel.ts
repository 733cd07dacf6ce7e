// The forms of a row in the table of channels, and what follows from a table for the page and for the main process.
import type { RequestingPage } from '../foundation/llm/llm-ipc.ts'

/** The answer of most requests that can fail in a way that the page must tell apart. */
export type IpcReply<Fields = object> = ({ ok: true } & Fields) | { ok: false; error: string; errorCode?: string }

export type Unsubscribe = () => void

/**
 * How a page in a browser reaches the same thing: a call of the server (`as` names the parameter that carries the
 * payload), the server's events that are marked with this name, the gateway's socket, the stream of a turn's phases, or
 * an answer that is given in the page itself.
 */
export type WebRoad = { call: string; as?: string } | { event: string } | 'gateway' | 'phase' | 'page'

export interface OnWeb<Road extends WebRoad = WebRoad> {
  web: Road
}

export interface OffWeb {
  web: null
}

/** The second argument of a row that a browser does not get. */
export const DESKTOP_ONLY: OffWeb = { web: null }

/** `types` exists only for the compiler. */
export interface Row<Kind, Channel, Payload, Reply> {
  kind: Kind
  channel: Channel
  types?: { payload: Payload; reply: Reply }
}

export interface Shaped<Arguments extends unknown[], Payload> {
  shape: (...given: Arguments) => Payload
}

interface RowMaker<Kind, Payload, Reply> {
  <Channel extends string>(channel: Channel): Row<Kind, Channel, Payload, Reply>
  <Channel extends string, const Road extends OnWeb | OffWeb>(
    channel: Channel,
    road: Road,
  ): Row<Kind, Channel, Payload, Reply> & Road
}

function rowMaker<Kind, Payload, Reply>(kind: Kind) {
  return ((channel: string, road?: OnWeb | OffWeb) => ({ kind, channel, ...road })) as RowMaker<Kind, Payload, Reply>
}

// Two calls make a row, `request<Payload, Reply>()('area:action')`: a compiler that is told the first two types no
// longer infers the third, and the channel's name must be a type for its handler to be found.

/** The page asks, one handler answers. */
export const request = <Payload, Reply>() => rowMaker<'request', Payload, Reply>('request')

/** The page tells; nothing is answered. */
export const send = <Payload = void>() => rowMaker<'send', Payload, void>('send')

/** The main process tells; the page's method subscribes. */
export const push = <Payload = void>() => rowMaker<'push', Payload, void>('push')

export type AnyRow = Row<'request' | 'send' | 'push', string, unknown, unknown>
export type PayloadOf<R extends AnyRow> = NonNullable<R['types']>['payload']
export type ReplyOf<R extends AnyRow> = NonNullable<R['types']>['reply']

/** For a method that builds its payload from several arguments. */
export function shaped<R extends AnyRow, Arguments extends unknown[]>(
  row: R,
  shape: (...given: Arguments) => PayloadOf<R>,
): R & Shaped<Arguments, PayloadOf<R>> {
  return { ...row, shape }
}

export type Area = Record<string, AnyRow>

/** For an area of which a browser gets nothing. */
export function desktopOnly<A extends Record<string, AnyRow & Partial<OffWeb>>>(area: A) {
  const rows = Object.entries(area).map(([name, row]) => [name, { ...row, ...DESKTOP_ONLY }])
  return Object.fromEntries(rows) as { [Name in keyof A]: A[Name] & OffWeb }
}

export type ArgumentsOf<R extends AnyRow> =
  R extends Shaped<infer Arguments, unknown>
    ? Arguments
    : undefined extends PayloadOf<R>
      ? [payload?: PayloadOf<R>]
      : [payload: PayloadOf<R>]

export type MethodOf<R extends AnyRow> = {
  request: (...given: ArgumentsOf<R>) => Promise<ReplyOf<R>>
  send: (...given: ArgumentsOf<R>) => void
  push: (listener: (payload: PayloadOf<R>) => void) => Unsubscribe
}[R['kind']]

/** A method without a road on the web is absent in a browser, so the page must test for it. */
export type MethodsOf<A extends Area> = {
  readonly [Name in keyof A as A[Name] extends OnWeb ? Name : never]: MethodOf<A[Name]>
} & {
  readonly [Name in keyof A as A[Name] extends OnWeb ? never : Name]?: MethodOf<A[Name]>
}

/** One handler for each request and one-way message of an area, under its channel's name. */
export type Handlers<A extends Area, Page = RequestingPage> = {
  [Name in keyof A as A[Name]['kind'] extends 'push' ? never : A[Name]['channel']]: (
    page: Page,
    payload: PayloadOf<A[Name]>,
  ) => ReplyOf<A[Name]> | Promise<ReplyOf<A[Name]>>
}

/** The payload of each pushed event of an area, under its channel's name. */
export type Pushes<A extends Area> = {
  [Name in keyof A as A[Name]['kind'] extends 'push' ? A[Name]['channel'] : never]: PayloadOf<A[Name]>
}

export type WebParams<R extends AnyRow> = R extends { web: { as: infer As extends string } }
  ? Record<As, PayloadOf<R>>
  : PayloadOf<R>

/** One handler for each `desktop.` call that a browser makes in place of a request, under the call's name. */
export type WebHandlers<A extends Area, Caller> = {
  [Name in keyof A as A[Name] extends OnWeb<{ call: infer Call extends `desktop.${string}` }> ? Call : never]: (
    params: WebParams<A[Name]>,
    caller: Caller,
  ) => ReplyOf<A[Name]> | Promise<ReplyOf<A[Name]>>
}
