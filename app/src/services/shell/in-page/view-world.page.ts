// The shell's own world in the pages of an embedded view: it makes up for what a windowless browser does not show.

import { VIEW_BINDING, type ViewNews } from '../wire.ts'

const tell = (news: ViewNews) => Reflect.get(globalThis, VIEW_BINDING)(JSON.stringify(news))

function reportTitle() {
  const report = () => tell({ title: document.title })
  const observer = new MutationObserver(report)
  document.addEventListener('readystatechange', () => {
    report()
    if (document.head) observer.observe(document.head, { childList: true, subtree: true, characterData: true })
  })
}

function reportCursor({ target }: PointerEvent) {
  if (!(target instanceof Element)) return
  const keyword = getComputedStyle(target).cursor.split(', ').at(-1) ?? 'auto'
  tell({ cursor: keyword === 'auto' && target.matches(':read-write') ? 'text' : keyword })
}

const listSheet = new CSSStyleSheet()

/** The usual list is a window of its own, which no picture holds. The other kind looks different, so it is only lent. */
function drawListInPage(event: Event) {
  const select = event.composedPath().find((node) => node instanceof HTMLSelectElement)
  if (!select || select.multiple || select.size > 1 || select.matches(':open')) return
  if (getComputedStyle(select).appearance === 'base-select') return
  const root = select.getRootNode() as Document | ShadowRoot
  const { offsetWidth, offsetHeight } = select
  listSheet.replaceSync(`
    select:is(:hover, :focus, :open), ::picker(select) { appearance: base-select !important }
    select:is(:hover, :focus, :open) { box-sizing: border-box; width: ${offsetWidth}px; height: ${offsetHeight}px;
      min-width: 0; min-height: 0; padding-block: 0; align-items: center; overflow: hidden; white-space: nowrap }`)
  if (!root.adoptedStyleSheets.includes(listSheet)) root.adoptedStyleSheets.push(listSheet)
  const giveBack = () => (select.matches(':open') ? setTimeout(giveBack, 200) : listSheet.replaceSync(''))
  setTimeout(giveBack, 200)
}

if (window === top) reportTitle()
addEventListener('pointerover', reportCursor, true)
addEventListener('mousedown', drawListInPage, true)
addEventListener('keydown', (event) => (event.key === ' ' || event.altKey) && drawListInPage(event), true)
