// A list of buttons that is one stop for the Tab key, with the arrow keys moving inside it.

const STEPS: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }

/** Tab comes back to the button that had the focus last. */
export function bindArrowKeys(list: HTMLElement) {
  const buttons = () => [...list.querySelectorAll<HTMLElement>('button:not([hidden], :disabled)')]

  function makeTabStop(stop: EventTarget | null | undefined) {
    for (const button of list.querySelectorAll('button')) button.tabIndex = button === stop ? 0 : -1
  }

  function targetOf({ key, target }: KeyboardEvent) {
    const all = buttons()
    if (key === 'Home') return all[0]
    if (key === 'End') return all.at(-1)
    const step = STEPS[key]
    return step ? all.at((all.indexOf(target as HTMLElement) + step) % all.length) : undefined
  }

  list.addEventListener('focusin', (event) => makeTabStop(event.target))
  list.addEventListener('keydown', (event) => {
    const next = targetOf(event)
    if (!next) return
    event.preventDefault()
    next.focus()
  })
  makeTabStop(buttons().find((button) => button.classList.contains('active')) ?? buttons()[0])
}
