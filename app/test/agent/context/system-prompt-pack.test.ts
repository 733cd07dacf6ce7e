/*
 * Checks how the text around the current task is put together and taken apart. A task is wrapped
 * once, a ride of turn data is attached to it, and a newer ride or compaction archive replaces the
 * older one in place. Since these steps run again on texts they have already produced, they must
 * recognise their own headers and still give back the user's words.
 */
import { expect, test } from 'vitest'
import {
  applyTurnRideToCompletionMessages,
  attachTurnRideToUserContent,
  buildCurrentTaskText,
  formatCompactionArchiveBlock,
  joinPromptChunks,
  mergeCompactionBlockIntoTurnRide,
  TURN_RIDE_HEADER,
  unwrapCurrentTaskPlainText,
} from '../../../src/agent/context/system-prompt-pack.ts'
import type { ChatMessage } from '../../../src/foundation/core-client/core-protocol.ts'
import { COMPACTION_ARCHIVE_HEADER, isSyntheticLoopUserContent } from '../../../src/foundation/messages/message-text.ts'

test('chunks are joined without the empty ones', () => {
  expect(joinPromptChunks(['  ', ' a ', undefined, 'b'])).toBe('a\n\nb')
})

test('the ride follows the text of the task, or stands before a lone image', () => {
  const image = { type: 'image_url', image_url: { url: 'x' } }
  const parts = [image, { type: 'text', text: 'task ' }]
  // A blank ride returns the very same array. Otherwise the parts are rebuilt, and the last check
  // shows that the input keeps its trailing space.
  expect(attachTurnRideToUserContent(parts, '  ')).toBe(parts)
  expect(attachTurnRideToUserContent(parts, 'ride')).toEqual([
    image,
    { type: 'text', text: `task\n\n${TURN_RIDE_HEADER}\nride` },
  ])
  expect(attachTurnRideToUserContent([image], 'ride')).toEqual([
    { type: 'text', text: `${TURN_RIDE_HEADER}\nride` },
    image,
  ])
  expect(parts[1]).toEqual({ type: 'text', text: 'task ' })
})

test('a new ride replaces the old one on the last message that a person wrote', () => {
  const task = buildCurrentTaskText('fix it')
  const after: ChatMessage[] = [
    { role: 'assistant', content: 'ok' },
    { role: 'user', content: '[系统] 本段工具轮次已达上限，继续' },
    { role: 'user', content: '[系统] 目标尚未收尾' },
  ]
  // In this older layout the ride stands before the task and holds a blank line itself, so the
  // first blank line can't be taken for its end.
  const legacy: ChatMessage = { role: 'user', content: `${TURN_RIDE_HEADER}\nold\n\nmore old\n\n${task}` }
  const [changed, ...others] = applyTurnRideToCompletionMessages([legacy, ...after], 'new')
  expect(changed!.content).toBe(`${task}\n\n${TURN_RIDE_HEADER}\nnew`)
  expect(others).toEqual(after)
  expect(applyTurnRideToCompletionMessages([changed!], '')[0]!.content).toBe(task)
})

test('a current-task text gives its task back and is not wrapped twice', () => {
  const text = buildCurrentTaskText('first\n\nsecond')
  expect(text).toMatch(
    /^【当前任务 \/ Current Task】\n你本轮只需要完成下面这个问题：\nfirst\n\nsecond\n\n【使用上文的方式】\n/,
  )
  // The blank line inside the task must not end it, and the ride behind the wrapper must not come
  // back with it.
  expect(unwrapCurrentTaskPlainText(attachTurnRideToUserContent(text, 'ride'))).toBe('first\n\nsecond')
  expect(buildCurrentTaskText(text)).toBe(text)
  expect(unwrapCurrentTaskPlainText(' plain ')).toBe('plain')
})

// A marker counts at the start of the text, after optional spaces, but not in the middle. The
// bracketed form also needs its space and a known phrase, so a person's own `[系统]` request to
// restart a printer stays a person's message.
test.each([
  ['  【完成验收】请检查', true],
  ['【对话摘要 · 3 轮】', true],
  ['翻译这段【对话摘要】', false],
  ['[系统] 生命体征\n疲劳 3', true],
  ['[系统] 请重启打印机', false],
  ['[系统]生命体征', false],
  ['【Zadizediva】{"trigger":{"kind":"alive"}}\n[系统] 生命体征', false],
  ['', false],
])('written by the system itself: %j is %s', (text, expected) => {
  expect(isSyntheticLoopUserContent(text)).toBe(expected)
  expect(isSyntheticLoopUserContent([{ type: 'image_url' }, { type: 'text', text }])).toBe(expected)
})

test('a ride holds one compaction archive, the newest, and keeps its other blocks', () => {
  // The blank first summary is skipped, and both spellings of the field are read. With a limit of
  // 5, `123456` becomes `12345…`.
  const archive = (text: string) => formatCompactionArchiveBlock([{ summary_text: ' ' }, { summaryText: text }], 5)
  expect(archive('123456')).toMatch(/\n12345…$/)
  const ride = joinPromptChunks([
    '【系统时间】 now',
    archive('a\n\nb'),
    '【工作记忆模板】\nstate',
    '【相关技能 · 索引 · x】\nskill',
  ])
  // The old archive holds a blank line, so its end has to be found by the next block's header;
  // otherwise its `b` would stay behind. Splitting at the header into two pieces proves that it
  // occurs once.
  const merged = mergeCompactionBlockIntoTurnRide(ride, archive('new'))
  expect(merged).toBe(
    joinPromptChunks(['【系统时间】 now', archive('new'), '【工作记忆模板】\nstate', '【相关技能 · 索引 · x】\nskill']),
  )
  expect(merged.split(COMPACTION_ARCHIVE_HEADER)).toHaveLength(2)
  expect(mergeCompactionBlockIntoTurnRide(ride, '')).toBe(ride)
})
