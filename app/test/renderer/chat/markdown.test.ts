/*
 * Pins the Markdown subset that answers are rendered with, down to the exact markup, and the test
 * that decides whether a text counts as Markdown at all. A table of cases fixes single rules, with
 * attributes common to a kind of element stripped to keep it readable. A generator then throws
 * fragments together and checks properties that have to hold for any input: known tags only,
 * balanced, and no word lost.
 */
import { expect, test } from 'vitest'
import { hasAnswerMarkdown, renderAnswerMarkdownToHtml } from '../../../src/renderer/chat/answer/markdown.ts'

/**
 * The renderer yields the markup in blocks, so a line break between elements in the expected
 * strings marks the border of two blocks.
 */
const markupOf = (source: string) => [...renderAnswerMarkdownToHtml(source)].join('\n')

/** The markup without the attributes that every element of a kind has. */
const render = (source: string) => markupOf(source).replace(/ (?:class|role|tabindex|title|decoding)="[^"]*"/g, '')

const table = (head: string, body = '') =>
  `<div><table><thead><tr>${head}</tr></thead><tbody>${body}</tbody></table></div>`

// Short table rows are filled up and surplus cells dropped, while a table of 600 columns stays
// text. A list item carries its number as value, but a repeated 1. gets none and lets the browser
// count on to 2. An unclosed fence runs to the end. Links need a lowercase http or https scheme,
// and what is not accepted remains as escaped text.
test.each([
  ['a | b\n--', table('<th>a</th><th>b</th>')],
  ['# a | b\n---', table('<th># a</th><th>b</th>')],
  [
    '| a | b |\n|:-:|--|\n| 1 \\| 2 | **x** | dropped |\n| y |\nafter',
    `${table(
      '<th style="text-align:center">a</th><th>b</th>',
      '<tr><td style="text-align:center">1 | 2</td><td><strong>x</strong></td></tr><tr><td style="text-align:center">y</td><td></td></tr>',
    )}\n<p>after</p>`,
  ],
  ['|a'.repeat(600) + '\n' + '|-'.repeat(600), `<p>${'|a'.repeat(600)}<br>${'|-'.repeat(600)}</p>`],
  ['> a\n> - b\nc', '<blockquote>a - b</blockquote>\n<p>c</p>'],
  ['3. c\n7) d\n- e', '<ol><li value="3">c</li><li value="7">d</li></ol>\n<ul><li>e</li></ul>'],
  ['1. a\n\n1. b\n\n* * *', '<ol><li value="1">a</li><li>b</li></ol>\n<hr>'],
  ['1. a\n\ntext\n\n2. b', '<ol><li value="1">a</li></ol>\n<p>text</p>\n<ol><li value="2">b</li></ol>'],
  [
    '- a\n  - b\n\t- c\n      more\n  - d\n - e',
    '<ul><li>a<ul><li>b<ul><li>c more</li></ul></li><li>d</li></ul></li><li>e</li></ul>',
  ],
  [
    '1. a\n\n   - b\n   5. c\n\n2. d',
    '<ol><li value="1">a<ul><li>b</li></ul><ol><li value="5">c</li></ol></li><li value="2">d</li></ol>',
  ],
  ['para\r\n===\r- - -', '<p>para<br>===</p>\n<hr>'],
  ['## Title ##\n#tag\n####### seven\n# ', '<h2>Title</h2>\n<p>#tag<br>####### seven</p>\n<h1></h1>'],
  ['```foo bar```\n# x', '<p><code>foo bar</code></p>\n<h1>x</h1>'],
  ['```foo bar\n# x', '<pre data-lang="foo"><code># x</code></pre>'],
  ['````\n```mermaid\n~~~~\n```\n`````\nz', '<pre><code>```mermaid\n~~~~\n```</code></pre>\n<p>z</p>'],
  ['a*b*c x *b* ~~y~~ `**$&**`', '<p>a*b*c x <em>b</em> <del>y</del> <code>**$&amp;**</code></p>'],
  ['<b>x</b>\u00010\u0001', '<p>&lt;b&gt;x&lt;/b&gt;0</p>'],
  ['[x](ftp://y) [x](HTTPS://y)', '<p>[x](ftp://y) [x](HTTPS://y)</p>'],
  ['[`x`](https://y/a?b=1&c=")', '<p><a data-url="https://y/a?b=1&amp;c=&quot;"><code>x</code></a></p>'],
  ['![`a` **b**](https://x/y.png)', '<p>![`a` **b**](https://x/y.png)</p>'],
  ['[x](https://a/**b**)', '<p>[x](https://a/<strong>b</strong>)</p>'],
  ['[x](https://a/![](c.png))', '<p>[x](https://a/<span data-answer-figure-src="c.png"><img alt=""></span>)</p>'],
  [' \n\u3000', ''],
])('%j', (source, markup) => expect(render(source)).toBe(markup))

test('only marks that are rarely an accident make an answer markdown', () => {
  // The filter keeps the order, so equality with rich proves both halves: those are all accepted
  // and none of the plain ones is.
  const rich = ['~~~', '# a', '> a', '- - -', '2024. review', 'a|b\n-', '**a**', '`a`', '[a](http://b)', '![](a.PNG)']
  const plain = ['', ' \n', '*a*', '~~a~~', '***', '---', '#tag', 'a|b', '[a](b)', '![](a.txt)', '![](//h/a.png)']
  expect([...rich, ...plain].filter(hasAnswerMarkdown)).toEqual(rich)
})

test('whatever is written, only the known tags come out, each closed, and no word is lost', () => {
  const fragments = [
    ...[
      '**',
      '*',
      '~~',
      '`',
      '\n```\n',
      '[',
      ']',
      '](',
      '](https://h/',
      ')',
      '![',
      '.png)',
      '.mp4)',
      '\n',
      '\n\n',
      ' ',
    ],
    ...[
      '# ',
      '\n- ',
      '\n1. ',
      '\n  - ',
      '\n> ',
      '\n---\n',
      '"',
      "'",
      '<',
      '>',
      '&',
      '<img src=x onerror=x>',
      '" onclick="x',
      '$1',
    ],
    ...['\u0001', '\u00010\u0001', '\u00020\u0002', '\\', 'javascript:', '\u2028', '\r'],
  ]
  const tags = 'p|h[1-6]|blockquote|[uo]l|li|pre|code|strong|del|em|a|span|br|hr|img'
  const names = 'class|value|role|tabindex|title|alt|decoding|data-(?:url|lang|answer-figure-src|answer-media-kind)'
  // An attribute value with a quote or an angle bracket does not match, so a tag that input has
  // broken out of stays behind in the rest.
  const knownTag = new RegExp(`<(/?)(${tags})(?: (?:${names})="[^"<>]*")*>`, 'g')
  let seed = 1
  function below(limit: number) {
    // A fixed seed makes each run try the same sources, so a failure can be repeated. The first
    // call gives 48271, and 48271 % 24 = 7 makes the first source 9 pieces long. The product stays
    // far below 2^53, so the arithmetic is exact.
    seed = (seed * 48_271) % 2_147_483_647
    return seed % limit
  }

  for (let round = 0; round < 20_000; round++) {
    // About three pieces in four are fragments. The others are numbered words with a w on both
    // sides, so that w1w is not found inside w11w.
    const pieces = Array.from({ length: 2 + below(24) }, (_, at) =>
      below(4) ? fragments[below(fragments.length)] : `w${at}w`,
    )
    const source = pieces.join('')
    const markup = markupOf(source)
    const open = new Map<string, number>()
    // Opening tags add one and closing tags subtract one, so a total other than zero means an
    // unbalanced element. This counts per name and does not check the nesting.
    const rest = markup.replace(knownTag, (_tag, closes: string, name: string) => {
      if (!/^(?:br|hr|img)$/.test(name)) open.set(name, (open.get(name) ?? 0) + (closes ? -1 : 1))
      return ''
    })
    const shown = source.replace(/^ *(?:```|~~~)[^\r\n]*/gm, '') // the rest of a fence's first line is not
    const lost = shown.match(/w\d+w/g)?.filter((word) => !markup.includes(word))
    // Escaped text contains none of these three characters, so one that is left after the known
    // tags are removed came through raw.
    const faults = [
      /[<>"]/.test(rest) && 'markup of its own',
      [...open.values()].some(Boolean) && 'an open tag',
      /data-url="(?!https:\/\/)/.test(markup) && 'an address that is not of the web',
      lost?.length && 'a lost word',
    ].filter(Boolean)
    if (faults.length) expect.fail(`${faults}: ${JSON.stringify(source)} gives ${JSON.stringify(markup)}`)
  }
})
