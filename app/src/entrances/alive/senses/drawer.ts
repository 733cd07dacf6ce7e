// The drawer: one file that the woken agent may add lines to and read back. Neither tool takes a path.
import { lstatSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../../foundation/base/atomic-file.ts'
import { messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import type { CoreToolSchema } from '../../../foundation/core-client/core-protocol.ts'
import { aliveRootDir } from '../settings.ts'

const NOTE_ENTRY_MAX_CHARS = 600
const NOTE_MAX_CHARS = 32 * 1024

export const ALIVE_NOTE_TOOL: CoreToolSchema = {
  type: 'function',
  function: {
    name: 'alive_note',
    description: [
      '往**你自己的抽屉**里写一行（note.md，只追加、不改写别人、不落主库）。',
      '没有人会在对话里回应它 —— 这不是汇报，也不是给谁看的消息，是你留下的痕迹。',
      `适合写：你看到的、你想到的、你打算以后再看的。一条一句话，超过 ${NOTE_ENTRY_MAX_CHARS} 字会被截断。`,
    ].join('\n'),
    parameters: {
      type: 'object',
      properties: { text: { type: 'string', description: '一行字（一句话，不要写成报告）' } },
      required: ['text'],
    },
  },
}

export const ALIVE_READ_NOTE_TOOL: CoreToolSchema = {
  type: 'function',
  function: {
    name: 'alive_read_note',
    description: [
      '读回**你自己**的抽屉（note.md：你以前写下的那些行）。',
      '只能读这一个文件，不能读别的地方。想看「上次我在想什么」时再读；读它不算打扰任何人。',
    ].join('\n'),
    parameters: { type: 'object', properties: {}, additionalProperties: false },
  },
}

/** Also the root of a wake turn, unless the user has named another. */
export const workspaceDir = (userData: string) => join(aliveRootDir(userData), 'workspace')

const noteFile = (userData: string) => join(workspaceDir(userData), 'note.md')

export function ensureWorkspace(userData: string) {
  try {
    mkdirSync(workspaceDir(userData), { recursive: true })
  } catch {
    // the first note then fails, and says why
  }
}

/** A turn that may run commands can put a link there, which must not lead the drawer to another file. */
function readNoteFile(userData: string) {
  const file = noteFile(userData)
  return lstatSync(file, { throwIfNoEntry: false })?.isFile() ? readFileSync(file, 'utf8') : ''
}

export function readNote(userData: string) {
  try {
    return readNoteFile(userData)
  } catch {
    return ''
  }
}

/** 2026-03-05 07:04, local time. */
function stampOf(nowMs: number) {
  const local = new Date(nowMs - new Date(nowMs).getTimezoneOffset() * 60_000)
  return local.toISOString().slice(0, 16).replace('T', ' ')
}

function newestWholeLines(text: string) {
  if (text.length <= NOTE_MAX_CHARS) return text
  const tail = text.slice(-NOTE_MAX_CHARS)
  return tail.startsWith('\n') ? tail : tail.slice(tail.indexOf('\n') + 1)
}

export function appendNote(userData: string, text: unknown, nowMs: number) {
  const line = textOf(text).replaceAll('\r\n', '\n').trim().slice(0, NOTE_ENTRY_MAX_CHARS).replace(/\n+/g, ' ')
  if (!line) return { ok: false as const, error: '内容为空' }
  try {
    // Not `readNote`: a file that can't be read must not be replaced by one line.
    const whole = newestWholeLines(`${readNoteFile(userData)}- [${stampOf(nowMs)}] ${line}\n`)
    atomicWriteFileSync(noteFile(userData), whole)
    return { ok: true as const, chars: whole.length }
  } catch (error) {
    return { ok: false as const, error: messageOf(error) }
  }
}
