// Puts markup that others have made into the page, such as a diagram: without scripts, handlers, frames and script links.
import DOMPurify from 'dompurify'

export interface AllowedMarkup {
  elements: string[]
  attributes: string[]
}

type Sanitizing = Element & { setHTML?(markup: string, options: { sanitizer: Partial<AllowedMarkup> }): void }

export function setForeignHtml(target: Sanitizing, markup: string, only?: AllowedMarkup) {
  if (target.setHTML) return target.setHTML(markup, { sanitizer: only ?? {} })
  const allowed = only && { ALLOWED_TAGS: only.elements, ALLOWED_ATTR: only.attributes }
  const options = { ALLOW_DATA_ATTR: false, RETURN_DOM_FRAGMENT: true, ...allowed }
  target.replaceChildren(DOMPurify.sanitize(markup, options))
}
