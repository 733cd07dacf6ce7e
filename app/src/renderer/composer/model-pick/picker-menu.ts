// A button with a menu above it: opening, closing, and the keys that move in it.

const STEP_OF_KEY = new Map([
  ['ArrowDown', 1],
  ['ArrowUp', -1],
])

/** `choose` gets the option that was clicked. */
export function bindPickerMenu(trigger: HTMLElement, menu: HTMLElement, choose: (option: HTMLElement) => void) {
  const wrap = menu.parentElement!
  const options = () => [...menu.querySelectorAll<HTMLElement>('[role="option"]')]

  function setOpen(open: boolean) {
    menu.hidden = !open
    trigger.ariaExpanded = String(open)
    if (open)
      options()
        .find((option) => option.ariaSelected === 'true')
        ?.focus()
  }

  function closeToTrigger() {
    setOpen(false)
    trigger.focus()
  }

  function moveFocus(step: number) {
    const all = options()
    const at = all.findIndex((option) => option.matches(':focus'))
    // With five options, up from the first gives -1 % 5 = -1, which at() reads as the last; down
    // from the last gives 5 % 5 = 0. With no option focused, down starts at 0 and up at -1, again
    // the last. An empty menu gives undefined and nothing is focused.
    all.at(at < 0 ? Math.min(step, 0) : (at + step) % all.length)?.focus()
  }

  trigger.addEventListener('click', () => setOpen(Boolean(menu.hidden)))
  menu.addEventListener('click', (event) => {
    const option = options().find((candidate) => event.composedPath().includes(candidate))
    if (!option) return
    // The focus goes to the trigger before choose runs, so a callback that replaces the rows
    // cannot take the focus away with them.
    closeToTrigger()
    choose(option)
  })
  wrap.addEventListener('keydown', (event) => {
    const step = STEP_OF_KEY.get(event.key)
    if (!step) return
    event.preventDefault()
    if (menu.hidden) setOpen(true)
    else moveFocus(step)
  })
  wrap.addEventListener('focusout', ({ relatedTarget }) => {
    // A null relatedTarget, as when the window loses focus, leaves the menu open.
    if (relatedTarget instanceof Node && !wrap.contains(relatedTarget)) setOpen(false)
  })
  document.addEventListener('click', (event) => {
    if (!menu.hidden && !event.composedPath().includes(wrap)) setOpen(false)
  })
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || menu.hidden) return
    event.stopImmediatePropagation()
    closeToTrigger()
  })
}
