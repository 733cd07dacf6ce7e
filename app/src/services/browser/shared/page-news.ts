// What happened on a page without the agent being asked. Its next answer from there tells it.
import { fieldsOf, parseJsonOrUndefined, textOf } from '../../../foundation/base/unknown-value.ts'
import { joinNotes } from '../call-args.ts'
import { TIMELINE_CHANNEL } from '../journals/marks.ts'

/** A page may open dialogs and windows without end. */
const MAX_NEWS = 5
const FIELD_CHARS = 200
const READING_METHODS = ['GET', 'HEAD', 'OPTIONS']
/** Then it was no submission, or its end was missed. */
const LONGEST_ANSWER_MS = 120_000

export type PageNews = ReturnType<typeof createPageNews>

export function createPageNews() {
  let news: string[] = []
  /** What the page's scripts send and the server has not answered yet. The form still stands there meanwhile. */
  const unanswered = new Map<unknown, { request: string; at: number }>()

  /** All of them: beside an order there is often one that only counts the click. */
  function pending(): string | false {
    const fresh = unanswered.values().filter(({ at }) => Date.now() - at <= LONGEST_ANSWER_MS)
    const requests = [...new Set(fresh.map(({ request }) => request))].slice(-MAX_NEWS).join('、')
    return (
      requests !== '' &&
      `页面已发出 ${requests}，服务器还没有答复：如果这是一次提交（预订、订单、付款），不要再次点击，稍后再用 browser_snapshot 查看结果`
    )
  }

  function add(text: string) {
    news = [...news.filter((earlier) => earlier !== text), text].slice(-MAX_NEWS)
  }

  return {
    add,
    /** Takes a row of the page's timeline. */
    follow(row: string) {
      const { channel, type, value } = fieldsOf(parseJsonOrUndefined(row))
      if (channel === TIMELINE_CHANNEL && type === 'invalid')
        add(`浏览器的表单校验没有通过，表单很可能没有提交：「${textOf(value).slice(0, FIELD_CHARS)}」`)
      if (channel === TIMELINE_CHANNEL && type === 'altered')
        add(`离开输入框之后，页面自己改了它的内容，请核对是不是你要的：「${textOf(value).slice(0, FIELD_CHARS)}」`)
      if (channel === TIMELINE_CHANNEL && type === 'passed')
        add(`此前的一步之后，页面短暂显示过一条提示，现在已经消失：「${textOf(value).slice(0, FIELD_CHARS)}」`)
    },
    /** `type` as the browser names it: a form's own request is waited for, and a beacon is none of the user's business. */
    sends(key: unknown, { type, method, url }: { type: string; method: string; url: string }) {
      if (!/^(fetch|xhr)$/i.test(type) || READING_METHODS.includes(method)) return
      unanswered.set(key, { request: `${method} ${url.replace(/[?#].*/s, '')}`, at: Date.now() })
    },
    isAnswered: (key: unknown) => void unanswered.delete(key),
    /** Another document has taken the page's place. */
    awaitsNothing: () => unanswered.clear(),
    /** Each is told once, but what is still unanswered each time. A failure reaches the agent without its note. */
    tell<Result extends { note?: string; errorCode?: string }>(result: Result): Result {
      const waiting = pending()
      if ((!news.length && !waiting) || result.errorCode) return result
      const note = joinNotes(...news, waiting, result.note)
      news = []
      return { ...result, note }
    },
  }
}
