// The main process's end of the channels: who answers which, and the page that asks.

import { fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { Session } from './browser/link.ts'
import type { ChannelHandler, Page } from './shell.ts'
import { DELIVER_FUNCTION, type Delivery, type WireError } from './wire.ts'

/** A long message goes in pieces, so that the page can paint between them. */
const PIECE_CHARS = 64 * 1024

export type Channels = ReturnType<typeof createChannels>

export function createChannels(log: { warn(line: string): void }) {
  const handlers = new Map<string, ChannelHandler>()
  let registering: Promise<unknown> | undefined

  function handle(channel: string, handler: ChannelHandler) {
    if (handlers.has(channel)) throw new Error(`Channel ${channel} has a handler already`)
    handlers.set(channel, handler)
  }

  function holdUntil(registered: Promise<unknown>) {
    registering = Promise.allSettled([registered])
  }

  /** Serves the page whose scripts run in this context, until `gone` says that it has ended. */
  function connect(session: Session, contextId: number, gone: AbortSignal) {
    function deliver(delivery: Delivery) {
      if (gone.aborted) return
      const text = JSON.stringify(delivery)
      for (let at = 0; at < text.length; at += PIECE_CHARS) {
        const piece = JSON.stringify(text.slice(at, at + PIECE_CHARS))
        session.tell('Runtime.callFunctionOn', {
          // As a string literal: handed over as an argument, a long text holds up the page three times as long.
          functionDeclaration: `() => ${DELIVER_FUNCTION}(${piece}, ${at + PIECE_CHARS < text.length})`,
          executionContextId: contextId,
          arguments: [],
          silent: true,
        })
      }
    }

    const page: Page = {
      gone,
      isDestroyed: () => gone.aborted,
      send(channel, payload) {
        try {
          deliver({ channel, payload })
          return !gone.aborted
        } catch (error) {
          log.warn(`[${channel}] 推送失败: ${messageOf(error)}`)
          return false
        }
      },
    }

    async function receive(call: string) {
      const [number = '', channel = ''] = call.split(' ', 2)
      const id = Number(number)
      const json = call.slice(number.length + channel.length + 2)
      try {
        if (!handlers.has(channel)) await registering
        const handler = handlers.get(channel)
        if (!handler) throw new Error(`No handler registered for '${channel}'`)
        const value = await handler(page, json ? JSON.parse(json) : undefined)
        if (id) deliver({ id, value })
      } catch (error) {
        if (id) deliver({ id, error: toWireError(error) })
        else log.warn(`[${channel}] ${messageOf(error)}`)
      }
    }

    return { page, receive }
  }

  return { handle, holdUntil, connect }
}

function toWireError(error: unknown): WireError {
  const { name, code } = fieldsOf(error)
  return { name: textOf(name) || 'Error', message: messageOf(error), code }
}
