// The rich form of a finished answer: its markdown, its links, and the places of its diagrams.
import { gatewayCall } from '../../core/gateway.ts'
import { setHtml } from '../../ui/markup.ts'
import { onActivate } from '../activation.ts'
import { nudgeChatFollowSettle } from '../scroll/settle.ts'
import { bindAnswerMarkdownMedia } from './answer-figures.ts'
import { appendMermaidDiagram } from './diagram.ts'
import { hasAnswerMarkdown, renderAnswerMarkdownToHtml } from './markdown.ts'
import { scanAnswerBlocks } from './markdown-blocks.ts'

interface AnswerSegment {
  type: 'text' | 'mermaid'
  value: string
}

function splitAnswerMermaidSegments(text: string) {
  const segments: AnswerSegment[] = []
  for (const block of scanAnswerBlocks(text)) {
    const last = segments.at(-1)
    if (block.type === 'fence' && /^mermaid\b/i.test(block.lang)) segments.push({ type: 'mermaid', value: block.value })
    else if (last?.type === 'text') last.value += `\n${block.raw}`
    else segments.push({ type: 'text', value: block.raw })
  }
  return segments
}

/** A link holds its address only as data and opens in the system's browser, so the window never navigates. */
function openAnswerMarkdownLink(url: string) {
  if (!/^https?:\/\//i.test(url)) return
  gatewayCall('host.open_url', { url }).catch((error: unknown) => console.warn('打开链接失败', error))
}

function bindAnswerMarkdownLinks(root: Element) {
  for (const link of root.querySelectorAll<HTMLElement>('a.msg-md-link'))
    onActivate(link, () => openAnswerMarkdownLink(link.dataset.url ?? ''))
}

function appendTextSegment(answer: HTMLElement, text: string) {
  const segment = answer.appendChild(document.createElement('div'))
  if (hasAnswerMarkdown(text)) {
    segment.className = 'msg-answer-md'
    setHtml(segment, renderAnswerMarkdownToHtml(text))
    bindAnswerMarkdownLinks(segment)
    bindAnswerMarkdownMedia(segment)
  } else {
    segment.className = 'msg-answer-text'
    segment.textContent = text
  }
}

/** False when the text is no markdown; the element is then left alone. Diagrams go on drawing after the return. */
export function renderAssistantAnswerContent(answer: HTMLElement, content: string): boolean {
  if (!hasAnswerMarkdown(content)) return false
  answer.replaceChildren()
  answer.classList.add('msg-answer-rich')
  answer.dataset.rawContent = content

  const drawings: Promise<void>[] = []
  for (const { type, value } of splitAnswerMermaidSegments(content)) {
    if (type === 'mermaid') drawings.push(appendMermaidDiagram(answer, value.trim()))
    else appendTextSegment(answer, value.trim())
  }
  if (drawings.length) void Promise.all(drawings).then(nudgeChatFollowSettle)
  return true
}
