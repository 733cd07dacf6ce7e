// What a page can cost the agent, and what it can never reach.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { killIfThere } from '../../fixtures/desktop/desktop.ts'
import { descendantsOf } from '../../fixtures/processes.ts'
import { until } from '../../fixtures/waiting.ts'
import { ENGINES, rowsOf, startBrowserDesk } from './browser-steps.ts'

test.each(ENGINES)('%s outlives pages that hang, never load, open windows or lose their process', async (engine) => {
  const { app, site, on } = await startBrowserDesk()
  const { open, call, attempt, text } = on(engine)
  // The page at this path shows the cookie header that it was asked with, so reading it tests
  // navigation, script evaluation and the kept login in one go.
  async function shownCookie() {
    await open('/header?name=cookie')
    return text()
  }
  const expectStillUsable = async () => expect(await shownCookie()).toBe('who=ann')
  // The cookie is set before the first fault. The later checks would otherwise have no state whose
  // loss they could notice.
  await open('/login?who=ann')

  await open('/hang')
  expect(await attempt('evaluate', { script: 'for (;;);', timeoutMs: 1000 })).toMatchObject({
    errorCode: 'EVALUATE_TIMEOUT',
  })
  await expectStillUsable()

  await open('/hang')
  // A page that hangs in its click handler cannot confirm the click, so the error has to say that
  // it may have taken effect.
  expect(await attempt('click', { selector: '#spin', timeoutMs: 1000 })).toMatchObject({
    error: expect.stringContaining('可能已经执行'),
  })
  await expectStillUsable()

  // A page that has shown its title but goes on loading counts as a success with a note, whereas
  // one that sends nothing within the time is a failure.
  const partly = { ok: true, title: 'Endless', note: expect.stringContaining('没有加载完') }
  expect(await attempt('navigate', { url: `${site.origin}/endless`, timeoutMs: 4000 })).toMatchObject(partly)
  expect(await attempt('navigate', { url: `${site.origin}/never`, timeoutMs: 1000 })).toMatchObject({ ok: false })
  await attempt('navigate', { url: `${site.origin}/endless`, timeoutMs: 4000 })
  expect(await call('snapshot')).toMatchObject({ title: 'Endless' })
  await expectStillUsable()

  await open('/windows')
  await attempt('click', { selector: '#open' })
  // The two accepted counts stand for both engines, as the same test runs on each.
  await until(async () => rowsOf((await call('tabs')).tabs).length).toBeOneOf([6, 24])
  await until(shownCookie).toBe('who=ann') // the last of the windows may still come, each in front of the others

  // The blank at the end closes the path, so a longer folder name with the same beginning does not
  // match. Renderers with this folder are spared, and the others below the program are killed.
  const ownWindow = `--user-data-dir=${join(app.userData, 'browser')} `
  const pages = descendantsOf(app.program.pid).filter(({ command }) => command.includes('--type=renderer'))
  for (const { pid, command } of pages) if (!command.includes(ownWindow)) killIfThere(pid)
  // The first call after the loss may fail, so its answer is not looked at. What counts is that
  // the next visit works.
  await attempt('snapshot', { timeoutMs: 2000 })
  await expectStillUsable()
})

test('a click that was held back while the page hung holds back no later one', async () => {
  const { on } = await startBrowserDesk()
  const { open, call, attempt, read } = on('browserview')
  await open('/')
  // The first pointer movement puts a new row on top and then blocks the page for 8 seconds. Every
  // button moves down by one, so a click aimed at Eve that arrives late would hit Bob.
  await call('evaluate', {
    script: `
      const row = (name) => '<p><button name=' + name + ' onclick="document.title = this.name">' + name + '</button></p>'
      document.body.innerHTML = ['Ann', 'Bob', 'Eve'].map(row).join('')
      addEventListener('pointermove', () => {
        document.body.insertAdjacentHTML('afterbegin', row('New'))
        for (const end = Date.now() + 8000; Date.now() < end; );
      }, { once: true })`,
  })
  expect(await attempt('click', { selector: '[name=Eve]', timeoutMs: 1000 })).toMatchObject({ ok: false })
  const clickAnn = async () => {
    // While the page is still blocked this may fail, so the outcome is ignored and the click is
    // repeated until the title says Ann.
    await attempt('click', { selector: '[name=Ann]', timeoutMs: 1000 })
    return read('document.title').catch(() => '')
  }
  await until(clickAnn).toBe('Ann')
})

test.each(ENGINES)(
  '%s lets a local page reach its neighbours, but no other file and not the bridge',
  async (engine) => {
    const { app, on } = await startBrowserDesk()
    const { call, attempt, read, text } = on(engine)
    const outside = '/etc/passwd'
    const keys = join(app.userData, 'model-settings.json')
    const [outsideUrl, keysUrl] = [outside, keys].map((path) => pathToFileURL(path).href)
    writeFileSync(join(app.workspace, 'near.txt'), 'neighbour')
    // The order of the frames gives their numbers: 0 is the neighbour, 1 the file outside the
    // workspace and 2 the program's settings.
    const frames = ['near.txt', outsideUrl, keysUrl].map((url) => `<iframe src="${url}"></iframe>`)
    writeFileSync(join(app.workspace, 'index.html'), `${frames.join('')}<input type="file">`)

    for (const action of ['navigate', 'tabs']) {
      expect(await attempt(action, { action: 'new', url: outsideUrl })).toMatchObject({ errorCode: 'PATH_NOT_ALLOWED' })
      expect(await attempt(action, { action: 'new', url: keys })).toMatchObject({ ok: false })
    }
    await call('route', { action: 'add', type: 'continue' }) // a rule is no way around
    await call('navigate', { url: '.' })
    expect(await attempt('upload_file', { selector: 'input', filePath: keys })).toMatchObject({ ok: false })
    expect(await read('typeof zolvia')).toBe('undefined')
    const shownIn = async (frame: string) =>
      (await attempt('evaluate', { script: 'return document.body.innerText', frame })).json
    expect(await shownIn('0')).toContain('neighbour')
    // A frame that cannot be read gives undefined here, which passes. Only text from one of the
    // two files fails the test.
    expect(`${await shownIn('1')} ${await shownIn('2')}`).not.toMatch(/root:|test-key/)

    await attempt('evaluate', { script: `window.open('${outsideUrl}'); location = '${outsideUrl}'` })
    // A failed read counts as still being on the old page, so the check that follows cannot pass
    // merely because the page has not moved yet.
    await until(() => read('location.href').catch(() => 'index.html')).not.toContain('index.html')
    await until(text).not.toContain('root:')
  },
)
