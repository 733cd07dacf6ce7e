// The forms of a row in the table of channels, and what follows from a table for the page and for the main process.
import type { RequestingPage } from '../foundation/llm/llm-ipc.ts'

/** The answer of most requests that can fail in a way that the page must tell apart. */
export type IpcReply<Fields = object> = ({ ok: true } & Fields) | { ok: false; error: string; errorCode?: string }

export type Unsubscribe = () => void

/**
 * How a page in a browser reaches the same thing: a call of the server (`as` names the parameter that carries the
 * payload), the gateway's socket, the stream of a turn's phases, or an answer that is given in the page itself.
 */
export type WebRoad = { call: string; as?: string } | 'gateway' | 'phase' | 'page'

export interface OnWeb {
  web: WebRoad
}

/** `types` exists only for the compiler. */
export interface Row<Kind, Channel, Payload, Reply> {
  kind: Kind
  channel: Channel
  types?: { payload: Payload; reply: Reply }
}

export interface Shaped<Arguments extends unknown[], Payload> {
  shape: (...given: Arguments) => Payload
}

export interface RowMaker<Kind, Payload, Reply> {
  <Channel extends string>(channel: Channel): Row<Kind, Channel, Payload, Reply>
  <Channel extends string>(channel: Channel, road: OnWeb): Row<Kind, Channel, Payload, Reply> & OnWeb
}

function rowMaker<Kind, Payload, Reply>(kind: Kind) {
  return ((channel: string, road?: OnWeb) => ({ kind, channel, ...road })) as RowMaker<Kind, Payload, Reply>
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
