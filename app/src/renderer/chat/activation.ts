// Lets an element that is no button be used like one.

export function onActivate(element: HTMLElement, action: () => void) {
  function activate(event: Event) {
    event.preventDefault()
    event.stopPropagation()
    action()
  }
  element.addEventListener('click', activate)
  element.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' || event.key === ' ') activate(event)
  })
}
