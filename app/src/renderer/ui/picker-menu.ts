// A button with a menu beside it: opening, closing, and the keys that move in it.

const STEP_OF_KEY = new Map([
  ['ArrowDown', 1],
  ['ArrowUp', -1],
])

/** `choose` gets the option that was clicked. `mayOpen` is asked before each opening, and may fill the menu. */
export function bindPickerMenu(
  trigger: HTMLElement,
  menu: HTMLElement,
  choose: (option: HTMLElement) => void,
  mayOpen?: () => Promise<boolean>,
) {
  const wrap = menu.parentElement!
  // Queried afresh at each call, since `mayOpen` may have filled the menu in the meantime; hidden
  // options are left out.
  const options = () => [...menu.querySelectorAll<HTMLElement>(':is([role="option"], [role="menuitem"]):not([hidden])')]

  function setOpen(open: boolean) {
    menu.hidden = !open
    trigger.ariaExpanded = String(open)
    if (open)
      options()
        .find((option) => option.ariaSelected === 'true')
        ?.focus()
  }

  async function open() {
    if (!mayOpen || (await mayOpen())) setOpen(true)
  }

  function closeToTrigger() {
    setOpen(false)
    trigger.focus()
  }

  function moveFocus(step: number) {
    const all = options()
    const at = all.findIndex((option) => option.matches(':focus'))
    // With nothing focused, down gives index 0 and up gives -1, the last. Among three options,
    // down from the last is 3 % 3 = 0, and up from the first is -1, which `at` counts from the
    // end.
    all.at(at < 0 ? Math.min(step, 0) : (at + step) % all.length)?.focus()
  }

  trigger.addEventListener('click', () => (menu.hidden ? open() : setOpen(false)))
  menu.addEventListener('click', (event) => {
    const option = options().find((candidate) => event.composedPath().includes(candidate))
    if (!option) return
    // Closing comes first, so that `choose` may still move the focus away from the trigger.
    closeToTrigger()
    choose(option)
  })
  wrap.addEventListener('keydown', (event) => {
    const step = STEP_OF_KEY.get(event.key)
    if (!step) return
    event.preventDefault()
    // An arrow opens a closed menu only if there is no `mayOpen` to ask.
    if (!menu.hidden) moveFocus(step)
    else if (!mayOpen) setOpen(true)
  })
  wrap.addEventListener('focusout', ({ relatedTarget }) => {
    // A null `relatedTarget`, as when the window loses focus, leaves the menu open.
    if (relatedTarget instanceof Node && !wrap.contains(relatedTarget)) setOpen(false)
  })
  document.addEventListener('click', (event) => {
    if (!menu.hidden && !event.composedPath().includes(wrap)) setOpen(false)
  })
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || menu.hidden) return
    // One Escape closes just the menu: document listeners added later don't get it.
    event.stopImmediatePropagation()
    closeToTrigger()
  })
}
