// The page's icons: outlines in a box of 24 by 24, drawn in the colour of the text around them.
import { Html, html, insertHtml } from './markup.ts'

/**
 * Keeps each outline once in the page and lets every icon refer to it. At start-up `initIcons`
 * turns this table into hidden SVG symbols whose ids are "i-" plus the key; `icon` then returns a
 * small element that points at such an id, so repeated icons don't repeat their paths. A key is
 * therefore also part of an id, and renaming one means changing every reference to it, including
 * those in static markup.
 */
const OUTLINES = {
  back: '<path d="M11 5 4 12l7 7M4 12h17"/>',
  box: '<path d="m12 3.5 8 4v9l-8 4-8-4v-9zM4 7.5l8 4 8-4M12 11.5v9"/>',
  branch:
    '<circle cx="7" cy="5.5" r="2"/><circle cx="7" cy="18.5" r="2"/><circle cx="17" cy="8.5" r="2"/><path d="M7 7.5v9M17 10.5c0 3.5-4 3.5-7 4.2-1.7.4-3 1-3 1.8"/>',
  check: '<path d="m4.5 12.5 5 5L19.5 7"/>',
  changes: '<path d="M5 4h14v16H5zM12 7.5v5M9.5 10h5M9.5 16h5"/>',
  clip: '<path d="m19 11-7.5 7.5a4.5 4.5 0 0 1-6.4-6.4L13 4.3a3 3 0 0 1 4.3 4.3l-7.7 7.7a1.5 1.5 0 0 1-2.2-2.2l7-7"/>',
  clock: '<circle cx="12" cy="12" r="8.5"/><path d="M12 7.5V12l3 2"/>',
  close: '<path d="m4 4 16 16M20 4 4 20"/>',
  copy: '<path d="M9 9h11v11H9zM15 9V4H4v11h5"/>',
  dash: '<path d="M4 7h4M10 7h4M16 7h4M4 17h4M10 17h4M16 17h4M4 7v10M20 7v10"/>',
  down: '<path d="m6 9 6 6 6-6"/>',
  expand: '<path d="M14 4h6v6M20 4l-7 7M10 20H4v-6M4 20l7-7"/>',
  fence: '<path d="M12 3.5 19 6v6c0 4.2-2.8 7-7 8.5C7.8 19 5 16.2 5 12V6z"/>',
  unfenced:
    '<path d="M9 4.6 12 3.5 19 6v6c0 1.2-.2 2.3-.7 3.3M15.5 18.7A13 13 0 0 1 12 20.5C7.8 19 5 16.2 5 12V7.5M3.5 3.5l17 17"/>',
  file: '<path d="M8 4h7l3 3v13H8zM15 4v4h4"/>',
  folder: '<path d="M3.5 6.5h6l2 2h9V18h-17z"/>',
  globe: '<circle cx="12" cy="12" r="8.5"/><path d="M3.5 12h17M12 3.5c5 5 5 12 0 17M12 3.5c-5 5-5 12 0 17"/>',
  help: '<circle cx="12" cy="12" r="8.5"/><path d="M9.6 9.6a2.4 2.4 0 1 1 3.5 2.2c-.8.4-1.1.9-1.1 1.7M12 16.6h.01"/>',
  index: '<path d="M4 6h16M4 11h6M4 16h5"/><circle cx="15.5" cy="14.5" r="3.5"/><path d="m18.2 17.2 2.8 2.8"/>',
  lines: '<path d="M5 7h14M5 12h14M5 17h14"/>',
  max: '<path d="M4 4h16v16H4z"/>',
  menu: '<path d="M4 7h16M4 12h16M4 17h16"/>',
  mic: '<rect x="9" y="3.5" width="6" height="11" rx="3"/><path d="M5.5 11.5a6.5 6.5 0 0 0 13 0M12 18v3"/>',
  min: '<path d="M3 12h18"/>',
  panel: '<path d="M4 5h16v14H4zM14 5v14"/>',
  peers:
    '<circle cx="12" cy="5.5" r="2.5"/><circle cx="5.5" cy="18" r="2.5"/><circle cx="18.5" cy="18" r="2.5"/><path d="m10.8 7.8-4 8M13.2 7.8l4 8M8 18h8"/>',
  phone: '<path d="M7 3.5h10v17H7zM11 17.5h2"/>',
  open: '<rect x="5" y="5" width="14" height="14" rx="2"/>',
  plus: '<path d="M12 5v14M5 12h14"/>',
  pulse: '<path d="M3 12h4l3-7 4 14 3-7h4"/>',
  restore: '<path d="M4 8h12v12H4zM8 8V4h12v12h-4"/>',
  send: '<path d="M12 19V5M6 11l6-6 6 6"/>',
  server: '<path d="M4 5h16v6H4zM4 13h16v6H4zM7.5 8h.01M7.5 16h.01"/>',
  settings: '<path d="M4 7h9M19 7h1M4 17h1M11 17h9"/><circle cx="16" cy="7" r="2.6"/><circle cx="8" cy="17" r="2.6"/>',
  speaker: '<path d="M4 9.5v5h3.5L12 18.5v-13L7.5 9.5zM15.5 9a4.5 4.5 0 0 1 0 6M18 6.5a8 8 0 0 1 0 11"/>',
  speech: '<path d="M4 5h16v11H10l-4 3.5V16H4zM8.5 10.5h.01M12 10.5h.01M15.5 10.5h.01"/>',
  spread: '<path d="M11 7 6 12l5 5M6 12h13"/>',
  stop: '<rect x="6.5" y="6.5" width="11" height="11" rx="1.5"/>',
  target: '<circle cx="12" cy="12" r="8.5"/><circle cx="12" cy="12" r="3.5"/>',
  terminal: '<path d="M4 5h16v14H4zM7.5 9.5l3 2.5-3 2.5M13 15h3.5"/>',
  trace:
    '<circle cx="6" cy="6" r="2"/><circle cx="18" cy="12" r="2"/><circle cx="6" cy="18" r="2"/><path d="M8 6h4c2 0 2 6 4 6M8 18h4c2 0 2-6 4-6"/>',
  undo: '<path d="M8.5 5 4 9.5 8.5 14M4 9.5h10a5 5 0 0 1 0 10h-3"/>',
  warning: '<path d="M12 4 21 19.5H3zM12 10v4.5M12 17h.01"/>',
  up: '<path d="m15 6-6 6 6 6" stroke-width="2"/>',
}

/**
 * Derived from the table, so adding an entry is enough to make its name valid, and a misspelt name
 * in a call to `icon` fails the type check. Names written in static markup get no such check.
 */
export type IconName = keyof typeof OUTLINES

/** 16 px, unless a style sheet says otherwise. Static markup writes the same element by hand. */
export const icon = (name: IconName) => html`<svg class="ic" aria-hidden="true"><use href="#i-${name}"/></svg>`

/**
 * Needs `document.body` to exist, and is meant to run once: a second call would insert a second
 * set of symbols with the same ids. Icons already in the page start to show when the symbols
 * arrive, since the browser resolves the references live.
 */
export function initIcons() {
  // The outline is wrapped in `Html` because the `html` tag escapes plain strings, and the paths
  // would then end up as visible text instead of shapes. It goes in unescaped, so each entry must
  // be well-formed SVG content.
  const symbols = Object.entries(OUTLINES).map(
    ([name, outline]) => html`<symbol id="i-${name}" viewBox="0 0 24 24">${new Html(outline)}</symbol>`,
  )
  // The array of symbols is joined without separators. Inserting at the start of the body leaves
  // the existing elements and their listeners alone, which rewriting the body's HTML would not.
  insertHtml(document.body, 'afterbegin', html`<svg hidden>${symbols}</svg>`)
}
