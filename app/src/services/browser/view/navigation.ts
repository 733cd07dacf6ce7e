// Loads an address, and moves in the page's history.
import { codeOf } from '../../../foundation/base/unknown-value.ts'
import { numberWithin, waitUntilOf } from '../call-args.ts'
import { DOWNLOAD_NOTE, type LoadArgs, PARTLY_LOADED_NOTE, RESUBMITS_FORM } from '../engine.ts'
import { isPlaceholderPageUrl, isSamePlace, isUnderWork } from '../url-policy.ts'
import type { ViewCall } from './view-call.ts'
import type { ViewPage } from './view-page.ts'

/**
 * Loads a page by address, by reload or by a step in its history, and waits for it. These ways run
 * through load, which marks the page as loading and waits under one deadline, and then through
 * arrive, which reads the address and title. The counters in page.progress are shared between
 * loads and tell a new document from the old, and a later load from this one. A timeout after a
 * new document was parsed gives a note, while other failures are thrown.
 */
const HISTORY_STEPS = {
  back: { by: -1, error: '无法后退（历史记录为空）' },
  forward: { by: 1, error: '无法前进（历史记录为空）' },
}

/** `start` answers whether a document will follow. */
async function load(
  page: ViewPage,
  args: LoadArgs,
  limit: { ms: number; message: string },
  start: () => Promise<boolean>,
): Promise<string | undefined> {
  const { state, progress, view } = page
  // Taken before the start, so that only a document parsed afterwards counts: with 4 before,
  // parsed has to reach 5.
  const before = progress.documents
  const deadline = performance.now() + limit.ms
  const late = { code: 'NAV_TIMEOUT', message: limit.message }
  const isDone = () => !state.loading || (waitUntilOf(args) === 'domcontentloaded' && progress.parsed > before)
  // This load's number. If another load begins meanwhile, the numbers differ, and this one may no
  // longer stop the page or clear its loading mark.
  const own = ++progress.loads
  const endLoading = () => own === progress.loads && page.update({ loading: false }) // unless a later one has begun
  page.update({ loading: true })
  try {
    // The start uses up part of the same limit, and the wait for the document gets what is left,
    // at least 1 ms.
    if (await page.wait(start(), limit.ms, late))
      await page.wait(isDone, Math.max(1, deadline - performance.now()), late)
    else endLoading()
  } catch (error) {
    if (codeOf(error) === late.code && progress.parsed > before) return PARTLY_LOADED_NOTE // and it loads on
    if (codeOf(error) === late.code && own === progress.loads) view.session.tell('Page.stopLoading')
    endLoading()
    throw error
  }
}

async function arrive({ page, recordTimeline }: ViewCall, reason: string) {
  await page.answers() // the browser tells of the load's end, the page of its address and title: those come first
  const { url, title } = page.state
  recordTimeline('navigate', { url, reason })
  return { ok: true, url, title }
}

export async function navigate(call: ViewCall, url: string, args: LoadArgs) {
  const { page } = call
  const ms = numberWithin(args.timeoutMs, 3000, 120_000, 60_000)
  let note: string | undefined
  if (!args.unasked) call.panel.requestAutoOpenPanel() // not for a page that only comes back with its session
  page.view.session.tell('Network.setCacheDisabled', { cacheDisabled: isUnderWork(url) })
  // The address already shown is reloaded instead, which also brings in reload's refusal for a
  // page that answers a form.
  if (isSamePlace(page.state.url, url)) return reload(call, args)
  const partly = await load(page, args, { ms, message: `导航超时（${ms}ms）: ${url}` }, async () => {
    const { loaderId, errorText, isDownload } = await page.view.session.send('Page.navigate', { url })
    if (isDownload) note = DOWNLOAD_NOTE
    else if (errorText) throw new Error(`${errorText} loading '${url}'`)
    // The protocol gives no loaderId when only the place within the document changes. No document
    // follows then, nor after a download, so load ends at once.
    return !isDownload && Boolean(loaderId)
  })
  call.probe.scheduleRenderProbe('navigate', 700)
  return { ...(await arrive(call, 'navigate')), note: note ?? partly }
}

async function step(call: ViewCall, args: LoadArgs, action: string, start: () => Promise<unknown>) {
  const limit = { ms: numberWithin(args.timeoutMs, 1000, 120_000, 60_000), message: '导航超时' }
  // A reload or history step counts as followed by a document whatever the command answers.
  const partly = await load(call.page, args, limit, () => start().then(() => true))
  const place = await arrive(call, action)
  const { loadError } = call.page.state
  // A load error outweighs the note on a partly loaded page.
  return { ...place, action, note: loadError ? `页面未能加载（${loadError.errorDescription}）` : partly }
}

export async function reload(call: ViewCall, args: LoadArgs) {
  // Answers before anything is sent, so the form is not submitted again.
  if (call.page.progress.answersForm) return { ...RESUBMITS_FORM, action: 'reload' }
  return step(call, args, 'reload', () => call.page.view.session.send('Page.reload', { ignoreCache: false }))
}

export async function goInHistory(call: ViewCall, args: LoadArgs, action: keyof typeof HISTORY_STEPS) {
  const { by, error } = HISTORY_STEPS[action]
  const { entries, currentIndex } = await call.send('Page.getNavigationHistory')
  // At index 0 a step back looks up entry -1, which is undefined and is answered as an empty
  // history, as is a placeholder page.
  const entry = entries[currentIndex + by]
  if (!entry || isPlaceholderPageUrl(entry.url)) return { ok: false, action, error, errorCode: 'HISTORY_EMPTY' }
  const { state, view } = call.page
  const passCache = (cacheDisabled: boolean) => view.session.tell('Network.setCacheDisabled', { cacheDisabled })
  passCache(false) // without it the browser sends a form again to show its answer
  // The cache setting is put back whether the step succeeds or fails, chosen by the address the
  // page has at that time.
  return step(call, args, action, () =>
    view.session.send('Page.navigateToHistoryEntry', { entryId: entry.id }),
  ).finally(() => passCache(isUnderWork(state.url)))
}
