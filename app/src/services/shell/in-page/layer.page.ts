// Where the shell draws: closed shadow trees over the page, which can neither look into them nor press their buttons.

import type { BoxText } from '../shell.ts'

/**
 * Every layer gets its own copy. `all: initial` cuts off the styles inherited from the page but
 * leaves custom properties alone, so the `var()` colours still follow the page's theme. The
 * doubled `.row.row` outweighs the hover rule, which would otherwise repaint the primary button.
 */
const STYLE = `
  :host { all: initial; color-scheme: inherit; color: var(--ink); font: var(--text-md) / 1.5 var(--font); }
  * { box-sizing: border-box; margin: 0; }
  button, input { font: inherit; color: inherit; }
  button { border: 0; background: none; text-align: start; }
  :disabled { color: var(--ink-off); }
  :focus-visible { outline: 2px solid var(--live); outline-offset: -1px; }
  dialog, .menu { color: inherit; background: var(--raised, Canvas); border: 1px solid var(--line);
    border-radius: var(--r-l); box-shadow: var(--shadow); user-select: none; }
  dialog { margin: auto; width: 440px; padding: 20px; }
  dialog[open] { display: grid; gap: 12px; grid-template-columns: minmax(0, 1fr); }
  dialog::backdrop { background: var(--scrim); }
  h2 { font-size: var(--text-lg); font-weight: 600; }
  p { white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
  .detail { color: var(--ink-2); max-height: 50vh; overflow-y: auto; }
  .problem { color: var(--bad); }
  .problem:empty { display: none; }
  .row { display: flex; gap: 8px; justify-content: end; }
  .row > button, input { height: 28px; padding: 0 12px; white-space: nowrap; background: none;
    border: 1px solid var(--line-strong); border-radius: var(--r-m); }
  .row > input { flex: 1; min-width: 0; padding: 0 8px; }
  .row > .apart { margin-inline-end: auto; }
  .row > button:hover:enabled { background: var(--hover); }
  .row.row > .primary:enabled { border-color: var(--solid); background: var(--solid); color: var(--on-solid); }
  dialog.picker { width: 560px; }
  .folders { height: 300px; overflow-y: auto; padding: 4px; background: var(--well); border-radius: var(--r-m); }
  .menu { position: fixed; inset: auto; min-width: 140px; padding: 4px; }
  :is(.menu, .folders) button { display: block; width: 100%; height: 28px; padding: 0 10px; border-radius: var(--r-m);
    overflow: hidden; white-space: nowrap; text-overflow: ellipsis; }
  :is(.menu, .folders) button:is(:hover:enabled, .active) { background: var(--hover); }
  hr { margin: 4px 0; border: 0; border-top: 1px solid var(--line); }
  .view { position: fixed; z-index: 2; overflow: hidden; touch-action: none; }
  .view > canvas { display: block; }
  .view > textarea { position: absolute; width: 1px; height: 1px; padding: 0; border: 0; opacity: 0; pointer-events: none; }
  .grip { position: fixed; z-index: 2147483647; }
`

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]>,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag)
  // These are properties and not attributes, so handlers such as `onclick` can be given as
  // functions, but a class must be called `className`.
  Object.assign(made, properties)
  // A string becomes a text node and is never parsed as markup, so labels and folder names may
  // hold any characters.
  made.append(...children)
  return made
}

/**
 * A pair holds the English text second. Every other language, also a page without `lang`, gets the
 * first.
 */
export const inPageLanguage = (text: BoxText) =>
  typeof text === 'string' ? text : text[document.documentElement.lang.startsWith('en') ? 1 : 0]

/** Obeys only the user, not a script. `clicks` is 2 for the second click of a double click. */
export function button(label: string, run: (clicks: number) => void, className = '') {
  // `detail` is 0 when the button is pressed by the keyboard, so a caller that tests `clicks < 2`
  // lets Enter and Space through.
  const onclick = ({ isTrusted, detail }: MouseEvent) => isTrusted && run(detail)
  return element('button', { type: 'button', className, onclick }, label)
}

/** Answers the function that takes the layer away again. */
export function addLayer(content: Node[], parent: Element = document.documentElement): () => void {
  // The host element is the only part that the page can find; with a closed root its `shadowRoot`
  // reads as null.
  const host = element('div', {})
  host.attachShadow({ mode: 'closed' }).append(element('style', {}, STYLE), ...content)
  // What is typed and clicked here is none of the page's business.
  for (const type of ['keydown', 'keyup', 'click', 'mousedown', 'pointerdown', 'paste', 'input'])
    host.addEventListener(type, (event) => event.stopPropagation())
  // `showModal` counts on this default parent: its observer sees only the direct children of the
  // root element.
  parent.append(host)
  return () => host.remove()
}

/** Shows the dialog until it is given an answer. Every other end, also its removal by the page, answers `cancelled`. */
export function showModal<T>(cancelled: T, build: (answer: (value: T) => void) => HTMLDialogElement): Promise<T> {
  // A promise settles once and ignores what follows, so the buttons, the closing and the removal
  // may all call `resolve`; the first one counts.
  const { promise, resolve } = Promise.withResolvers<T>()
  const dialog = build(resolve)
  const remove = addLayer([dialog])
  // Covers a page that clears the document's content: a dialog taken out that way fires no `close`
  // that could be relied on, and the caller would wait forever.
  const removal = new MutationObserver(() => dialog.isConnected || resolve(cancelled))
  removal.observe(document.documentElement, { childList: true })
  // Escape ends up here. After a real answer, the `close()` below also fires this, without effect
  // by then.
  dialog.onclose = () => resolve(cancelled)
  dialog.showModal()
  // Runs for every kind of end. The dialog is closed while it is still in the document, as a
  // removed one could not hand the focus back; only then does the layer go.
  return promise.finally(() => {
    removal.disconnect()
    dialog.close() // gives the focus back
    remove()
  })
}
