/*
 * Checks the user's global rules file: creating it from a template, loading it, turning it into a
 * prompt block and opening it in an editor. The functions find the file through the home
 * directory, which each test that touches the disk replaces with a temporary one.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  ensureZolvarMdInHome,
  formatZolvarBlock,
  formatZolvarSystemBlock,
  loadZolvarInstructions,
  openZolvarMdInEditor,
} from '../../../src/foundation/home/zolvar-md.ts'
import { tempHome } from '../../fixtures/files/temp-dir.ts'

const PREAMBLE = '跨项目个人偏好，优先于长期记忆；与 AGENTS.md 并存，与用户本轮输入冲突时以用户输入为准。'

test('seeds the rules file once and loads it', () => {
  const path = join(tempHome(), '.zolvar', 'zolvar.md')
  expect(loadZolvarInstructions()).toEqual({ content: '', path, exists: false })
  // A template that cannot be found is no error; the result just says that nothing was created.
  expect(ensureZolvarMdInHome('/no/template')).toEqual({ created: false, path })
  expect(existsSync(path)).toBe(false)
  expect(ensureZolvarMdInHome()).toEqual({ created: true, path })
  expect(loadZolvarInstructions().exists).toBe(true)

  writeFileSync(path, ' \n')
  expect(ensureZolvarMdInHome()).toEqual({ created: false, path })
  expect(readFileSync(path, 'utf8')).toBe(' \n')
  // A file of blanks is kept and not seeded again, yet loading reports exists as false, so that
  // flag means there are rules to use.
  expect([loadZolvarInstructions().exists, formatZolvarSystemBlock()]).toEqual([false, ''])

  writeFileSync(path, 'x'.repeat(15_000))
  const header = `【全局用户规则 · zolvar.md】\n（文件：${path}）\n${PREAMBLE}\n\n`
  // The text is cut from 15,000 to 12,000 characters, here without the note about truncation that
  // the other formatter adds.
  expect(formatZolvarSystemBlock()).toBe(header + 'x'.repeat(12_000))
})

test('formats the block for the page', () => {
  const modeHint = '（自动注入：与本轮任务相关的条目）'
  // Blanks are trimmed before the limit applies: ' 12345 ' becomes 12345 and then 123.
  expect(formatZolvarBlock({ content: ' 12345 ', modeHint, maxChars: 3 })).toBe(
    `【全局用户规则 · zolvar.md】${modeHint}\n${PREAMBLE}\n\n123\n…（已截断）`,
  )
  // A negative limit does not cut the text.
  expect(formatZolvarBlock({ content: '12345', maxChars: -1 })).toMatch(/\n12345$/)
  expect(formatZolvarBlock({ content: ' ' })).toBe('')
})

test('opens the file, or says why not', async () => {
  const path = join(tempHome(), '.zolvar', 'zolvar.md')
  const opened: string[] = []
  expect(await openZolvarMdInEditor(async (file) => void opened.push(file))).toEqual({ ok: true, path })
  expect(opened).toEqual([path])
  for (const [reason, message] of [
    ['no editor', 'no editor'],
    ['', '无法打开 zolvar.md'],
  ] as const) {
    // The editor's own message is passed on, and an empty one is replaced by a general text; the
    // code is the same in both cases.
    const failed = openZolvarMdInEditor(() => Promise.reject(new Error(reason)))
    await expect(failed).rejects.toMatchObject({ message, code: 'OPEN_ZOLVAR_MD_FAILED' })
  }
})
