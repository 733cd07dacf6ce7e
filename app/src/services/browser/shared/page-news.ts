// What happened on a page without the agent being asked. Its next answer from there tells it.
import { joinNotes } from '../call-args.ts'

/** A page may open dialogs and windows without end. */
const MAX_NEWS = 5

export type PageNews = ReturnType<typeof createPageNews>

export function createPageNews() {
  let news: string[] = []
  return {
    add(text: string) {
      news = [...news, text].slice(-MAX_NEWS)
    },
    /** Each is told once. */
    tell<Result extends { note?: string }>(result: Result): Result {
      if (!news.length) return result
      const note = joinNotes(...news, result.note)
      news = []
      return { ...result, note }
    },
  }
}
