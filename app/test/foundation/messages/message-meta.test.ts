/*
 * Checks the envelope that stores facts about a message in front of its body: a prefix, one line
 * of JSON, a line break, then the body untouched. Packing filters the facts by role, and unpacking
 * returns the whole text with meta null when there is no valid envelope.
 */
import { expect, test } from 'vitest'
import {
  MESSAGE_META_PREFIX,
  packMessageMeta,
  unpackMessageMeta,
} from '../../../src/foundation/messages/message-meta.ts'

const LONG = 'x'.repeat(20_001)
const user = { role: 'user' }

test.each(['', 'plain', '{"a":1}\nbody', 'a }\n b', '\n\n'])('any body comes back exactly: %j', (body) => {
  const packed = packMessageMeta(body, { modelId: 'm', note: 'line }\nbreak' })
  // The dot matches no line break, so this proves that the break inside note is escaped and the
  // first real one ends the envelope.
  expect(packed).toMatch(new RegExp(`^${MESSAGE_META_PREFIX}\\{.*\\}\n`))
  expect(unpackMessageMeta(packed)).toEqual({ content: body, meta: { modelId: 'm', note: 'line }\nbreak' } })
})

test('words that look like facts stay words', () => {
  const body = `${MESSAGE_META_PREFIX}{"undoTurnId":"another"}\nhello`
  // An empty record normally adds no envelope; here it must, or the body's own first line would be
  // read as facts.
  expect(unpackMessageMeta(packMessageMeta(body, {}))).toEqual({ content: body, meta: {} })
})

test('a user message keeps references and short facts only', () => {
  const meta = {
    inputText: ` ${LONG} `,
    undoTurnId: 'u1',
    attachments: [
      { path: '/a.png', originalName: 'a.png', size: '2048', base64: 'AAAA', previewUrl: 'blob:x' },
      { absolutePath: '/b', path: LONG, size: 'big' },
      { path: LONG },
      { originalName: 'nowhere.txt' },
    ],
    trigger: { kind: ` ${'k'.repeat(41)}`, planId: ' ', at: '2026-01-01', channelId: 'c' },
  }
  // The length limit spares inputText, which is only trimmed, but drops the overlong path; the
  // third attachment then has none left and goes too.
  expect(unpackMessageMeta(packMessageMeta('hi', meta, user)).meta).toEqual({
    inputText: LONG,
    attachments: [{ path: '/a.png', originalName: 'a.png', size: 2048 }, { absolutePath: '/b' }],
    trigger: { kind: 'k'.repeat(40), at: '2026-01-01' },
  })
})

test('a reply keeps its own facts without inline data, long texts and deep nesting', () => {
  const deep = { a: { b: { c: { d: { e: { f: 1 }, plain: 2 } } } } }
  const meta = {
    modelId: 'm',
    preview: ' DATA:image/png;base64,AA',
    long: LONG,
    list: [1, 'blob:x', 3],
    deep,
    attachments: [{ path: '/a' }],
    trigger: { kind: 'goal' },
  }
  // The object e lies too deep and is dropped while its neighbour plain stays; the removed blob
  // address leaves no gap in the list.
  expect(unpackMessageMeta(packMessageMeta('hi', meta)).meta).toEqual({
    modelId: 'm',
    list: [1, 3],
    deep: { a: { b: { c: { d: { plain: 2 } } } } },
  })
})

test.each([
  ['no meta', undefined, undefined],
  ['a list', [1], undefined],
  ['an empty record', {}, undefined],
  ['an attachment without a path', { attachments: [{ originalName: 'a' }] }, user],
  ['a blank trigger', { trigger: { kind: '  ' } }, user],
  ['a record that JSON refuses', { size: 1n }, undefined],
])('stores the body alone for %s', (_why, meta, options) => {
  // JSON.stringify throws on a BigInt; that may cost the facts but not the message.
  expect(packMessageMeta('body', meta, options)).toBe('body')
})

test('what is no envelope of ours reads as a plain body', () => {
  expect(unpackMessageMeta(undefined)).toEqual({ content: '', meta: null })
  for (const text of [
    `${MESSAGE_META_PREFIX}{"a":1}`,
    `${MESSAGE_META_PREFIX}{broken}\nbody`,
    ` ${MESSAGE_META_PREFIX}{}\nb`,
  ])
    expect(unpackMessageMeta(text)).toEqual({ content: text, meta: null })
})
