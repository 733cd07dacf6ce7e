// The page's one way to its host, which installs the object before any script of the page runs.
import type { Bridge } from '../../bridge/channels.ts'

declare global {
  var zolvia: Bridge
}

export const bridge: Bridge = globalThis.zolvia

/** For what is shown only where its method exists: a browser has fewer of them than the window. */
export const hostOffers = (method?: string) => !method || method in bridge

/** Marks the markup whose `data-needs` names a method that this host lacks. The ground styles leave it out. */
export function leaveOutWhatHostLacks() {
  for (const element of document.querySelectorAll<HTMLElement>('[data-needs]'))
    element.classList.toggle('host-lacks', !hostOffers(element.dataset.needs))
}
