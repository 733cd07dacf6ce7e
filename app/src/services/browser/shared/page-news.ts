// What happened on a page without the agent being asked. Its next answer from there tells it.
import { fieldsOf, parseJsonOrUndefined, textOf } from '../../../foundation/base/unknown-value.ts'
import { joinNotes } from '../call-args.ts'
import { TIMELINE_CHANNEL } from '../journals/marks.ts'

/** A page may open dialogs and windows without end. */
const MAX_NEWS = 5
const FIELD_CHARS = 200
const MEANINGS: ReadonlyMap<unknown, string> = new Map([
  ['invalid', '浏览器的表单校验没有通过，表单很可能没有提交'],
  ['altered', '离开输入框之后，页面自己改了它的内容，请核对是不是你要的'],
  ['passed', '此前的一步之后，页面短暂显示过一条提示，现在已经消失'],
])

export type PageNews = ReturnType<typeof createPageNews>

export function createPageNews() {
  let news: string[] = []

  function add(text: string) {
    news = [...news.filter((earlier) => earlier !== text), text].slice(-MAX_NEWS)
  }

  return {
    add,
    /** Takes a row of the page's timeline. */
    follow(row: string) {
      const { channel, type, value } = fieldsOf(parseJsonOrUndefined(row))
      const meaning = channel === TIMELINE_CHANNEL && MEANINGS.get(type)
      if (meaning) add(`${meaning}：「${textOf(value).slice(0, FIELD_CHARS)}」`)
    },
    /** Each is told once. A failure reaches the agent without its note. */
    tell<Result extends { note?: string; errorCode?: string }>(result: Result): Result {
      if (!news.length || result.errorCode) return result
      const note = joinNotes(...news, result.note)
      news = []
      return { ...result, note }
    },
  }
}
