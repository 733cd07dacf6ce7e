// The markdown of finished answers: whether a text holds any, and the few elements that it becomes.
import { type Html, html } from '../../ui/markup.ts'
import { type AnswerTable, isMarkedLine, parseTextBlocks, scanAnswerBlocks, type TextBlock } from './markdown-blocks.ts'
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
    case 'list': {
      const tag = block.ordered ? 'ol' : 'ul'
      const items = block.items.map((item) => html`<li>${renderAnswerInline(item)}</li>`)
      return html`<${tag} class="msg-md-list">${items}</${tag}>`
    }
    case 'paragraph':
      return html`<p class="msg-md-p">${renderAnswerInline(block.text)}</p>`
  }
}

const renderAnswerFenceHtml = ({ value, lang }: { value: string; lang: string }) =>
  html`<pre class="msg-md-pre"${lang && html` data-lang="${lang}"`}><code>${value}</code></pre>`

export function renderAnswerMarkdownToHtml(source: string): Html {
  const blocks = scanAnswerBlocks(source).flatMap((block) =>
    block.type === 'fence'
      ? renderAnswerFenceHtml(block)
      : Array.from(parseTextBlocks(block.value), renderTextBlockHtml),
  )
  return html`${blocks.map((block, at) => [at > 0 && '\n', block])}`
}
