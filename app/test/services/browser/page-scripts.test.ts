// The scripts that both engines run, in a real page, and the rules of their host's half.

import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, describe, expect, test } from 'vitest'
import { buildExpectScript, normalizeAssertions } from '../../../src/services/browser/in-page/assertions.ts'
import { buildEvaluateScript } from '../../../src/services/browser/in-page/evaluation.ts'
import { describeFrameSpec, MAIN_FRAME, normalizeFrameSpec } from '../../../src/services/browser/in-page/frame-spec.ts'
import {
  buildClickCoordsScript,
  buildTypePrepareScript,
  normalizeModifiers,
  targetOf,
} from '../../../src/services/browser/in-page/interactions.ts'
import type { PageScript } from '../../../src/services/browser/in-page/scripts.ts'
import { buildSnapshotScript, snapshotPlanOf } from '../../../src/services/browser/in-page/snapshot.ts'
import { findBrowser } from '../../../src/services/shell/browser/find-browser.ts'
import { skipWithoutBrowser } from '../../fixtures/desktop/needs-browser.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'

test.each([
  [[undefined, '', ' main ', 'top', '.', -1, { path: ['a'] }, {}], 'main'],
  [[0, '/0', { index: 0 }], 'path=0'],
  [['0.1', '0 / 1', 0.1, { path: [0, 1] }], 'path=0.1'],
  [['Main', { path: 'x', name: 'Main' }], 'name=Main'],
  [['/pay/i', { urlRegex: 'pay' }], 'url=/pay/'],
  [['url:/pay/x', '/pay/x', { url: '/pay/x' }], 'url~/pay/x'],
])('the frames %j are %s', (spellings, described) => {
  // Spellings of one frame must end in one description: '0 / 1', 0.1 and { path: [0, 1] } all
  // become path=0.1. Input that names no frame, such as -1 or a path of letters, means the main
  // frame. Case matters, as 'Main' is a frame's name, and '/pay/x' is part of an address because x
  // is no flag of a regular expression.
  for (const spelling of spellings) expect(describeFrameSpec(normalizeFrameSpec(spelling))).toBe(described)
})

test('modifiers have many spellings and count once', () => {
  // 'constructor' stands for words that a lookup in a plain object would find by inheritance. Like
  // 'foo' it must be dropped, and a value that is neither text nor list gives an empty list.
  expect(['ctrl, Shift+ctrl', ['Win', 'foo', 'constructor'], 5].map(normalizeModifiers)).toEqual([
    ['control', 'shift'],
    ['meta'],
    [],
  ])
})

// One bad entry refuses the whole list, and the message says which. In the third case the first
// assertion passes, because an expected 0 is a value, so the complaint is about the second. An
// empty expected text, as in the last case, counts as missing.
test.each([
  [undefined, '至少一条断言'],
  [Array(21).fill({ kind: 'url', expected: 'a' }), '最多 20 条'],
  [[{ kind: 'url', expected: 0 }, {}], '第 2 条断言 kind 无效：(空)'],
  [[{ kind: ' Visible ' }], '（visible）需要 ref 或 selector'],
  [[{ kind: 'text', ref: 'ref-1', selector: 'p', expected: 'a' }], 'ref 非法：ref-1'],
  [[{ kind: 'count', selector: 'p' }], '需要数字 expected'],
  [[{ kind: 'value', selector: 'p', expected: '' }], '（value）需要 expected'],
])('a bad list of assertions is refused whole: %#', (list, message) => {
  expect(() => normalizeAssertions(list)).toThrow(message)
})

describe('in a page', () => {
  let browser: Browser | undefined
  let page: Page
  afterAll(() => browser?.close())

  async function open(body: string) {
    skipWithoutBrowser()
    // One browser serves the whole group and starts with the first test that opens a page. Each
    // call still gets a page of its own, so no refs or globals carry over.
    browser ??= await chromium.launch({ executablePath: findBrowser() })
    page = await browser.newPage()
    page.setDefaultTimeout(WAIT_LIMIT_MS)
    // Without the body's default margin, the coordinates that tests expect can be worked out from
    // the styles alone.
    await page.setContent(`<!doctype html><style>body { margin: 0 }</style><body>${body}`)
  }
  const run = <Answer>(script: PageScript<Answer>) => page.evaluate<Answer>(script)
  const snapshot = (args = {}) => run(buildSnapshotScript(snapshotPlanOf(args)))
  const pointOf = (target: object) => run(buildClickCoordsScript(targetOf(target)))

  test('a snapshot lists what can be used, however deep, and says what it left out', async () => {
    await open(`<iframe srcdoc="<a href='#'>Framed</a>"></iframe>
      <iframe sandbox id="pay" name="checkout" src="data:,a/widget?x=1"></iframe>
      ${'<div>'.repeat(30)}<button>Deep</button>${'</div>'.repeat(30)}
      <input type="password" value="secret"><button hidden>Hidden</button>
      <p><template shadowrootmode="open"><button>Shadow</button></template></p>
      <div contenteditable aria-label="Message">Dear Ann</div><i contenteditable="false">Fixed</i>
      <details><summary>More</summary>Hidden</details><div class="md:menu" style="cursor: pointer">Menu</div>`)
    const seen = await snapshot()
    // Frames come after the main page, so 'Framed' is last although its iframe stands first. The
    // password field is listed without a name, while the hidden button and the part that cannot be
    // edited are missing.
    expect(seen.elements.map(({ name, framePath, occludedBy }) => [name, framePath, occludedBy])).toEqual([
      ['Deep', 'main', undefined],
      ['', 'main', undefined],
      ['Shadow', 'main', undefined],
      ['Message', 'main', undefined],
      ['More', 'main', undefined],
      ['Framed', '0', undefined],
    ])
    expect(JSON.stringify(seen)).not.toContain('secret')
    // A sandboxed frame has an origin of its own and cannot be read from outside. It is reported
    // with its place, 1 for the second iframe, and with selectors by which it can still be
    // addressed.
    expect(seen.blockedIframes).toMatchObject([
      { framePath: '1', selectors: ['#pay', 'iframe[name="checkout"]', 'iframe[src*="widget"]'] },
    ])
    expect(seen.note).toMatch(/mode=all.*存在 1 个跨域 iframe/)

    const menu = (await snapshot({ interactive: false })).elements.find(({ name }) => name === 'Menu')
    expect(menu).toMatchObject({ clickable: true })
    // The class 'md:menu' contains a colon, which has to be escaped in a selector. Using the
    // returned selector proves that it works.
    expect(await page.innerText(menu!.selector!)).toBe('Menu')

    const cut = await snapshot({ maxElements: '1' })
    expect(cut.coverage).toMatchObject({ included: 1, omitted: 5, omittedBy: 'maxElements' })
    // Six elements were marked by the snapshots before. The new one must remove those marks and
    // mark just the element it lists, or an old ref could lead to an element that this answer left
    // out.
    expect(await page.locator('[data-zolvar-ref]').count()).toBe(1)

    // One element more than the scan limit of 20,000, each with a single letter, so the text has
    // 20,001 characters and the answer must say that there is more to read.
    await page.setContent('<i>x</i>'.repeat(20_001))
    const long = await snapshot()
    expect(long.coverage).toMatchObject({ scanned: 20_000, scanLimitHit: true })
    expect(long.textRest).toMatch(/20001 .*browser_evaluate/)
    expect(cut.textRest).toBeUndefined()
  })

  test('the cents of a price do not join its figure', async () => {
    await open(
      `Since 1999: <p><b>Chair</b> <span>19<sup>99</sup></span> EUR, delivered today, 500<sup>2</sup> left</p>`,
    )
    // Put together as plain text the price would read 1999, like the year at the start of the
    // line. The raised digits keep 19⁹⁹ apart from it.
    expect((await snapshot()).textPreview).toBe('Since 1999:\n\nChair 19⁹⁹ EUR, delivered today, 500² left')

    const offer = (price: number) => `<a href="#">${price}<sup>50</sup></a>`
    await open(`${['Red', 'Blue'].map((name) => `<p>${name} 7<sup>90</sup> <button>Buy</button></p>`).join('')}${offer(8)}
      <iframe srcdoc='${offer(9)}'></iframe>`)
    const { elements, textPreview } = await snapshot()
    // The two Buy buttons read alike, so each tells its surroundings in `near`. The links are
    // clear by their own names and have none.
    expect(elements.map(({ name, near }) => near ?? name)).toEqual(['Red 7⁹⁰ Buy', 'Blue 7⁹⁰ Buy', '8⁵⁰', '9⁵⁰'])
    expect(textPreview).toMatch(/Blue 7⁹⁰ Buy\s+8⁵⁰\s+\[frame 0\]\n9⁵⁰/)
  })

  test('what is ticked can be told from what is not', async () => {
    await open(`<label>Insurance<input type="checkbox" style="display: none" checked></label>
      <input type="checkbox" name="news"><input type="radio" name="post" checked><input name="city" checked>
      <button role="switch" aria-checked="true">Gift</button><button aria-pressed="false">Bold</button>`)
    const { elements } = await snapshot()
    // The Insurance box is not displayed, as with styled checkboxes, yet it is listed under its
    // label with its state. The `checked` attribute on the text field city means nothing, so no
    // state is given there.
    expect(Object.fromEntries(elements.map(({ name, checked }) => [name, checked]))).toEqual({
      ...{ Insurance: true, news: false, post: true, city: undefined, Gift: true, Bold: false },
    })
  })

  test('of a form that phones get a copy of, only the shown one is listed', async () => {
    const form = '<input name="arrival"><input name="size" style="width: 0; height: 0; border: 0; padding: 0">'
    await open(`<div hidden>${form}<input type="file" name="bill"></div>${form}`)
    // The hidden copies of arrival and size are left out, but a hidden file field stays, since
    // pages often hide it behind a button of their own. The shown size field is kept even though
    // it measures nothing.
    expect((await snapshot()).elements.map(({ name }) => name)).toEqual(['bill', 'arrival', 'size'])
  })

  test('a day of a calendar is listed once', async () => {
    const [full, half] = ['<div><span>7</span></div>', '<b>8</b> <i>9</i>']
    await open(`<table style="cursor: pointer"><td>${full}<td>${half}</table>`)
    const { elements } = await snapshot({ mode: 'all' })
    // The pointer cursor is inherited by everything in the table. The cell with 7 stands for its
    // div and span, which say the same, while in the other cell b and i each say only a part of '8
    // 9' and are listed too.
    expect(elements.map(({ tag, name }) => `${tag} ${name}`).slice(-4)).toEqual(['td 7', 'td 8 9', 'b 8', 'i 9'])
  })

  test('of several that read alike each tells its item', async () => {
    const row = (name: string, control = '<button>Call</button>') => `<tr><td>${name}<td>${control}</tr>`
    await open(`<table><tr><th>Name<th>Do</tr>${row('Ann')}${row('Bob', 'away')}${row('Eve')}</table>
      ${[1, 2].map((id) => `<p><a href="#${id}">Chair ${id}</a> <i>7<sup>90</sup></i> <button>Buy</button></p>`).join('')}
      <div><b>Ann</b> <button>Reply</button><div><b>Bob</b> <button>Reply</button></div></div>`)
    // Elements without `near` drop out here. Bob's row in the table has no button and gives
    // nothing, and Ann's Reply is missing because the block around it holds Bob's as well.
    const items = (await snapshot()).elements.flatMap(({ near }) => near ?? [])
    expect(items).toEqual(['Ann Call', 'Eve Call', 'Chair 1 7⁹⁰ Buy', 'Chair 2 7⁹⁰ Buy', 'Bob Reply'])
  })

  /** As many pages do: the new texts and values go into the elements that are there. */
  const drawInto = (html: string) =>
    page.evaluate((html) => {
      // Past the last text `nextNode` gives null, which the filter removes. Taking the nodes into
      // an array first matters for the loop below, which removes paragraphs and would otherwise
      // disturb the walk.
      const textsIn = (root: Node) => {
        const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
        return Array.from({ length: 99 }, () => texts.nextNode()).filter((text) => text !== null)
      }
      const { body } = new DOMParser().parseFromString(html, 'text/html')
      const drawn = textsIn(body)
      // Texts are paired by position: the first old text takes the words of the first new one, and
      // an old text without a partner loses its paragraph. The elements stay the same objects, so
      // a ref still leads to one that now says something else.
      for (const [at, text] of textsIn(document.body).entries())
        if (drawn[at]) text.nodeValue = drawn[at].nodeValue
        else text.parentElement?.closest('p')?.remove()
      // What stands in an input is no text node, so values are carried over separately.
      const fields = [...body.querySelectorAll('input')]
      for (const [at, field] of document.querySelectorAll('input').entries()) field.value = fields[at]?.value ?? ''
    }, html)

  // Builds a page part from a short list: links('Lunch, Budget') gives two paragraphs with one
  // link each.
  const list = (part: (text: string) => string) => (texts: string) => texts.split(', ').map(part).join('')
  const links = list((text) => `<p><a href="#">${text}</a></p>`)
  const rows = list((text) => `<p>${text} <button>Delete</button></p>`)
  const icons = '<button><svg></svg></button>'

  test('a control that says something else is refused once, and the agent told both', async () => {
    const buttons = list((text) => `<button>${text}</button>`)
    const edited = list((text) => `<p>${icons}<input value="${text}">${icons}</p>`)
    // The sentence in front is 17 characters long and repeated 30 times, so the name that tells
    // the bills apart comes after 510 characters of equal text.
    const bills = list((text) => rows(`${'Read this first. '.repeat(30)}${text}`))
    const cases: [isOther: boolean, before: string, now: string][] = [
      [true, links('Lunch, Budget, Offer'), links('Budget, Offer, Visit')],
      [true, rows('Invoice 1, Invoice 2, Invoice 3'), rows('Invoice 2, Invoice 3, Invoice 4')],
      [true, rows('张伟 销售部, 李娜 技术部, 王芳 财务部'), rows('陈杰 销售部, 杨柳 客服部, 赵敏 采购部')],
      [true, `<table><tr><td>Ann<td>${icons}${icons}</table>`, `<table><tr><td>Bob<td>${icons}${icons}</table>`],
      [true, edited('Ann, Bob'), edited('Bob, Ann')],
      [true, bills('Ann, Bob'), bills('Bob, Cem')],
      [true, `<ul><li>Ann ${buttons('Call')}</ul>`, `<ul><li>Bob ${buttons('Call')}</ul>`],
      [true, buttons('free, mine, free'), buttons('mine, mine, free')],
      [true, buttons('12, 15, 7'), buttons('13, 16, 8')],
      [false, rows('Ann, Bob, Cem'), rows('Ann, Cem, Dan')],
      [false, `${buttons('Pay, Cancel')}<i>Total 5</i>`, `${buttons('Pay, Cancel')}<i>Total 9</i>`],
      [true, `<ul><li>Ann ${buttons('Delete, Undo')}</ul>`, `<ul><li>Ann ${buttons('Archive, Delete')}</ul>`],
      [false, rows('Ann, Bob'), rows('Ann: 2 new mails, Bob')],
      [false, `<table><tr><th>May<th>${buttons('»')}</table>`, `<table><tr><th>June<th>${buttons('»')}</table>`],
      [false, `<p>Team</p>${icons}<p>Ann: hello</p>`, '<p>Team</p><p>Bob: bye</p>'],
    ]
    await open('')
    for (const [isOther, before, now] of cases) {
      await page.setContent(before)
      // The ref is that of the first control. In the first case it is the link Lunch, which reads
      // Budget after the redraw and must be refused. In rows('Ann, Bob, Cem') the first row is
      // still Ann's, so changes further down do not matter.
      const ref = (await snapshot()).elements[0]?.ref
      await drawInto(now)
      expect((await pointOf({ ref })).ok, `${before} → ${now}`).toBe(!isOther)
      // The refusal is given once. The second use of the same ref goes through, because by then
      // the agent has been told what the control says now.
      expect((await pointOf({ ref })).ok, `${before} → ${now}, again`).toBe(true)
    }
  })

  test('once words are gone, those that stayed name the item', async () => {
    // Each word gets an element of its own, and the blanks between them are taken out. 'Team
    // hello' then has no space in its text, so words must be told apart by their elements.
    const glued = list((text) =>
      `<p>${text.replace(/\S+/g, '<i>$&</i>')}<button>Mute</button></p>`.replaceAll('> ', '>'),
    )
    const link = `<a href="#"><svg></svg></a>`
    const alone = (texts: string) => `<main>${list((text) => `<p>${text} ${icons}</p>`)(texts)}${link}</main>${link}`
    for (const [draw, first, ...later] of [
      [alone, 'Elm 3, Fir 2', 'Elm 4, Fir 2', 'Elm 5, Fir 2', 'Fir 5, Elm 2'],
      [rows, 'Elm 3.1, Fir 2.9', 'Elm 3.2, Fir 2.9', 'Elm 3.7, Fir 2.9', 'Fir 3.7, Elm 2.9'],
      [
        rows,
        '工资3分钟前, 备份5分钟前',
        '工资4分钟前, 备份6分钟前',
        '工资7分钟前, 备份8分钟前',
        '备份7分钟前, 工资8分钟前',
      ],
      [rows, 'Tea 1, Cake 2', 'Tea 3, Tea 1', 'Tea 3, Tea 1', 'Tea 4, Tea 3'],
      [glued, 'Team hello, Lunch bye', 'Team thanks, Lunch later', 'Team soon, Lunch keys', 'Lunch soon, Team keys'],
    ] as const) {
      await open(draw(first))
      const ref = (await snapshot()).elements[0]?.ref
      const isReached: boolean[] = []
      for (const texts of later) {
        await drawInto(draw(texts))
        isReached.push((await pointOf({ ref })).ok)
      }
      // Take 'Elm 3.1'. At 3.2 a word has changed and the ref is refused once. At 3.7 it is
      // reached, because Elm, the word that stayed, names the item and the number is known to
      // change. When Elm gives way to Fir it is refused again. In the Tea case the last step is
      // refused although the word is still there, because two rows now have it.
      expect(isReached, first).toEqual([false, true, false])
    }
  })

  test('what is sold out or taken can be told from what is to be had', async () => {
    await open(`<button>S</button><button disabled>M</button><button aria-disabled="true">L</button>
      <label>Pick up<input type="radio" disabled></label><select><option>9:00<option disabled>10:00</select>`)
    const { elements } = await snapshot()
    expect(elements.map(({ disabled }) => disabled)).toEqual([undefined, true, true, true, true, undefined])
    // A select stays usable when one of its options is not, so the state is told per option and
    // the select itself has none.
    expect(elements.at(-1)?.options?.map(({ disabled }) => disabled)).toEqual([undefined, true])
  })

  test('a button is called by what stands on it', async () => {
    await open(`<button name="plan" value="1">Basic</button><button name="plan" value="2">Pro</button>
      <button><img alt="Print"></button><b id="sms">Text messages</b><i role="button" aria-labelledby="sms"></i>`)
    const names = (await snapshot()).elements.map(({ name }) => name)
    // Both plan buttons share one `name` attribute, which would make them look the same. The text
    // on the button comes first, then an image's alternative text or the element that
    // aria-labelledby points to.
    expect(names).toEqual(['Basic', 'Pro', 'Print', 'Text messages'])
  })

  test('a full inbox leaves room for the opened mail', async () => {
    await open(`${'Subject '.repeat(1000)}<iframe srcdoc="The contract is K-7781"></iframe>`)
    // The page itself has 8000 characters. The pattern is tied to the end of the preview, so the
    // frame's text must be there in full however long the main page is.
    expect((await snapshot()).textPreview).toMatch(/\[frame 0\]\nThe contract is K-7781$/)
  })

  test('neither a field called "children", a frame called "body" nor an old library hides the page', async () => {
    await open(`<script>Array.prototype.entries = function () { return this.slice() }</script>
      <iframe name="body" srcdoc="<button>Framed</button>"></iframe><img name="title" alt="">
      <form><p>Guests</p><input name="children"><input name="matches"><button>Book</button></form>`)
    // Named fields and frames hide properties of the form and the document, such as form.children,
    // form.matches and document.body, and the replaced `entries` gives no pairs of index and
    // value. The snapshot must get past all of these and still list the four controls.
    expect(await snapshot()).toMatchObject({
      title: '',
      textPreview: expect.stringContaining('Guests'),
      elements: ['children', 'matches', 'Book', 'Framed'].map((name) => ({ name })),
    })
  })

  test('an element is found where a user would click it, or not at all', async () => {
    await open(`<style>html { scroll-behavior: smooth }</style>
      <iframe style="position: absolute; left: 100px; top: 50px; border: 5px solid; transform: scale(2); transform-origin: 0 0"
        srcdoc="<button style='position: absolute; left: 10px; top: 10px; width: 20px; height: 20px'></button>"></iframe>
      <input id="gone"><input id="away" style="display: none"><select id="pick"><option>One</select>
      <p style="position: relative"><input id="star" type="radio" style="position: absolute; inset: 0; width: 99px; height: 20px">
        <label for="star">Star</label></p>
      <p style="position: absolute; top: 3000px"><a id="far" href="#">Far</a><b id="veil" style="position: absolute; inset: 0"></b></p>
      <form style="position: absolute; top: 2000px; padding: 30px"><p><input id="city" role="combobox"></p>
        <b id="cookies" style="position: absolute; inset: 0">Cookies</b></form>
      <div style="position: relative"><i><input id="town" readonly></i>
        <b id="loading" style="position: absolute; inset: 0"></b></div>`)
    const { elements } = await snapshot()
    const framed = await pointOf({ ref: elements.at(-1)?.ref })
    // The button's centre is at 20, 20 in the frame and the border adds 5. Scaled by 2 that makes
    // 50, and with the frame's own place it gives 100 + 50 = 150 across and 50 + 50 = 100 down.
    expect(framed).toMatchObject({ x: 150, y: 100, framePath: '0' })
    expect(framed).not.toHaveProperty('occludedBy')
    // The link lies 3000 pixels down on a page that scrolls smoothly, so the point has to be
    // measured after the scrolling has taken effect. The call still succeeds and names what lies
    // on top.
    expect(await pointOf({ selector: '#far' })).toMatchObject({ ok: true, occludedBy: { selector: '#veil' } })
    // The radio button stretches over its own label. A click there reaches the control that was
    // meant, so this is reported as `ownLabel` and not as being covered.
    expect(await pointOf({ selector: 'label' })).toMatchObject({ ok: true, ownLabel: true })
    expect(await pointOf({ selector: '#city' })).toMatchObject({ ok: true, occludedBy: { selector: '#cookies' } })
    expect(await pointOf({ selector: '#town' })).toMatchObject({ ok: true, occludedBy: { selector: '#loading' } })
    // The browser makes an element with an id available as a global. This one is the first in the
    // snapshot, so its ref now points to nothing.
    await page.evaluate('gone.remove()')
    for (const [target, errorCode] of [
      [{ ref: elements[0]?.ref }, 'TARGET_NOT_FOUND'],
      [{ selector: '#away' }, 'TARGET_INVISIBLE'],
      [{ selector: '<<' }, 'TARGET_NOT_FOUND'],
      [{ selector: 'button', frame: 'nowhere' }, 'FRAME_NOT_FOUND'],
      [{}, 'TARGET_REQUIRED'],
    ] as const)
      expect(await pointOf(target)).toMatchObject({ ok: false, errorCode })

    expect(await run(buildTypePrepareScript(targetOf({ selector: '#pick' }), 'x', true))).toMatchObject({ ok: false })
    // The refusal must come before anything is changed, so the select keeps its choice.
    expect(await page.inputValue('#pick')).toBe('One')
  })

  test('assertions compare the whole text, and show no password', async () => {
    await open(`<p>${'a'.repeat(400)} end</p><input type="password" value="secret">`)
    const assertions = normalizeAssertions([
      { kind: 'text', selector: 'p', expected: 'end' },
      { kind: 'value', selector: 'input', expected: 'other', match: 'EQUALS' },
      { kind: 'visible', selector: 'b' },
      { kind: 'hidden', ref: 'ref-0@s0' },
      { kind: 'count', selector: '<<', expected: '0', op: 'LTE' },
    ])
    const { results } = await run(buildExpectScript(assertions, MAIN_FRAME))
    // The word 'end' lies behind 400 letters and is found, though the reported text is cut at 300.
    // The password's value comes back empty. An element that does not exist satisfies 'hidden' but
    // not 'visible', and a selector that cannot be parsed counts as 0 matches.
    expect(results.map(({ pass, actual }) => [pass, actual])).toEqual([
      [true, `${'a'.repeat(300)}…`],
      [false, ''],
      [false, 'not found'],
      [true, 'hidden'],
      [true, '0'],
    ])
  })

  test('a script’s value comes back with every loss marked', async () => {
    await open('<h1 onclick="1" lang="en">Title</h1>')
    const evaluate = (script: string, maxChars?: number) => run(buildEvaluateScript({ script, maxChars }))
    const marked = (type: string, fields = {}) => ({ __zolvarType: type, ...fields })
    // Limits leave a mark where something was dropped: 150 items become 100 and a note of 50
    // omitted, 60 keys become 50 and a count of 10. At the depth limit an object is replaced, but
    // the number beside it is kept. The same object twice in a list is no circle, so only its link
    // to itself is marked.
    for (const [script, value] of [
      ['// nothing', marked('undefined')],
      ['return [10n, NaN, new Date()]', ['10', null, marked('Date')]],
      [
        'return document.querySelector("h1")',
        expect.objectContaining(marked('dom', { text: 'Title', attrs: { lang: 'en' } })),
      ],
      ['const a = {}; a.self = a; return [a, a]', Array(2).fill({ self: marked('circular') })],
      [
        'return Array(150).fill(0)',
        [...Array(100).fill(0), marked('truncated', { reason: 'array-length', omitted: 50 })],
      ],
      ['return { ...Array(60).fill(0) }', expect.objectContaining({ 49: 0, __zolvarTruncatedKeys: 10 })],
      ['return [[[[[[[{}, 1]]]]]]]', [[[[[[[marked('truncated', { reason: 'max-depth', ctor: 'Object' }), 1]]]]]]]],
      ['return new Map([[1, 2]])', marked('map', { size: 1, truncated: false, entries: [[1, 2]] })],
      ['return { get bad() { throw new Error("no") } }', marked('unserializable', { error: 'no' })],
    ] as const)
      expect(JSON.parse(Object(await evaluate(script)).json), script).toEqual(value)
    // A limit of 10 is raised to 1000 characters, the opening quote and 999 letters. The cut goes
    // through the JSON text, so a truncated answer can no longer be parsed.
    expect(await evaluate('return "x".repeat(2000)', 10)).toMatchObject({
      json: `"${'x'.repeat(999)}`,
      truncated: true,
    })
    // The line is counted within the caller's own script, where the throw stands on the second.
    expect(await evaluate('await 1\nthrow new RangeError("far")')).toMatchObject({
      error: 'far',
      name: 'RangeError',
      line: 2,
    })
  })
})
