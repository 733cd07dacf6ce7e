import { expect, test } from 'vitest'
import { applyEditFromArgs } from '../../../src/services/files/fs-edit.ts'

const edit = (oldText: string, newText: string) => ({ oldText, newText })

test.each([
  ['one pair', 'a b c', { oldString: 'b', newString: 'B' }, 'a B c'],
  ['other names', 'a b c', { old_string: 'b', new_string: '' }, 'a  c'],
  ['all matches', 'x1x2x', { oldString: 'x', newString: 'y', replace_all: 'true' }, 'y1y2y'],
  ['a list, matched against the file as it was', 'ab', { edits: [edit('a', 'b'), edit('b', 'a')] }, 'ba'],
  ['a list as JSON', 'ab', { replacements: JSON.stringify([edit('a', 'x'), edit('b', 'y')]) }, 'xy'],
  ['one item for a list', 'ab', { edits: edit('a', '$&') }, '$&b'],
  ['a list and a pair', 'abc', { edits: [edit('a', 'x')], oldString: 'c', newString: 'z' }, 'xbz'],
  ['a mark and CRLF', '\uFEFFa\r\nb\r\n', { oldString: 'a\nb', newString: 'c\nd\ne' }, '\uFEFFc\r\nd\r\ne\r\n'],
  ['the line ends of the first line', 'a\nb\r\nc\r', { oldString: 'a', newString: 'x' }, 'x\nb\nc\n'],
  [
    'other quotes, dashes and blanks',
    'say("it’s") — ok  \nend',
    { oldString: 'say("it\'s") - ok', newString: 'x' },
    'x\nend',
  ],
  ['folded lines in one block', 'a \nb\t\nc', { oldString: 'a\nb', newString: 'x' }, 'x\nc'],
])('%s', (_, text, args, expected) => {
  expect(applyEditFromArgs(text, args)).toMatchObject({ ok: true, text: expected })
})

test.each([
  ['ab ab', { oldString: 'ab', newString: 'x' }, { errorCode: 'FS_EDIT_NOT_UNIQUE', occurrences: 2 }],
  ['aab', { edits: [{ ...edit('a', 'x'), replaceAll: true }, edit('b', 'y')] }, { errorCode: 'FS_EDIT_NOT_UNIQUE' }],
  ['ab', { edits: [edit('a', 'x'), edit('z', 'y')] }, { errorCode: 'FS_EDIT_NOT_FOUND', error: /^第 2 处/ }],
  ['say “x” now', { oldString: '"x"', newString: 'y' }, { errorCode: 'FS_EDIT_NOT_FOUND' }],
  ['abc', { edits: [edit('ab', 'x'), edit('bc', 'y')] }, { errorCode: 'FS_EDIT_OVERLAP' }],
  ['abc', { edits: [edit('ab', 'x'), edit('ab', 'y')] }, { errorCode: 'FS_EDIT_OVERLAP' }],
  ['a\r\n', { oldString: 'a\r\n', newString: 'a\n' }, { errorCode: 'FS_EDIT_NO_CHANGE' }],
  ['a', { edits: [{ oldText: 'a' }] }, { errorCode: 'FS_EDIT_INVALID_NEW' }],
  ['a', { edits: [{ newText: 'a' }] }, { errorCode: 'FS_EDIT_EMPTY_OLD' }],
  ['a', { oldString: '', newString: 'x' }, { errorCode: 'FS_EDIT_EMPTY_OLD', error: /^缺少/ }],
  ['a', { edits: 7 }, { errorCode: 'FS_EDIT_BAD_EDITS', error: /数组/ }],
  ['a', { edits: '[{' }, { errorCode: 'FS_EDIT_BAD_EDITS', error: /JSON/ }],
])('%j refuses %j', (text, args, refusal) => {
  const { error = /./, ...rest } = refusal as { errorCode: string; error?: RegExp }
  expect(applyEditFromArgs(text, args)).toMatchObject({ ok: false, ...rest, error: expect.stringMatching(error) })
})
