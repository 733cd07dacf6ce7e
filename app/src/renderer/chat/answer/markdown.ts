// The markdown of finished answers: whether a text holds any, and the few elements that it becomes.
import { type Html, html } from '../../ui/markup.ts'
import {
  type AnswerList,
  type AnswerTable,
  isMarkedLine,
  parseTextBlocks,
  scanAnswerBlocks,
  type TextBlock,
} from './markdown-blocks.ts'
import { hasInlineMarkdown, renderAnswerInline } from './markdown-inline.ts'

/** Rules, italics and strike-through alone are too easily written by accident to count. */
export function hasAnswerMarkdown(text: string) {
  return scanAnswerBlocks(text).some(({ type, value }) => {
    if (type === 'fence') return true
    const lines = value.split('\n')
    return lines.some((_line, at) => isMarkedLine(lines, at)) || hasInlineMarkdown(value)
  })
}

function renderAnswerTableHtml({ head, aligns, rows }: AnswerTable) {
  const cellHtml = (tag: string, text = '', align = '') =>
    html`<${tag}${align && html` style="text-align:${align}"`}>${renderAnswerInline(text)}</${tag}>`
  const rowHtml = (tag: string, cells: string[]) =>
    html`<tr>${head.map((_title, at) => cellHtml(tag, cells[at], aligns[at]))}</tr>`
  const body = rows.map((cells) => rowHtml('td', cells))
  const table = html`<table class="msg-md-table"><thead>${rowHtml('th', head)}</thead><tbody>${body}</tbody></table>`
  return html`<div class="msg-md-table-wrap">${table}</div>`
}

/** Items keep their written numbers. One that only repeats the number before it, as in "1. 1. 1.", counts on. */
function renderAnswerListHtml({ ordered, items }: AnswerList): Html {
  const tag = ordered ? 'ol' : 'ul'
  const itemsHtml = items.map(({ text, number, lists }, at) => {
    const value = number !== items[at - 1]?.number && html` value="${number}"`
    return html`<li${value}>${renderAnswerInline(text)}${lists.map(renderAnswerListHtml)}</li>`
  })
  return html`<${tag} class="msg-md-list">${itemsHtml}</${tag}>`
}

function renderTextBlockHtml(block: TextBlock): Html {
  switch (block.type) {
    case 'table':
      return renderAnswerTableHtml(block)
    case 'heading':
      return html`<h${block.level} class="msg-md-h">${renderAnswerInline(block.title)}</h${block.level}>`
    case 'rule':
      return html`<hr class="msg-md-hr">`
    case 'quote':
      return html`<blockquote class="msg-md-quote">${renderAnswerInline(block.text)}</blockquote>`
    case 'list':
      return renderAnswerListHtml(block)
    case 'paragraph':
      return html`<p class="msg-md-p">${renderAnswerInline(block.text)}</p>`
  }
}

const renderAnswerFenceHtml = ({ value, lang }: { value: string; lang: string }) =>
  html`<pre class="msg-md-pre"${lang && html` data-lang="${lang}"`}><code>${value}</code></pre>`

/** Block by block, and each only when it is asked for. */
export function* renderAnswerMarkdownToHtml(source: string): Generator<Html> {
  for (const block of scanAnswerBlocks(source)) {
    if (block.type === 'fence') yield renderAnswerFenceHtml(block)
    else yield* parseTextBlocks(block.value).map(renderTextBlockHtml)
  }
}
