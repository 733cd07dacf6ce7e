// The user's rules for all projects, `~/.zolvar/zolvar.md`, and the one form in which prompts carry them.

import { constants, copyFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { APP_ROOT } from '../base/app-root.ts'
import { codedError } from '../base/coded-error.ts'
import { zolvarHome } from './agent-home.ts'

const FILENAME = 'zolvar.md'
const MAX_CHARS = 12000
/** The assistant's name in every prompt that names it. */
export const ASSISTANT_IDENTITY = 'Zolvar Agent（Vessa）'
const ZOLVAR_BLOCK_HEADER = '【全局用户规则 · zolvar.md】'
const ZOLVAR_BLOCK_PREAMBLE = '跨项目个人偏好，优先于长期记忆；与 AGENTS.md 并存，与用户本轮输入冲突时以用户输入为准。'

const TEMPLATE = resolve(APP_ROOT, 'assets', FILENAME)

export const zolvarMdPath = () => join(zolvarHome(), FILENAME)

/** Copies the template while the user has no rules file; an existing one is never touched. */
export function ensureZolvarMdInHome(template = TEMPLATE): { created: boolean; path: string } {
  const path = zolvarMdPath()
  try {
    mkdirSync(dirname(path), { recursive: true })
    if (existsSync(path) || !existsSync(template)) return { created: false, path }
    copyFileSync(template, path, constants.COPYFILE_EXCL)
    return { created: true, path }
  } catch {
    return { created: false, path } // the program works without the file
  }
}

export function loadZolvarInstructions(): { content: string; path: string; exists: boolean } {
  const path = zolvarMdPath()
  let content = ''
  try {
    content = readFileSync(path, 'utf8').trim().slice(0, MAX_CHARS)
  } catch {
    // Missing or unreadable: there are no rules.
  }
  return { content, path, exists: content !== '' }
}

export interface ZolvarBlockOptions {
  content?: string
  filePath?: string
  /** Follows the header directly; tells why the rules are there. */
  modeHint?: string
  maxChars?: number
}

export function formatZolvarBlock({ content, filePath, modeHint, maxChars }: ZolvarBlockOptions): string {
  const text = content?.trim()
  if (!text) return ''
  const limit = Number(maxChars) > 0 ? Number(maxChars) : MAX_CHARS
  const capped = text.length > limit ? `${text.slice(0, limit)}\n…（已截断）` : text
  const file = filePath?.trim()
  const fileLine = file ? `（文件：${file}）\n` : ''
  return `${ZOLVAR_BLOCK_HEADER}${modeHint?.trim() ?? ''}\n${fileLine}${ZOLVAR_BLOCK_PREAMBLE}\n\n${capped}`
}

export function formatZolvarSystemBlock(): string {
  const { content, path } = loadZolvarInstructions()
  return formatZolvarBlock({ content, filePath: path })
}

/** `openPath` is the desktop shell's way to open a file in its default application; it rejects on a failure. */
export async function openZolvarMdInEditor(openPath: (path: string) => Promise<void>) {
  const { path } = ensureZolvarMdInHome()
  try {
    if (!existsSync(path)) throw new Error()
    await openPath(path)
  } catch (error) {
    const text = error instanceof Error ? error.message : String(error ?? '')
    throw codedError('OPEN_ZOLVAR_MD_FAILED', text || '无法打开 zolvar.md')
  }
  return { ok: true as const, path }
}
