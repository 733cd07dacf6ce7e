// The events by which one region of the page tells all others of a change, and what each carries.
import type { TierValues } from '../models/tier-values.ts'
import type { Language } from '../ui/i18n.ts'

export interface PageEvents {
  'zolvar:agent-limits-change': { contextTierId: string }
  'zolvar:context-tier-change': { contextTierId: string; sessionId?: string; values?: TierValues }
  'zolvar:language-change': { language: Language }
  'zolvar:model-runtime-change': TierValues
  'zolvar:model-settings-change': null
  'zolvar:open-model-settings': null
  /** A run of the viewed session has ended, or a turn was taken back or a plan applied: the disk may have changed. */
  'zolvar:files-settled': null
  /** The view shows another workspace, with or without another session. */
  'zolvar:workspace-change': null
}

export function emitPageEvent<Name extends keyof PageEvents>(name: Name, detail: PageEvents[Name]) {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}

export function onPageEvent<Name extends keyof PageEvents>(name: Name, listener: (detail: PageEvents[Name]) => void) {
  window.addEventListener(name, (event) => listener((event as CustomEvent<PageEvents[Name]>).detail))
}
