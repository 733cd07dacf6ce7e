/*
 * Table tests drive applyEditFromArgs with a text and the raw arguments of a call, and compare
 * either the new text or the error code of a refusal. The accepted cases fix how loosely an old
 * text may match, and that what an edit does not change keeps its own quotes, blanks and line
 * ends. The refused cases also go through describeEdits, which has to cope with the same malformed
 * arguments. The last test covers the excerpts that come back with a successful edit.
 */
import { expect, test } from 'vitest'
import { applyEditFromArgs, describeEdits } from '../../../src/services/files/fs-edit.ts'

const edit = (oldText: string, newText: string) => ({ oldText, newText })

// Items of a list are matched against the original text, not one after another: for "ab", a→b and
// b→a give "ba", while a second pass over "bb" would find b twice. New text goes in literally, so
// "$&" is no replacement pattern. An LF in the arguments also matches a CRLF.
test.each([
  ['one pair', 'a b c', { oldString: 'b', newString: 'B' }, 'a B c'],
  ['other names', 'a b c', { old_string: 'b', new_string: '' }, 'a  c'],
  ['all matches', 'x1x2x', { oldString: 'x', newString: 'y', replace_all: 'true' }, 'y1y2y'],
  ['a list, matched against the file as it was', 'ab', { edits: [edit('a', 'b'), edit('b', 'a')] }, 'ba'],
  ['a list as JSON', 'ab', { replacements: JSON.stringify([edit('a', 'x'), edit('b', 'y')]) }, 'xy'],
  ['one item for a list', 'ab', { edits: edit('a', '$&') }, '$&b'],
  ['a list and a pair', 'abc', { edits: [edit('a', 'x')], oldString: 'c', newString: 'z' }, 'xbz'],
  ['a mark and CRLF', '\uFEFFa\r\nb\r\n', { oldString: 'a\nb', newString: 'c\nd\ne' }, '\uFEFFc\r\nd\r\ne\r\n'],
  ['a mark that was read', '\uFEFFa\nb', { oldString: '\uFEFFa\nb', newString: 'a\nc' }, '\uFEFFa\nc'],
  [
    'line ends that differ, and a lone CR',
    '1\r\n2\n3\r4\r\n5\n6\r\n',
    { edits: [edit('2\n3\n4\n5', '2\n3\r4\nnew\n5'), edit('6', 'six\nend')] },
    '1\r\n2\n3\r4\r\nnew\n5\nsix\r\nend\r\n',
  ],
  [
    'lines that are only repeated',
    '“a” \nb\t\n“c”',
    { oldString: '"a"\nb\n"c"', newString: '"a"\nB\n"c"' },
    '“a” \nB\n“c”',
  ],
  [
    'other quotes, dashes and blanks',
    'say("it’s") — ok  \nend',
    { oldString: 'say("it\'s") - ok', newString: 'x' },
    'x\nend',
  ],
  [
    'one word of a printed paragraph, whose quotes, dashes and blanks stay',
    '“Going?” asked Martha\u00A0– softly. “Home,” he said… “It’s late.”  \r\nend',
    {
      oldString: '"Going?" asked Martha - softly. "Home," he said... "It\'s late."',
      newString: '"Going?" asked Martha - quietly. "To the harbour," he said... "It\'s "very" late."',
    },
    '“Going?” asked Martha\u00A0– quietly. “To the harbour,” he said… “It’s "very" late.”  \r\nend',
  ],
  [
    'one character of a Chinese paragraph',
    '　　“去哪儿？”她问——声音很轻，“回家。”',
    { oldString: '  "去哪儿?"她问——声音很轻,"回家。"', newString: '  "去哪儿?"她问——声音很低,"先回家。"' },
    '　　“去哪儿？”她问——声音很低，“先回家。”',
  ],
  [
    'a word put between two marks, in a text that keeps its accents apart',
    '„Zuru\u0308ck!“ – „Nein.“',
    { oldString: '"Zurück!" - "Nein."', newString: '"Zurück!" rief er - "Nein."' },
    '„Zuru\u0308ck!“ rief er – „Nein.“',
  ],
  ['folded lines in one block', 'a \nb\t\nc', { oldString: 'a\nb', newString: 'x' }, 'x\nc'],
])('%s', (_, text, args, expected) => {
  expect(applyEditFromArgs(text, args)).toMatchObject({ ok: true, text: expected })
})

// A replaceAll inside a list item does not lift the need for a single match, so the two a's of
// "aab" are refused. Straight quotes match curly ones for whole lines, but not for a piece of a
// line such as “x”. Positions in messages count from 1.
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
  // A row without a pattern still demands a message that is not empty.
  const { error = /./, ...rest } = refusal as { errorCode: string; error?: RegExp }
  expect(() => describeEdits(args), 'the question to the user comes first').not.toThrow()
  expect(applyEditFromArgs(text, args)).toMatchObject({ ok: false, ...rest, error: expect.stringMatching(error) })
})

test('the answer shows the changed lines with a little around them', () => {
  const text = Array.from({ length: 40 }, (_, n) => `line ${n + 1}`).join('\r\n')
  const edits = [edit('line 4\n', 'four\n'), edit('line 8\n', ''), edit('line 30', Array(30).fill('x').join('\n'))]
  expect(applyEditFromArgs(text, { edits })).toMatchObject({
    changes: [
      { line: 2, text: 'line 2\nline 3\nfour\nline 5\nline 6\nline 7\nline 9\nline 10\nline 11' },
      { line: 27, text: 'line 28\nline 29\nx\nx\nx\nx\n…（22 行）\nx\nx\nx\nx\nline 31\nline 32' },
    ],
  })
})
