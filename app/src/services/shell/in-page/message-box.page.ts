// A question of the main process to the user.

import type { MessageBox } from '../shell.ts'
import { button, element, inPageLanguage, showModal } from './layer.page.ts'

const open = new Map<number, () => void>()

/** Nobody waits for its answer any more. */
export const withdraw = (id: number) => open.get(id)?.()

export function ask({ title, text, detail, buttons, cancel }: MessageBox, id: number): Promise<number> {
  return showModal(cancel, (answer) => {
    open.set(id, () => answer(cancel))
    const choices = buttons.map((label, index) =>
      Object.assign(
        // Another question may lie below this one.
        button(inPageLanguage(label), (clicks) => clicks < 2 && answer(index), index === 0 ? 'primary' : ''),
        { autofocus: index === cancel },
      ),
    )
    return element(
      'dialog',
      { ariaLabel: inPageLanguage(title) },
      element('h2', {}, inPageLanguage(title)),
      element('p', {}, inPageLanguage(text)),
      ...(detail ? [element('p', { className: 'detail' }, inPageLanguage(detail))] : []),
      element('div', { className: 'row' }, ...choices.reverse()), // the first choice at the end, as in the page's dialogs
    )
  }).finally(() => open.delete(id))
}
