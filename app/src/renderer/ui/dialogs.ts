// The page's own questions. The page goes on while one is open: check the state again after each wait.
import { shownReport, t } from './i18n.ts'
import { elementOf, html } from './markup.ts'

/**
 * A modal `dialog` keeps the focus inside, gives it back afterwards and closes on Escape. The focus starts on the first
 * button: most questions are about a loss, and an Enter too many must not answer them.
 */
function ask(text: string, { cancellable }: { cancellable: boolean }): Promise<boolean> {
  const dialog = elementOf<HTMLDialogElement>(html`
    <dialog class="settings-overlay question-overlay" aria-label="${text}">
      <div class="settings-dialog question">
        <p class="question-text selectable">${text}</p>
        <div class="question-actions">
          ${cancellable && html`<button type="button" class="btn" data-answer="cancel">${t('cancel')}</button>`}
          <button type="button" class="btn btn-primary" data-answer="ok">${t('ok')}</button>
        </div>
      </div>
    </dialog>`)
  for (const button of dialog.querySelectorAll<HTMLButtonElement>('[data-answer]'))
    button.addEventListener('click', ({ detail: clicks }) => {
      if (clicks < 2) dialog.close(button.dataset.answer) // a double click must not answer the next question too
    })
  // Escape closes this question only, not the dialog that asked it.
  dialog.addEventListener('keydown', (event) => event.stopPropagation())
  document.body.append(dialog)
  dialog.showModal()
  return new Promise((resolve) =>
    dialog.addEventListener('close', () => {
      dialog.remove()
      resolve(dialog.returnValue === 'ok')
    }),
  )
}

export const confirmDialog = (text: string) => ask(text, { cancellable: true })

export async function alertDialog(text: string) {
  await ask(shownReport(text), { cancellable: false })
}
