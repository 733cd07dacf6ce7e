// The right-click menu, in place of the browser's own with its "Inspect".

import type { EditMenuItem, EditTarget } from '../shell.ts'
import { askHost } from './ask-host.page.ts'
import { afterThePage } from './last-word.page.ts'
import { addLayer, button, element } from './layer.page.ts'

/**
 * The page has the first word: if it prevents `contextmenu` to show a menu of its own,
 * `afterThePage` skips `offerMenu` and the two never appear together.
 */
export const installEditMenu = () => afterThePage('contextmenu', offerMenu)

function offerMenu(event: MouseEvent) {
  event.preventDefault()
  const clicked = event.target
  if (!(clicked instanceof Element)) return
  // The host picks the items from the description alone, so the menu appears only once its answer
  // is back, yet still at the place of the original click. An empty list shows nothing.
  void askHost('editMenu', describe(clicked)).then((items) => items.length && showMenu(items, event, clicked))
}

/** An editor that draws its own text has the focus beside it, and a selection that only it knows. */
function isInOwnEditor(clicked: Element) {
  const focused = document.activeElement
  // The click has to lie in the parent of the focused element, since the text is drawn beside that
  // element and not in it.
  return Boolean(focused && 'editContext' in focused && focused.editContext && focused.parentElement?.contains(clicked))
}

function describe(clicked: Element): EditTarget {
  const language = document.documentElement.lang
  if (isInOwnEditor(clicked)) {
    // The selection can't be read from here, so cut and copy are offered even when nothing is
    // selected.
    const editFlags = { canCut: true, canCopy: true, canPaste: true, canSelectAll: false }
    return { isEditable: true, selectionText: '', language, editFlags }
  }
  const selectionText = String(getSelection())
  const isEditable = clicked.matches(':read-write')
  const canCopy = selectionText !== '' && !clicked.matches('[type=password]')
  // An element without a `value` can always have its content selected; a field only when it isn't
  // empty.
  const canSelectAll = !('value' in clicked) || clicked.value !== ''
  return {
    isEditable,
    selectionText,
    language,
    editFlags: { canCut: canCopy, canCopy, canPaste: isEditable, canSelectAll },
  }
}

/** It never takes the focus: the actions work on what has it. */
function showMenu(items: EditMenuItem[], { clientX, clientY }: MouseEvent, clicked: Element) {
  // This one signal ends the menu: aborting it takes the layer away and drops the three kinds of
  // window listeners below. A second abort does nothing, so `close` may be called from several
  // places.
  const showing = new AbortController()
  const close = () => showing.abort()
  const choices = new Map<HTMLElement, () => void>()
  const rows = items.map((item) => {
    if (item === 'separator') return element('hr', {})
    const run = () => {
      close()
      void askHost('edit', item.action)
    }
    const row = Object.assign(button(item.label, run), { disabled: !item.enabled, role: 'menuitem' })
    if (item.enabled) choices.set(row, run)
    return row
  })
  const menu = element('div', { className: 'menu', role: 'menu', popover: 'manual' }, ...rows)
  // Pressing the mouse on a row would otherwise move the focus away from the element that the
  // action is for.
  menu.onmousedown = (event) => event.preventDefault()
  // Outside a modal dialog it could not be clicked.
  showing.signal.onabort = addLayer([menu], clicked.closest(':modal') ?? undefined)
  // A popover can be shown only once it is in the document, and it has a size only once it is
  // shown, so this stands between `addLayer` and the measuring.
  menu.showPopover()
  const { width, height } = menu.getBoundingClientRect()
  // Keeps 4px to the right edge: in a window 1000 wide, a menu of 140 clicked at 950 starts at
  // 856. The style is scaled by the CSS zoom again, hence the division: at 1.25 it is set to
  // 684.8px.
  menu.style.left = `${Math.min(clientX, innerWidth - width - 4) / menu.currentCSSZoom}px`
  // A menu that would run over the bottom opens upwards: clicked at 580 of 600 with a height of
  // 120, it starts at 460.
  menu.style.top = `${(clientY + height > innerHeight ? clientY - height : clientY) / menu.currentCSSZoom}px`

  function takeKey(event: KeyboardEvent) {
    const enabled = [...choices.keys()]
    const active = enabled.find((row) => row.className === 'active')
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      const [step, start] = event.key === 'ArrowDown' ? [1, 0] : [-1, -1]
      // Wraps at both ends, as `at` counts negative numbers from the back: of three rows, up from
      // the first gives -1, the last one; down from the last gives 3 % 3, the first.
      const next = enabled.at(active ? (enabled.indexOf(active) + step) % enabled.length : start)
      for (const row of enabled) row.className = row === next ? 'active' : ''
    } else {
      close()
      // The row is run directly and not by a click, so the check for a real key press is made
      // here. Any key but Enter and Escape closes the menu and still reaches the page.
      if (event.key === 'Enter' && active && event.isTrusted) choices.get(active)?.()
      else if (event.key !== 'Escape' && event.key !== 'Enter') return
    }
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  const whileShown = { capture: true, signal: showing.signal }
  addEventListener('keydown', takeKey, whileShown)
  // Seen from the window, the target of an event in a closed shadow tree is only the host element,
  // so `:hover` tells whether the press was on the menu.
  addEventListener('pointerdown', () => menu.matches(':hover') || close(), whileShown)
  for (const type of ['resize', 'wheel']) addEventListener(type, close, whileShown)
}
