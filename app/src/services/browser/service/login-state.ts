// Moves a site's login into and out of the browser. The session's partition holds the cookies; the automation engine
// gets a copy of each change.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { fieldsOf, listOf, textOf } from '../../../foundation/base/unknown-value.ts'
import type { AutomationEngine } from '../automation/playwright-runner.ts'
import { actionOf, type CallArgs } from '../call-args.ts'
import { applyTarget } from '../engine-target.ts'
import {
  type CookieRow,
  type CookieStore,
  exportCookies,
  importCookiesToView,
  removeCookiesFromView,
} from '../partition-cookies.ts'
import type { Dispatch } from './dispatch.ts'

const MAX_EXPORT_COOKIES = 300

export type Summary = readonly [chinese: string, english: string]

/** Each shows the summary to the user, and answers whether they agree. */
export interface LoginStateConfirmations {
  confirmBrowserImport(summary: Summary): Promise<boolean>
  confirmBrowserExport(summary: Summary): Promise<boolean>
}

export interface LoginStateDeps extends LoginStateConfirmations {
  dispatch: Dispatch
  automation: AutomationEngine
  cookieStore(sessionId: string | null): CookieStore
}

type StorageArgs = CallArgs<'cookies' | 'localStorage' | 'url'>
type CookiesArgs = CallArgs<
  'action' | 'cookies' | 'url' | 'name' | 'value' | 'domain' | 'path' | 'secure' | 'httpOnly' | 'sameSite'
>

const bounded = (rows: CookieRow[]) => ({
  cookies: rows.slice(0, MAX_EXPORT_COOKIES),
  truncated: rows.length > MAX_EXPORT_COOKIES,
})

const cancelled = (errorCode: string, error: string) => ({ ok: false, cancelled: true, error, errorCode })

function importSummary(cookies: number, keys: number): Summary {
  const given = (ofCookies: string, ofKeys: string) => [cookies && ofCookies, keys && ofKeys].filter(Boolean)
  return [
    given(`Cookie ${cookies} 条`, `localStorage ${keys} 项（写入当前页同源）`).join('；'),
    given(`Cookies: ${cookies}`, `localStorage entries for the current page’s origin: ${keys}`).join('; '),
  ]
}

const exportSummary = (url: string, kinds: string): Summary => [
  `${url ? `同源 ${url}` : '当前浏览器分区'}的 ${kinds}`,
  `${kinds} of ${url || 'this session’s browser'}`,
]

export function createLoginState(deps: LoginStateDeps) {
  const { dispatch, automation, cookieStore } = deps

  async function writeLocalStorage(entries: Record<string, unknown>, args: CallArgs) {
    const { engine, sessionId } = await dispatch.prepare(args)
    return dispatch.engines[engine].importLocalStorage(entries, { sessionId })
  }

  async function importStorage(args: StorageArgs) {
    const rows = listOf(args.cookies)
    const entries = fieldsOf(args.localStorage)
    const keyCount = Object.keys(entries).length
    if (!rows.length && !keyCount)
      throw codedError('IMPORT_EMPTY', 'browser_import_storage 需要 cookies 数组或 localStorage 对象')
    const { sessionId } = dispatch.targetFor(args)
    if (!(await deps.confirmBrowserImport(importSummary(rows.length, keyCount))))
      return cancelled('IMPORT_CANCELLED', '用户取消了登录态导入')

    const cookies = await importCookiesToView(cookieStore(sessionId), rows)
    await dispatch.copyCookies(sessionId, { full: true })
    const localStorage = keyCount ? await writeLocalStorage(entries, { ...args, sessionId }) : { ok: true, applied: 0 }
    const note = '登录态已写入 BrowserView 分区；若页面未刷新请调用 browser_reload。Playwright 后备引擎 Cookie 已同步。'
    return { ok: true, cookies, localStorage, note }
  }

  async function readLocalStorage(args: CallArgs) {
    const { ok, origin = '', count = 0, items = {}, error } = await dispatch.inspect('readLocalStorage', args)
    return ok
      ? { localStorageOrigin: origin, localStorageCount: count, localStorage: items }
      : { localStorageError: error || '读取 localStorage 失败' }
  }

  async function exportStorage(args: StorageArgs) {
    const [wantsCookies, wantsStorage] = [args.cookies !== false, args.localStorage !== false]
    const kinds = [wantsCookies && 'Cookie', wantsStorage && 'localStorage'].filter(Boolean)
    if (!kinds.length)
      throw codedError('EXPORT_EMPTY', 'browser_export_storage 至少需要导出 cookies 或 localStorage 之一')
    const url = textOf(args.url)
    const { sessionId } = dispatch.targetFor(args)
    if (!(await deps.confirmBrowserExport(exportSummary(url, kinds.join(' + ')))))
      return cancelled('EXPORT_CANCELLED', '用户取消了登录态导出')

    const call = { ...args, sessionId }
    const rows = wantsCookies && (await exportCookies(cookieStore(sessionId), url))
    const exported = {
      ok: true,
      ...(rows && { cookieCount: rows.length, ...bounded(rows) }),
      ...(wantsStorage && (await readLocalStorage(call))),
      note: '导出的 Cookie / localStorage 含登录态，请勿写入日志或提交版本库；可与 browser_import_storage 配对使用。',
    }
    return applyTarget(exported, dispatch.targetFor(call))
  }

  async function listCookies(sessionId: string | null, url: string) {
    const rows = await exportCookies(cookieStore(sessionId), url)
    const note = 'Cookie 含登录态，勿写入日志或版本库；仅返回当前浏览器分区。'
    return { ok: true, action: 'list', url, count: rows.length, ...bounded(rows), note }
  }

  async function setCookies(sessionId: string | null, rows: readonly unknown[]) {
    const counts = await importCookiesToView(cookieStore(sessionId), rows)
    await dispatch.copyCookies(sessionId, { full: true })
    const note = '已写入 BrowserView 分区并同步到 Playwright；如页面未生效请调用 browser_reload。'
    return { ok: counts.failed === 0, action: 'set', ...counts, note }
  }

  /** The automation engine keeps its other cookies: a login that was made there is nowhere else. */
  async function deleteCookies(sessionId: string | null, rows: readonly unknown[]) {
    const counts = await removeCookiesFromView(cookieStore(sessionId), rows)
    await automation.removeCookies({ sessionId, rows })
    return { ok: counts.failed === 0, action: 'delete', ...counts }
  }

  async function cookies(args: CookiesArgs) {
    const action = actionOf(args)
    const { sessionId } = dispatch.targetFor(args)
    if (action === 'list') return listCookies(sessionId, textOf(args.url))
    const rows = listOf(args.cookies).length || !args.name ? listOf(args.cookies) : [args]
    if (!rows.length) throw codedError('COOKIE_TARGET_REQUIRED', `browser_cookies ${action} 需要 cookies 数组或 name`)
    if (action === 'set') return setCookies(sessionId, rows)
    if (action === 'delete' || action === 'remove') return deleteCookies(sessionId, rows)
    throw codedError('COOKIE_ACTION_INVALID', `browser_cookies 不支持的 action: ${action}（list | set | delete）`)
  }

  return { importStorage, exportStorage, cookies }
}
