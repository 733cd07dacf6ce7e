// The dialogs of the skills page. They lie above everything, since the agent can ask for one while the settings are shut.
import { $ } from '../../ui/dom.ts'

/** Its `data-close` buttons close it, and so does Escape unless the markup says `closedby="none"`. */
export function bindDetailDialog(id: string, onClosed?: () => void) {
  const dialog = $<HTMLDialogElement>(id)
  for (const button of dialog.querySelectorAll('[data-close]')) button.addEventListener('click', () => dialog.close())
  dialog.addEventListener('keydown', (event) => event.stopPropagation()) // neither the settings nor a shortcut gets a key
  dialog.addEventListener('close', () => {
    if (dialog.open) return // opened again before this event came
    dialog.hidden = true
    onClosed?.()
  })
}

export function showDetailDialog(id: string) {
  const dialog = $<HTMLDialogElement>(id)
  dialog.hidden = false
  if (!dialog.open) dialog.showModal()
}

export const closeDetailDialog = (id: string) => $<HTMLDialogElement>(id).close()

/** The control is disabled meanwhile, and has the focus again afterwards if it had it before. */
export async function whileDisabled<T>(control: HTMLButtonElement | HTMLInputElement, work: () => Promise<T>) {
  const hadFocus = document.activeElement === control
  control.disabled = true
  try {
    return await work()
  } finally {
    control.disabled = false
    if (hadFocus && [document.body, control].includes(document.activeElement as HTMLElement)) control.focus()
  }
}
