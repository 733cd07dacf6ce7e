// Lets the shell decide about an event after the page has had its turn.

/** Runs after the page's last listener, also where that one stops the event; not when the page has prevented it. */
export function afterThePage<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
) {
  let journey = new AbortController()

  function follow(event: WindowEventMap[Type]) {
    journey.abort()
    journey = new AbortController()
    function atStop(seen: Event) {
      const isLast = event.cancelBubble || event.currentTarget === window
      if (seen === event && isLast && !event.defaultPrevented) listener(event)
    }
    // Added only now, these stand behind the page's own.
    for (const node of event.composedPath()) node.addEventListener(type, atStop, { signal: journey.signal })
  }
  addEventListener(type, follow, true)
}
