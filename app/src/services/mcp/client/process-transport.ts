// The protocol over the pipes of a child process. The library's own transport ends only the process that it started,
// takes seconds to do so, and reads as fast as a server can flood.

import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { deserializeMessage, type JSONRPCMessage, serializeMessage, type Transport } from '@modelcontextprotocol/client'
import { createLineSplitter } from '../../../foundation/base/line-splitter.ts'
import { endChild, startChild } from '../../commands/child-process.ts'

/** Of any server, however it is reached. */
export const MESSAGE_MAX_CHARS = 32 * 1024 * 1024
const END_GRACE_MS = 300
/** More than this at once is a flood: the pipe is left alone for a while, which holds the server and not us. */
const FLOOD = { lines: 100, errorChars: 16 * 1024, restMs: 50 }

export interface ProcessLaunch {
  command: string
  args: readonly string[]
  env: NodeJS.ProcessEnv
  onStderr(text: string): void
}

function rest(pipe: Readable) {
  pipe.pause()
  setTimeout(() => pipe.resume(), FLOOD.restMs).unref()
}

/** Null for anything else that a server prints. */
function messageIn(line: string): JSONRPCMessage | null {
  try {
    return line.includes('"jsonrpc"') ? deserializeMessage(line) : null
  } catch {
    return null
  }
}

export function createProcessTransport({ command, args, env, onStderr }: ProcessLaunch): Transport {
  let child: ChildProcess | undefined
  let closing: Promise<void> | undefined

  function readMessages(stdout: Readable) {
    let lines = 0
    let charsOfLine = 0
    const split = createLineSplitter((line) => {
      lines++
      charsOfLine = 0
      const message = messageIn(line)
      if (message) transport.onmessage?.(message)
    })
    stdout.setEncoding('utf8').on('data', (text: string) => {
      lines = 0
      charsOfLine += text.length
      if (charsOfLine > MESSAGE_MAX_CHARS) return void refuseEndlessLine(stdout)
      split(text)
      if (lines > FLOOD.lines) rest(stdout)
    })
  }

  function refuseEndlessLine(stdout: Readable) {
    stdout.destroy()
    onStderr(`\n一条消息超过 ${MESSAGE_MAX_CHARS} 字符，已断开`)
    return transport.close()
  }

  const transport: Transport = {
    async start() {
      if (closing !== undefined) throw new Error('连接已关闭')
      const started = startChild(command, args, env)
      child = started
      readMessages(started.stdout)
      started.stderr.setEncoding('utf8').on('data', (text: string) => {
        onStderr(text)
        if (text.length > FLOOD.errorChars) rest(started.stderr)
      })
      // A daemon that it has started may hold its pipes open for good.
      started.once('exit', () => setTimeout(transport.close, END_GRACE_MS).unref())
      started.once('close', () => transport.onclose?.())
      await once(started, 'spawn')
    },
    async send(message) {
      child?.stdin?.write(serializeMessage(message))
    },
    close: () => (closing ??= child ? endChild(child, END_GRACE_MS) : Promise.resolve()),
  }
  return transport
}
