// The marks inside one run of an answer's text: code spans, media, emphasis and web links.
import { escapeHtml, Html, html } from '../../ui/markup.ts'
import { answerFigurePlaceholderHtml, isRenderableAnswerMediaPath } from './media-paths.ts'

const CODE_RE = /(?<!`)(`{2,})([^`\n]+)\1(?!`)|`([^`\n]+)`/g
const BOLD_RE = /\*\*([^*\n]+)\*\*/g
const STRIKE_RE = /~~([^~\n]+)~~/g
const ITALIC_RE = /(?<![*\w])\*([^*\n]+)\*(?!\*)/g
// These two also match a bracket without a target, so that a long row of brackets is read once, not once per bracket.
export const MEDIA_RE = /!\[([^\]\n]*)(?:\]\(([^)\n]{1,4096})\))?/g
const LINK_RE = /\[([^\]\n]+)(?:\]\((https?:\/\/[^)\s]{1,4096})\))?/g

// A finished piece is set aside, so that later rules leave it alone. Its number between two marks keeps its place.
const MARK = '\u0001'
const RESERVED_RE = /[\u0001\u0002]/g
const PLACE_RE = /\u0001(\d+)\u0001/g

export function hasInlineMarkdown(text: string) {
  return (
    [BOLD_RE, CODE_RE].some((pattern) => text.search(pattern) >= 0) ||
    text.matchAll(LINK_RE).some(([, , address]) => address) ||
    text.matchAll(MEDIA_RE).some(([, , source]) => source && isRenderableAnswerMediaPath(source))
  )
}

/** Label and address are already escaped. An address that earlier rules have put markup into is no address. */
function linkMarkup(written: string, label: string, address?: string) {
  if (!address || address.includes(MARK) || address.includes('<')) return written
  return `<a class="msg-md-link" role="link" tabindex="0" data-url="${address}" title="${address}">${label}</a>`
}

/** A line feed becomes a line break. */
export function renderAnswerInline(raw: string): Html {
  const pieces: { written: string; markup: Html }[] = []
  const setAside = (written: string, markup: Html) => `${MARK}${pieces.push({ written, markup }) - 1}${MARK}`
  const asWritten = (text: string) => text.replace(PLACE_RE, (_place, at: string) => pieces[Number(at)]!.written)

  function setMediaAside(reference: string, alt: string, source?: string) {
    if (!source) return reference
    const written = asWritten(reference)
    const figure = answerFigurePlaceholderHtml(asWritten(alt).trim(), asWritten(source).trim())
    return setAside(written, figure ?? html`${written}`)
  }

  const text = raw
    .replace(RESERVED_RE, '')
    .replace(CODE_RE, (written, _marks, long, short) => setAside(written, html`<code>${long ?? short}</code>`))
    .replace(MEDIA_RE, setMediaAside)

  return new Html(
    escapeHtml(text)
      .replace(BOLD_RE, '<strong>$1</strong>')
      .replace(STRIKE_RE, '<del>$1</del>')
      .replace(ITALIC_RE, '<em>$1</em>')
      .replace(LINK_RE, linkMarkup)
      .replaceAll('\n', '<br>')
      .replace(PLACE_RE, (_place, at: string) => pieces[Number(at)]!.markup.toString()),
  )
}
