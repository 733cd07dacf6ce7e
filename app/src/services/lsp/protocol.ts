// The wire of the Language Server Protocol: its frames, and how it names files and places.
import { fileURLToPath, pathToFileURL } from 'node:url'
import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'
import { type LspDiagnostic, SEVERITIES } from './diagnostic.ts'

const HEADER_END = '\r\n\r\n'
/** Of text without the end of a header only so much is kept: a header may begin in it. */
const HEADER_MAX_BYTES = 1024
export const MESSAGE_MAX_BYTES = 64 * 1024 * 1024

export function frameOf(message: object): string {
  const body = JSON.stringify({ jsonrpc: '2.0', ...message })
  return `Content-Length: ${Buffer.byteLength(body)}${HEADER_END}${body}`
}

/** Takes a server's output in chunks of any size. Whatever is no framed JSON is dropped. */
export function createFrameReader(onMessage: (message: Record<string, unknown>) => void) {
  let chunks: Buffer[] = []
  let size = 0
  /** The length of the body that is being waited for. */
  let wanted: number | null = null

  function parse(body: Buffer) {
    try {
      return fieldsOf(JSON.parse(body.toString()))
    } catch {
      return {} // no request, answer or notification
    }
  }

  return (chunk: Buffer) => {
    chunks.push(chunk)
    size += chunk.length
    if (wanted !== null && size < wanted) return
    let rest = Buffer.concat(chunks)
    while (wanted === null || rest.length >= wanted) {
      if (wanted !== null) {
        onMessage(parse(rest.subarray(0, wanted)))
        rest = rest.subarray(wanted)
        wanted = null
      }
      const end = rest.indexOf(HEADER_END)
      if (end < 0) {
        rest = rest.subarray(-HEADER_MAX_BYTES)
        break
      }
      const length = Number(/content-length:\s*(\d+)/i.exec(rest.toString('latin1', 0, end))?.[1])
      wanted = length <= MESSAGE_MAX_BYTES ? length : null
      rest = rest.subarray(end + HEADER_END.length)
    }
    chunks = [rest]
    size = rest.length
  }
}

/** Some servers find a document only under this spelling of a drive. */
export function fileUriFromAbs(path: string): string {
  const { href } = pathToFileURL(path)
  if (process.platform !== 'win32') return href
  return href.replace(/^file:\/\/\/([a-z]):/i, (_, drive: string) => `file:///${drive.toLowerCase()}%3A`)
}

/** Null for what is no file. */
export function pathOfUri(uri: unknown): string | null {
  try {
    return fileURLToPath(textOf(uri))
  } catch {
    return null
  }
}

/** One end of a protocol range, counted from 1. */
export function placeOf(range: unknown, end: 'start' | 'end' = 'start') {
  const { line, character } = fieldsOf(fieldsOf(range)[end])
  return { line: (Number(line) || 0) + 1, character: (Number(character) || 0) + 1 }
}

export function normalizeDiagnostic(diagnostic: unknown): LspDiagnostic {
  const { severity, range, message, code, source } = fieldsOf(diagnostic)
  const { line, character } = placeOf(range)
  return {
    severity: SEVERITIES[Number(severity) - 1] ?? 'unknown',
    line,
    col: character,
    message: textOf(message).trim(),
    code: textOf(code),
    source: textOf(source),
  }
}
