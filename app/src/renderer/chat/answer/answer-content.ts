// The rich form of a finished answer: its markdown, its links, and the places of its diagrams.
import { gatewayCall } from '../../core/gateway.ts'
import { type Html, setHtml } from '../../ui/markup.ts'
import { onActivate } from '../activation.ts'
import { nudgeChatFollowSettle } from '../scroll/settle.ts'
import { bindAnswerMarkdownMedia } from './answer-figures.ts'
import { appendMermaidDiagram } from './diagram.ts'
import { hasAnswerMarkdown, renderAnswerMarkdownToHtml } from './markdown.ts'
import { scanAnswerBlocks } from './markdown-blocks.ts'

/** Making, styling and laying out this much markup takes a small part of a frame. */
export const SLICE_CHARS = 6000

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

function appendBlocks(segment: HTMLElement, blocks: Html[]) {
  const slice = document.createElement('div')
  setHtml(slice, blocks)
  bindAnswerMarkdownLinks(slice)
  bindAnswerMarkdownMedia(slice)
  segment.append(...slice.children)
}

function* appendTextSegment(answer: HTMLElement, text: string) {
  const isMarkdown = hasAnswerMarkdown(text)
  const segment = answer.appendChild(document.createElement('div'))
  segment.className = isMarkdown ? 'msg-answer-md' : 'msg-answer-text'
  if (!isMarkdown) return segment.append(text)

  const blocks: Html[] = []
  let chars = 0
  for (const block of renderAnswerMarkdownToHtml(text)) {
    blocks.push(block)
    chars += String(block).length
    if (chars < SLICE_CHARS) continue
    appendBlocks(segment, blocks.splice(0))
    chars = 0
    yield
  }
  appendBlocks(segment, blocks)
}

/** Fills an empty element, and pauses after each slice of a long text. Diagrams go on drawing after its end. */
export function* drawAnswerInSlices(answer: HTMLElement, content: string): Generator<void> {
  answer.dataset.rawContent = content
  if (!hasAnswerMarkdown(content)) return answer.append(content)
  answer.classList.add('msg-answer-rich')

  const drawings: Promise<void>[] = []
  for (const { type, value } of splitAnswerMermaidSegments(content)) {
    if (type === 'mermaid') drawings.push(appendMermaidDiagram(answer, value.trim()))
    else yield* appendTextSegment(answer, value.trim())
  }
  if (drawings.length) void Promise.all(drawings).then(nudgeChatFollowSettle)
}

export function renderAssistantAnswerContent(answer: HTMLElement, content: string) {
  Array.from(drawAnswerInSlices(answer, content))
}
