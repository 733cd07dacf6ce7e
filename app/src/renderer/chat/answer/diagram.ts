// A diagram in an answer: drawn as written, else as repaired, else shown as text with the reason.
import { fieldsOf, oneLine } from '../../../foundation/base/unknown-value.ts'
import { setForeignHtml } from '../../ui/foreign-markup.ts'
import { labelButton, t } from '../../ui/i18n.ts'
import { icon } from '../../ui/icons.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { openMermaidLightbox } from './diagram-lightbox.ts'
import { DIAGRAM_ERROR_MAX_CHARS, initMermaidRender, renderMermaidSvg } from './diagram-renderer.ts'
import { sanitizeMermaidCode } from './diagram-repair.ts'

function formatMermaidError(error: unknown) {
  if (!error) return '未知错误'
  const { name, message, str } = fieldsOf(error)
  const text = oneLine(message || str || error)
  // A blocked `eval` is told by the error's name or by its wording, as the name may be lost on the
  // way.
  if (name === 'EvalError' || /content security policy|unsafe-eval/i.test(text))
    return 'CSP 拦截了 Mermaid（需要 script-src 含 unsafe-eval）。请完全重启应用后再试'
  return text.slice(0, DIAGRAM_ERROR_MAX_CHARS) || '渲染失败'
}

/**
 * The box itself leaves the page here, so a caller must not draw into it afterwards.
 */
function showFallback(box: HTMLElement, code: string, error: unknown) {
  console.warn('[mermaid] 流程图渲染失败', error, code)
  box.replaceWith(
    elementOf(html`<div class="msg-mermaid msg-mermaid-error">
      <div class="msg-mermaid-error-title">${t('chat_diagram_invalid')}</div>
      <div class="msg-mermaid-error-detail">${formatMermaidError(error)}</div>
      <pre class="msg-mermaid-fallback">${code}</pre>
    </div>`),
  )
}

/** A diagram is a still picture: its links lead nowhere, here or in a copy of it, and it shows no file. */
function pictureOf(svg: string) {
  // A document made this way has no window, so pictures in the markup are not fetched before they
  // are removed below.
  const inert = document.implementation.createHTMLDocument().body
  setForeignHtml(inert, svg)
  // An SVG link may carry its address in either attribute, so both go.
  for (const link of inert.querySelectorAll('a')) for (const name of ['href', 'xlink:href']) link.removeAttribute(name)
  for (const image of inert.querySelectorAll('img, image')) image.remove()
  return inert.childNodes
}

function showPicture(box: HTMLElement, svg: string) {
  const expand = elementOf(html`<button type="button" class="msg-mermaid-expand-btn">${icon('expand')}</button>`)
  labelButton(expand, 'chat_diagram_expand', 'chat_diagram_expand_hint')
  expand.addEventListener('click', () => openMermaidLightbox(box))
  // `childNodes` is a live list that shrinks as nodes move out. Spreading it first fixes the set
  // of nodes to be moved.
  box.replaceChildren(...pictureOf(svg), expand)
  box.className = 'msg-mermaid msg-mermaid-ok msg-mermaid-has-expand'
}

/** The box is in its place at once. Never fails. */
export async function appendMermaidDiagram(answer: HTMLElement, code: string) {
  const box = elementOf(html`<div class="msg-mermaid msg-mermaid-loading">${t('chat_diagram_drawing')}</div>`)
  answer.append(box)
  if (!code) return showFallback(box, code, '渲染失败')
  // The box already stands in the answer before this first wait, so content appended meanwhile
  // comes after it.
  const renderer = await initMermaidRender()
  if (!renderer) return showFallback(box, code, 'Mermaid 未就绪')

  let failed: { code: string; error: unknown } = { code, error: null }
  // The text as written is tried first. The set drops the second try when the repair has changed
  // nothing or has left nothing.
  for (const candidate of new Set([code, sanitizeMermaidCode(code) || code])) {
    // The answer may have been removed or redrawn during a wait, and then there is no place left
    // to draw in.
    if (!box.isConnected) return
    try {
      // The `await` has to stand inside the `try`: a bare returned promise would reject past the
      // `catch`, and the repaired text would not be tried.
      return showPicture(box, await renderMermaidSvg(renderer, candidate))
    } catch (error) {
      failed = { code: candidate, error }
    }
  }
  // Shows the last text tried with its own error, so the reason fits the code beneath it.
  showFallback(box, failed.code, failed.error)
}
