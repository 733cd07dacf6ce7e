// The text to speak for a reply, and the way back from it into the page. It is taken from the rendered answer itself,
// so the mark can never stand on one sentence while another is read.
import { type TextSpan, ttsSpeakableText } from '../../../foundation/messages/spoken-text.ts'

const UNSPOKEN = 'pre, svg, button, script, style, .msg-mermaid'
const BLOCKS = 'p, li, ol, ul, h1, h2, h3, h4, h5, h6, blockquote, td, th, dt, dd, figcaption, summary, div'

export interface TtsTextMap {
  text: string
  /** Where each text node lies in the text. White space that was trimmed away lies outside it. */
  parts: (TextSpan & { node: Node })[]
}

/** The thinking is never read aloud. */
function ttsAnswerElOf(bubble: HTMLElement) {
  const answer = bubble.querySelector<HTMLElement>(':scope > .msg-answer')
  return answer ?? (bubble.querySelector('.msg-thinking-outer, .msg-thinking') ? null : bubble)
}

export function ttsTextMapOf(bubble: HTMLElement): TtsTextMap {
  const root = ttsAnswerElOf(bubble)
  const parts: TtsTextMap['parts'] = []
  if (!root) return { text: '', parts }

  let text = ''
  let lastBlock: Element | null = null
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const value = node.nodeValue!
    const parent = node.parentElement!
    if (value.includes('\r') || parent.closest(UNSPOKEN)) continue
    const block = parent.closest(BLOCKS)
    // The space between two emphasised words is a node of its own, and without it they would be read as one word.
    if (!value.trim() && block !== lastBlock) continue
    if (text && block !== lastBlock) text += '\n'
    lastBlock = block
    const start = text ? text.length : value.trimStart().length - value.length
    parts.push({ node, start, end: start + value.length })
    text = text ? text + value : value.trimStart()
  }
  return { text: text.trimEnd(), parts }
}

export const ttsTextOfBubble = (bubble: HTMLElement) =>
  ttsTextMapOf(bubble).text || ttsSpeakableText(ttsAnswerElOf(bubble)?.dataset.rawContent ?? '')

export function ttsRangesForSpan({ parts }: TtsTextMap, span: TextSpan) {
  return parts
    .filter(({ node, start, end }) => node.isConnected && start < span.end && span.start < end)
    .map(({ node, start, end }) => {
      const range = new Range()
      range.setStart(node, Math.max(start, span.start) - start)
      range.setEnd(node, Math.min(end, span.end) - start)
      return range
    })
}
