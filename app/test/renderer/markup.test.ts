// `$` and the relabelling both forgive a mistyped name, so nothing but these checks would notice one.
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { joinMarkup } from '../../scripts/build-pages.ts'
import { PHONE_TEXTS } from '../../src/renderer/phone/texts.ts'
import { I18N_MESSAGES } from '../../src/renderer/ui/labels.ts'

const renderer = path.resolve(import.meta.dirname, '../../src/renderer')
const read = (pattern: string) =>
  globSync(pattern, { cwd: renderer })
    .map((name) => readFileSync(path.join(renderer, name), 'utf8'))
    .join('\n')
/**
 * Gives the first capture group of each match, so every pattern passed in needs one.
 */
const all = (text: string, pattern: RegExp) => [...text.matchAll(pattern)].map(([, name]) => name!)
const missing = (names: string[], known: string[]) => names.filter((name) => !known.includes(name))
/**
 * Gives the second and later occurrences: a, b, a yields a.
 */
const repeated = (names: string[]) => names.filter((name, at) => names.indexOf(name) !== at)

const page = joinMarkup(path.join(renderer, 'index.html'))
const scripts = read('**/*.ts')
const phonePage = joinMarkup(path.join(renderer, 'phone/index.html'))
const markup = page + scripts // scripts write markup too

test('every id that is looked up is in the markup, once', () => {
  // Finds names written as literals in single quotes. An id put together at run time escapes this
  // check.
  const lookedUp = all(scripts, /(?:\$(?:<\w+>)?|showOverlay|ensureSelectMenu)\('([^']+)'/g)
  // Guards the pattern itself: if it stopped matching, the empty list would have nothing missing
  // and the test would pass.
  expect(lookedUp).toContain('chat-list')
  expect(missing(lookedUp, all(markup + phonePage, /\sid="([^"]+)"/g))).toEqual([])
  expect(repeated(all(page, /\sid="([^"]+)"/g))).toEqual([])
})

test('every label and icon that markup names exists', () => {
  const labels = all(markup, /data-i18n(?:-\w+)?="(\w+)"/g)
  expect(labels).toContain('app_title')
  expect(missing(labels, Object.keys(I18N_MESSAGES))).toEqual([])
  expect(missing(all(phonePage, /data-i18n(?:-\w+)?="(\w+)"/g), Object.keys(PHONE_TEXTS))).toEqual([])
  // Icon names are read from the source as keys indented by two spaces, so the layout of
  // ui/icons.ts matters.
  expect(missing(all(markup + phonePage, /href="#i-(\w+)"/g), all(read('ui/icons.ts'), /^ {2}(\w+):/gm))).toEqual([])
})

test('no region takes the key of another, and both languages take the same values', () => {
  // Read from the source text, because in a merged object a repeated key has already overwritten
  // the first.
  expect(repeated(all(read('**/labels.ts'), /^ {2}(\w+): \[/gm))).toEqual([])
  // The placeholders must agree in kind and order. Texts without any give null on both sides,
  // which is equal too.
  for (const [key, [chinese, english]] of Object.entries(I18N_MESSAGES))
    expect(english.match(/%[sd]/g), key).toEqual(chinese.match(/%[sd]/g))
})
