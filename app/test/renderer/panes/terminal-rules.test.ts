/*
 * Checks the terminal's two pure parts without a shell or a page. Output chunks go into a screen,
 * which applies control characters and escape sequences and is read back as text with a cursor
 * offset. Key presses go the other way, into the data for a local or a remote shell, where null
 * means that nothing is sent.
 */
import { expect, test } from 'vitest'
import { terminalDataOfKey } from '../../../src/renderer/panes/terminal/terminal-keys.ts'
import {
  createTerminalScreen,
  TERMINAL_SCREEN_MAX_LINE_CHARS,
} from '../../../src/renderer/panes/terminal/terminal-screen.ts'

/** "^" stands for ESC in what is written, and "|" for the cursor in what is shown. */
function shown(chunks: readonly string[]) {
  const screen = createTerminalScreen()
  for (const chunk of chunks) screen.write(chunk.replaceAll('^', '\x1b'))
  return `${screen.text().slice(0, screen.cursorOffset())}|${screen.text().slice(screen.cursorOffset())}`
}

test.each([
  ['abc\rX', 'X|bc'],
  ['abc\b\bX', 'aX|c'],
  ['abc\b \b', 'ab| '],
  ['abc^[2D^[K', 'a|'],
  ['abcdef^[3G^[1K', '  | def'],
  ['a\nbc^[2Kx', 'a\n  x|'],
  ['ab^[10Gx', 'ab       x|'],
  ['^[5000000C^[5000000Cx', `${' '.repeat(4096)}x|`],
  ['^[01;32m^[?2004h$ ', '$ |'],
  ['^]0;ti^tle\x07$^]0;t^\\ ', '$ |'],
  ['^(Ba^=b\x07\0\x7f\t中', 'ab\t中|'],
  ['a^[\nb', 'a\nb|'],
  ['a\nb^[H^[2J', '|'],
  ['a\nb^[A^[5;1H', 'a\nb|'],
])('the screen of %j, whole and cut after every character', (output, expected) => {
  expect(shown([output])).toBe(expected)
  // One character per chunk cuts every escape sequence, so a half-read one must be carried over to
  // the next write.
  expect(shown([...output])).toBe(expected)
})

test('the screen stays bounded', () => {
  // An unterminated title is given up after a bounded length, so later output shows again.
  expect(shown([`^]${'t'.repeat(8192)}`, 'next'])).toBe('next|')
  expect(shown(['\n'.repeat(4001)]).split('\n')).toHaveLength(4000)
  // The leading `a` makes the limit fall inside a surrogate pair, so the line takes one more unit.
  const [first, second] = shown([`a${'😀'.repeat(10_000)}`]).split('\n')
  expect([first!.length, first!.isWellFormed(), second!.isWellFormed()]).toEqual([
    TERMINAL_SCREEN_MAX_LINE_CHARS + 1,
    true,
    true,
  ])
  expect(shown(['x'.repeat(9_000_000)]).length).toBeLessThan(4_300_000)
})

test.each([
  ['l', 'l', 'l'],
  ['Enter', '\r\n', '\r'],
  ['Backspace', '\x7f', '\x7f'],
  ['ArrowUp', null, '\x1b[A'],
  ['ctrl C', null, '\x03'],
  ['ctrl v', null, null],
  ['ctrl alt @', '@', '@'],
  ['alt b', null, '\x1bb'],
  ['Escape', null, null],
])('what %s sends to a local and to a remote shell', (pressed, local, remote) => {
  const held = pressed.split(' ')
  // `pop` must run first: it removes the key and leaves the modifiers.
  const event = { key: held.pop()!, ctrlKey: held.includes('ctrl'), altKey: held.includes('alt'), metaKey: false }
  expect([terminalDataOfKey(event, false), terminalDataOfKey(event, true)]).toEqual([local, remote])
})
