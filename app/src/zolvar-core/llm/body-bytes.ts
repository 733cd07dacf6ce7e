// A request's body as bytes. Each round sends the whole transcript again, and its messages never change: what was made
// of them is kept, so that a round costs what it adds.

/**
 * A text that was cut inside a character leaves half of it, and services refuse the whole request for that. JSON writes
 * such a half, and nothing else, as an escape of the surrogate range.
 */
function toJson(body: object): string {
  const json = JSON.stringify(body)
  if (!json.includes('\\ud')) return json
  return json.replace(/(?<!\\)((?:\\\\)*)\\ud[89a-f][0-9a-f]{2}/g, '$1\ufffd')
}

const encoded = new WeakMap<object, Buffer>()

/** With a comma before it. */
function encodeMessage(message: object): Buffer {
  let bytes = encoded.get(message)
  if (bytes) return bytes
  const text = `,${toJson(message)}`
  bytes = Buffer.allocUnsafeSlow(Buffer.byteLength(text)) // from the shared pool, it would keep a whole slab alive
  bytes.write(text)
  encoded.set(message, bytes)
  return bytes
}

/** `room` is filled up to `length`. That part is never written again: a request may still be sending it. */
interface EncodedList {
  pieces: Buffer[]
  room: Buffer
  length: number
}

/** By its first message. */
const lastLists = new WeakMap<object, EncodedList>()

function encodeMessages(messages: object[]): Buffer {
  const [first] = messages
  if (!first) return Buffer.alloc(0)
  const last = lastLists.get(first)
  const pieces = messages.map(encodeMessage)
  const base = last?.pieces.every((bytes, at) => bytes === pieces[at] || pieces[at]?.equals(bytes)) ? last : undefined
  const added = pieces.slice(base?.pieces.length)
  let { room, length } = base ?? { room: Buffer.alloc(0), length: 0 }
  const needed = added.reduce((sum, bytes) => sum + bytes.length, length)
  if (needed > room.length) {
    const larger = Buffer.allocUnsafeSlow(Math.max(needed, 2 * room.length))
    room.copy(larger, 0, 0, length)
    room = larger
  }
  for (const bytes of added) length += bytes.copy(room, length)
  lastLists.set(first, { pieces, room, length })
  return room.subarray(1, length)
}

/** The tools of a run are one list from its first round to its last. */
const encodedTools = new WeakMap<object, Buffer>()
const encodeTools = (tools: object) => Buffer.from(`,"tools":${toJson(tools)}`)

export function encodeBody(body: Record<string, unknown>): Buffer[] {
  const { messages, tools, ...fields } = body
  if (!Array.isArray(messages)) return [Buffer.from(toJson(body))]
  const pieces: Buffer[] = [Buffer.from(toJson(fields).slice(0, -1))]
  if (Array.isArray(tools)) pieces.push(encodedTools.getOrInsertComputed(tools, encodeTools))
  return [...pieces, Buffer.from(',"messages":['), encodeMessages(messages), Buffer.from(']}')]
}
