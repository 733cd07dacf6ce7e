// The text of an answer, by its kind.
import { type ExtractedContent, extractMainContent, isNestedTooDeep } from './extract.ts'
import { htmlToText } from './text.ts'

export interface PageText extends Partial<Pick<ExtractedContent, 'title' | 'matched'>> {
  mode: ExtractedContent['mode'] | 'raw'
  text: string
}

export interface PageSource {
  body: string
  contentType: string
  /** Wants the text of the whole page. */
  isPlain: boolean
}

/** Null for what is no text. */
export function pageTextOf({ body, contentType, isPlain }: PageSource): PageText | null {
  const isHtml = contentType ? /html/i.test(contentType) : /^\s*<(!doctype|html)/i.test(body.slice(0, 200))
  if (isHtml && (isPlain || isNestedTooDeep(body))) return { mode: 'plain', text: htmlToText(body) }
  if (isHtml) return extractMainContent(body)
  return !contentType || /json|text|xml|javascript|csv/i.test(contentType) ? { mode: 'raw', text: body } : null
}
