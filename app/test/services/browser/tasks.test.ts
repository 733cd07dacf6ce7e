// One table of tasks, which both engines must carry out with the same results.
import { readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { FORM_PENDING } from '../../../src/services/browser/engine.ts'
import { pngSize } from '../../../src/services/browser/png.ts'
import { until } from '../../fixtures/waiting.ts'
import { type Desk, ENGINES, rowsOf, startBrowserDesk, type Visitor } from './browser-steps.ts'

/**
 * Results are untyped, hence the String call. Measuring the decoded picture checks the real image
 * rather than the size that the result reports.
 */
const sizeOf = (base64: unknown) => pngSize(Buffer.from(String(base64), 'base64'))

/**
 * The tasks run in this order on one desk per engine, so pages, viewport and the server's counters
 * carry over from one to the next. A task that sets routes or emulation undoes it at its end, and
 * 'visual diff' relies on the 500 by 400 viewport that 'pictures' leaves behind.
 */
const TASKS: Record<string, (browser: Visitor, desk: Desk) => Promise<void>> = {
  async history({ open, call, attempt }) {
    await open('/')
    // This works because the task is the first in the table: the page just opened has nothing
    // behind it.
    expect(await attempt('back')).toMatchObject({ errorCode: 'HISTORY_EMPTY' })
    await open('/form')
    // The fragment adds a history entry without a new page. The first step back must therefore
    // land on the bare '/form', and the second on the start page.
    await open('/form#end')
    expect(await call('back')).toMatchObject({ url: expect.stringMatching(/form$/) })
    expect(await call('back')).toMatchObject({ title: 'Home' })
    expect(await call('forward')).toMatchObject({ title: 'Form' })
    expect(await call('reload')).toMatchObject({ title: 'Form', action: 'reload' })
  },

  async forms({ open, call, refs, text, read, attempt }) {
    await open('/form')
    // The refs are keyed by the name that a snapshot gives each element, so the field called
    // 'secret' in the form is found here as Password.
    const { user, Password, bio, size, agree, day } = await refs()
    // Typing adds to what the field holds while filling replaces it: 'an' and 'na 你好' make 'anna
    // 你好'.
    await call('type', { ref: user, text: 'na 你好' })
    await call('fill', { ref: Password, text: 'hunter2' })
    await call('fill', { ref: bio, text: 'new' })
    await call('type', { ref: day, text: '2026-03-04' }) // which the field before must not get
    expect(await attempt('fill', { ref: agree, text: 'yes', timeoutMs: 500 })).toMatchObject({ ok: false })
    await call('select_option', { ref: size, label: 'Large' })
    expect(await call('click', { ref: agree })).toMatchObject({ name: 'agree' }) // for whoever reads of the ref later
    await call('type', { selector: '#rich', text: 'er' })
    await call('fill', { selector: '#editor', text: 'drawn' })
    // The second editor is driven by an EditContext, so its text is read from there and not from
    // the element's content.
    expect(await read('[rich.textContent, editor.editContext.text]')).toEqual(['richer', 'drawn'])
    expect(await attempt('select_option', { ref: size, value: 'xl', timeoutMs: 500 })).toMatchObject({
      error: '未找到匹配的 option（请传 value 或 label）',
    })
    // The password was filled in just before. It may not show up in the page's elements, the
    // accessibility tree or the timeline, even when input is asked for.
    const seen = [await call('snapshot'), await call('a11y_snapshot'), await call('timeline', { includeInput: true })]
    expect(JSON.stringify(seen)).not.toContain('hunter2')

    const fill = (name: string, text: string) => call('fill', { selector: `[name=${name}]`, text })
    // The three fills are started together. If they were not kept apart, keys meant for one field
    // could land in whichever has the focus.
    await Promise.all([fill('user', 'anna 你好'), fill('secret', 'hunter2'), fill('bio', 'new')]) // each in its own field
    await call('click', { selector: '[name=user]' })
    // Enter in a text field submits the form, so no button is needed.
    await call('press_key', { key: 'Enter' })
    await call('wait_for', { url: '/echo' })
    // The address can change before the body has come, so the text is awaited too before it is
    // compared.
    await call('wait_for', { text: 'agree' })
    expect(await text()).toBe(
      '{"user":"anna 你好","secret":"hunter2","bio":"new","size":"l","agree":"on","day":"2026-03-04"}',
    )
  },

  async 'fields as a user can fill them'({ open, call, attempt, read }) {
    await open('/checkout')
    // The page puts a space into the number as it is typed. That is no failure, but the result
    // must say that the field differs and what it now holds.
    const formatted = { matched: false, value: '4242 4242' }
    expect(await call('type', { selector: '[name=card]', text: '42424242' })).toMatchObject(formatted)
    // The field takes five characters, so the sixth is dropped and the answer reports '12345'.
    expect(await call('fill', { selector: '[name=zip]', text: '123456' })).toMatchObject({ value: '12345' })
    // These are fields that a user could not write in. At the end price is still sent as 9, and
    // code and phone are not sent at all. The name given to expect tells which one failed.
    for (const name of ['price', 'code', 'gift', 'phone'])
      expect(await attempt('fill', { selector: `[name=${name}]`, text: 'new' }), name).toMatchObject({ ok: false })
    expect(await attempt('type', { selector: '#buy', text: 'new' })).toMatchObject({ ok: false })
    expect(await attempt('select_option', { selector: 'select', value: 'air', timeoutMs: 500 })).toMatchObject({
      ok: false,
    })
    // The field already holds 1, so typing 2 gives 12, and that counts as a match.
    expect(await call('type', { selector: '[name=count]', text: '2' })).toMatchObject({ matched: true, value: '12' })
    await call('click', { selector: '[name=gift]' }) // below the switch that its label draws
    await call('click', { selector: '[name=news]' })
    await call('click', { selector: '#terms' }) // in its middle lies a link
    await call('click', { selector: '#paper' }) // parked outside, beside its label
    await call('click', { selector: '#digits' }) // which stand for a field that is not seen
    await call('type', { selector: '[name=pin]', text: '42' })
    // The draft has bold text and a link, which must survive the typing. Line breaks of either
    // kind have to become lines of the mail.
    await call('type', { selector: '#mail', text: '\r\nthe plan\r\nBob' })
    expect(await read('mail.innerHTML')).toMatch(/<b>Ann<\/b>.*<a href="\/">agreed<\/a>.*the plan<.*Bob</)
    // A line break in the text must stay one. Were it pressed as a plain Enter, the chat would
    // send 'one', and the page's log would not be empty.
    await call('type', { selector: '#chat', text: 'one\ntwo' })
    expect(await read('[chat.value, said.textContent]')).toEqual(['one\ntwo', ''])
    // This finds the first element whose first option belongs to a group. Elements without options
    // give nothing to look into, hence the optional steps.
    const slots = rowsOf((await call('snapshot')).elements).find(({ options }) => rowsOf(options)?.[0]?.group)
    expect(slots?.options).toMatchObject([{ group: 'Monday' }, { value: '2', label: '9:00', group: 'Tuesday' }])
    // The label alone does not settle which day is meant, so the call is refused and points to the
    // value. Value 2 then picks the slot under Tuesday.
    expect(await attempt('select_option', { selector: '#slot', label: '9:00' })).toMatchObject({
      error: expect.stringContaining('value'),
    })
    await call('select_option', { selector: '#slot', value: '2' })
    expect(await read('slot.value')).toBe('2')
    await call('select_option', { selector: '#extras', label: 'Bag' })
    // In a list with several choices, selecting adds to what is chosen. The result follows the
    // order of the page, so Seat comes before Bag though it was chosen later.
    expect(await call('select_option', { selector: '#extras', value: 'Seat' })).toMatchObject({
      chosen: ['Seat', 'Bag'],
    })
    await call('click', { selector: '#extras option' }) // takes the others back
    expect(await read('extras.selectedOptions.length')).toBe(1)
    await call('click', { selector: '#city' }) // over which lies what is chosen
    expect(await read('said.textContent')).toBe('open;')
    await call('click', { selector: '#buy' })
    await call('wait_for', { kind: 'url', value: '/echo' })
    // What the server was sent is the final proof. It shows the formatted card, the cut zip and
    // the untouched price together with the boxes that were ticked.
    expect(await read('Object.fromEntries(new URL(location).searchParams)')).toEqual({
      card: '4242 4242',
      zip: '12345',
      count: '12',
      price: '9',
      ship: 'post',
      gift: 'on',
      news: 'on',
      terms: 'on',
      paper: 'on',
      pin: '42',
    })
  },

  async pointer({ open, call, attempt, said, read }) {
    await open('/pointer')
    // The page logs one word for each thing that happens to it, and the steps below are compared
    // with that log in one go. An action that is refused must leave no word.
    await call('click', { selector: '#pad', clickCount: 2 })
    await call('click', { selector: '#pad', button: 'right' })
    await call('hover', { selector: '#tip' })
    await call('drag', { selector: '#knob', dx: 25 })
    await call('click', { selector: '#wrapped' }) // between its two lines lies other text
    for (const selector of ['#off', '#folded', '#drawn'])
      expect(await attempt('click', { selector, timeoutMs: 500 })).toMatchObject({ ok: false })
    // The button opens up after 700 milliseconds, later than the 500 that the failed attempt was
    // given. The next click must wait for it rather than give up at once.
    await call('evaluate', { script: 'setTimeout(() => { off.disabled = false }, 700)' })
    await call('click', { selector: '#off' }) // waits for it
    expect(await attempt('click', { selector: '#under', timeoutMs: 4000 })).toMatchObject({
      errorCode: 'TARGET_OCCLUDED',
    })
    // With force the cover is no longer a reason to refuse, but the mouse still hits what lies on
    // top. That is why the log ends with 'veil'.
    await call('click', { selector: '#under', force: true })
    expect(await said()).toBe('double;right;hover;moved 25;link;on;veil;')

    await call('scroll', { selector: '#list', amount: 120 })
    // Earlier actions may have scrolled the page, so it is put back to the top before the default
    // step of 400 is measured.
    await call('evaluate', { script: 'scrollTo(0, 0)' })
    await call('scroll')
    expect(await read('[list.scrollTop, scrollY]')).toEqual([120, 400])
    await call('click', { selector: '#far' })
    expect(await said()).toContain('far')
  },

  async 'same-origin frames'({ open, call, attempt, said }) {
    await open('/frames')
    // A frame's path is its position among the frames, and 'main' is the page itself. The two
    // frames differ in origin, which decides what a script of the page could reach.
    const { frames } = await call('frames')
    expect(frames).toMatchObject([
      { path: 'main' },
      { path: '0', name: 'own', sameOrigin: true },
      { path: '1', name: 'shop', sameOrigin: false },
    ])
    const seen = await call('snapshot')
    expect(seen.textPreview).toMatch(/\[frame 0\]\nGo/) // as the text of a mail
    // Elements inside a frame carry its path, so the snapshot of the whole page can be sorted by
    // frame.
    const inside = rowsOf(seen.elements).filter(({ framePath }) => framePath === '0')
    expect(inside.map(({ tag }) => tag)).toEqual(['input', 'button'])
    // A ref already knows its frame, whereas the selector on the next line has to be given one.
    await call('type', { ref: inside[0]?.ref, text: 'it' })
    await call('click', { selector: '#go', frame: 'own' })
    expect(await said('0')).toBe('got it;')
    await call('wait_for', { kind: 'text', value: 'got it', frame: 'own' })
    // The path '0.1' means the second frame inside the first. There is none, and the error must
    // say so instead of falling back to another frame.
    expect(await attempt('snapshot', { frame: '0.1' })).toMatchObject({ errorCode: 'FRAME_NOT_FOUND' })
  },

  /** The view reads them, and hands an action in them to the other engine. */
  async 'foreign frames'({ open, call, attempt, refs, read }) {
    await open('/frames')
    // Across this task the same frame is addressed by part of its address, by its name and by its
    // path.
    expect(await read('document.title', 'url:/foreign')).toBe('Foreign')
    expect(Object.keys(await refs({ frame: 'shop' }))).toEqual(['Pay'])
    await call('snapshot')
    // Unlike a page with something filled in, this one has nothing to lose, so the change of
    // engine needs no refusal. The note tells that the payment is still under way.
    expect(await attempt('click', { selector: '#pay', timeoutMs: 60_000 })).toMatchObject({
      ok: true,
      engine: 'playwright',
      framePath: '1',
      note: expect.stringContaining(FORM_PENDING.error),
    })
    // The click took place in this engine's page, so its result has to be awaited there too.
    await call('wait_for', { kind: 'text', value: 'paid', frame: '1', engine: 'playwright' })
  },

  async 'shadow roots'({ open, call, refs, said }) {
    await open('/shadow')
    // Refs reach into shadow roots, nested ones too, and so do the text and the clicks below.
    const { Inside, Deep } = await refs()
    await call('type', { ref: Inside, text: 'hidden' })
    await call('click', { ref: Deep })
    expect(await said()).toBe('hidden;')
    expect((await call('snapshot')).textPreview).toContain('Deep')
  },

  async 'stale refs'({ open, attempt, refs, call }) {
    await open('/')
    // The second snapshot replaces the refs of the first, though the page has not changed. The
    // older ref must then fail as expired and not hit some element by chance.
    const first = await refs()
    const second = await refs()
    // Trying the same ref again cannot help, so the result forbids a retry and names the tool that
    // gives new refs.
    const stale = { ok: false, retryable: false, suggestedFix: expect.stringContaining('browser_snapshot') }
    const click = (ref?: string) => attempt('click', { ref })
    expect(await click('ref-0')).toMatchObject({ ...stale, errorCode: 'REF_MALFORMED' })
    expect(await click(first.Form)).toMatchObject({ ...stale, errorCode: 'REF_EXPIRED', navigatedSinceSnapshot: false })
    await call('click', { ref: second.Form })
    // The new page must be there before the old ref is tried, or the answer might still be about
    // the page that was left.
    await call('wait_for', { selector: 'form' })
    // After a navigation there is no snapshot of the new page at all, which gets a code of its
    // own.
    expect(await click(second.Form)).toMatchObject({
      ...stale,
      errorCode: 'REF_NO_SNAPSHOT',
      navigatedSinceSnapshot: true,
    })
  },

  async 'a list that is drawn anew in the same rows'({ open, call, attempt, read }) {
    await open('/')
    // Five row elements stay in place and the names move through them; a row without a mail is
    // hidden. Deleting Bob leaves Ann, Cem, Dan, so the element that was Cem's now shows Dan. The
    // draw function sits on window so that later scripts can call it.
    await call('evaluate', {
      script: `
        const mails = ['Ann', 'Bob', 'Cem', 'Dan']
        document.body.innerHTML = '<p><b></b> <button>Delete</button></p>'.repeat(5)
        const rows = [...document.querySelectorAll('p')]
        window.draw = (...arrived) => {
          mails.unshift(...arrived)
          rows.forEach((row, i) => { row.hidden = !mails[i]; row.firstChild.textContent = mails[i] })
        }
        rows.forEach((row, i) => { row.lastChild.onclick = () => { mails.splice(i, 1); draw() } })
        draw()`,
    })
    const buttons = async () => rowsOf((await call('snapshot')).elements).map(({ ref }) => ref)
    const moved = { ok: false, errorCode: 'REF_EXPIRED', error: expect.stringContaining('Cem') }
    const [ann, bob, cem] = await buttons()
    await call('click', { ref: bob })
    // A click here would delete Dan. The element still exists, so the ref can be refused only by
    // comparing the row's words with those of the snapshot.
    expect(await attempt('click', { ref: cem })).toMatchObject(moved)
    await call('click', { ref: ann }) // whose row is still its own
    const [first] = await buttons()
    // With Ann gone the rows read Cem, Dan. Eve comes in at the top, and the ref taken for Cem now
    // points to her row.
    await call('evaluate', { script: `draw('Eve')` })
    expect(await attempt('click', { ref: first })).toMatchObject(moved)
    // Eve, Cem and Dan are all left, which shows that neither refused click was made.
    expect(await read('document.body.innerText')).toMatch(/^Eve\W+Delete\W+Cem\W+Delete\W+Dan\W+Delete\W*$/)

    // The list is drawn anew while something lies over it.
    await call('evaluate', {
      script: `
        document.body.innerHTML = '<p>Room 1 <button>Book</button></p><p>Room 2 <button>Book</button></p><b></b>'
        const [first, second, veil] = document.body.children
        for (const row of [first, second]) row.lastChild.onclick = () => { document.title = row.firstChild.nodeValue }
        veil.style = 'position: fixed; inset: 0'
        setTimeout(() => { first.firstChild.nodeValue = 'Room 2 '; second.firstChild.nodeValue = 'Room 1 '; veil.remove() }, 700)`,
    })
    // The veil keeps the click waiting while the two rooms swap names beneath it. The row has to
    // be compared again after the wait, just before the click, or the wrong room would be booked.
    const [room] = await buttons()
    expect(await attempt('click', { ref: room })).toMatchObject({
      errorCode: 'REF_EXPIRED',
      retryable: false,
      error: expect.stringMatching(/「Room 1 Book」.*「Room 2 Book」/),
      suggestedFix: expect.stringContaining('重复未执行的调用'),
    })
    // The refusal said what the row is now, so repeating the same ref is a choice made with that
    // knowledge. It books Room 2, the name that the first row has taken on.
    await call('click', { ref: room })
    expect(await read('document.title')).toBe('Room 2')

    // What the agent writes makes no other row of it, and a refusal tells of all that can be clicked there.
    const row = (count: number) =>
      `<p><input value="${count}"><button>Save</button><button>Drop</button><b>in stock</b></p>`
    // Turning the markup into a JSON string makes it a valid literal within the script, quotes
    // included.
    await call('evaluate', { script: `document.body.innerHTML = ${JSON.stringify(row(1) + row(2))}` })
    const [count, save, drop] = await buttons()
    // The agent's own 7 changes the field but not what the row stands for, so the save button's
    // ref stays good.
    await call('fill', { ref: count, text: '7' })
    await call('click', { ref: save })
    await call('evaluate', { script: `document.querySelector('b').textContent = 'sold out'` })
    expect(await attempt('click', { ref: save })).toMatchObject({ errorCode: 'REF_EXPIRED' })
    // The refusal for Save described the row as a whole. Drop was never refused itself, but its
    // ref must work again as well.
    for (const ref of [save, drop]) await call('click', { ref })
  },

  async 'rows whose words never rest'({ open, call, attempt, read }) {
    await open('/')
    // Row i shows the order number less i and the seconds plus 9 times i, so the second row starts
    // as 'Order 1040, 14 s ago'. A hover also clears the button's title, and this change, caused
    // by the mouse itself, must not make the ref stale.
    await call('evaluate', {
      script: `
        document.body.innerHTML = '<p title=""><b></b> <button>Accept</button></p>'.repeat(3)
        window.draw = (newest, seconds) => document.querySelectorAll('p').forEach((row, i) => {
          row.firstChild.textContent = 'Order ' + (newest - i) + ', ' + (seconds + 9 * i) + ' s ago'
          row.lastChild.onclick = () => { document.title = row.firstChild.textContent }
          row.lastChild.onmouseover = () => { row.lastChild.title = '' }
          row.lastChild.title = 'Accept the order'
        })
        draw(1041, 5)`,
    })
    const draw = (newest: number, seconds: number) => call('evaluate', { script: `draw(${newest}, ${seconds})` })
    const buttons = async () => rowsOf((await call('snapshot')).elements).map(({ ref }) => ref)
    const [, second] = await buttons()
    await draw(1041, 7)
    // The first time that the seconds move, from 14 to 16, the click is still refused and both
    // texts are shown.
    expect(await attempt('click', { ref: second })).toMatchObject({ error: expect.stringMatching(/14 s.*「.*16 s/) })
    await draw(1042, 9)
    // Now the row belongs to order 1041 instead of 1040. That is another order, however the
    // seconds may run.
    expect(await attempt('click', { ref: second })).toMatchObject({ error: expect.stringMatching(/1040.*「.*1041/) })
    const [, , third] = await buttons()
    // The third row stays order 1040 while its age goes from 27 to 29 and 31 seconds. Such a
    // change has been told of before, so it must not block the click again.
    for (const seconds of [11, 13]) {
      await draw(1042, seconds)
      await call('click', { ref: third }) // as it was known before
      expect(await read('document.title')).toBe(`Order 1040, ${seconds + 18} s ago`)
    }
  },

  async 'a list that grows as the mouse comes, and takes long to draw'({ open, call, read }) {
    await open('/frames')
    // The frame has to come first, because the second round rewrites the main page's body and with
    // it removes the frame.
    for (const frame of ['0', 'main']) {
      // A new row pushes the others down as the mouse arrives, and the next drawing then blocks
      // the page for half a second. A click at the place measured before would hit the row above.
      await call('evaluate', {
        frame,
        script: `
          const row = (name) => '<p><button name=' + name + ' onclick="document.title = this.name">' + name + '</button></p>'
          document.body.innerHTML = ['Ann', 'Bob', 'Eve'].map(row).join('') + '<p><input></p>'
          window.grow = () => {
            document.body.insertAdjacentHTML('afterbegin', row('New'))
            requestAnimationFrame(() => { for (const end = Date.now() + 500; Date.now() < end; ); })
          }`,
      })
      // The listener runs once, so each action meets exactly one shift. It is set up again before
      // the typing, which also has to find its field.
      const growOnce = () =>
        call('evaluate', { frame, script: `addEventListener('pointermove', grow, { once: true })` })
      await growOnce()
      await call('click', { selector: '[name=Eve]', frame })
      await growOnce()
      await call('type', { selector: 'input', text: 'Hi', frame })
      expect(await read('[document.title, document.querySelector("input").value]', frame), frame).toEqual(['Eve', 'Hi'])
    }
  },

  async 'a side menu that is folded away'({ open, call, attempt, read }) {
    await open('/')
    // The menu lies fully outside and slides in over 0.3 seconds. The link shows 10 of its 100
    // pixels, and the frame begins 150 pixels left of the window, so its button is cut off as
    // well.
    await call('evaluate', {
      script: `
        document.body.innerHTML = '<style>nav { position: fixed; left: -200px; width: 200px; transition: left 0.3s } .open { left: 0 }</style>' +
          '<button onclick="menu.className = \\'open\\'">Menu</button><nav id="menu"><a href="#room">Room</a></nav>' +
          '<a id="edge" href="#edge" style="position: fixed; top: 50%; left: -90px; width: 100px">Edge</a>' +
          '<iframe srcdoc="<button onclick=top.document.title+=1 style=width:280px>Half</button>" style="position: fixed; top: 60%; left: -150px"></iframe>'
        document.onclick = ({ target }) => { document.title += target.localName + ',' }
        document.title = ''`,
    })
    // No scrolling can bring the folded menu into view, so the click has to fail instead of
    // landing elsewhere.
    expect(await attempt('click', { selector: 'nav a', timeoutMs: 500 })).toMatchObject({ ok: false })
    // The order matters: the button opens the menu, and the link in it can be clicked only after
    // that, while the menu may still be sliding.
    for (const selector of ['#edge', 'button', 'nav a']) await call('click', { selector })
    await call('click', { selector: 'button', frame: '0' })
    // The title adds up the targets: the edge link, the button, the menu's link, and then the 1
    // that the frame's button appends.
    expect(await read('[document.title, location.hash]')).toEqual(['a,button,a,1', '#room'])
  },

  async 'a page that strips what its server did not send'({ open, call, read }) {
    await open('/')
    // After each action the page takes the ref attribute off its elements, as frameworks do that
    // restore their own markup. A ref must still find its element without it.
    await call('evaluate', {
      script: `
        document.body.innerHTML = '<button>Add</button><input aria-label="Name"><b>0</b>'
        const [button, field, count] = document.body.children
        const strip = () => [button, field].forEach((each) => each.removeAttribute('data-zolvar-ref'))
        button.onclick = () => { count.textContent++; strip() }
        field.oninput = strip`,
    })
    const [button, field] = rowsOf((await call('snapshot')).elements).map(({ ref }) => ref)
    const timeoutMs = 3000
    // The same ref is used twice because the attribute is gone only after the first click. The
    // count of 2 shows that both went through and neither was made double.
    for (const ref of [button, button]) await call('click', { ref, timeoutMs })
    for (const text of ['Ann', 'Bob']) await call('fill', { ref: field, text, timeoutMs })
    expect(await read('[document.body.lastChild.textContent, document.querySelector("input").value]')).toEqual([
      '2',
      'Bob',
    ])
  },

  async 'a reload sends no form again'({ open, call, attempt, text }) {
    await open('/order')
    // The server's count outlives this task, so the test compares with the number found at the
    // start.
    const before = Number.parseInt(String(await text()), 10)
    await open('/form')
    await call('evaluate', {
      script: `Object.assign(document.forms[0], { method: 'post', action: '/order' }).submit()`,
    })
    await call('wait_for', { kind: 'text', value: `${before + 1} orders` })
    // The page shown is the answer to a POST, and reloading it would send the order again. The
    // call is refused, and the count stays where it was.
    expect(await attempt('reload')).toMatchObject({ ok: false, errorCode: 'FORM_RESUBMISSION' })
    expect(await text()).toBe(`${before + 1} orders`)
    await open('/form')
    // Going back to that page carries the same risk as a reload, so it too must show the old
    // answer without a new order.
    await call('back')
    expect(await text()).toBe(`${before + 1} orders`)
    await open('/order')
    expect(await text()).toBe(`${before + 1} orders`)
    // Now the page came from a plain request, so reloading it is allowed.
    await call('reload')
  },

  async 'a page that has only begun to come'({ open, call, refs }) {
    for (const path of ['/slow', '/application']) {
      await open('/')
      // The link gets a new target, so that the page is left by a real click and not by a call
      // that waits for loading.
      await call('evaluate', { script: `next.href = '${path}'` })
      await call('click', { selector: '#next' })
      await call('wait_for', { kind: 'url', value: path })
      // The address changes before the page has its content. Reading it must wait for that, or the
      // list of refs would come back empty.
      expect(Object.keys(await refs()), path).toEqual(['Pay'])
    }
  },

  async 'an address that is opened again shows what is there now'({ open, said, text }, { site }) {
    // The page logs a higher number at the second opening, so the address must really be loaded
    // again and not be shown from what was kept.
    for (const seen of ['1;', '2;']) {
      await open('/edited')
      await until(said).toBe(seen)
    }
    await open('/order#latest')
    const before = Number(/\d+/.exec(String(await text())))
    await fetch(`${site.origin}/order`, { method: 'POST' })
    // Opening the address that is already shown, fragment included, would by itself be a mere jump
    // within the page. The order sent from outside the browser becomes visible only if the page is
    // fetched anew.
    await open('/order#latest')
    expect(await text()).toBe(`${before + 1} orders`)
  },

  async 'a form that the browser does not send'({ open, call }) {
    await open('/form')
    // A required field left empty makes the browser stop the submission. It does so without a new
    // page or an error, so the agent learns of it only through a note.
    await call('evaluate', { script: `document.forms[0].bio.required = true; document.forms[0].bio.value = ''` })
    const refused = { note: expect.stringMatching(/没有提交：「bio: /) }
    expect(await call('click', { selector: 'button' })).toMatchObject(refused)
    await call('click', { selector: '[name=user]' })
    const answers = [await call('press_key', { key: 'Enter' })] // which may come before the page's own word
    // The note may come with the key press or with a later snapshot, so all answers are kept and
    // searched together. The push returns the new length, which is never zero, and so lets the
    // expression go on.
    await until(async () => answers.push(await call('snapshot')) && answers.map(({ note }) => note).join()).toMatch(
      /没有提交：「bio: /,
    )
  },

  async 'suggestions that come at a key'({ open, call, said }) {
    await open('/form')
    // The page listens to nothing but released keys, as many suggestion lists do. Setting the
    // value alone would leave its log empty.
    await call('evaluate', { script: `document.forms[0].user.onkeyup = ({ target }) => say(target.value)` })
    await call('fill', { selector: '[name=user]', text: 'Köln' })
    await until(said).toMatch(/Köln;$/)
    await call('type', { selector: '[name=user]', text: ' Hbf' })
    // Several keys may each have logged a value, so just the end of the log is checked: the full
    // text must be the last that the page heard.
    await until(said).toMatch(/Köln Hbf;$/)
  },

  async 'a field that the page changes once it is left'({ open, call }) {
    await open('/form')
    // The change comes 50 milliseconds after the field loses the focus, too late for the result of
    // the fill itself.
    const choose = `user.addEventListener('blur', () => setTimeout(() => (user.value = 'Frankfurt (Oder)'), 50))`
    await call('evaluate', { script: `const { user } = document.forms[0]; ${choose}` })
    // The field still has the focus at this point, so it truly holds what was written. It is the
    // next fill that leaves it and sets off the change.
    expect(await call('fill', { selector: '[name=user]', text: 'Frankfurt' })).toMatchObject({ matched: true })
    const answers = [await call('fill', { selector: '[name=bio]', text: 'new' })]
    // The later answer must mention the earlier field with its old and new value, as the agent
    // would otherwise go on believing its own text.
    await until(async () => answers.push(await call('snapshot')) && answers.map(({ note }) => note).join()).toMatch(
      /user: Frankfurt → Frankfurt \(Oder\)/,
    )
  },

  async 'a message that the page shows for a moment only'({ open, call, attempt }) {
    await open('/form')
    const show = (text: string, kind: string) =>
      call('evaluate', { script: `document.body.insertAdjacentHTML('beforeend', '<p ${kind}>${text}</p>')` })
    const hide = () =>
      call('evaluate', { script: `for (const p of document.querySelectorAll('[class], [role]')) p.remove()` })
    await show('Seen by the agent', 'role="alert"')
    await call('snapshot')
    await hide()
    // The text closes the first paragraph and opens a second, so one call adds two messages. They
    // are recognisable by their class names alone, as neither has a role.
    await show('<i class="toast-icon"></i>Not saved</p><p class="ui-message-notice">No money', 'class="MyToast"')
    await call('evaluate', { script: 'await new Promise((resolve) => setTimeout(resolve, 500))' })
    // Both messages are gone before the agent looks again, so a snapshot of the elements cannot
    // find them any more.
    await hide()
    expect((await attempt('wait_for', { text: 'Saved', timeoutMs: 1000 })).errorCode).toBeDefined()
    const notes: unknown[] = []
    // The first alert was already part of a snapshot and must not be told again. The two messages
    // that nobody saw must be, in the order in which they appeared.
    await until(async () => notes.push((await call('snapshot')).note) && notes.join()).toMatch(
      /「Not saved」.*「No money」/,
    )
    expect(notes.join()).not.toContain('Seen')
  },

  async 'a form that the server is slow to answer is sent once'({ open, call, attempt }, { site }) {
    await open('/form')
    await call('evaluate', { script: `Object.assign(document.forms[0], { method: 'post', action: '/pay' })` })
    const pay = (timeoutMs: number) => attempt('click', { selector: 'button', timeoutMs })
    // The server holds its answer back, yet the click returns as done with a note. Reporting a
    // failure would invite the agent to pay twice.
    expect(await pay(8000)).toMatchObject({ ok: true, note: FORM_PENDING.error })
    expect(await attempt('snapshot', { timeoutMs: 500 })).toMatchObject({ errorCode: 'FORM_PENDING' })
    // While the first payment is open, the second click is refused before it can send anything.
    expect(await pay(500)).toMatchObject({ errorCode: 'FORM_PENDING' })
    // This plain request makes the server answer the waiting payment, and the text 'paid once'
    // proves that a single form arrived.
    await fetch(`${site.origin}/pay`)
    await call('wait_for', { kind: 'text', value: 'paid once' })
  },

  async 'an order that a script sends, on a page that also asks its server for news'({ open, call }) {
    await open('/')
    const post = (path: string) => `fetch('${path}', { method: 'POST' })`
    // The page has one request open from the start and sends another every 100 milliseconds. Only
    // what an action itself sets off may bring up the note, so the heading, which sends nothing,
    // is tried in between.
    await call('evaluate', {
      script: `
        document.body.innerHTML = '<h1>Shop</h1><button>Order</button>'
        document.querySelector('button').onclick = () => ${post('/never')}
        ${post('/never')}
        setInterval(() => ${post('/echo')}, 100)`,
    })
    // Enter works on the button because the click before it left the focus there, and hovering
    // does not move it. The last click on the heading shows that orders still open are not
    // reported again.
    for (const [action, params, note] of [
      ['click', { selector: 'h1' }, undefined],
      ['click', { selector: 'button' }, FORM_PENDING.error],
      ['hover', { selector: 'h1' }, undefined],
      ['press_key', { key: 'Enter' }, FORM_PENDING.error], // on the button
      ['click', { selector: 'h1' }, undefined],
    ] as const)
      expect((await call(action, params)).note, action).toBe(note)
  },

  async 'a form for a window of its own is sent there too, and once'({ open, call, text }, { site }) {
    const prepare = async (fields: object, more = '') => {
      // Closing the current tab first removes the window that the step before has opened, so the
      // text read later comes from the new one.
      await call('tabs', { action: 'close' })
      await open('/form')
      const all = JSON.stringify({ method: 'post', ...fields })
      // The extra code runs after the form has its new method and target, which matters where it
      // submits the form at once.
      await call('evaluate', { script: `Object.assign(document.forms[0], ${all}); ${more}` })
    }
    await open('/order')
    const before = Number.parseInt(String(await text()), 10)
    await prepare({ action: '/order', target: '_blank' })
    await call('click', { selector: 'button' })
    await until(text).toBe(`${before + 1} orders`)
    // Here the named window exists before the form is sent, and the order has to arrive in it
    // rather than in yet another one.
    await prepare({ action: '/order', target: 'till' }, `window.open('', 'till'); document.forms[0].submit()`)
    await until(text).toBe(`${before + 2} orders`)

    // The target frame is made by the submit handler itself. Where the form goes can thus be
    // decided only after the handler has run.
    const addFrame = `document.body.append(Object.assign(document.createElement('iframe'), { name: 'late' }))`
    await prepare({ action: '/order', target: 'late' }, `document.forms[0].onsubmit = () => ${addFrame}`)
    await call('click', { selector: 'button' })
    await call('wait_for', { kind: 'text', value: `${before + 3} orders`, frame: 'late' })

    await prepare({ action: '/pay', target: '_blank' })
    await call('click', { selector: 'button' })
    // As with the slow form above, this request releases the answer, now for a payment that was
    // sent into a window of its own.
    await fetch(`${site.origin}/pay`)
    await until(text).toContain('paid once')
    await call('tabs', { action: 'close' })
  },

  async 'scripts and assertions'({ open, call, attempt, read }) {
    await open('/form')
    expect(await attempt('evaluate', { script: 'throw new TypeError("no")' })).toMatchObject({
      errorCode: 'SCRIPT_ERROR',
      name: 'TypeError',
    })
    await call('evaluate', { script: 'setTimeout(() => (window.ready = 7), 200)' })
    // The expression is asked for again until it is truthy, and its value comes back as text,
    // hence '7' and not 7.
    expect(await call('wait_for', { kind: 'expression', value: 'window.ready' })).toMatchObject({ value: '7' })
    expect(await attempt('wait_for', { kind: 'expression', value: 'false', timeoutMs: 500 })).toMatchObject({
      errorCode: 'WAIT_TIMEOUT',
    })
    await call('evaluate', { script: 'setTimeout(() => rich.remove(), 400)' })
    // An element that has left the document counts as hidden, so a wait for its disappearance ends
    // well.
    await call('wait_for', { selector: '#rich', state: 'hidden' })
    expect(await read('!document.querySelector("#rich")')).toBe(true)
    const assertions = [
      { kind: 'value', selector: '[name=user]', expected: 'an' },
      { kind: 'count', selector: 'option', expected: 3 },
    ]
    // One assertion holds and the other does not. The call fails as a whole, yet the result must
    // list both, so that the agent sees which one it was.
    expect(await attempt('expect', { assertions })).toMatchObject({ results: [{ pass: true }, { pass: false }] })
    expect((await call('a11y_snapshot')).nodes).toContainEqual(
      expect.objectContaining({ role: 'button', name: 'Send' }),
    )
    // The tree of a long page would keep it busy until it passes for hung.
    await call('evaluate', { script: 'document.body.insertAdjacentHTML("beforeend", "<a href=/>a</a>".repeat(20000))' })
    // With 20000 links added, the nodes come from the document instead of the browser's tree and
    // stop at 200. The read below shows that the page still answers.
    expect(await call('a11y_snapshot')).toMatchObject({ source: 'dom', count: 200 })
    expect(await read('document.querySelector("[name=user]").value')).toBe('an')
  },

  async dialogs({ open, call, attempt, said }) {
    await open('/dialogs')
    for (const policy of ['auto', 'dismiss', 'manual']) {
      await call('dialog', { action: 'policy', policy })
      const { note } = await call('click', { selector: '#ask' })
      // The lookup has no entry for manual, so that case falls to the last pattern, which says
      // that the dialog is waiting for an answer.
      expect(note).toMatch({ auto: /Name\?.*确定/, dismiss: /Name\?.*取消/ }[policy] ?? /等待应答/)
    }
    expect(await call('dialog')).toMatchObject({ count: 3, pending: { type: 'prompt', message: 'Name?' } })
    // An open prompt holds up the page's scripts, so a snapshot could not finish. It has to be
    // refused at once with the reason.
    expect(await attempt('snapshot')).toMatchObject({ errorCode: 'DIALOG_PENDING' })
    await call('dialog', { action: 'handle', promptText: 'Bob' })
    await call('dialog', { action: 'policy' })
    // One entry for each policy: the default text accepted, null for the dismissal, and the answer
    // that was given by hand.
    expect(await said()).toBe('Ann;null;Bob;')
  },

  async upload({ open, call, attempt, said }, { app }) {
    writeFileSync(join(app.workspace, 'notes.txt'), '内容')
    writeFileSync(join(app.workspace, 'list.txt'), '列表')
    await open('/files')
    await call('upload_file', { selector: '#pick', filePath: 'notes.txt' })
    await until(said).toBe('内容;')
    // Choosing again puts the new file in place of the old one, and the result names what was
    // lost. The page hears of both choices, as its log shows.
    const again = await call('upload_file', { selector: '#pick', filePath: 'list.txt' })
    expect(again.replaced).toEqual(['notes.txt'])
    await until(said).toBe('内容;列表;')
    // This target is no file field but an area to drop on, so the file has to arrive there with
    // its name and type.
    await call('upload_file', { selector: '#zone', filePath: 'notes.txt' })
    const onButton = { selector: '#choose', filePath: 'notes.txt', timeoutMs: 500 } // it would open a dialog
    expect(await attempt('upload_file', onButton)).toMatchObject({ ok: false })
    expect(await said()).toBe('内容;列表;notes.txt text/plain;')
  },

  async download({ open, call }, { app }) {
    await open('/files')
    // The file is fetched twice, and the second must get a number in its name instead of
    // overwriting the first.
    for (const name of ['报表.csv', '报表 (1).csv']) {
      // Without clearing the list, the wait in the second round could be met by the download that
      // finished in the first.
      await call('downloads', { action: 'clear' })
      await call('click', { selector: '#get' })
      const path = join(app.home, 'Downloads', name)
      expect(await call('downloads', { action: 'wait' })).toMatchObject({ download: { status: 'completed', path } })
      expect(readFileSync(path, 'utf8')).toBe('a,b')
    }
    // An address that turns out to be a download shows no new page. The old title stays, and the
    // note leads to the tool that lists the file.
    expect(await open('/report')).toMatchObject({ title: 'Files', note: expect.stringContaining('browser_downloads') })
  },

  async tabs({ open, call, attempt, read }, { site }) {
    await open('/')
    const [first, second] = rowsOf((await call('tabs', { action: 'new', url: `${site.origin}/form` })).tabs)
    expect([first, second]).toMatchObject([
      { title: 'Home', active: false },
      { title: 'Form', active: true },
    ])
    await call('tabs', { action: 'switch', tabId: first?.id })
    expect(await read('document.title')).toBe('Home')
    // The result lists the tabs that are left, and the id of the closed one must be refused from
    // then on.
    const { tabs } = await call('tabs', { action: 'close', tabId: second?.id })
    expect(tabs).toMatchObject([{ title: 'Home', active: true }])
    expect(await attempt('tabs', { action: 'switch', tabId: second?.id })).toMatchObject({ ok: false })
    await call('evaluate', { script: 'next.target = "_blank"' })
    const { note } = await call('click', { selector: '#next' })
    // The new tab may be named in the click's note or in that of a later snapshot, or be the page
    // already shown. Any of the three will do, so they are joined and polled.
    await until(async () => {
      const seen = await call('snapshot')
      return [note, seen.note, seen.url].join()
    }).toContain('/form')
    // The extra tab is closed so that the next task does not start with it.
    await call('tabs', { action: 'close' })
  },

  async routes({ open, call, read }) {
    await open('/')
    // The request is made by the page itself, since routes apply to its traffic. An aborted one
    // rejects and is turned into the word 'failed'.
    const get = (path: string) =>
      read(`fetch('${path}').then(async (r) => r.status + ' ' + await r.text(), () => 'failed')`)
    await call('route', { action: 'add', urlPattern: '*/api/*', status: 503, body: 'down' })
    await call('route', { action: 'add', urlPattern: '/form', type: 'abort' })
    await call('route', { action: 'add', urlPattern: '/header', type: 'modifyheaders', headers: { 'X-Who': 'me' } })
    // The last two both go to the header page. One shows the added header, and the other that the
    // browser's own headers were kept beside it.
    expect(await Promise.all(['/api/a', '/form', '/header?name=x-who', '/header?name=accept'].map(get))).toEqual([
      '503 down',
      'failed',
      '200 me',
      '200 */*',
    ])
    // Four requests fell on three routes, and the header route took two of them.
    expect(await call('route')).toMatchObject({ routes: [{ hits: 1 }, { hits: 1 }, { hits: 2 }] })
    await call('route', { action: 'clear' })
    // With the routes gone the same address reaches the server, which knows nothing under it.
    expect(await get('/api/a')).toBe('404 nothing')
  },

  async emulation({ open, call, attempt, read }) {
    const locate = `new Promise((tell) => navigator.geolocation.getCurrentPosition(({ coords }) => tell(coords.latitude), () => tell('refused')))`
    await open('/')
    // Without the permission the page gets a refusal. It is checked first, so that the latitude
    // below can be put down to the emulation.
    expect(await read(locate)).toBe('refused')
    expect(await attempt('emulate', { timezone: 'Mars/Olympus' })).toMatchObject({ ok: false })
    const geolocation = { latitude: 31.2, longitude: 121.5 }
    await call('emulate', { geolocation, timezone: 'Asia/Tokyo', locale: 'de-DE', permissions: ['geolocation'] })
    await call('viewport', { width: 390, height: 600 })
    await call('tabs', { action: 'close' }) // the automation engine gives zone and language only to a new context
    await open('/')
    // The start of the epoch is midnight in UTC and nine in the morning in Tokyo, German writes
    // 1.5 with a comma, and the width is the one set by the viewport.
    expect(await read(`[await ${locate}, new Date(0).getHours(), (1.5).toLocaleString(), innerWidth]`)).toEqual([
      31.2,
      9,
      '1,5',
      390,
    ])
    await call('emulate', { action: 'reset' })
  },

  async pictures({ open, call }, { app }) {
    await call('viewport', { width: 500, height: 400 })
    await open('/pointer')
    const shot = await call('screenshot', { filePath: 'shots/a' })
    // The name had no ending and its folder was part of the path. The picture lands in the
    // workspace with '.png' added.
    expect(shot).toMatchObject({ width: 500, height: 400, path: join(app.workspace, 'shots/a.png') })
    expect(readFileSync(String(shot.path), 'base64')).toBe(shot.base64)
    expect(sizeOf((await call('screenshot', { selector: '#knob' })).base64)).toEqual({ width: 40, height: 40 })
    const whole = await call('screenshot', { fullPage: true })
    // The viewport is 400 high, so a height above 3000 shows that the parts below it were taken as
    // well.
    expect(sizeOf(whole.base64).height).toBeGreaterThan(3000)
    expect(whole).toMatchObject(sizeOf(whole.base64))

    const observed = await call('observe', { annotate: true })
    expect(observed).toMatchObject({ title: 'Pointer', screenshot: { width: 500 }, refEpoch: expect.any(Number) })
    // The marks are drawn into the picture, so it cannot equal the plain shot taken of the same
    // page.
    expect(observed.screenshot).not.toMatchObject({ base64: shot.base64 })
    // The refs that come with the observation can be used directly, without a snapshot in between.
    await call('click', { ref: rowsOf(observed.elements)[0]?.ref })
  },

  async 'visual diff'({ open, call, attempt, engine }) {
    const compare = () => call('visual_diff', { baselinePath: 'home', filePath: 'diff' })
    await open('/')
    const { baselinePath, baselineCreated } = await compare()
    // The engine is part of the file's name, so each one compares with its own baseline and
    // differences in drawing between them do not count as changes.
    expect([basename(String(baselinePath)), baselineCreated]).toEqual([`home.${engine}.png`, true])
    expect(await compare()).toMatchObject({ changed: false, changedPixels: 0 })
    const square = 'position: fixed; right: 0; bottom: 0; width: 50px; height: 50px; background: blue'
    await call('evaluate', { script: `document.body.appendChild(document.createElement('div')).style = '${square}'` })
    // The square has 50 times 50, so 2500 pixels. The viewport has 500 times 400, so 200000, which
    // makes 1.25 percent.
    expect(await compare()).toMatchObject({ changed: true, changedPixels: 2500, changedPercent: 1.25 })
    await open('/pointer')
    const compareAll = () => call('visual_diff', { baselinePath: 'all', filePath: 'diff', fullPage: true })
    await compareAll()
    // Two full pictures of an unchanged page must be equal, so taking one may leave no trace that
    // shows up in the next.
    expect(await compareAll()).toMatchObject({ changed: false })
    await open('/')
    await call('viewport', { width: 600, height: 400 })
    // The window is now 600 wide and the baseline 500. Such pictures cannot be compared point by
    // point, so the change of size is reported.
    expect(await compare()).toMatchObject({ dimensionChanged: true, baselineSize: { width: 500 } })
    await open('/black')
    // A picture of one black surface looks like a failed capture. Even with the request to reset,
    // it is refused as a baseline.
    expect(await attempt('visual_diff', { reset: true })).toMatchObject({ errorCode: 'BLANK_CAPTURE' })
  },

  async pdf({ open, call }) {
    await open('/')
    const { path, base64 } = await call('pdf', { filePath: 'page', format: 'A5', landscape: true })
    expect(base64).toBeUndefined()
    // Reading as latin1 keeps one character per byte, so the pattern can search a binary file. The
    // page size is given in points.
    const [, width, height] = /^%PDF.*MediaBox \[0 0 (\d+)\S* (\d+)/s.exec(readFileSync(String(path), 'latin1')) ?? []
    // A5 on its side is about 595 by 420 points. A precision of -1 allows a difference of less
    // than 5, enough for rounding.
    expect([Number(width), Number(height)]).toEqual([expect.closeTo(595, -1), expect.closeTo(420, -1)])

    await open('/invoice')
    expect((await call('snapshot')).textRest).toContain('PDF')
    // This page is a PDF already, so its own bytes are saved instead of a print of the viewer
    // around it.
    expect(readFileSync(String((await call('pdf')).path), 'latin1')).toBe('%PDF-1.4 invoice')
    await open('/') // which breaks off what the viewer still loads, before the journals are looked at
  },

  async 'journals and HAR'({ open, call }, { site }) {
    // The tasks before this one have filled the journals, and the exact lists below would not
    // match without a fresh start.
    await call('reset_logs')
    await call('timeline', { action: 'clear' })
    await open('/noisy')
    await call('click', { selector: 'body', force: true })
    expect((await call('network', { errorsOnly: true })).entries).toMatchObject([{ status: 404, failed: true }])
    expect((await call('console', { urlPattern: 'noisy' })).entries).toMatchObject([
      { source: 'console', level: 'warn', text: 'careful' },
      { source: 'pageerror', level: 'error', text: expect.stringContaining('boom') },
    ])
    // The answer breaks off midway. The page catches the error, so that the script does not fail
    // and the journal alone tells of it.
    await call('evaluate', { script: `await fetch('/cut').then((answer) => answer.text()).catch(() => {})` })
    await until(async () => (await call('network', { errorsOnly: true, urlPattern: 'cut' })).entries).toMatchObject([
      { failed: true, error: expect.stringContaining('ERR_') },
    ])
    const clicks = rowsOf((await call('timeline', { type: 'click' })).entries)
    // One click is logged twice, once as the agent's action and once as the event that the page
    // received. Sorting makes the order of the two irrelevant.
    expect(clicks.map(({ source }) => source).sort()).toEqual(['agent', 'page'])

    const { path } = await call('har_export', { filePath: 'net.json' })
    // The ending is added even though the name already has another one, so 'net.json' becomes
    // 'net.json.har'.
    expect(basename(String(path))).toBe('net.json.har')
    expect(JSON.parse(readFileSync(String(path), 'utf8')).log.entries).toContainEqual(
      expect.objectContaining({ request: expect.objectContaining({ url: `${site.origin}/noisy` }) }),
    )
  },
}

test.each(ENGINES)('%s carries out every task', async (engine) => {
  // The model has no answers prepared, because the tasks call the browser directly and no turn is
  // run.
  const desk = await startBrowserDesk([], { env: { LANG: '' } }) // as on a server
  const failures: string[] = []
  for (const [name, task] of Object.entries(TASKS))
    await task(desk.on(engine), desk).catch((error) => {
      // For a failed expectation the value that was found is added, cut to 600 characters so that
      // a long page does not bury the message.
      const seen = error.actual === undefined ? '' : `\nseen: ${JSON.stringify(error.actual).slice(0, 600)}`
      // A failure is noted and the next task goes on, so one run shows what is broken in the whole
      // table. The pattern picks the place in this file out of the stack.
      failures.push(`${name}: ${error.message}${seen}\n${/tasks\.test\.ts:\d+/.exec(error.stack)}`)
    })
  // Comparing with an empty text makes the collected messages appear as the difference when the
  // test fails.
  expect(failures.join('\n\n')).toBe('')
})
