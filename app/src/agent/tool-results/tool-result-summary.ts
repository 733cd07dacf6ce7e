// One line that says what a tool call came to, for the rows of the thinking area. The same wherever a result is shown.
import { clipped } from '../../foundation/base/clipped.ts'
import { fieldsOf, isGiven, isRecord, listOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { factsOf } from '../catalog/tool-catalog.ts'

/**
 * Condenses a tool's result into one short line, chosen by the tool's name. summarizeToolResult
 * settles failures first, gives shell commands to their own reader, and then asks in turn the file
 * summaries, the one for printed output and the table by tool name. A summary that returns null
 * passes the result on to the next, and a plain "done" is what remains at the end. Results are
 * untyped, so values are mostly read through small converting helpers. unmetExpectation stands
 * beside this path and details the first failed expectation.
 */
type Fields = Readonly<Record<string, unknown>>
/** Null when the result lacks what the line would tell. */
type Summary = (result: Fields, name: string) => string | null

const DONE = '完成'
const NO_OUTPUT = '命令成功（无输出）'

/**
 * Anything that gives no number becomes 0: "12" counts as 12, undefined and "abc" as 0.
 */
const count = (value: unknown) => Number(value) || 0

const head = (value: unknown, max: number) => textOf(value).slice(0, max)
/** The value behind its separator; nothing for an empty one. */
const after = (separator: string, value: unknown, max?: number) => {
  // Without a max, slice(0, undefined) keeps the whole text.
  const text = textOf(value).slice(0, max)
  return text && separator + text
}
/**
 * Depends on the condition alone, unlike `after`, which looks at the text it would append.
 */
const note = (condition: unknown, text: string) => (condition ? ` · ${text}` : '')
const truncated = (condition: unknown) => note(condition, '已截断')
/**
 * Falsy parts drop out along with their separator, so callers can write `condition && text` and
 * leave false, 0 or '' in the list.
 */
const joined = (parts: readonly unknown[]) => parts.filter(Boolean).join(' · ')

/**
 * The greedy match runs to the last slash of either kind, so `src\a/b.ts` gives `b.ts`; the s flag
 * lets it cross line breaks in a name.
 */
const fileName = (path: unknown) => textOf(path).replace(/^.*[\\/]/s, '')
const pageOf = ({ title, url }: Fields) => textOf(title) || textOf(url)
const sizeOf = ({ width, height }: Fields) => `${textOf(width) || '?'}×${textOf(height) || '?'}`
const isBlank = (result: Fields) => fieldsOf(result.renderHealth).likelyBlank

// ---- Files -----------------------------------------------------------------------------------------------------------

const writeSummary: Summary = ({ path, diff, replacements }, name) => {
  // Null lets a writing tool that reports no path still be summed up by what it printed or by the
  // table.
  if (!isGiven(path)) return null
  const { created, added, removed } = fieldsOf(diff)
  // A created file counts as new even when fs_edit made it, so this test comes before the tool's
  // name.
  const done = created === true ? '新建' : name === 'fs_edit' ? '已替换' : '已写入'
  // The counts need a diff record; inside one, a missing number shows as 0, as in `+3 -0`.
  const lines = note(isRecord(diff), `+${count(added)} -${count(removed)}`)
  const places = note(name === 'fs_edit' && typeof replacements === 'number' && replacements > 0, `${replacements} 处`)
  return `${fileName(path)} · ${done}${lines}${places}`
}

/** It comes before the general line for whatever has printed something. */
const fileSummary: Summary = (result, name) => {
  // The answer for a writing tool is final here, null included: the directory case below is not
  // tried for it.
  if (factsOf(name).writes) return writeSummary(result, name)
  return name === 'fs_list_dir' && isGiven(result.entries) ? `${listOf(result.entries).length} 项` : null
}

const printedSummary: Summary = ({ stdout, exitCode }) => {
  // Any result with stdout ends here, even an empty one, so the table further down is reached only
  // by results without it.
  if (!isGiven(stdout)) return null
  return trimmed(stdout).slice(0, 100) || (exitCode === 0 ? NO_OUTPUT : `exit ${count(exitCode)}`)
}

// ---- All other tools -------------------------------------------------------------------------------------------------

const webTextSummary: Summary = ({ text, length, truncated }) =>
  isGiven(text) ? `${textOf(length ?? textOf(text).length)} 字${truncated ? '（已截断）' : ''}` : null

/**
 * The line starts with the tool's name minus its prefix: `browser_back` on a page titled Home
 * gives `back → Home`.
 */
const navigationSummary: Summary = (result, name) => `${name.slice('browser_'.length)} → ${head(pageOf(result), 80)}`
/**
 * This name is a field of the result, not the tool's name, which would be the second parameter.
 */
const pageActionSummary: Summary = ({ ok, name }) => (ok === false ? '失败' : DONE + after(' · ', name))

/**
 * Looked up by exact tool name and asked last. A tool without an entry, or whose entry returns
 * null, ends up with the plain "done".
 */
const OTHER_SUMMARIES: ReadonlyMap<string, Summary> = new Map<string, Summary>([
  [
    'agent_clarify',
    ({ selectedIds, labels, freeText }) => {
      if (!isGiven(selectedIds) && !isGiven(freeText)) return null
      const chosen = listOf(selectedIds)
      // Labels are shown when there are some, otherwise the bare ids. The ids still decide whether
      // a choice is shown: with none selected, labels alone add nothing.
      const shown = listOf(labels).length ? listOf(labels) : chosen
      const text = trimmed(freeText)
      const parts = [chosen.length && `已选：${shown.map(textOf).join('、')}`, text && `补充：${clipped(text, 80)}`]
      return joined(parts) || '已确认'
    },
  ],
  ['agents_md_propose', ({ message }) => (isGiven(message) ? head(message, 120) : null)],
  [
    'web_search',
    (result, name) => {
      const { resultCount, length, truncated } = result
      // Without a result count the answer is read like that of web_fetch, by its text.
      if (!isGiven(resultCount)) return webTextSummary(result, name)
      const pages = listOf(result.pages)
      const read = pages.filter((page) => fieldsOf(page).ok === true).length
      // Tells how many of the opened pages could be read: three pages, two of them with ok true,
      // give `正文 2/3 篇`. Without pages the part is left out.
      const bodies = note(pages.length, `正文 ${read}/${pages.length} 篇`)
      return `${textOf(resultCount)} 个结果${bodies} · ${count(length)} 字${truncated ? '（已截断）' : ''}`
    },
  ],
  ['web_fetch', webTextSummary],

  [
    'browser_navigate',
    (result) => {
      if (!isGiven(result.url)) return null
      // The parts build up to `title · engine/channel · note`, where each missing one takes its
      // separator with it. The address stands in for a missing title.
      return pageOf(result) + after(' · ', result.engine) + after('/', result.channel) + after(' · ', result.note, 60)
    },
  ],
  ['browser_reload', navigationSummary],
  ['browser_back', navigationSummary],
  ['browser_forward', navigationSummary],
  [
    'browser_import_storage',
    ({ cancelled, cookies, localStorage }) => {
      if (cancelled) return '用户取消导入'
      // The separators are part of the counts, so a missing one leaves no gap, and with neither
      // only the bare verb remains.
      const counts = [
        after(' · Cookie ', fieldsOf(cookies).applied),
        after(' · localStorage ', fieldsOf(localStorage).applied),
      ]
      return `已导入${counts.join('')}`
    },
  ],
  [
    'browser_snapshot',
    (result) => {
      if (!isGiven(result.elements)) return null
      const frames = listOf(result.blockedIframes).length
      const page = `${listOf(result.elements).length} 个元素 · ${head(pageOf(result), 60)}`
      return page + after(' · epoch ', result.refEpoch) + note(frames, `${frames} 个跨域 iframe`)
    },
  ],
  [
    'browser_a11y_snapshot',
    (result) => {
      if (!Array.isArray(result.nodes)) return null
      // The reported count wins over the length of the list, even when it is 0, since ?? gives way
      // only to null and undefined.
      const nodes = textOf(result.count ?? result.nodes.length)
      return `${nodes} 个 a11y 节点${after(' · ', result.source)} · ${head(pageOf(result), 60)}`
    },
  ],
  [
    'browser_network',
    ({ entries, cleared, count: total }) => {
      if (!Array.isArray(entries)) return null
      if (cleared) return '已清空网络记录'
      // An entry counts once, whether it failed outright or was answered with a status of 400 or
      // more; a missing status reads as 0. Only the listed entries are looked at, while the total
      // may come from the separate count.
      const failures = entries.map(fieldsOf).filter(({ failed, status }) => failed || count(status) >= 400).length
      return `${textOf(total ?? entries.length)} 条请求${note(failures, `${failures} 条异常`)}`
    },
  ],
  [
    'browser_console',
    ({ entries, cleared, count: total, errorCount }) => {
      if (!Array.isArray(entries)) return null
      if (cleared) return '已清空 console 记录'
      return `${textOf(total ?? entries.length)} 条${note(count(errorCount) > 0, `${textOf(errorCount)} 条 error`)}`
    },
  ],
  ...[
    'click',
    'double_click',
    'right_click',
    'fill',
    'type',
    'select_option',
    'hover',
    'drag',
    'scroll',
    'press_key',
  ].map((action) => [`browser_${action}`, pageActionSummary] as const),
  [
    'browser_visual_diff',
    ({ baselineCreated, dimensionChanged, changed, changedPercent }) => {
      // A new baseline and a change of size are told before any percentage is considered.
      if (baselineCreated) return '已创建视觉基准'
      if (dimensionChanged) return '尺寸变化（视口/内容高度不同）'
      const percent = `${count(changedPercent)}%`
      return changed ? `画面有变化 · ${percent} 像素` : `画面无显著变化（${percent}）`
    },
  ],
  [
    'browser_expect',
    ({ total, failed }) => {
      const [all, missed] = [count(total), count(failed)]
      if (!all) return '断言未执行'
      // With 5 in total and 2 failed this gives `断言 3/5 通过 · 2 条未通过`. A total of 0 has already
      // returned as not executed, so it can't read as all passed.
      return missed > 0 ? `断言 ${all - missed}/${all} 通过 · ${missed} 条未通过` : `断言全部通过（${all} 条）`
    },
  ],
  [
    'browser_viewport',
    ({ reset, viewport, mirroredTo }) => {
      // The reset is mentioned only when no viewport came back; with one, its size is shown
      // instead.
      if (!isGiven(viewport)) return reset ? '已恢复默认视口' : '视口已更新'
      const size = fieldsOf(viewport)
      return `视口 ${sizeOf(size)}${note(size.mobile, '移动端')}${after(' · 已同步 ', mirroredTo)}`
    },
  ],
  [
    'browser_screenshot',
    (result) => {
      const { base64, base64Omitted, mime, saveError, path } = result
      // base64Omitted is the mark that sanitizeToolResultForApi leaves in place of the pixels, so
      // a picture is recognized both before and after that step.
      if (!isGiven(base64) && !base64Omitted && mime !== 'image/png') return null
      const shot = `截图 ${sizeOf(result)} · `
      // A failed save is told before the path, so a result holding both doesn't read as saved.
      if (saveError) return `${shot}保存失败：${head(saveError, 40)}`
      if (path) return `${shot}已存 ${fileName(path)}`
      return shot + (isBlank(result) ? '页面未渲染（全黑且无可见内容）' : 'PNG')
    },
  ],
  [
    'browser_pdf',
    ({ bytes, path }) => `PDF ${isGiven(bytes) ? `${Math.round(count(bytes) / 1024)}KB · ` : ''}${fileName(path)}`,
  ],
  [
    'browser_evaluate',
    ({ ok, type, json, truncated: isCut }) => {
      if (ok === false) return '脚本报错'
      const text = textOf(json)
      // The number is the length of the JSON text, not the size of the value; an empty text drops
      // the part.
      return `返回 ${textOf(type) || 'value'}${note(text, `${text.length} 字符`)}${truncated(isCut)}`
    },
  ],
  [
    'browser_export_storage',
    ({ cancelled, cookieCount, localStorageCount, localStorageError }) => {
      if (cancelled) return '已取消导出登录态'
      const cookies = isGiven(cookieCount) && `Cookie ${textOf(cookieCount)} 条`
      const items = isGiven(localStorageCount) && `localStorage ${textOf(localStorageCount)} 项`
      // The error shows only when neither count came back. If the cookies were exported and
      // localStorage failed, the line tells the cookies alone.
      if (!cookies && !items && localStorageError) return `导出失败：${head(localStorageError, 60)}`
      return `已导出 ${joined([cookies, items]) || '登录态'}`
    },
  ],
  [
    'browser_cookies',
    ({ action, count: total, applied, removed, truncated: isCut }) => {
      // A missing action is read as a listing. Below, whatever isn't `set` is told as a removal.
      if (!action || action === 'list') return `Cookie ${count(total)} 条${truncated(isCut)}`
      return action === 'set' ? `已写入 Cookie ${count(applied)} 条` : `已删除 Cookie ${count(removed)} 条`
    },
  ],
  [
    'browser_dialog',
    ({ action, policy, pending, count: total }) => {
      if (action === 'policy') return `对话框策略：${textOf(policy) || 'auto'}`
      // Without an open dialog the line falls back to the number of dialogs; with one it shows its
      // type and the first 40 characters of its message.
      if (!isRecord(pending)) return `对话框 ${count(total)} 条`
      return `当前 ${textOf(pending.type)}：${head(pending.message, 40)}`
    },
  ],
  [
    'browser_route',
    ({ action, added, removed, routes }) => {
      const { id, type, urlPattern } = fieldsOf(added)
      if (action === 'add') return `已加规则 ${textOf(id)} · ${textOf(type)} ${head(urlPattern, 30)}`
      if (action === 'remove') return `已删除规则 ${textOf(removed)}`
      return action === 'clear' ? '已清空请求改写规则' : `请求改写规则 ${listOf(routes).length} 条`
    },
  ],
  [
    'browser_emulate',
    ({ action, geolocation, timezone, locale, permissions }) => {
      if (action === 'reset') return '已重置设备/权限模拟'
      const granted = listOf(permissions).length
      // The location appears as a word only, without its coordinates, and permissions as their
      // number; zero permissions drop out in `joined`.
      const parts = joined([geolocation && '定位', textOf(timezone), textOf(locale), granted && `权限 ${granted}`])
      return parts ? `已模拟 ${parts}` : '设备/权限模拟：无变更'
    },
  ],
  ['browser_har_export', ({ count: total, path }) => `HAR ${count(total)} 条请求 · ${fileName(path)}`],
  [
    'browser_wait_for',
    ({ ok, kind, selector, url, matched }) =>
      ok === false ? '等待超时' : `已等待到 ${textOf(kind ?? selector ?? url ?? matched) || '条件'}`,
  ],
  [
    'browser_tabs',
    ({ tabs, activeTabId }) =>
      isGiven(tabs) ? `${listOf(tabs).length} 个标签 · 当前 ${textOf(activeTabId) || '-'}` : null,
  ],
  [
    'browser_downloads',
    ({ download, downloads }) => {
      // A single download goes before the list, of which the last entry is taken. An empty list
      // gives undefined, which the next check turns into "no downloads".
      const latest = download ?? listOf(downloads).at(-1)
      if (!isRecord(latest)) return '暂无下载'
      return `${textOf(latest.status) || 'download'} · ${textOf(latest.fileName) || textOf(latest.path)}`
    },
  ],
  [
    'browser_upload_file',
    ({ ok, fileName: name, filePath, path }) =>
      ok === false ? '上传失败' : `已上传 ${textOf(name ?? filePath ?? path) || '文件'}`,
  ],
  [
    'browser_observe',
    (result) => {
      const { elements, screenshot, fallbackFrom, engine } = result
      const page = `${listOf(elements).length} 个元素 · ${head(pageOf(result), 60)}`
      const shot = note(isRecord(screenshot), `截图 ${sizeOf(fieldsOf(screenshot))}`)
      // Reads `fallback A->B`, from the engine given up to the one used, with `?` when the latter
      // isn't named.
      const fallback = note(fallbackFrom, `fallback ${textOf(fallbackFrom)}->${textOf(engine) || '?'}`)
      return page + shot + note(isBlank(result), '页面未渲染') + fallback
    },
  ],
  [
    'browser_status',
    ({ browserview, activeEngine }) => {
      if (!isGiven(browserview)) return null
      const view = fieldsOf(browserview)
      return `${pageOf(view) || '空闲'} · ${textOf(activeEngine)}${note(isBlank(view), '页面未渲染')}`
    },
  ],
  ['browser_close', () => '已关闭'],

  [
    'codebase_search',
    ({ results, vectorSearch }) => `${listOf(results).length} 个代码片段${note(vectorSearch, '向量')}`,
  ],
  [
    'grep',
    ({ matches, countOnly, count: total, truncated: isCut, matchesTruncated }) =>
      `${countOnly ? count(total) : listOf(matches).length} 处匹配${truncated(isCut || matchesTruncated)}`,
  ],
  [
    'glob',
    ({ files, truncated: isCut, filesTruncated }) =>
      `${listOf(files).length} 个文件${truncated(isCut || filesTruncated)}`,
  ],
  [
    'lsp',
    ({ kind, hover, locations }) => {
      if (kind === 'hover') return isGiven(hover) ? 'hover' : '无 hover'
      return `${listOf(locations).length} 个位置`
    },
  ],
  [
    'computer',
    (result) => {
      const { action, display, screen, typed, windows, screenshotError, waitedMs, activeWindow } = result
      // Rounds milliseconds to tenths of a second: 1234 becomes 12 tenths and shows as 1.2s.
      const waited = isGiven(waitedMs) && `等了 ${Math.round(count(waitedMs) / 100) / 10}s`
      // Changed and stable speak up only when they are exactly false, so a result without these
      // checks says nothing about the screen. A timeout takes the place of the waiting time.
      return joined([
        textOf(action) || '动作',
        after('屏 ', display),
        isRecord(screen) && sizeOf(screen),
        isGiven(typed) && `输入 ${textOf(typed)} 字`,
        Array.isArray(windows) && `${windows.length} 个窗口`,
        screenshotError && '动作已执行 · 截图失败',
        result.changed === false && '画面未变',
        result.stable === false && '画面仍在变',
        result.timedOut === true ? '等待超时' : waited,
        head(activeWindow, 40),
      ])
    },
  ],
])

/** `error` is a failure that is told apart from the result. */
export function summarizeToolResult(name: string, result?: unknown, error?: unknown): string {
  // A separate error wins over whatever the result says, but the result may still supply an error
  // code and a suggested fix.
  if (error) return failureSummary(error, fieldsOf(result))
  // A folder's listing comes as the bare list of its entries.
  const fields = name === 'fs_list_dir' && Array.isArray(result) ? { entries: result } : result
  // Comes after the wrapping above, as a bare list of entries would otherwise end here with other
  // results that aren't records, such as plain strings.
  if (!isRecord(fields)) return DONE
  if (fields.error) return failureSummary(fields.error, fields)
  // Must come before the general chain: printedSummary would claim any command with stdout and
  // lose the handling of background runs, exit codes and long documents.
  if (name === 'host_exec') return summarizeHostExecResult(fields)
  // With ?? only null or undefined moves on to the next summary; an empty string would end the
  // chain.
  return fileSummary(fields, name) ?? printedSummary(fields, name) ?? OTHER_SUMMARIES.get(name)?.(fields, name) ?? DONE
}

/** Unmet expectations come back as a count, without an error: a page that misses them is no failure of the tool. */
export function unmetExpectation({ failed, results, error }: Fields): string {
  // Returns '' when there is nothing to tell, on which finishedToolRow leaves the field out of its
  // row.
  const missed = count(failed)
  const failure = listOf(results)
    .map(fieldsOf)
    .find(({ pass }) => pass === false)
  if (!missed) return trimmed(error)
  // A failure count without a matching entry in the results still gives a line, though without
  // details.
  if (!failure) return `未通过 ${missed} 条断言`
  const { id, kind, expected, actual } = failure
  // Joins what is there: id `title`, expected `A` and actual `B` read `title，期望 A，实际 B`. The kind
  // stands in for a missing id.
  return [
    trimmed(id || kind),
    isGiven(expected) && `期望 ${textOf(expected)}`,
    isGiven(actual) && `实际 ${textOf(actual)}`,
  ]
    .filter(Boolean)
    .join('，')
}

function failureSummary(error: unknown, { errorCode, suggestedFix }: Fields): string {
  const code = textOf(errorCode)
  // Yields `失败：[CODE] message · fix`; code and fix vanish together with their brackets and
  // separator. The message is cut at 120 characters, the fix is not.
  return `失败：${code && `[${code}] `}${head(error, 120)}${after(' · ', suggestedFix)}`
}

// ---- Commands --------------------------------------------------------------------------------------------------------

/** The command still runs: it was started so, or the wait for it ended first. */
function isBackgroundedHostExec(result: unknown): boolean {
  const { detached, timedOut, stillRunning } = fieldsOf(result)
  // A timeout alone isn't enough: the command may have ended with it, so stillRunning must be true
  // as well.
  return detached === true || (timedOut === true && stillRunning === true)
}

/** Output that is a document rather than a message: its length says more than its beginning. */
const DOCUMENT_RE = /\{|^(?:\/\*|#|import |<!doctype|<html[\s>])/i
/**
 * Anchored at both ends, so it matches only when the whole output is such a word; the exit code is
 * then put before it.
 */
const BARE_VALUE_RE = /^(?:true|false|ok|null|none)$/i

/**
 * The order of the checks carries the meaning: background runs come before exit codes, failures
 * before output, and special forms of output before its plain beginning.
 */
export function summarizeHostExecResult(result?: unknown, error?: unknown): string {
  if (error) return `错误: ${head(error, 160)}`
  if (!isRecord(result)) return DONE
  if (isBackgroundedHostExec(result)) {
    const handle = textOf(result.handle) || after('PID ', result.pid)
    // Early output says more than the handle and goes first; without output, handle or PID a
    // general sentence remains.
    return head(textOf(result.stdout) || (handle ? `已后台启动（${handle}）` : '已转后台继续运行'), 120)
  }
  const code = result.code ?? result.exitCode
  const stderr = trimmed(result.stderr)
  const output = trimmed(result.stdout ?? result.output)
  // On failure stderr is preferred and stdout fills in: code 2 with `no such file` gives `exit 2 ·
  // no such file`.
  if (isGiven(code) && code !== 0) return joined([`exit ${textOf(code)}`, head(stderr || output, 80)])
  // Both tests are needed: a short text with a brace is still shown itself, while 500 characters
  // of JSON become `exit 0 · 输出 500 字`. A missing code is shown as 0.
  if (output.length > 80 && DOCUMENT_RE.test(output)) return `exit ${textOf(code ?? 0)} · 输出 ${output.length} 字`
  if (BARE_VALUE_RE.test(output)) return `exit ${textOf(code ?? 0)} · ${output}`
  // stderr of a command that didn't fail is shown only when stdout is empty.
  if (output || stderr) return clipped(output || stderr, 100)
  return isGiven(code) ? `exit ${textOf(code)}` : NO_OUTPUT
}
