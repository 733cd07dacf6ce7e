// The page's own questions. The page goes on while one is open: check the state again after each wait.
import { shownReport, t } from './i18n.ts'
import { elementOf, type Html, html } from './markup.ts'

/**
 * A modal `dialog` keeps the focus inside, gives it back afterwards and closes on Escape. The focus starts on the first
 * button: most questions are about a loss, and an Enter too many must not answer them.
 */
function openDialog(label: string, content: Html, { cancellable }: { cancellable: boolean }) {
  const dialog = elementOf<HTMLDialogElement>(html`
    <dialog class="settings-overlay question-overlay" aria-label="${label}">
      <div class="settings-dialog question">
        ${content}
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
  const answer = new Promise<boolean>((resolve) =>
    dialog.addEventListener('close', () => {
      dialog.remove()
      resolve(dialog.returnValue === 'ok')
    }),
  )
  return { dialog, answer }
}

const ask = (text: string, options: { cancellable: boolean }) =>
  openDialog(text, html`<p class="question-text selectable">${text}</p>`, options).answer

export const confirmDialog = (text: string) => ask(text, { cancellable: true })

export async function alertDialog(text: string) {
  await ask(shownReport(text), { cancellable: false })
}

/** A notice with more in it than a text. Its own buttons leave it open. */
export async function reportDialog(
  title: string,
  content: Html,
  onButton: (button: HTMLButtonElement) => Promise<void>,
) {
  const whole = html`<h2>${title}</h2><div class="question-report selectable">${content}</div>`
  const { dialog, answer } = openDialog(title, whole, { cancellable: false })
  for (const button of dialog.querySelectorAll<HTMLButtonElement>('.question-report button'))
    button.addEventListener('click', () => void onButton(button))
  await answer
}
