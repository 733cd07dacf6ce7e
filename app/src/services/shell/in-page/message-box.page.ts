// A question of the main process to the user.

import type { MessageBox } from '../shell.ts'
import { button, element, inPageLanguage, showModal } from './layer.page.ts'

export function ask({ title, text, detail, buttons, cancel }: MessageBox): Promise<number> {
  return showModal(cancel, (answer) => {
    const choices = buttons.map((label, index) =>
      Object.assign(
        button(inPageLanguage(label), () => answer(index), index === 0 ? 'primary' : ''),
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
  })
}
