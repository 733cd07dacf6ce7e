// A question of the main process to the user.

import type { MessageBox } from '../shell.ts'
import { button, element, showModal } from './layer.page.ts'

export function ask({ title, text, detail, buttons, cancel }: MessageBox): Promise<number> {
  return showModal(cancel, (answer) => {
    const choices = buttons.map((label, index) =>
      Object.assign(
        button(label, () => answer(index)),
        { autofocus: index === cancel },
      ),
    )
    return element(
      'dialog',
      { ariaLabel: title },
      element('h2', {}, title),
      element('p', {}, text),
      ...(detail ? [element('p', { className: 'detail' }, detail)] : []),
      element('div', { className: 'row' }, ...choices),
    )
  })
}
