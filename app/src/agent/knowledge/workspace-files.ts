// The text files in which a project keeps what is known about it. They are reached through the gateway, so a folder on
// an SSH host serves as well, and the sandbox judges each write.
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf } from '../../foundation/base/unknown-value.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'

/** What a prompt can use of a file. */
const SHOWN_MAX_BYTES = 96_000
const REWRITTEN_MAX_BYTES = 2_000_000

export interface FileScope {
  sessionId?: string
  runWorkspaceRoot?: string
}

export type WorkspaceFiles = ReturnType<typeof workspaceFiles>

export function workspaceFiles(invokeRpc: InvokeRpc, scope: FileScope) {
  const readFile = (filePath: string, maxBytes: number) =>
    invokeRpc('fs.read_file', { ...scope, filePath, encoding: 'utf8', maxBytes })

  /** For showing: perhaps only its beginning, and '' for whatever can't be read. */
  async function readStart(filePath: string, maxBytes = SHOWN_MAX_BYTES): Promise<string> {
    const file = await readFile(filePath, maxBytes).catch(() => null)
    return file && file.encoding !== 'base64' ? file.data : ''
  }

  /** For writing back: '' only when there is no such file. Fails where a rewrite would destroy something. */
  async function readWhole(filePath: string): Promise<string> {
    const file = await readFile(filePath, REWRITTEN_MAX_BYTES).catch((error) => {
      if (codeOf(error) !== 'FILE_NOT_FOUND') throw error
    })
    if (!file) return ''
    if (file.truncated) throw codedError('FILE_TOO_LARGE', `${filePath} 过大，未改写：请先手动精简`)
    if (file.encoding !== 'utf8' || file.data.includes('\ufffd'))
      throw codedError('FILE_NOT_UTF8', `${filePath} 不是 UTF-8 文本，未改写：请先另存为 UTF-8`)
    return file.data
  }

  async function write(filePath: string, data: string) {
    const dirPath = filePath.slice(0, filePath.lastIndexOf('/'))
    const writing = () => invokeRpc('fs.write_file', { ...scope, filePath, data, encoding: 'utf8' })
    try {
      await writing()
    } catch (error) {
      // A write over SFTP makes no folders.
      if (!scope.runWorkspaceRoot?.startsWith('ssh://')) throw error
      await invokeRpc('fs.mkdir', { ...scope, dirPath })
      await writing()
    }
  }

  return { readStart, readWhole, write }
}

/** The line end that a text uses, for what is added to it. */
export const lineEndOf = (text: string) => (text.includes('\r\n') ? '\r\n' : '\n')

/** Each with its own line end, so that joining them gives the text again. */
export const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+/g) ?? []
