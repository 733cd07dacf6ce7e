// Writes the page's own HTML; foreign-markup.ts takes that of others. Text becomes markup only through the `html` tag, which
// escapes whatever it is handed.

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

export const escapeHtml = (value: unknown) => String(value ?? '').replace(/[&<>"']/g, (sign) => ENTITIES[sign]!)

/** Markup that is safe to put into the page. */
export class Html {
  readonly #text: string

  constructor(text: string) {
    this.#text = text
  }

  toString() {
    return this.#text
  }
}

/** Lists are joined; `false`, null and undefined stand for nothing, so that `${shown && html`…`}` reads well. */
export type HtmlValue = Html | string | number | false | null | undefined | readonly HtmlValue[]

function markupOf(value: HtmlValue): string {
  if (value instanceof Html) return value.toString()
  if (Array.isArray(value)) return value.map(markupOf).join('')
  return value === false ? '' : escapeHtml(value)
}

/** Values are safe as text and inside quoted attributes. */
export const html = (parts: TemplateStringsArray, ...values: HtmlValue[]) =>
  new Html(parts.reduce((text, part, at) => text + markupOf(values[at - 1]) + part))

export function setHtml(target: Element, content: HtmlValue) {
  target.innerHTML = markupOf(content)
}

const lastWritten = new WeakMap<Element, string>()

/** For an element that is refreshed all the time, and only through this function. */
export function setHtmlIfChanged(target: Element, content: HtmlValue) {
  const markup = markupOf(content)
  if (lastWritten.get(target) === markup) return
  lastWritten.set(target, markup)
  target.innerHTML = markup
}

export function insertHtml(target: Element, where: InsertPosition, content: HtmlValue) {
  target.insertAdjacentHTML(where, markupOf(content))
}

/** The first element of the markup, not yet in the page. */
export function elementOf<T extends Element = HTMLElement>(content: Html): T {
  const template = document.createElement('template')
  setHtml(template, content)
  return template.content.firstElementChild as T
}
