// Shows the page's first uncaught error in the conversation, where the user can read and copy it.
import { $ } from '../ui/dom.ts'
import { html, insertHtml } from '../ui/markup.ts'

function showPageError({ error, message }: ErrorEvent) {
  if (!error) return // the browser's own notices, such as a size observer's loop, are no faults
  window.removeEventListener('error', showPageError)
  const text: string = error.stack || message || '未知渲染错误'
  const bubble = html`<div class="msg assistant error"><pre class="msg-answer page-error">${text}</pre></div>`
  insertHtml($('chat-list'), 'beforeend', bubble)
}

export function initPageErrorDisplay() {
  window.addEventListener('error', showPageError)
}
