// The page's own questions. The page goes on while one is open: check the state again after each wait.
import { t } from './i18n.ts'
import { elementOf, type Html, html } from './markup.ts'

interface Question {
  name: string
  content: Html
  cancellable: boolean
}

/** A modal `dialog` keeps the focus inside, gives it back afterwards and closes on Escape. Null when cancelled. */
function ask({ name, content, cancellable }: Question): Promise<{ value: string } | null> {
  const dialog = elementOf<HTMLDialogElement>(html`
    <dialog class="settings-overlay question-overlay" aria-label="${name}">
      <div class="settings-dialog question">
        ${content}
        <div class="question-actions">
          <button type="button" class="btn btn-primary" data-answer="ok">${t('ok')}</button>
          ${cancellable && html`<button type="button" class="btn" data-answer="cancel">${t('cancel')}</button>`}
        </div>
      </div>
    </dialog>`)
  const input = dialog.querySelector('input')
  for (const button of dialog.querySelectorAll('button'))
    button.addEventListener('click', () => dialog.close(button.dataset.answer))
  dialog.addEventListener('keydown', (event) => {
    event.stopPropagation() // Escape closes this question only, not the dialog that asked it
    if (event.key !== 'Enter' || event.target !== input || event.isComposing) return
    event.preventDefault()
    dialog.close('ok')
  })
  document.body.append(dialog)
  dialog.showModal()
  input?.select()
  return new Promise((resolve) =>
    dialog.addEventListener('close', () => {
      dialog.remove()
      resolve(dialog.returnValue === 'ok' ? { value: input?.value ?? '' } : null)
    }),
  )
}

const message = (text: string) => ({ name: text, content: html`<p class="question-text selectable">${text}</p>` })

export const confirmDialog = async (text: string) => (await ask({ ...message(text), cancellable: true })) !== null

export async function alertDialog(text: string) {
  await ask({ ...message(text), cancellable: false })
}

export interface TextPromptOptions {
  hint?: string
  /** The empty text shows no label. */
  fieldLabel?: string
}

/** The text as it was entered, also an empty one; null when cancelled. */
export async function showTextPrompt(title: string, defaultValue = '', options: TextPromptOptions = {}) {
  const { hint, fieldLabel = t('prompt_input') } = options
  const name = title || t('prompt_input')
  const content = html`
    <h2>${name}</h2>
    ${hint && html`<p class="question-text question-hint">${hint}</p>`}
    <label class="field">
      ${fieldLabel && html`<span class="field-label">${fieldLabel}</span>`}
      <input type="text" value="${defaultValue}" spellcheck="false" autocomplete="off">
    </label>`
  return (await ask({ name, content, cancellable: true }))?.value ?? null
}
